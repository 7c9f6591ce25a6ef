// Buffers for the board simulator, against a plain socket that sends the same bytes.

#include "server/board/TarvBoxSimulator.h"
#include "server/protocol/FVparameter.h"

#include <benchmark/benchmark.h>

#include <netinet/in.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::size_t bufferSize = 1 << 20, buffers = 256;

int listenLocally() {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    const int on = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(4005);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address);
    listen(listener, 1);
    return listener;
}

// A thread takes everything that the work sends, until the connection ends.
template <class Work> void transfer(benchmark::State& state, Work work) {
    const std::vector<std::byte> buffer(bufferSize, std::byte{7});
    for (auto _ : state) {
        const int listener = listenLocally();
        std::thread thread([&] {
            const int accepted = accept(listener, nullptr, nullptr);
            std::vector<char> bytes(1 << 18);
            std::size_t total = 0;
            for (ssize_t count; (count = recv(accepted, bytes.data(), bytes.size(), 0)) > 0;)
                total += static_cast<std::size_t>(count);
            if (total < bufferSize * buffers) state.SkipWithError("not everything arrived");
            close(accepted);
        });
        work(buffer);
        thread.join();
        close(listener);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(bufferSize * buffers));
}

void FillNextBuffer(benchmark::State& state) {
    FVparameter_AddType(FVparamType::Bool, 'B', "bool");
    FVparameter_AddType(FVparamType::ByteArray, 'b', "byte array");
    transfer(state, [](const std::vector<std::byte>& buffer) {
        const Owned<TarvBoxSimulator> client = TarvBoxSimulator_Open("127.0.0.1");
        for (std::size_t i = 0; i < buffers; ++i) TarvBoxSimulator_FillNextBuffer(*client, buffer, false);
    });
}

void RawSocket(benchmark::State& state) {
    transfer(state, [](const std::vector<std::byte>& buffer) {
        const int descriptor = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(4005);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        connect(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof address);
        for (std::size_t i = 0; i < buffers; ++i)
            for (std::size_t sent = 0; sent < bufferSize;) {
                const ssize_t count = send(descriptor, buffer.data() + sent, bufferSize - sent, 0);
                if (count <= 0) break;
                sent += static_cast<std::size_t>(count);
            }
        close(descriptor);
    });
}

BENCHMARK(FillNextBuffer)->UseRealTime();
BENCHMARK(RawSocket)->UseRealTime();

} // namespace

#include "ipc/Socket.h"

#include <benchmark/benchmark.h>

#include <netinet/in.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::size_t total = 256 << 20, portion = 64 << 10;

int listenLocally(std::uint16_t& port) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    socklen_t size = sizeof address;
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    bind(listener, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener, 1);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    return listener;
}

void sendAll(int descriptor) {
    const std::vector<char> bytes(portion);
    for (std::size_t sent = 0; sent < total;) {
        const ssize_t count = send(descriptor, bytes.data(), std::min(portion, total - sent), 0);
        if (count <= 0) return;
        sent += static_cast<std::size_t>(count);
    }
}

void receiveAll(int descriptor) {
    std::vector<char> bytes(portion);
    for (std::size_t got = 0; got < total;) {
        const ssize_t count = recv(descriptor, bytes.data(), portion, 0);
        if (count <= 0) return;
        got += static_cast<std::size_t>(count);
    }
}

// 256 MB between the thread's plain socket and the connection under test.
template <class Peer, class Work> void transfer(benchmark::State& state, Peer peer, Work work) {
    for (auto _ : state) {
        std::uint16_t port = 0;
        const int listener = listenLocally(port);
        auto connection = Socket_Connect("127.0.0.1", port, 65536);
        const int accepted = accept(listener, nullptr, nullptr);
        std::thread thread([&] { peer(accepted); });
        work(*connection);
        thread.join();
        close(accepted);
        close(listener);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(total));
}

void Receive(benchmark::State& state) {
    transfer(state, sendAll, [](SocketConnection& connection) {
        std::vector<char> bytes(portion);
        bool done = true;
        for (std::size_t got = 0; got < total && done; got += portion)
            Socket_ReadData(connection, bytes, done);
    });
}

void Send(benchmark::State& state) {
    transfer(state, receiveAll, [](SocketConnection& connection) {
        const std::vector<char> bytes(portion);
        for (std::size_t sent = 0; sent < total; sent += portion) Socket_WriteData(connection, bytes);
        Socket_FlushConn(&connection);
    });
}

void RawSockets(benchmark::State& state) {
    for (auto _ : state) {
        int pair[2];
        std::uint16_t port = 0;
        const int listener = listenLocally(port);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        pair[0] = socket(AF_INET, SOCK_STREAM, 0);
        connect(pair[0], reinterpret_cast<sockaddr*>(&address), sizeof address);
        pair[1] = accept(listener, nullptr, nullptr);
        std::thread thread([&] { sendAll(pair[1]); });
        receiveAll(pair[0]);
        thread.join();
        for (const int descriptor : {pair[0], pair[1], listener}) close(descriptor);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(total));
}

BENCHMARK(Receive)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Send)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(RawSockets)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace

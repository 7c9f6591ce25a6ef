#include "Bench.h"
#include "Peer.h"

#include "ipc/Socket.h"

#include <string>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr std::uint16_t port = 4006;
constexpr std::size_t total = 256 << 20, portion = 32 << 10, ringSize = 64 << 10;

// One thread has both ends: with another one, it would be their waiting for each other that is measured.
const Goal moved(1.1, "they wait in a ring before they are sent");
const Row through("socket: 256 MB sent and received", "bare send and recv", moved, [] {
    auto service = Socket_SetupService(port, ringSize);
    Require(bool(service), "a port that is measured is taken");
    const auto sender = Socket_Connect("127.0.0.1", port, ringSize);
    Socket_WaitForRequests(*service, -1);
    const auto receiver = Socket_AcceptConn(*service);

    const auto [bareSender, bareReceiver] = ConnectedPair();
    std::string bytes(portion, 'x');
    Compare(
        [&] {
            bool done = true;
            for (std::size_t at = 0; at < total; at += portion) {
                Socket_WriteData(*sender, bytes);
                Socket_FlushConn(sender);
                Socket_ReadData(*receiver, bytes, done);
            }
            Require(done, "cannot receive");
        },
        [&] {
            for (std::size_t at = 0; at < total; at += portion)
                Require(send(bareSender, bytes.data(), portion, 0) == portion &&
                            recv(bareReceiver, bytes.data(), portion, MSG_WAITALL) == portion,
                        "cannot send and receive");
        });
    close(bareSender);
    close(bareReceiver);
});

} // namespace

#include "Bench.h"
#include "Peer.h"

#include "ipc/Socket.h"

#include <string>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr std::size_t total = 16 << 20, portion = 64 << 10, ringSize = 64 << 10;

const Row receive("socket: 16 MB received", "bare recv", 1.1, [] {
    std::string bytes(portion, 'x');
    Peer peer("", bytes), barePeer("", bytes);
    const auto connection = Socket_Connect("127.0.0.1", peer.port(), ringSize);
    const int bare = ConnectTo(barePeer.port());
    Compare(
        [&] {
            bool done = true;
            for (std::size_t got = 0; got < total; got += portion) Socket_ReadData(*connection, bytes, done);
            Require(done, "cannot receive");
        },
        [&] {
            for (std::size_t got = 0; got < total; got += portion)
                Require(recv(bare, bytes.data(), portion, MSG_WAITALL) == portion, "cannot receive");
        });
    close(bare);
});

const Row send("socket: 16 MB sent", "bare send", 1.1, [] {
    const std::string bytes(portion, 'x');
    Peer peer, barePeer;
    const auto connection = Socket_Connect("127.0.0.1", peer.port(), ringSize);
    const int bare = ConnectTo(barePeer.port());
    Compare(
        [&] {
            for (std::size_t sent = 0; sent < total; sent += portion) Socket_WriteData(*connection, bytes);
            Socket_FlushConn(connection);
        },
        [&] {
            for (std::size_t sent = 0; sent < total; sent += portion)
                Require(::send(bare, bytes.data(), portion, 0) == portion, "cannot send");
        });
    close(bare);
});

} // namespace

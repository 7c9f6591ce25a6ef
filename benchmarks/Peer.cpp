#include "Peer.h"

#include "Bench.h"
#include "Processors.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

namespace {

sockaddr_in Local(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

int Listen(std::uint16_t& port) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0), on = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address = Local(port);
    socklen_t size = sizeof address;
    Require(bind(listener, reinterpret_cast<sockaddr*>(&address), size) == 0 && listen(listener, 1) == 0,
            "A port that is measured is taken");
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    return listener;
}

bool Send(int connection, const std::string& bytes) {
    for (std::size_t sent = 0; sent < bytes.size();) {
        const ssize_t count = send(connection, &bytes[sent], bytes.size() - sent, MSG_NOSIGNAL);
        if (count <= 0) return false;
        sent += static_cast<std::size_t>(count);
    }
    return true;
}

} // namespace

int ConnectTo(std::uint16_t port) {
    const int connection = socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in address = Local(port);
    Require(connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0,
            "cannot connect");
    return connection;
}

std::pair<int, int> ConnectedPair() {
    std::uint16_t port = 0;
    const int listener = Listen(port), sender = ConnectTo(port),
              receiver = accept(listener, nullptr, nullptr);
    close(listener);
    return {sender, receiver};
}

Peer::Peer(std::uint16_t port) : listener_(Listen(port)), port_(port) {
    thread_ = std::thread([this] {
        RunOn(processorOfPeers);
        const int connection = accept(listener_, nullptr, nullptr);
        std::vector<char> bytes(1 << 18);
        while (recv(connection, bytes.data(), bytes.size(), 0) > 0) {
        }
        close(connection);
    });
}

Peer::Peer(std::string first, std::string again) : port_(0) {
    listener_ = Listen(port_);
    thread_ = std::thread([this, first = std::move(first), again = std::move(again)] {
        RunOn(processorOfPeers);
        const int connection = accept(listener_, nullptr, nullptr);
        for (bool taken = Send(connection, first); taken;) taken = Send(connection, again);
        close(connection);
    });
}

Peer::~Peer() {
    shutdown(listener_, SHUT_RDWR); // nobody may have connected
    thread_.join();
    close(listener_);
}

// The other end of a connection on this machine, served by a thread: it sends without an end, or takes all
// that comes.
#pragma once

#include <cstdint>
#include <string>
#include <thread>
#include <utility>

int ConnectTo(std::uint16_t port);   // a plain socket
std::pair<int, int> ConnectedPair(); // both ends of a connection

class Peer {
public:
    explicit Peer(std::uint16_t port = 0);      // takes; 0: any free port
    Peer(std::string first, std::string again); // sends the first bytes once, the others over and over
    ~Peer();                                    // whoever has connected must have closed
    Peer(const Peer&) = delete;
    Peer& operator=(const Peer&) = delete;

    std::uint16_t port() const { return port_; }

private:
    int listener_;
    std::uint16_t port_;
    std::thread thread_;
};

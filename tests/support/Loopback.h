// Plain TCP peers on the local host, to test the system's connections against.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

std::uint16_t FreePort();

// A blocking socket that is closed at its end.
class Peer {
public:
    explicit Peer(std::uint16_t port); // connects to a service of the local host
    Peer(Peer&& other) noexcept;
    ~Peer();

    void send(std::string_view bytes);
    std::string receive(std::size_t count); // fewer only at the end of the stream
    void close();

private:
    int descriptor_;
};

// What a peer may send before it closes the connection. The first byte chooses how it is read.

#include "ipc/SReqObj.h"
#include "ipc/Socket.h"

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <unistd.h>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

namespace {

constexpr std::size_t ringSize = 64;

// A connection whose peer has sent the bytes and gone.
Owned<SocketConnection> receiving(const std::uint8_t* data, std::size_t size) {
    static const int listener = socket(AF_INET, SOCK_STREAM, 0);
    static std::uint16_t port = 0;
    if (port == 0) {
        sockaddr_in address{};
        socklen_t length = sizeof address;
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        bind(listener, reinterpret_cast<const sockaddr*>(&address), length);
        listen(listener, 5);
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
        port = ntohs(address.sin_port);
    }
    auto connection = Socket_Connect("127.0.0.1", port, ringSize);
    const int peer = accept(listener, nullptr, nullptr);
    if (!connection || peer < 0) std::abort();
    (void)!write(peer, data, size);
    close(peer);
    return connection;
}

void readAll(SocketConnection& connection, unsigned way) {
    Text<16> narrow;
    std::string wide;
    std::size_t length = 0;
    bool done = true;
    while (Socket_Available(connection) > 0 || Socket_GetConnStatus(&connection) == SocketStatus::Open) {
        switch (way % 6) {
        case 0:
            Socket_ReadString(connection, narrow, done);
            break;
        case 1:
            Socket_ReadString(connection, wide, done);
            break;
        case 2:
            Socket_ReadLine(connection, narrow);
            break;
        case 3:
            if (Socket_ObjectAvailable(connection, length)) {
                if (!Socket_ReadObject(connection, wide) || wide.size() != length) std::abort();
            } else if (Socket_GetConnStatus(&connection) != SocketStatus::Open) {
                return; // a part of one is left
            }
            break;
        case 4:
            Socket_ReadObject(connection, wide);
            break;
        default:
            std::int32_t left = 10; // ms
            Owned<SReqObj> object;
            if (!SReqObj_Receive(connection, left, object)) return; // out of step
            SReqObj_ToString(object, SReqObjForm::Pretty, narrow);
            SReqObj_ConvertToArray(object);
        }
    }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0 || size > 10000) return 0; // what the system takes without a reader
    readAll(*receiving(data + 1, size - 1), data[0]);
    return 0;
}

// TCP services and connections, with a ring of buffered bytes for each direction of a connection.
//
// Whoever must not wait tests Socket_Available first: a read returns when all its bytes have arrived or the
// connection has ended. Writes only fill the ring, and send when it is full; they report nothing, so that
// callers test Socket_GetConnStatus after an exchange. Numbers travel most significant byte first.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "std/base/libbase/Fds.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// What has ended stays until it is closed; bytes that arrived before the end can still be read.
enum class SocketStatus : std::uint8_t { Open = 0, Null = 1, Ended = 2 };

// Services. Ten at a time.
struct SocketService;
void Free(SocketService* service) noexcept;

Owned<SocketService> Socket_SetupService(std::uint16_t port, std::size_t ringSize); // null on any failure
void Socket_CloseService(Owned<SocketService>& service); // its connections stay open
SocketStatus Socket_GetServStatus(const SocketService* service);
int Socket_GetServError(const SocketService* service);                          // an errno value
bool Socket_WaitForRequests(SocketService& service, std::int32_t milliseconds); // negative: without limit

// For a select() of the caller's own over the service and its connections.
void Socket_FillReadFdSet(const SocketService& service, FDS& set, int& highest);

// Connections. A hundred at a time; a ring holds one byte less than its size.
struct SocketConnection;
void Free(SocketConnection* connection) noexcept; // sends what is buffered, unless the peer pauses for 5 s

Owned<SocketConnection> Socket_AcceptConn(SocketService& service); // never waits; null when nobody has called
Owned<SocketConnection> Socket_Connect(std::string_view host, std::uint16_t port, std::size_t ringSize);
void Socket_CloseConn(Owned<SocketConnection>& connection); // waits until all is sent
void Socket_CloseConnWithoutFlush(Owned<SocketConnection>& connection);
SocketStatus Socket_GetConnStatus(const SocketConnection* connection);
int Socket_GetConnError(const SocketConnection* connection); // an errno value
void Socket_GetErrorString(int error, TextOut text);
void Socket_GetConnectedHost(const SocketConnection* connection, TextOut host); // its name, else its address
bool Socket_IsLocalPeer(const SocketConnection* connection);                    // on this machine?

bool Socket_SetNoDelay(SocketConnection* connection, bool on);
bool Socket_SetCloseOnExec(SocketConnection* connection, bool on); // on from the start
bool Socket_SetLinger(SocketConnection* connection, bool on, std::uint32_t seconds);
bool Socket_EndWhenSilent(SocketConnection* connection, std::uint32_t seconds); // when its peer is off
void Socket_AddConnectionToService(SocketConnection* connection, SocketService* service);

// Buffers.
std::size_t Socket_InBufferSize(const SocketConnection* connection);
std::size_t Socket_FastAvailable(const SocketConnection& connection); // without receiving
BytesIn Socket_Look(const SocketConnection& connection); // at the first of these that lie in one piece
std::size_t Socket_OutBufferFill(const SocketConnection* connection);
std::size_t Socket_OutBufferFree(const SocketConnection* connection);
std::size_t Socket_Capacity(const SocketConnection& connection);       // the same for a live one
std::size_t Socket_SendBufferFill(const SocketConnection* connection); // unsent in the system's own queue
void Socket_GetOutBufferSize(const SocketConnection* connection, std::size_t& ringSize,
                             std::size_t& socketSize);
bool Socket_SetOutBufferSize(SocketConnection& connection, std::size_t ringSize,
                             std::size_t socketSize); // 0: keep

// Receiving. The time left is lowered by the time waited, and -1 after a time-out.
std::size_t Socket_Available(SocketConnection& connection); // receives, but never waits
bool Socket_WaitAvailable(SocketConnection& connection, std::size_t count, std::int32_t& millisecondsLeft);

// A failed read gives 0. Reading no bytes leaves done as it was.
void Socket_ReadData(SocketConnection& connection, BytesOut buffer, bool& done);
std::uint8_t Socket_ReadBoolean(SocketConnection& connection, bool& done); // any byte
char Socket_ReadChar(SocketConnection& connection, bool& done);
std::int32_t Socket_ReadShort(SocketConnection& connection, bool& done); // 2 bytes
std::int32_t Socket_ReadInteger(SocketConnection& connection, bool& done);
std::uint32_t Socket_ReadCardinal(SocketConnection& connection, bool& done);
std::int64_t Socket_ReadInt64(SocketConnection& connection, bool& done);
std::uint64_t Socket_ReadCard64(SocketConnection& connection, bool& done);
double Socket_ReadReal(SocketConnection& connection, bool& done);               // sets IEEEreal's byte order
void Socket_ReadString(SocketConnection& connection, TextOut text, bool& done); // with its length in front

// One line, when a whole one is buffered or the stream has ended; never waits. What doesn't fit is dropped.
bool Socket_ReadLine(SocketConnection& connection, TextOut line);
bool Socket_ReadTerminatedLine(SocketConnection& connection, char terminator, TextOut line);

// Objects are blocks of bytes with their length in front. One that is announced with a negative length, or
// that can never fit the ring, ends the connection.
bool Socket_ObjectAvailable(SocketConnection& connection, std::size_t& length); // a whole one is buffered
bool Socket_ReadObject(SocketConnection& connection, std::string& object);

// Sending.
void Socket_WriteData(SocketConnection& connection, BytesIn bytes);
void Socket_WriteBoolean(SocketConnection& connection, std::uint8_t value);
void Socket_WriteChar(SocketConnection& connection, char value);
void Socket_WriteShort(SocketConnection& connection, std::int32_t value);
void Socket_WriteInteger(SocketConnection& connection, std::int32_t value);
void Socket_WriteCardinal(SocketConnection& connection, std::uint32_t value);
void Socket_WriteInt64(SocketConnection& connection, std::int64_t value);
void Socket_WriteCard64(SocketConnection& connection, std::uint64_t value);
void Socket_WriteReal(SocketConnection& connection, double value); // sets IEEEreal's byte order
void Socket_WriteString(SocketConnection& connection, std::string_view text);
void Socket_WriteLine(SocketConnection& connection, std::string_view text); // ended by a line feed
void Socket_WriteObject(SocketConnection& connection, BytesIn object);
void Socket_FlushConn(SocketConnection* connection); // waits until all is sent or the connection has ended
bool Socket_TryFlush(SocketConnection* connection);  // never waits; is everything sent?
void Socket_DoTransmit(); // for every connection: sends what TryFlush left, and receives

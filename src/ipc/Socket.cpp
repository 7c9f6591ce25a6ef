#include "ipc/Socket.h"

#include "base/numbers/IEEEreal.h"
#include "base/process/Processe.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <limits>
#include <linux/sockios.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <optional>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>
#include <vector>

using namespace std::chrono_literals;

namespace {

using Parts = std::array<iovec, 2>; // the second one behind the ring's end

// Holds one byte less than its size, which callers count on.
class Ring {
public:
    explicit Ring(std::size_t size) : bytes_(std::max<std::size_t>(size, 2)) {}

    std::size_t size() const { return bytes_.size(); }
    std::size_t capacity() const { return bytes_.size() - 1; }
    std::size_t fill() const { return fill_; }
    std::size_t space() const { return capacity() - fill_; }
    char at(std::size_t index) const { return static_cast<char>(bytes_[wrapped(start_ + index)]); }

    Parts filled() { return parts(start_, fill_); }
    BytesIn first() const { return {&bytes_[start_], std::min(fill_, size() - start_)}; }
    Parts free() { return parts(wrapped(start_ + fill_), space()); }
    void added(std::size_t count) { fill_ += count; }
    void drop(std::size_t count) {
        fill_ -= count;
        start_ = fill_ == 0 ? 0 : wrapped(start_ + count);
    }

    void put(std::span<const std::byte> bytes) {
        for (const iovec& part : parts(wrapped(start_ + fill_), bytes.size())) {
            if (part.iov_len > 0) std::memcpy(part.iov_base, bytes.data(), part.iov_len);
            bytes = bytes.subspan(part.iov_len);
            added(part.iov_len);
        }
    }
    void copy(std::span<std::byte> bytes) {
        for (const iovec& part : parts(start_, bytes.size())) {
            if (part.iov_len > 0) std::memcpy(bytes.data(), part.iov_base, part.iov_len);
            bytes = bytes.subspan(part.iov_len);
        }
    }

private:
    std::size_t wrapped(std::size_t index) const { return index < size() ? index : index - size(); }
    Parts parts(std::size_t from, std::size_t count) {
        const std::size_t first = std::min(count, size() - from);
        return {iovec{&bytes_[from], first}, iovec{bytes_.data(), count - first}};
    }

    std::vector<std::byte> bytes_;
    std::size_t start_ = 0;
    std::size_t fill_ = 0;
};

} // namespace

struct SocketService {
    int descriptor;
    std::size_t ringSize;
    SocketStatus status = SocketStatus::Open;
    int error = 0;
};

struct SocketConnection {
    int descriptor;
    sockaddr_in peer;
    Ring in, out;
    SocketService* service = nullptr;
    SocketStatus status = SocketStatus::Open;
    int error = 0;
    std::size_t pending = 0; // of the output, what Socket_TryFlush wants sent
};

namespace {

constexpr std::size_t maxServices = 10, maxConnections = 100;
constexpr std::size_t lengthSize = 4;              // in front of texts and objects
constexpr std::size_t portionSize = 65536;         // in which memory grows for what a peer has announced
constexpr std::chrono::milliseconds slice = 1s;    // a noted signal is served within it
constexpr std::chrono::milliseconds patience = 5s; // of a dropped connection whose peer takes nothing

constinit Lasting<std::vector<SocketService*>> services;
constinit Lasting<std::vector<SocketConnection*>> connections;

bool IsOpen(const SocketConnection* connection) {
    return connection && connection->descriptor >= 0;
}

void CloseDescriptor(int& descriptor) {
    if (descriptor >= 0) close(std::exchange(descriptor, -1));
}

void End(SocketConnection& connection) {
    connection.status = SocketStatus::Ended;
    CloseDescriptor(connection.descriptor);
}

// Waits for an event, at most a slice. Descriptor -1 only lets the time pass.
void Wait(int descriptor, short events, std::chrono::milliseconds limit = slice) {
    pollfd entry{descriptor, events, 0};
    poll(&entry, 1, static_cast<int>(std::min(limit, slice).count()));
    Processe_ServeSignals();
}

bool SetOption(const SocketConnection* connection, int level, int option, const void* value, socklen_t size) {
    return IsOpen(connection) && setsockopt(connection->descriptor, level, option, value, size) == 0;
}

bool IsTemporary(int error) {
    return error == EAGAIN || error == EWOULDBLOCK || error == EINTR;
}

// The system's call for a single part is the cheaper one.
ssize_t Transfer(int descriptor, std::array<iovec, 3> parts, int flags, auto single, auto several) {
    const auto empty = std::ranges::remove(parts, std::size_t{0}, &iovec::iov_len);
    msghdr message{};
    message.msg_iov = parts.data();
    message.msg_iovlen = parts.size() - empty.size();
    return message.msg_iovlen == 1 ? single(descriptor, parts[0].iov_base, parts[0].iov_len, flags)
                                   : several(descriptor, &message, flags);
}

// What a transfer reported, noted in the connection. Answers the bytes transferred.
std::size_t NoteTransfer(SocketConnection& connection, ssize_t result) {
    connection.error = result < 0 ? errno : 0;
    if (result < 0 && !IsTemporary(connection.error)) End(connection);
    return result > 0 ? static_cast<std::size_t>(result) : 0;
}

// One attempt that never waits: into the buffer, then into the ring, which has to be empty when there is a
// buffer. Answers the bytes in the buffer.
std::size_t Receive(SocketConnection& connection, std::span<std::byte> buffer = {}) {
    if (!IsOpen(&connection) || (buffer.empty() && connection.in.space() == 0)) return 0;
    const Parts free = connection.in.free();
    const ssize_t result = Transfer(
        connection.descriptor, {iovec{buffer.data(), buffer.size()}, free[0], free[1]}, 0, recv, recvmsg);
    const std::size_t count = NoteTransfer(connection, result);
    if (result == 0) {
        connection.error = ECONNRESET;
        End(connection);
    }
    const std::size_t direct = std::min(count, buffer.size());
    connection.in.added(count - direct);
    return direct;
}

// One attempt that never waits: what the ring holds, then the bytes. Answers how many of these have gone.
std::size_t Send(SocketConnection& connection, std::span<const std::byte> bytes = {}) {
    const std::size_t buffered = connection.out.fill();
    if (!IsOpen(&connection) || buffered + bytes.size() == 0) return 0;
    const Parts filled = connection.out.filled();
    const iovec rest{const_cast<std::byte*>(bytes.data()), bytes.size()};
    const std::size_t count =
        NoteTransfer(connection, Transfer(connection.descriptor, {filled[0], filled[1], rest}, MSG_NOSIGNAL,
                                          send, sendmsg));
    connection.pending -= std::min(count, connection.pending);
    connection.out.drop(std::min(count, buffered));
    return count - std::min(count, buffered);
}

void Flush(SocketConnection& connection, std::chrono::nanoseconds limit) {
    std::optional<std::chrono::steady_clock::time_point> stuckSince;
    while (connection.out.fill() > 0 && IsOpen(&connection)) {
        const std::size_t before = connection.out.fill();
        Send(connection);
        if (connection.out.fill() < before) {
            stuckSince.reset();
            continue;
        }
        const auto now = std::chrono::steady_clock::now();
        if (now - stuckSince.value_or(now) >= limit) return;
        if (!stuckSince) stuckSince = now;
        Wait(connection.descriptor, POLLOUT);
    }
}

// Exactly as many bytes, waiting for them.
bool Read(SocketConnection& connection, std::span<std::byte> buffer) {
    while (true) {
        const std::size_t count = std::min(connection.in.fill(), buffer.size());
        if (count < buffer.size() && !IsOpen(&connection)) {
            connection.in.drop(connection.in.fill());
            return false;
        }
        connection.in.copy(buffer.first(count));
        connection.in.drop(count);
        buffer = buffer.subspan(count);
        if (buffer.empty()) return true;
        buffer = buffer.subspan(Receive(connection, buffer));
        if (buffer.empty()) return true;
        if (connection.in.fill() == 0 && IsTemporary(connection.error)) Wait(connection.descriptor, POLLIN);
    }
}

// A block that a peer has announced: memory grows as the bytes arrive.
bool ReadBlock(SocketConnection& connection, std::size_t size, std::string& block) {
    block.clear();
    while (block.size() < size) {
        const std::size_t portion = std::min(size - block.size(), portionSize);
        block.resize(block.size() + portion);
        if (!Read(connection, BytesOut(&block[block.size() - portion], portion))) return false;
    }
    return true;
}

template <class T> T ReadNumber(SocketConnection& connection, bool& done) {
    std::array<std::byte, sizeof(T)> bytes{};
    Socket_ReadData(connection, bytes, done);
    return done ? LoadNumber<T>(bytes.data(), ByteOrder::BigEndian) : T{0};
}

template <class T> void WriteNumber(SocketConnection& connection, T value) {
    std::array<std::byte, sizeof(T)> bytes;
    StoreNumber(bytes.data(), value, ByteOrder::BigEndian);
    Socket_WriteData(connection, bytes);
}

int OpenSocket() {
    int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (descriptor >= FD_SETSIZE) CloseDescriptor(descriptor); // callers wait with select()
    return descriptor;
}

// Null, with the descriptor closed, when the connection can't be kept.
Owned<SocketConnection> MakeConnection(int descriptor, const sockaddr_in& peer, std::size_t ringSize) {
    const int on = 1;
    if (connections->size() >= maxConnections || descriptor >= FD_SETSIZE ||
        setsockopt(descriptor, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on) != 0) {
        close(descriptor);
        return nullptr;
    }
    auto connection = MakeOwned<SocketConnection>(descriptor, peer, Ring(ringSize), Ring(ringSize));
    connections->push_back(connection);
    return connection;
}

bool Resolve(std::string_view host, std::uint16_t port, sockaddr_in& address) {
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (getaddrinfo(std::string(UpToNul(host)).c_str(), nullptr, &wanted, &found) != 0) return false;
    std::memcpy(&address, found->ai_addr, sizeof address);
    address.sin_port = htons(port);
    freeaddrinfo(found);
    return true;
}

// As long as the system tries.
bool ConnectTo(int descriptor, const sockaddr_in& address) {
    if (connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return true;
    if (errno != EINPROGRESS && errno != EINTR) return false;
    pollfd entry{descriptor, POLLOUT, 0};
    while (poll(&entry, 1, static_cast<int>(slice.count())) <= 0) Processe_ServeSignals();
    int error = 0;
    socklen_t size = sizeof error;
    return getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
}

} // namespace

// Services.

void Free(SocketService* service) noexcept {
    for (SocketConnection* connection : *connections)
        if (connection->service == service) connection->service = nullptr;
    CloseDescriptor(service->descriptor);
    std::erase(*services, service);
    FreeRecord(service);
}

Owned<SocketService> Socket_SetupService(std::uint16_t port, std::size_t ringSize) {
    int descriptor = services->size() < maxServices ? OpenSocket() : -1;
    if (descriptor < 0) return nullptr;
    const int on = 1;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_ANY);
    if (setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0 ||
        bind(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(descriptor, 128) != 0) {
        close(descriptor);
        return nullptr;
    }
    auto service = MakeOwned<SocketService>(descriptor, ringSize);
    services->push_back(service);
    return service;
}

void Socket_CloseService(Owned<SocketService>& service) {
    service = nullptr;
}

SocketStatus Socket_GetServStatus(const SocketService* service) {
    return service ? service->status : SocketStatus::Null;
}

int Socket_GetServError(const SocketService* service) {
    return service ? service->error : 0;
}

bool Socket_WaitForRequests(SocketService& service, std::int32_t milliseconds) {
    const auto start = std::chrono::steady_clock::now();
    while (true) {
        std::vector<pollfd> entries{{service.descriptor, POLLIN, 0}};
        std::vector<SocketConnection*> members{nullptr};
        for (SocketConnection* connection : *connections) {
            if (connection->service != &service || !IsOpen(connection)) continue;
            entries.push_back({connection->descriptor, POLLIN, 0});
            members.push_back(connection);
        }
        const auto passed = std::chrono::steady_clock::now() - start;
        auto left = milliseconds < 0
                        ? slice
                        : std::chrono::ceil<std::chrono::milliseconds>(milliseconds * 1ms - passed);
        left = std::clamp(left, std::chrono::milliseconds(0), slice);
        int ready = poll(entries.data(), entries.size(), static_cast<int>(left.count()));
        Processe_ServeSignals();

        for (std::size_t i = 0; i < entries.size() && ready > 0; ++i) {
            if ((entries[i].revents & POLLNVAL) == 0) continue;
            std::fputs("Socket.RepairReadFdSet(): Removed bad file descriptor\n", stderr);
            --ready;
            if (members[i]) {
                members[i]->descriptor = -1; // closed by somebody else
                End(*members[i]);
            } else {
                service.descriptor = -1;
                service.status = SocketStatus::Ended;
                service.error = EBADF;
            }
        }
        if (ready > 0) return true;
        if (milliseconds >= 0 && std::chrono::steady_clock::now() - start >= milliseconds * 1ms) return false;
    }
}

void Socket_FillReadFdSet(const SocketService& service, FDS& set, int& highest) {
    FD_ZERO(&set.bits);
    highest = -1;
    const auto add = [&](int descriptor) {
        if (descriptor < 0) return;
        FD_SET(descriptor, &set.bits);
        highest = std::max(highest, descriptor);
    };
    add(service.descriptor);
    for (const SocketConnection* connection : *connections)
        if (connection->service == &service) add(connection->descriptor);
}

// Connections.

void Free(SocketConnection* connection) noexcept {
    Flush(*connection, patience);
    End(*connection);
    std::erase(*connections, connection);
    FreeRecord(connection);
}

Owned<SocketConnection> Socket_AcceptConn(SocketService& service) {
    pollfd caller{service.descriptor, POLLIN, 0};
    if (poll(&caller, 1, 0) == 0) return nullptr; // much cheaper than to accept nobody
    sockaddr_in peer{};
    socklen_t size = sizeof peer;
    const int descriptor =
        accept4(service.descriptor, reinterpret_cast<sockaddr*>(&peer), &size, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (descriptor >= 0) {
        auto connection = MakeConnection(descriptor, peer, service.ringSize);
        Socket_AddConnectionToService(connection, &service);
        return connection;
    }
    // Other failures are those of one caller or of the moment; the next ones shall still be accepted.
    if (errno == EBADF || errno == EINVAL || errno == ENOTSOCK || errno == EOPNOTSUPP) {
        service.error = errno;
        service.status = SocketStatus::Ended;
        CloseDescriptor(service.descriptor);
    }
    return nullptr;
}

Owned<SocketConnection> Socket_Connect(std::string_view host, std::uint16_t port, std::size_t ringSize) {
    sockaddr_in address{};
    if (connections->size() >= maxConnections || !Resolve(host, port, address)) return nullptr;
    int descriptor = OpenSocket();
    if (descriptor < 0) return nullptr;
    if (ConnectTo(descriptor, address)) return MakeConnection(descriptor, address, ringSize);
    close(descriptor);
    return nullptr;
}

void Socket_CloseConn(Owned<SocketConnection>& connection) {
    Socket_FlushConn(connection);
    connection = nullptr;
}

void Socket_CloseConnWithoutFlush(Owned<SocketConnection>& connection) {
    if (connection) End(*connection);
    connection = nullptr;
}

SocketStatus Socket_GetConnStatus(const SocketConnection* connection) {
    return connection ? connection->status : SocketStatus::Null;
}

int Socket_GetConnError(const SocketConnection* connection) {
    return connection ? connection->error : 0;
}

void Socket_GetErrorString(int error, TextOut text) {
    const char* description = strerrordesc_np(error);
    text.set(description ? description : std::to_string(error));
}

// Whoever calls one of this machine's addresses from here comes from that address, or from the loopback net.
bool Socket_IsLocalPeer(const SocketConnection* connection) {
    sockaddr_in own{};
    socklen_t size = sizeof own;
    if (!IsOpen(connection) ||
        getsockname(connection->descriptor, reinterpret_cast<sockaddr*>(&own), &size) != 0)
        return false;
    const in_addr_t peer = connection->peer.sin_addr.s_addr;
    return peer == own.sin_addr.s_addr || ntohl(peer) >> 24 == IN_LOOPBACKNET;
}

void Socket_GetConnectedHost(const SocketConnection* connection, TextOut host) {
    char name[NI_MAXHOST] = "";
    if (connection)
        getnameinfo(reinterpret_cast<const sockaddr*>(&connection->peer), sizeof connection->peer, name,
                    sizeof name, nullptr, 0, 0);
    host.set(name);
}

bool Socket_SetNoDelay(SocketConnection* connection, bool on) {
    const int value = on;
    return SetOption(connection, IPPROTO_TCP, TCP_NODELAY, &value, sizeof value);
}

bool Socket_SetCloseOnExec(SocketConnection* connection, bool on) {
    const int flags = IsOpen(connection) ? fcntl(connection->descriptor, F_GETFD) : -1;
    return flags >= 0 &&
           fcntl(connection->descriptor, F_SETFD, on ? flags | FD_CLOEXEC : flags & ~FD_CLOEXEC) == 0;
}

bool Socket_SetLinger(SocketConnection* connection, bool on, std::uint32_t seconds) {
    const linger value{on, static_cast<int>(seconds)};
    return SetOption(connection, SOL_SOCKET, SO_LINGER, &value, sizeof value);
}

bool Socket_EndWhenSilent(SocketConnection* connection, std::uint32_t seconds) {
    // The peer is asked when nothing has come for half of the time, and what it is sent has to be taken.
    const std::uint32_t idle = std::max(seconds / 2, 1U), interval = 1, limit = seconds * 1000;
    return SetOption(connection, IPPROTO_TCP, TCP_KEEPIDLE, &idle, sizeof idle) &&
           SetOption(connection, IPPROTO_TCP, TCP_KEEPINTVL, &interval, sizeof interval) &&
           SetOption(connection, IPPROTO_TCP, TCP_USER_TIMEOUT, &limit, sizeof limit);
}

void Socket_AddConnectionToService(SocketConnection* connection, SocketService* service) {
    if (service && IsOpen(connection)) connection->service = service;
}

// Buffers.

std::size_t Socket_InBufferSize(const SocketConnection* connection) {
    return connection ? connection->in.size() : 0;
}

std::size_t Socket_FastAvailable(const SocketConnection& connection) {
    return connection.in.fill();
}

BytesIn Socket_Look(const SocketConnection& connection) {
    return connection.in.first();
}

std::size_t Socket_OutBufferFill(const SocketConnection* connection) {
    return connection ? connection->out.fill() : 0;
}

std::size_t Socket_OutBufferFree(const SocketConnection* connection) {
    return connection ? connection->out.space() : 0;
}

std::size_t Socket_Capacity(const SocketConnection& connection) {
    return connection.out.space();
}

std::size_t Socket_SendBufferFill(const SocketConnection* connection) {
    int unsent = 0;
    if (!IsOpen(connection) || ioctl(connection->descriptor, SIOCOUTQ, &unsent) != 0) return 0;
    return static_cast<std::size_t>(unsent);
}

void Socket_GetOutBufferSize(const SocketConnection* connection, std::size_t& ringSize,
                             std::size_t& socketSize) {
    ringSize = connection ? connection->out.size() : 0;
    int reported = 0;
    socklen_t size = sizeof reported;
    if (!IsOpen(connection) ||
        getsockopt(connection->descriptor, SOL_SOCKET, SO_SNDBUF, &reported, &size) != 0)
        reported = 0;
    socketSize = static_cast<std::size_t>(reported) / 2; // the system counts its own administration too
}

bool Socket_SetOutBufferSize(SocketConnection& connection, std::size_t ringSize, std::size_t socketSize) {
    bool done = true;
    if (socketSize > 0 && IsOpen(&connection)) {
        const int wanted =
            static_cast<int>(std::min<std::size_t>(socketSize, std::numeric_limits<int>::max()));
        SetOption(&connection, SOL_SOCKET, SO_SNDBUF, &wanted, sizeof wanted);
        std::size_t oldRing = 0, actual = 0;
        Socket_GetOutBufferSize(&connection, oldRing, actual);
        done = actual == socketSize;
    }
    if (ringSize == 0) return done;
    if (connection.out.fill() >= ringSize) return false;
    std::vector<std::byte> buffered(connection.out.fill());
    connection.out.copy(buffered);
    connection.out = Ring(ringSize);
    connection.out.put(buffered);
    return done;
}

// Receiving.

std::size_t Socket_Available(SocketConnection& connection) {
    Receive(connection);
    return connection.in.fill();
}

bool Socket_WaitAvailable(SocketConnection& connection, std::size_t count, std::int32_t& millisecondsLeft) {
    if (millisecondsLeft < 0) return false;
    if (connection.in.fill() >= count || Socket_Available(connection) >= count) return true;
    const auto end = std::chrono::steady_clock::now() + millisecondsLeft * 1ms;
    for (std::chrono::milliseconds left(millisecondsLeft); left > 0ms;) {
        // A full ring, or a connection that has ended, gets nothing more: only the time passes.
        Wait(connection.in.space() > 0 ? connection.descriptor : -1, POLLIN, left);
        left = std::chrono::round<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        if (Socket_Available(connection) >= count) {
            millisecondsLeft = static_cast<std::int32_t>(std::max(left, 0ms).count());
            return true;
        }
    }
    millisecondsLeft = -1;
    return false;
}

void Socket_ReadData(SocketConnection& connection, BytesOut buffer, bool& done) {
    if (!buffer.empty()) done = Read(connection, buffer);
}

std::uint8_t Socket_ReadBoolean(SocketConnection& connection, bool& done) {
    return ReadNumber<std::uint8_t>(connection, done);
}

char Socket_ReadChar(SocketConnection& connection, bool& done) {
    return static_cast<char>(ReadNumber<std::uint8_t>(connection, done));
}

std::int32_t Socket_ReadShort(SocketConnection& connection, bool& done) {
    return ReadNumber<std::int16_t>(connection, done);
}

std::int32_t Socket_ReadInteger(SocketConnection& connection, bool& done) {
    return ReadNumber<std::int32_t>(connection, done);
}

std::uint32_t Socket_ReadCardinal(SocketConnection& connection, bool& done) {
    return ReadNumber<std::uint32_t>(connection, done);
}

std::int64_t Socket_ReadInt64(SocketConnection& connection, bool& done) {
    return ReadNumber<std::int64_t>(connection, done);
}

std::uint64_t Socket_ReadCard64(SocketConnection& connection, bool& done) {
    return ReadNumber<std::uint64_t>(connection, done);
}

double Socket_ReadReal(SocketConnection& connection, bool& done) {
    std::array<std::uint8_t, 8> bytes{};
    Socket_ReadData(connection, bytes, done);
    IEEEreal_SetByteSex(IEEEByteSex::BigEndian);
    return done ? IEEEreal_GetIEEE64(bytes.data(), 0) : 0.0;
}

void Socket_ReadString(SocketConnection& connection, TextOut text, bool& done) {
    const std::int32_t announced = Socket_ReadInteger(connection, done);
    std::size_t rest = static_cast<std::size_t>(std::max(announced, 0));
    std::string kept;
    if (done) done = ReadBlock(connection, std::min(rest, text.capacity()), kept);
    text.set(done ? std::string_view(kept) : "");

    std::string dropped;
    for (rest -= std::min(rest, text.capacity()); done && rest > 0; rest -= dropped.size())
        done = ReadBlock(connection, std::min(rest, portionSize), dropped);
}

bool Socket_ReadTerminatedLine(SocketConnection& connection, char terminator, TextOut line) {
    const std::size_t available = Socket_Available(connection);
    std::size_t length = 0;
    while (length < available && connection.in.at(length) != terminator) ++length;
    const bool whole = length < available;
    if (!whole && connection.in.space() == 0) End(connection); // its terminator can never arrive
    if (available == 0 || (!whole && IsOpen(&connection))) {
        line.set("");
        return false;
    }
    std::string text(std::min(length, line.capacity()), '\0');
    connection.in.copy(BytesOut(text));
    connection.in.drop(length + whole);
    line.set(text);
    return true;
}

bool Socket_ReadLine(SocketConnection& connection, TextOut line) {
    return Socket_ReadTerminatedLine(connection, '\n', line);
}

bool Socket_ObjectAvailable(SocketConnection& connection, std::size_t& length) {
    length = 0;
    const std::size_t available = Socket_Available(connection);
    if (available < lengthSize) return false;
    std::array<std::byte, lengthSize> bytes;
    connection.in.copy(BytesOut(bytes));
    const auto announced = LoadNumber<std::int32_t>(bytes.data(), ByteOrder::BigEndian);
    if (announced < 0 || lengthSize + static_cast<std::size_t>(announced) > connection.in.capacity()) {
        End(connection);
        return false;
    }
    length = static_cast<std::size_t>(announced);
    return available >= lengthSize + length;
}

bool Socket_ReadObject(SocketConnection& connection, std::string& object) {
    bool done = false;
    const std::int32_t announced = Socket_ReadInteger(connection, done);
    if (announced < 0) End(connection);
    return done && announced >= 0 && ReadBlock(connection, static_cast<std::size_t>(announced), object);
}

// Sending.

void Socket_WriteData(SocketConnection& connection, BytesIn bytes) {
    std::span<const std::byte> rest = bytes;
    while (rest.size() > connection.out.space() && IsOpen(&connection)) {
        const std::size_t before = rest.size() + connection.out.fill();
        rest = rest.subspan(Send(connection, rest));
        if (rest.size() + connection.out.fill() == before) Wait(connection.descriptor, POLLOUT);
    }
    if (IsOpen(&connection)) connection.out.put(rest);
}

void Socket_WriteBoolean(SocketConnection& connection, std::uint8_t value) {
    WriteNumber(connection, value);
}

void Socket_WriteChar(SocketConnection& connection, char value) {
    WriteNumber(connection, static_cast<std::uint8_t>(value));
}

void Socket_WriteShort(SocketConnection& connection, std::int32_t value) {
    WriteNumber(connection, static_cast<std::int16_t>(value));
}

void Socket_WriteInteger(SocketConnection& connection, std::int32_t value) {
    WriteNumber(connection, value);
}

void Socket_WriteCardinal(SocketConnection& connection, std::uint32_t value) {
    WriteNumber(connection, value);
}

void Socket_WriteInt64(SocketConnection& connection, std::int64_t value) {
    WriteNumber(connection, value);
}

void Socket_WriteCard64(SocketConnection& connection, std::uint64_t value) {
    WriteNumber(connection, value);
}

void Socket_WriteReal(SocketConnection& connection, double value) {
    std::array<std::uint8_t, 8> bytes{};
    IEEEreal_SetByteSex(IEEEByteSex::BigEndian);
    IEEEreal_PutIEEE64(bytes.data(), 0, value);
    Socket_WriteData(connection, bytes);
}

void Socket_WriteString(SocketConnection& connection, std::string_view text) {
    Socket_WriteObject(connection, UpToNul(text));
}

void Socket_WriteLine(SocketConnection& connection, std::string_view text) {
    Socket_WriteData(connection, UpToNul(text));
    Socket_WriteChar(connection, '\n');
}

void Socket_WriteObject(SocketConnection& connection, BytesIn object) {
    Socket_WriteInteger(connection, static_cast<std::int32_t>(object.size()));
    Socket_WriteData(connection, object);
}

void Socket_FlushConn(SocketConnection* connection) {
    if (connection) Flush(*connection, std::chrono::years(100));
}

bool Socket_TryFlush(SocketConnection* connection) {
    if (!connection) return true;
    connection->pending = connection->out.fill();
    Send(*connection);
    return connection->out.fill() == 0;
}

void Socket_DoTransmit() {
    for (SocketConnection* connection : *connections) {
        if (connection->pending > 0) Send(*connection);
        Receive(*connection);
    }
}

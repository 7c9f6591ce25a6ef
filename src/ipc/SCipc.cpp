#include "ipc/SCipc.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/process/BSysInfo.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <ctime>
#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>
#include <vector>

constinit std::uint8_t SCipc_scipcError = scipcNone;

namespace {

// One end of a named pipe. Commands that this process starts don't inherit it.
class End {
public:
    End() = default;
    End(const std::string& path, int flags)
        : descriptor_(open(path.c_str(), flags | O_CLOEXEC | O_NOFOLLOW, 0)) {} // 0: nobody opens a lock
    End(End&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
    End& operator=(End&& other) noexcept {
        if (this != &other) shut(std::exchange(other.descriptor_, -1));
        return *this;
    }
    ~End() { shut(-1); }

    explicit operator bool() const { return descriptor_ >= 0; }
    int descriptor() const { return descriptor_; }
    void waitFromNowOn() const { fcntl(descriptor_, F_SETFL, 0); }

private:
    void shut(int next) {
        if (const int old = std::exchange(descriptor_, next); old >= 0) close(old);
    }
    int descriptor_ = -1;
};

constexpr std::size_t mostClients = 100;

} // namespace

struct SCipcService {
    std::string id;
    int pid; // of the process that made it
    End high{}, low{};
    unsigned highInARow = 0;
    std::array<int, mostClients> clients{}; // their pids; 0 is free
};

struct SCipcConnection {
    std::string id;
    int pid = 0; // whose answers it reads
    End high{}, low{}, answers{};
    bool isBroken = false;
};

namespace {

constexpr std::size_t idLength = 9, lengthSize = 2;
constexpr unsigned highInTurn = 5, mostHighInARow = 10;
constexpr int slice = 1000;               // ms; a noted signal is served within it
constexpr std::int64_t longestSetup = 60; // s; a lock that is older was left by a crash

struct State {
    std::vector<SCipcService*> services;
    std::vector<SCipcConnection*> connections;
    int finalizing = 0; // the process that calls SCipc_Finalize at its exit
    void (*noRequestHandler)() = nullptr;
};
constinit Lasting<State> state;

bool Fail(std::uint8_t code) {
    Messages_Error("SCipc", code);
    SCipc_scipcError = code;
    return false;
}

template <class T> bool Exists(const T* endpoint) {
    SCipc_scipcError = scipcNone;
    return endpoint || Fail(scipcNull);
}

// A forked process has to install it again.
void FinalizeAtExit() {
    if (std::exchange(state->finalizing, getpid()) != getpid())
        Processe_InstallTerminationProcedure(SCipc_Finalize);
}

// ---- Files ----------------------------------------------------------------------------------------

std::string PathOf(std::string_view id, std::string_view suffix) {
    return DirAcces_IncludeSpecialPath(SpecialPath::Data, "scipc").append("/").append(id).append(suffix);
}

std::string AnswersOf(std::string_view id, int pid) {
    return PathOf(id, SPrintf_Format("%05d", pid));
}

// In place of one that a killed process left, with what was still in it.
End MakeFifo(const std::string& path) {
    unlink(path.c_str());
    // Whoever runs a program here may use it, whatever the umask says.
    const bool made = mkfifo(path.c_str(), 0666) == 0 && chmod(path.c_str(), 0666) == 0;
    return made ? End(path, O_RDWR) : End();
}

// ---- Transfer -------------------------------------------------------------------------------------

void PutNumber(std::string& bytes, std::size_t value, std::size_t size) {
    for (; size > 0; --size, value >>= 8) bytes += static_cast<char>(value);
}

std::size_t GetNumber(std::string_view bytes) {
    std::size_t value = 0;
    for (std::size_t i = bytes.size(); i-- > 0;) value = value << 8 | static_cast<unsigned char>(bytes[i]);
    return value;
}

// A pipe that is read, and how to see that its writer has gone: this process holds the pipe open itself.
struct Source {
    int pipe;
    int queue = -1; // one that the writer reads while it lives
    int pid = 0;    // or its process

    bool hasBytes() const {
        pollfd end{pipe, POLLIN, 0};
        return poll(&end, 1, 0) > 0;
    }

    bool waitForBytes() const {
        while (true) {
            std::array<pollfd, 2> ends{pollfd{pipe, POLLIN, 0}, pollfd{queue, 0, 0}};
            const int ready = poll(ends.data(), ends.size(), slice);
            if (ends[0].revents != 0 && ready > 0) return true;
            const bool isGone = ready > 0 || (ready == 0 && pid != 0 && !Processe_IsAlive(pid));
            if (isGone) return hasBytes(); // it may have written until the end
            Processe_ServeSignals();
        }
    }

    bool read(std::size_t size, std::string& bytes) const {
        bytes.assign(size, '\0');
        for (std::size_t done = 0; done < size;) {
            if (!waitForBytes()) return false;
            const ssize_t count = ::read(pipe, &bytes[done], size - done);
            if (count == 0 || (count < 0 && errno != EINTR)) return false;
            if (count > 0) done += static_cast<std::size_t>(count);
        }
        return true;
    }
};

bool Write(const End& end, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t count = ::write(end.descriptor(), bytes.data(), bytes.size());
        if (count < 0 && errno != EINTR) return false;
        if (count > 0) bytes.remove_prefix(static_cast<std::size_t>(count));
        if (!bytes.empty()) Processe_ServeSignals(); // one has cut the write short
    }
    return true;
}

// Until the longest request fits into the queue, so that writing it doesn't wait half-way: a client that is
// killed then would leave a part, and the next request would be taken for the rest of it.
bool WaitForRoom(const End& queue) {
    constexpr int mostQueued = 16384; // of 65536 bytes, which are used in pages
    for (int queued = 0; ioctl(queue.descriptor(), FIONREAD, &queued) == 0 && queued > mostQueued;) {
        pollfd end{queue.descriptor(), 0, 0}; // reports only that nobody reads it any more
        if (poll(&end, 1, 1) > 0) return false;
        Processe_ServeSignals();
    }
    return true;
}

bool WriteRequest(const End& queue, std::string_view message) {
    while (flock(queue.descriptor(), LOCK_EX) != 0) {
        if (errno != EINTR) return false;
        Processe_ServeSignals();
    }
    const bool written = WaitForRoom(queue) && Write(queue, message);
    flock(queue.descriptor(), LOCK_UN);
    return written;
}

// ---- The service ----------------------------------------------------------------------------------

// Opened for each answer, as a client may have made a new pipe since its last request.
bool Answer(const SCipcService& service, int pid, std::string_view bytes) {
    const End answers(AnswersOf(service.id, pid), O_WRONLY | O_NONBLOCK);
    if (!answers) return false;
    answers.waitFromNowOn();
    std::string message;
    PutNumber(message, bytes.size(), lengthSize);
    if (Write(answers, message.append(bytes))) return true;
    return errno == EPIPE ? false : Fail(scipcNotWritten); // a client may always go
}

void SayGoodbye(const SCipcService& service, int pid) {
    const End answers(AnswersOf(service.id, pid), O_WRONLY | O_NONBLOCK);
    if (answers) Write(answers, std::string(lengthSize, '\0'));
}

int NextQueue(SCipcService& service) {
    std::array<pollfd, 2> queues{pollfd{service.high.descriptor(), POLLIN, 0},
                                 pollfd{service.low.descriptor(), POLLIN, 0}};
    while (poll(queues.data(), queues.size(), slice) <= 0) Processe_ServeSignals();
    const bool hasHigh = queues[0].revents != 0, hasLow = queues[1].revents != 0;
    const bool takesHigh = hasHigh && (service.highInARow < highInTurn || !hasLow);
    service.highInARow = takesHigh && service.highInARow < mostHighInARow ? service.highInARow + 1 : 0;
    return queues[takesHigh ? 0 : 1].fd;
}

bool TakeRequest(int queue, int& pid, std::string& request) {
    const std::size_t pidSize = BSysInfo_PIDSize();
    std::string header;
    if (!Source{queue}.read(pidSize + lengthSize, header)) return false;
    pid = static_cast<int>(GetNumber(header.substr(0, pidSize)));
    return Source{.pipe = queue, .pid = pid}.read(GetNumber(header.substr(pidSize)), request);
}

bool FindClient(SCipcService& service, int pid, std::size_t& client) {
    auto& clients = service.clients;
    auto found = std::find(clients.begin(), clients.end(), pid);
    if (found == clients.end()) {
        found = std::find_if(clients.begin(), clients.end(),
                             [](int other) { return other == 0 || !Processe_IsAlive(other); });
        if (found == clients.end()) {
            SayGoodbye(service, pid);
            return false;
        }
        *found = pid;
    }
    client = static_cast<std::size_t>(found - clients.begin());
    return true;
}

void Finish(SCipcService& service) {
    if (!service.high) return;
    if (service.pid == getpid()) {
        unlink(PathOf(service.id, ".H").c_str());
        unlink(PathOf(service.id, ".L").c_str());
        for (const int pid : service.clients) {
            if (pid != 0) SayGoodbye(service, pid);
        }
    }
    service.high = {};
    service.low = {};
}

// ---- Its clients ----------------------------------------------------------------------------------

bool Connect(SCipcConnection& connection, unsigned retries) {
    connection.pid = getpid();
    // Answers would go to the process that has the number's low bytes.
    if (static_cast<std::size_t>(connection.pid) >> (8 * BSysInfo_PIDSize()) != 0)
        return Fail(scipcNoAnswerPipe);
    while (true) { // they can be opened only while somebody reads them
        connection.high = End(PathOf(connection.id, ".H"), O_WRONLY | O_NONBLOCK);
        connection.low = End(PathOf(connection.id, ".L"), O_WRONLY | O_NONBLOCK);
        if (connection.high && connection.low) break;
        if (retries-- == 0) return Fail(scipcNoService);
        Utility_Delay(1000);
    }
    connection.high.waitFromNowOn();
    connection.low.waitFromNowOn();
    connection.answers = MakeFifo(AnswersOf(connection.id, connection.pid));
    return connection.answers || Fail(scipcNoAnswerPipe);
}

void Finish(SCipcConnection& connection) {
    if (connection.answers && connection.pid == getpid())
        unlink(AnswersOf(connection.id, connection.pid).c_str());
    connection.high = {};
    connection.low = {};
    connection.answers = {};
    connection.isBroken = true;
}

} // namespace

void Free(SCipcService* service) noexcept {
    Finish(*service);
    std::erase(state->services, service);
    FreeRecord(service);
}

void Free(SCipcConnection* connection) noexcept {
    Finish(*connection);
    std::erase(state->connections, connection);
    FreeRecord(connection);
}

void SCipc_Finalize() {
    for (SCipcConnection* connection : state->connections) Finish(*connection);
    for (SCipcService* service : state->services) Finish(*service);
}

Owned<SCipcService> SCipc_ConnectToClient(std::string_view id) {
    SCipc_scipcError = scipcNone;
    id = id.substr(0, idLength);
    const std::string directory = DirAcces_IncludeSpecialPath(SpecialPath::Data, "scipc");
    if (!DirAcces_Access(directory, AccessMode::Exists) && !DirAcces_RecursiveMkDir(directory, 0777)) {
        Fail(scipcNoQueue);
        return nullptr;
    }
    const std::string lock = PathOf(id, ".K"), highPath = PathOf(id, ".H");
    const std::int64_t lockedAt = DirAcces_LastModified(lock);
    if (lockedAt >= 0 && std::time(nullptr) - lockedAt > longestSetup) unlink(lock.c_str());
    const End guard(lock, O_RDONLY | O_CREAT | O_EXCL);
    if (!guard) {
        SCipc_scipcError = scipcServed;
        return nullptr;
    }
    auto service = MakeOwned<SCipcService>(std::string(id), getpid());
    if (End(highPath, O_WRONLY | O_NONBLOCK)) { // somebody reads it
        SCipc_scipcError = scipcServed;
    } else { // clients that find the high queue find both
        service->low = MakeFifo(PathOf(id, ".L"));
        service->high = MakeFifo(highPath);
        if (!service->low || !service->high) Fail(scipcNoQueue);
    }
    unlink(lock.c_str());
    if (SCipc_scipcError != scipcNone) return nullptr;
    state->services.push_back(service);
    FinalizeAtExit();
    return service;
}

bool SCipc_GetRequest(SCipcService* service, std::string& request, std::size_t& client) {
    request.clear();
    client = npos;
    if (!Exists(service)) return false;
    if (service->pid != getpid()) {
        SCipc_scipcError = scipcServed;
        return false;
    }
    if (state->noRequestHandler && !SCipc_RequestsPending(service)) state->noRequestHandler();
    int pid = 0;
    while (!TakeRequest(NextQueue(*service), pid, request) || !FindClient(*service, pid, client)) {
    }
    return true;
}

bool SCipc_AnswerRequest(SCipcService* service, std::size_t client, BytesIn bytes) {
    if (!Exists(service)) return false;
    if (client >= mostClients) return Fail(scipcNoSuchClient);
    if (bytes.empty() || bytes.size() > SCipc_maxAnswer) return Fail(scipcNotWritten);
    return Answer(*service, service->clients[client],
                  {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

void SCipc_DefineNoRequestHandler(void (*handler)()) {
    state->noRequestHandler = handler;
}

int SCipc_NrOfRequestsPending(const SCipcService* service) {
    if (!Exists(service)) return 0;
    return int{Source{service->high.descriptor()}.hasBytes()} +
           int{Source{service->low.descriptor()}.hasBytes()};
}

bool SCipc_RequestsPending(const SCipcService* service) {
    return SCipc_NrOfRequestsPending(service) > 0;
}

void SCipc_GetFds(const SCipcService* service, int& high, int& low) {
    high = low = -1;
    if (!Exists(service)) return;
    high = service->high.descriptor();
    low = service->low.descriptor();
}

void SCipc_ServerShutdown(Owned<SCipcService>& service) {
    if (Exists(service.get())) service = nullptr;
}

Owned<SCipcConnection> SCipc_ConnectToServer(std::string_view id, unsigned retries) {
    SCipc_scipcError = scipcNone;
    auto connection = MakeOwned<SCipcConnection>(std::string(id.substr(0, idLength)));
    if (!Connect(*connection, retries)) return nullptr;
    state->connections.push_back(connection);
    FinalizeAtExit();
    return connection;
}

bool SCipc_SendRequest(SCipcConnection* connection, SCipcPriority priority, BytesIn request) {
    if (!Exists(connection)) return false;
    const std::string_view bytes(reinterpret_cast<const char*>(request.data()), request.size());
    if (bytes.size() > SCipc_maxRequest) {
        std::string text;
        Messages_GetMsg("SCipc", 1, text);
        Messages_SupplyAdditionalInfo(text + " " + std::to_string(GetNumber(bytes.substr(0, 4))));
        Messages_GetMsg("SCipc", 2, text);
        Messages_SupplyAdditionalInfo(text + " " + std::to_string(bytes.size()));
        return Fail(scipcTooLong);
    }
    if (connection->isBroken) return false;
    if (connection->pid != getpid()) { // a forked process needs answers, and locks, of its own
        if (!Connect(*connection, 0)) return false;
        FinalizeAtExit();
    }
    std::string message;
    PutNumber(message, static_cast<std::size_t>(connection->pid), BSysInfo_PIDSize());
    PutNumber(message, bytes.size(), lengthSize);
    message += bytes;
    if (WriteRequest(priority == SCipcPriority::High ? connection->high : connection->low, message))
        return true;
    connection->isBroken = true;
    return Fail(scipcNotWritten);
}

bool SCipc_ReadAnswer(SCipcConnection* connection, std::string& answer) {
    answer.clear();
    if (!Exists(connection) || connection->isBroken) return false;
    const Source source{.pipe = connection->answers.descriptor(), .queue = connection->high.descriptor()};
    std::string length;
    if (source.read(lengthSize, length) && GetNumber(length) > 0 && source.read(GetNumber(length), answer))
        return true;
    answer.clear();
    connection->isBroken = true;
    return Fail(scipcNoAnswer);
}

bool SCipc_SendRequestWithAnswer(SCipcConnection* connection, SCipcPriority priority, BytesIn request,
                                 std::string& answer) {
    answer.clear();
    return SCipc_SendRequest(connection, priority, request) && SCipc_ReadAnswer(connection, answer);
}

FileIO SCipc_AnswerHandle(const SCipcConnection* connection) {
    return Exists(connection) ? FileIO_IntToFile(connection->answers.descriptor()) : FileIO_Nil();
}

void SCipc_ClientShutdown(Owned<SCipcConnection>& connection) {
    if (Exists(connection.get())) connection = nullptr;
}

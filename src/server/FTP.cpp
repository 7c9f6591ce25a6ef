#include "server/FTP.h"

#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "containers/streams/InputStream.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdint>
#include <cstring>
#include <ftplib.h>
#include <poll.h>
#include <string>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

// Commands and answers between the server and the child: a byte, and a text with its length in front. The
// data of an opened file follow as texts; an empty one is the end.
namespace {

enum class Command : char { Ask = 'A', Size = 'S', Open = 'O', Get = 'G' };
enum class Answer : char { Done = 'D', NotConnected = 'C', Refused = 'R', Failed = 'F' };

constexpr std::chrono::duration<int, std::milli> passTime{10};
constexpr std::uint32_t blockSize = 65536;
constexpr std::uint32_t brokenOff = 0xFFFFFFFF; // in place of a length
constexpr std::size_t worthDraining = 16 << 20; // more than that is faster fetched on a new connection

bool IsClean(std::string_view text) {
    return std::ranges::none_of(text, [](unsigned char c) { return c < 32 || c == 127; });
}

// ---- The child -----------------------------------------------------------------------------------------

class Child {
public:
    explicit Child(int channel) : channel_(channel) {}

    [[noreturn]] void Run(const std::string& host, const std::string& login, const std::string& password) {
        FtpInit();
        if (FtpConnect(host.c_str(), &control_) != 1) {
            Reply(Answer::NotConnected, "");
            ::_exit(1);
        }
        if (FtpLogin(login.c_str(), password.c_str(), control_) != 1) {
            Reply(Answer::Refused, FtpLastResponse(control_));
            ::_exit(1);
        }
        Reply(Answer::Done, "");
        for (;;) Serve(static_cast<Command>(TakeByte()));
    }

private:
    void Serve(Command command) {
        char directory[1024];
        if (command == Command::Ask) {
            Reply(FtpPwd(directory, sizeof directory, control_) == 1 ? Answer::Done : Answer::Failed, "");
            return;
        }
        const std::string remote = TakeText();
        if (command == Command::Open) {
            Send(remote);
            return;
        }
        if (command == Command::Size) {
            unsigned size;
            Reply(FtpSize(remote.c_str(), &size, FTPLIB_IMAGE, control_) == 1 ? Answer::Done : Answer::Failed,
                  "");
            return;
        }
        const std::string local = TakeText();
        const char mode = TakeByte();
        Reply(FtpGet(local.c_str(), remote.c_str(), mode, control_) == 1 ? Answer::Done : Answer::Failed, "");
    }

    void Send(const std::string& path) {
        netbuf* data = nullptr;
        if (FtpAccess(path.c_str(), FTPLIB_FILE_READ, FTPLIB_IMAGE, control_, &data) != 1) {
            Reply(Answer::Failed, "");
            return;
        }
        Reply(Answer::Done, "");
        static std::array<char, blockSize> block;
        int count;
        while ((count = FtpRead(block.data(), blockSize, data)) > 0) {
            const auto length = static_cast<std::uint32_t>(count);
            Put(&length, sizeof length);
            Put(block.data(), length);
        }
        // The server's last word tells a whole file from one that broke off.
        const std::uint32_t end = FtpClose(data) == 1 && count == 0 ? 0 : brokenOff;
        Put(&end, sizeof end);
    }

    void Reply(Answer answer, const char* text) {
        const std::string message = text ? text : "";
        const auto length = static_cast<std::uint32_t>(message.size());
        Put(&answer, 1);
        Put(&length, sizeof length);
        Put(message.data(), length);
    }

    // The channel ends with the server, and the child with it.
    void Put(const void* bytes, std::size_t count) {
        for (const char* from = static_cast<const char*>(bytes); count > 0;) {
            const ssize_t sent = ::send(channel_, from, count, MSG_NOSIGNAL);
            if (sent <= 0) ::_exit(1);
            from += sent;
            count -= static_cast<std::size_t>(sent);
        }
    }
    void Take(void* bytes, std::size_t count) {
        if (count > 0 && ::recv(channel_, bytes, count, MSG_WAITALL) != static_cast<ssize_t>(count)) {
            FtpQuit(control_);
            ::_exit(0);
        }
    }
    char TakeByte() {
        char byte;
        Take(&byte, 1);
        return byte;
    }
    std::string TakeText() {
        std::uint32_t length;
        Take(&length, sizeof length);
        std::string text(length, '\0');
        Take(text.data(), length);
        return text;
    }

    const int channel_;
    netbuf* control_ = nullptr;
};

// The server's ports, board and files are none of the child's business.
void CloseOtherFiles(int channel) {
    if (channel > 3) ::syscall(SYS_close_range, 3, channel - 1, 0);
    ::syscall(SYS_close_range, channel + 1, ~0U, 0);
}

void ResetSignals() {
    for (int signal = 1; signal < NSIG; ++signal) std::signal(signal, SIG_DFL);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    std::signal(SIGINT, SIG_IGN); // the terminal's Ctrl-C is for the server
}

} // namespace

// ---- The server's side ---------------------------------------------------------------------------------

struct FTPConnection {
    int channel = -1;
    pid_t child = -1;
    FTPWaiting waiting = nullptr;
    void* context = nullptr;
    bool transferring = false;
    std::chrono::steady_clock::time_point lastPass = std::chrono::steady_clock::now();
};

struct FTPFile {
    FTPConnection* connection = nullptr;
    std::uint32_t left = 0; // of the current block
    bool ended = false;
};

namespace {

void EndChild(FTPConnection& connection) {
    if (connection.channel < 0) return;
    ::close(connection.channel);
    connection.channel = -1;
    ::kill(connection.child, SIGKILL);
    while (::waitpid(connection.child, nullptr, 0) < 0 && errno == EINTR) {
    }
}

// Whatever comes next, in passes of the waiting procedure. They go by the clock: data that trickle leave no
// silence.
bool Take(FTPConnection& connection, void* bytes, std::size_t count) {
    for (char* to = static_cast<char*>(bytes); count > 0;) {
        if (connection.channel < 0) return false;
        pollfd ready{connection.channel, POLLIN, 0};
        const int events = ::poll(&ready, 1, passTime.count());
        if (connection.waiting && std::chrono::steady_clock::now() - connection.lastPass >= passTime) {
            if (!connection.waiting(connection.context)) {
                EndChild(connection);
                return false;
            }
            connection.lastPass = std::chrono::steady_clock::now();
        }
        if (events <= 0) continue;
        const ssize_t got = ::recv(connection.channel, to, count, MSG_DONTWAIT);
        if (got < 0 && (errno == EAGAIN || errno == EINTR)) continue;
        if (got <= 0) {
            EndChild(connection);
            return false;
        }
        to += got;
        count -= static_cast<std::size_t>(got);
    }
    return true;
}

bool Ask(FTPConnection& connection, const std::string& command) {
    if (connection.channel < 0 || connection.transferring) return false;
    return ::send(connection.channel, command.data(), command.size(), MSG_NOSIGNAL) ==
           static_cast<ssize_t>(command.size());
}

Answer TakeAnswer(FTPConnection& connection, std::string& text) {
    Answer answer;
    std::uint32_t length;
    if (!Take(connection, &answer, 1) || !Take(connection, &length, sizeof length)) return Answer::Failed;
    text.resize(length);
    return Take(connection, text.data(), length) ? answer : Answer::Failed;
}

std::string Counted(std::string_view text) {
    const auto length = static_cast<std::uint32_t>(text.size());
    std::string counted(reinterpret_cast<const char*>(&length), sizeof length);
    return counted.append(text);
}

bool Execute(FTPConnection* connection, Command command, const std::string& arguments) {
    std::string text;
    return connection && Ask(*connection, static_cast<char>(command) + arguments) &&
           TakeAnswer(*connection, text) == Answer::Done;
}

bool NextBlock(FTPFile& file) {
    if (file.left > 0) return true;
    if (file.ended || !Take(*file.connection, &file.left, sizeof file.left)) return false;
    file.ended = file.left == 0 || file.left == brokenOff;
    if (file.ended) file.left = 0;
    return !file.ended;
}

std::string TextOf(std::uint32_t number) {
    std::string text;
    Messages_GetMsg("FTP", number, text);
    return text;
}

} // namespace

void Free(FTPConnection* connection) noexcept {
    if (connection->transferring) {
        EndChild(*connection);
    } else if (connection->channel >= 0) {
        ::shutdown(connection->channel, SHUT_WR); // the child says goodbye to the server
        pollfd ended{connection->channel, POLLIN, 0};
        ::poll(&ended, 1, 1000);
        EndChild(*connection);
    }
    FreeRecord(connection);
}

void Free(FTPFile* file) noexcept {
    FTPConnection& connection = *file->connection;
    std::array<char, 4096> rest;
    for (std::size_t drained = 0; NextBlock(*file);) {
        const std::size_t count = std::min<std::size_t>(file->left, rest.size());
        drained += count;
        if (drained > worthDraining) EndChild(connection);
        if (!Take(connection, rest.data(), count)) break;
        file->left -= static_cast<std::uint32_t>(count);
    }
    connection.transferring = false;
    FreeRecord(file);
}

Owned<FTPConnection> FTP_Connect(std::string_view host, std::string_view login, std::string_view password,
                                 FTPWaiting waiting, void* context, TextOut error) {
    error.set("");
    const auto fail = [&](const std::string& reason) {
        error.set(reason);
        return Owned<FTPConnection>();
    };
    if (!IsClean(host) || !IsClean(login) || !IsClean(password)) return fail(TextOf(3));

    int channels[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, channels) != 0)
        return fail(std::strerror(errno));
    const pid_t server = ::getpid();
    const pid_t child = ::fork();
    if (child == 0) {
        ResetSignals();
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (::getppid() != server) ::_exit(1);
        CloseOtherFiles(channels[1]);
        Child(channels[1]).Run(std::string(host), std::string(login), std::string(password));
    }
    const int forkError = errno;
    ::close(channels[1]);
    if (child < 0) {
        ::close(channels[0]);
        return fail(std::strerror(forkError));
    }

    Owned<FTPConnection> connection = MakeOwned<FTPConnection>(channels[0], child, waiting, context);
    std::string text;
    const Answer answer = TakeAnswer(*connection, text);
    if (answer == Answer::Done) return connection;
    text.erase(text.find_last_not_of("\r\n") + 1);
    if (answer == Answer::Refused) return fail(text.empty() ? SPrintf_Format(TextOf(2), host, login) : text);
    return fail(SPrintf_Format(TextOf(1), host));
}

bool FTP_IsConnected(FTPConnection* connection) {
    return Execute(connection, Command::Ask, "");
}

void FTP_Close(Owned<FTPConnection>& connection) {
    connection = nullptr;
}

bool FTP_HasFile(FTPConnection* connection, std::string_view path) {
    return IsClean(path) && Execute(connection, Command::Size, Counted(path));
}

Owned<FTPFile> FTP_OpenFile(FTPConnection* connection, std::string_view path) {
    if (!IsClean(path) || !Execute(connection, Command::Open, Counted(path))) return nullptr;
    connection->transferring = true;
    return MakeOwned<FTPFile>(connection);
}

bool FTP_ReadFile(FTPFile* file, BytesOut buffer) {
    if (!file) return false;
    for (std::size_t position = 0; position < buffer.size();) {
        if (!NextBlock(*file)) return false;
        const std::size_t count = std::min<std::size_t>(file->left, buffer.size() - position);
        if (!Take(*file->connection, buffer.data() + position, count)) return false;
        position += count;
        file->left -= static_cast<std::uint32_t>(count);
    }
    return true;
}

void FTP_CloseFile(Owned<FTPFile>& file) {
    file = nullptr;
}

Owned<InputStream> FTP_OpenFileStream(FTPConnection* connection, std::string_view path) {
    Owned<FTPFile> file = FTP_OpenFile(connection, path);
    if (!file) return nullptr;
    return InputStream_CreateGeneric(
        [](void* context, BytesOut buffer) { return FTP_ReadFile(static_cast<FTPFile*>(context), buffer); },
        InputStream_NoopSkip, InputStream_AlwaysAvailable,
        [](void* context) { Free(static_cast<FTPFile*>(context)); }, file.release());
}

bool FTP_Get(FTPConnection* connection, std::string_view remotePath, std::string_view localPath,
             FTPMode mode) {
    return IsClean(remotePath) && Execute(connection, Command::Get,
                                          Counted(remotePath) + Counted(localPath) + static_cast<char>(mode));
}

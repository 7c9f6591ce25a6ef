#include "ipc/SPipes.h"

#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <spawn.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <unordered_map>
#include <utility>
#include <vector>

constinit std::uint8_t SPipes_error = pipesNone;

struct SPipesAsync {
    FileIO file;
    std::vector<char> buffer;
    std::size_t fill = 0;
    bool skipsLine = false; // the rest of a line that was delivered cut
    bool atEnd = false;
};

namespace {

constexpr std::uint32_t patience = 2000; // ms that a command has after the signals before it is killed

struct Child {
    int pid = 0;
    bool isRead = false;
};

struct State {
    std::unordered_map<int, Child> children; // by the caller's end of their pipe
    std::vector<int> left;                   // closed while they still ran
};
constinit Lasting<State> state;

bool Fail(std::uint8_t code) {
    Messages_Error("SPipes", code);
    SPipes_error = code;
    return false;
}

// ---- Starting -------------------------------------------------------------------------------------

struct Pipe {
    FileIO readEnd, writeEnd;

    // No other child may hold an end, or its reader would wait for that child, too.
    bool open() {
        FileIO_Pipe(readEnd, writeEnd);
        if (!readEnd) return Fail(pipesNoPipe);
        for (const FileIO end : {readEnd, writeEnd}) fcntl(end.descriptor, F_SETFD, FD_CLOEXEC);
        return true;
    }
    void close() {
        FileIO_Close(readEnd);
        FileIO_Close(writeEnd);
    }
};

// Forgets the commands that ended after their pipes were closed.
void ReapLeft() {
    std::erase_if(state->left, [](int pid) { return waitpid(pid, nullptr, WNOHANG) != 0; });
}

// Answers the pid, or 0. The child has left this program and leads its group when this returns.
int Start(std::string_view command, FileIO input, FileIO output) {
    ReapLeft();
    std::fflush(stdout); // what the command writes comes behind what was written before
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // Also for an end that already has the right number: it is kept open then.
    if (input) posix_spawn_file_actions_adddup2(&actions, input.descriptor, STDIN_FILENO);
    if (output) posix_spawn_file_actions_adddup2(&actions, output.descriptor, STDOUT_FILENO);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
    posix_spawnattr_setpgroup(&attributes, 0);

    std::string text(UpToNul(command)), shell = "sh", option = "-c";
    std::array<char*, 4> arguments{shell.data(), option.data(), text.data(), nullptr};
    int pid = 0;
    const int error = posix_spawn(&pid, "/bin/sh", &actions, &attributes, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    posix_spawnattr_destroy(&attributes);
    if (error == 0) return pid;
    Messages_SupplyAdditionalInfo(std::strerror(error)); // a command may be too long, too
    Fail(pipesNotStarted);
    return 0;
}

// ---- Ending ---------------------------------------------------------------------------------------

Child Take(int descriptor) {
    const auto found = state->children.find(descriptor);
    if (found == state->children.end()) return {};
    const Child child = found->second;
    state->children.erase(found);
    return child;
}

void SignalGroup(const Child& child, SPipesEnding ending) {
    if (!child.isRead || child.pid == 0) return;
    ErrorLevel level; // the group may be gone already
    Processe_Kill(-child.pid, QLsignal::Term);
    Processe_Kill(-child.pid, QLsignal::Hup);
    if (ending != SPipesEnding::Kill) return;
    Utility_Delay(patience);
    Processe_Kill(-child.pid, QLsignal::Kill);
}

// Did it succeed?
bool WaitFor(const Child& child) {
    if (child.pid == 0) return Fail(pipesNoChild);
    bool failed = false;
    while (Processe_WaitPID(child.pid, true, failed) == 0) {
        if (Processe_prError != prInterrupted) return Fail(pipesNoChild);
    }
    return !failed;
}

bool End(const Child& child, SPipesEnding ending) {
    if (ending != SPipesEnding::Wait) SignalGroup(child, ending);
    return WaitFor(child);
}

bool Close(FileIO& file, SPipesEnding ending) {
    SPipes_error = pipesNone;
    const Child child = Take(file.descriptor);
    FileIO_Close(file);
    return End(child, ending);
}

bool Close(BFileIO& file, SPipesEnding ending) {
    SPipes_error = pipesNone;
    if (!file) return false;
    const Child child = Take(BFileIO_FileDesc(file));
    BFileIO_Close(file);
    const bool written = BFileIO_ioError == ioNone;
    return End(child, ending) && written;
}

// ---- Reading without waiting ----------------------------------------------------------------------

void Drop(SPipesAsync& reader, std::size_t count) {
    std::copy(reader.buffer.begin() + static_cast<std::ptrdiff_t>(count),
              reader.buffer.begin() + static_cast<std::ptrdiff_t>(reader.fill), reader.buffer.begin());
    reader.fill -= count;
}

std::size_t FindLineEnd(const SPipesAsync& reader) {
    return std::string_view(reader.buffer.data(), reader.fill).find('\n');
}

void Receive(SPipesAsync& reader) {
    if (!reader.atEnd && reader.fill < reader.buffer.size()) {
        const ssize_t count =
            read(reader.file.descriptor, &reader.buffer[reader.fill], reader.buffer.size() - reader.fill);
        if (count > 0)
            reader.fill += static_cast<std::size_t>(count);
        else
            reader.atEnd = count == 0 || (errno != EAGAIN && errno != EINTR);
    }
    if (!reader.skipsLine || reader.fill == 0) return;
    const std::size_t lineEnd = FindLineEnd(reader);
    reader.skipsLine = lineEnd == npos;
    Drop(reader, reader.skipsLine ? reader.fill : lineEnd + 1);
}

bool Close(SPipesAsync& reader, SPipesEnding ending) {
    if (state->children.contains(reader.file.descriptor)) return Close(reader.file, ending);
    FileIO_Close(reader.file);
    return false;
}

} // namespace

// ---- One direction --------------------------------------------------------------------------------

FileIO SPipes_PipeOpen(std::string_view command, FileAccessMode mode) {
    SPipes_error = pipesNone;
    Pipe pipe;
    if (!pipe.open()) return {};
    const bool isRead = mode == FileAccessMode::Read;
    const int pid = isRead ? Start(command, {}, pipe.writeEnd) : Start(command, pipe.readEnd, {});
    if (pid == 0) {
        pipe.close();
        return {};
    }
    FileIO_Close(isRead ? pipe.writeEnd : pipe.readEnd);
    const FileIO file = isRead ? pipe.readEnd : pipe.writeEnd;
    state->children[file.descriptor] = {pid, isRead};
    return file;
}

void SPipes_PipeClose(FileIO& file) {
    Close(file, SPipesEnding::Terminate);
}

bool SPipes_PipeCloseWithStatus(FileIO& file) {
    return Close(file, SPipesEnding::Wait);
}

void SPipes_PipeCloseAndKill(FileIO& file) {
    Close(file, SPipesEnding::Kill);
}

BFileIO SPipes_BPipeOpen(std::string_view command, FileAccessMode mode) {
    ErrorLevel level;
    FileIO file = SPipes_PipeOpen(command, mode);
    const BFileIO buffered = file ? BFileIO_FileDescOpen(file.descriptor, mode) : BFileIO{};
    if (file && !buffered) SPipes_PipeClose(file);
    level.End();
    return buffered;
}

void SPipes_BPipeClose(BFileIO& file) {
    Close(file, SPipesEnding::Terminate);
}

bool SPipes_BPipeCloseWithStatus(BFileIO& file) {
    return Close(file, SPipesEnding::Wait);
}

// ---- Both directions ------------------------------------------------------------------------------

void SPipes_BiPipeOpen(std::string_view command, FileIO& output, FileIO& input) {
    SPipes_error = pipesNone;
    output = input = FileIO{};
    Pipe fromChild, toChild;
    if (!fromChild.open()) return;
    const int pid = toChild.open() ? Start(command, toChild.readEnd, fromChild.writeEnd) : 0;
    if (pid == 0) {
        fromChild.close();
        toChild.close();
        return;
    }
    FileIO_Close(fromChild.writeEnd);
    FileIO_Close(toChild.readEnd);
    output = fromChild.readEnd;
    input = toChild.writeEnd;
    state->children[output.descriptor] = {pid, true};
    state->children[input.descriptor] = {pid, false};
}

void SPipes_BiPipeClose(FileIO& output, FileIO& input, SPipesEnding ending) {
    SPipes_error = pipesNone;
    Child child = Take(output.descriptor);
    if (Take(input.descriptor).pid != child.pid) child = {};
    FileIO_Close(output);
    FileIO_Close(input);
    if (ending != SPipesEnding::Leave) {
        End(child, ending);
    } else if (child.pid != 0) {
        state->left.push_back(child.pid);
        ReapLeft();
    }
}

// ---- Lines without waiting ------------------------------------------------------------------------

void Free(SPipesAsync* reader) noexcept {
    if (reader->file) Close(*reader, SPipesEnding::Terminate);
    FreeRecord(reader);
}

Owned<SPipesAsync> SPipes_AsyncPipeOpen(std::string_view command, std::size_t bufferSize) {
    return SPipes_CreateAsync(SPipes_PipeOpen(command, FileAccessMode::Read), bufferSize);
}

Owned<SPipesAsync> SPipes_AsyncFifoOpen(std::string_view path, std::size_t bufferSize) {
    return SPipes_CreateAsync(FileIO_Open(path, FileAccessMode::Read), bufferSize);
}

Owned<SPipesAsync> SPipes_CreateAsync(FileIO file, std::size_t bufferSize) {
    if (!file) return nullptr;
    fcntl(file.descriptor, F_SETFL, fcntl(file.descriptor, F_GETFL) | O_NONBLOCK);
    return MakeOwned<SPipesAsync>(file, std::vector<char>(bufferSize));
}

bool SPipes_AsyncReadLine(SPipesAsync* reader, TextOut line) {
    if (!reader) return false;
    Receive(*reader);
    const std::size_t lineEnd = FindLineEnd(*reader);
    const bool isCut = lineEnd == npos;
    if (isCut && (reader->fill == 0 || (reader->fill < reader->buffer.size() && !reader->atEnd)))
        return false;
    const std::size_t length = isCut ? reader->fill : lineEnd;
    line.set({reader->buffer.data(), length});
    Drop(*reader, isCut ? length : length + 1);
    reader->skipsLine = isCut;
    return true;
}

bool SPipes_AsyncRead(SPipesAsync* reader, BytesOut buffer) {
    if (!reader) return false;
    Receive(*reader);
    if (reader->fill < buffer.size()) {
        if (reader->atEnd) reader->fill = 0;
        return false;
    }
    std::memcpy(buffer.data(), reader->buffer.data(), buffer.size());
    Drop(*reader, buffer.size());
    return true;
}

bool SPipes_AsyncEOF(SPipesAsync* reader) {
    if (!reader) return true;
    if (reader->fill == 0) Receive(*reader);
    return reader->atEnd && reader->fill == 0;
}

void SPipes_AsyncPipeClose(Owned<SPipesAsync>& reader) {
    reader = nullptr;
}

bool SPipes_AsyncPipeCloseWithStatus(Owned<SPipesAsync>& reader) {
    const bool succeeded = reader && Close(*reader, SPipesEnding::Wait);
    reader = nullptr;
    return succeeded;
}

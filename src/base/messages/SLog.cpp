#include "base/messages/SLog.h"

#include "base/files/BFileIO.h"
#include "base/files/DirAcces.h"
#include "base/files/FileIO.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <cerrno>
#include <ctime>
#include <fcntl.h>
#include <optional>
#include <sys/stat.h>
#include <unistd.h>

struct SLog {
    std::string path;
    std::string marker = {}; // of the next line
    bool withSeconds = false;
    double lastLine = -1;
    std::string buffered = {}; // whole lines
    SLogLock lock = SLogLock::Both;
    bool refusesLinks = false;
};

namespace {

constexpr std::int64_t longestLog = 2'000'000'000;
constexpr double keptOfALongOne = 2'097'152;
constexpr std::size_t longestLine = 1 << 20; // a file without line ends is read in pieces
constexpr int tries = 10;
constexpr std::uint32_t betweenTries = 200; // ms

constinit SLogReserver reserver{};

bool Has(SLogLock mode, SLogLock lock) {
    return (static_cast<unsigned>(mode) & static_cast<unsigned>(lock)) != 0;
}

enum class Purpose { Read, Append, Patch }; // reading doesn't create the file

// The log while it is open: reserved, locked, and with all errors ignored.
class Session {
public:
    Session(const SLog& log, Purpose purpose)
        : path_(log.path), purpose_(purpose), refusesLinks_(log.refusesLinks) {
        if (Has(log.lock, SLogLock::ResourceManager) && reserver.reserve && !reserve()) return;
        level_.emplace();
        open();
        if (Has(log.lock, SLogLock::File)) lock();
    }
    ~Session() {
        FileIO_Close(file);
        if (!reservation_.empty()) reserver.release(reservation_);
    }
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;
    explicit operator bool() const { return bool(file); }

    FileIO file;

private:
    bool reserve() {
        for (int i = 0; i < tries; ++i) {
            if (i > 0) Utility_Delay(betweenTries);
            if (reserver.reserve(path_, purpose_ != Purpose::Read, reservation_)) return true;
        }
        reservation_.clear();
        return false;
    }

    void open() {
        const int flags = O_RDWR | O_CLOEXEC | (purpose_ == Purpose::Append ? O_APPEND : 0) |
                          (refusesLinks_ ? O_NOFOLLOW : 0);
        int descriptor = ::open(path_.c_str(), flags);
        if (descriptor < 0 && errno == ENOENT && purpose_ != Purpose::Read) {
            descriptor = ::open(path_.c_str(), flags | O_CREAT, 0666);
            if (descriptor >= 0) fchmod(descriptor, 0666); // whoever runs a program here may write
        }
        if (descriptor < 0) return;
        FileIO_SetOpen(descriptor, FileAccessMode::ReadWrite, true);
        file = FileIO_IntToFile(descriptor);
    }

    // Goes on without the lock when somebody holds it for too long.
    void lock() {
        for (int i = 0; i < tries && file; ++i) {
            if (!FileIO_TestAndLock(file)) {
                Utility_Delay(betweenTries);
            } else if (isStillTheLog()) {
                return;
            } else { // cut by another process while this one waited
                FileIO_Close(file);
                open();
            }
        }
    }

    bool isStillTheLog() const {
        struct stat opened, named;
        return fstat(file.descriptor, &opened) == 0 && stat(path_.c_str(), &named) == 0 &&
               opened.st_ino == named.st_ino && opened.st_dev == named.st_dev;
    }

    const std::string& path_;
    Purpose purpose_;
    bool refusesLinks_;
    std::string reservation_;
    std::optional<ErrorLevel> level_;
};

class Lines {
public:
    explicit Lines(FileIO file, std::int64_t start = 0) : file_(file), next_(start) {
        FileIO_Seek64(file, start, SeekOrigin::Start);
    }

    bool read(std::string_view& line) {
        std::size_t end = buffer_.find('\n', used_);
        while (end == npos && more_ && buffer_.size() - used_ < longestLine) {
            buffer_.erase(0, std::exchange(used_, 0));
            const std::size_t old = buffer_.size();
            buffer_.resize(old + blockSize);
            FileIO_Read(file_, buffer_.data() + old, blockSize);
            more_ = FileIO_bytesTransferred == blockSize;
            failed_ = FileIO_ioError != ioNone && FileIO_ioError != ioEndOfFile;
            buffer_.resize(old + FileIO_bytesTransferred);
            end = buffer_.find('\n', old);
        }
        if (used_ == buffer_.size()) return false;
        line = std::string_view(buffer_).substr(used_, end == npos ? npos : end - used_);
        const std::size_t taken = line.size() + (end != npos);
        begin_ = next_;
        next_ += static_cast<std::int64_t>(taken);
        used_ += taken;
        return true;
    }

    std::int64_t begin() const { return begin_; } // of the last line
    std::int64_t next() const { return next_; }
    bool failed() const { return failed_; }

private:
    static constexpr std::size_t blockSize = 65536;
    FileIO file_;
    std::string buffer_;
    std::size_t used_ = 0;
    std::int64_t begin_ = 0;
    std::int64_t next_;
    bool more_ = true;
    bool failed_ = false;
};

std::string TakeMarker(SLog& log) {
    return std::exchange(log.marker, {});
}

std::string Stamped(const SLog& log, std::string_view text) {
    DateRec date;
    TimeRec time;
    Utility_GetSysDateTime(date, time);
    std::string stamp = SPrintf_Format("%02d.%02d.%02d %2d:%02d", date.day, date.month, date.year % 100,
                                       time.hour, time.minute);
    if (log.withSeconds) stamp += SPrintf_Format(":%02d", time.second);
    return stamp.append(" ").append(text);
}

bool Write(FileIO file, std::string_view text) {
    FileIO_Write(file, text.data(), text.size());
    return FileIO_ioError == ioNone;
}

// The kept lines become a new file, which takes the log's place in one step. How many are there? Nothing when
// that failed and the log is as it was.
template <class Keep>
std::optional<std::size_t> Rewrite(const SLog& log, const Session& session, std::int64_t start, Keep keep) {
    const std::string temporary = log.path + ".tmp";
    const FileIO file = FileIO_CreatePrivate(temporary);
    BFileIO output = file ? BFileIO_FileDescOpen(file.descriptor, FileAccessMode::Write) : BFileIO{};
    if (!output) return std::nullopt;
    std::size_t count = 0;
    Lines lines(session.file, start);
    for (std::string_view line; lines.read(line);) {
        if (!keep(line)) continue;
        BFileIO_Write(output, line.data(), line.size());
        BFileIO_WriteChar(output, '\n');
        ++count;
    }
    BFileIO_Close(output);
    if (BFileIO_ioError == ioNone && !lines.failed()) {
        DirAcces_ChMod(temporary, 0666);
        DirAcces_AtomicRename(temporary, log.path);
        if (DirAcces_dirError == dirNone) return count;
    }
    DirAcces_RemoveFile(temporary);
    return std::nullopt;
}

// Blanks, then a number up to the limit.
bool TakeNumber(std::string_view& line, std::uint32_t limit, std::uint32_t& number) {
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
    number = 0;
    std::size_t digits = 0;
    for (; digits < line.size() && StringOp_IsDecimalNum(line[digits]); ++digits) {
        number = number * 10 + static_cast<std::uint32_t>(line[digits] - '0');
        if (number > limit) return false;
    }
    line.remove_prefix(digits);
    return digits > 0;
}

bool SkipOne(std::string_view& line) {
    if (line.empty()) return false;
    line.remove_prefix(1);
    return true;
}

std::optional<std::int64_t> TimeOf(std::string_view line) {
    if (line.size() >= 5 && line[0] == '<' && line.substr(3, 2) == "> ") line.remove_prefix(5);
    DateRec date;
    TimeRec time;
    const bool dated = TakeNumber(line, 31, date.day) && SkipOne(line) && TakeNumber(line, 12, date.month) &&
                       SkipOne(line) && TakeNumber(line, 99, date.year) && TakeNumber(line, 23, time.hour) &&
                       SkipOne(line) && TakeNumber(line, 59, time.minute);
    if (!dated) return {};
    if (line.starts_with(':') && SkipOne(line) && !TakeNumber(line, 59, time.second)) return {};
    date.year += 2000;
    return Utility_MkTime(date, time);
}

void Buffer(SLog* log, std::string_view text) {
    if (log) log->buffered.append(TakeMarker(*log)).append(text).append("\n");
}

} // namespace

void Free(SLog* log) noexcept {
    SLog_FlushBuffer(log);
    FreeRecord(log);
}

std::string SLog_GetFullpath(std::string_view name) {
    std::string path = DirAcces_IncludePath(DirAcces_EnvVar("VUDOVUR"), name);
    SFilMisc_RequireExtension(path, ".log");
    return path;
}

Owned<SLog> SLog_Use(std::string_view name) {
    return SLog_UseFullpath(SLog_GetFullpath(name));
}

Owned<SLog> SLog_UseFullpath(std::string_view path) {
    return MakeOwned<SLog>(std::string(path));
}

void SLog_Destroy(Owned<SLog>& log) {
    log = nullptr;
}

void SLog_IncludeSeconds(SLog* log) {
    if (log) log->withSeconds = true;
}

void SLog_SetLockMode(SLog* log, SLogLock mode) {
    if (log) log->lock = mode;
}

void SLog_RefuseLinks(SLog* log) {
    if (log) log->refusesLinks = true;
}

void SLog_SetNextMarker(SLog* log, std::uint32_t category, std::uint32_t kind) {
    constexpr std::string_view categories = "@$%.", kinds = ">!#[/*+-.";
    if (!log) return;
    log->marker.clear();
    if (category < 1 || category > categories.size() || kind < 1 || kind > kinds.size()) return;
    log->marker = {'<', categories[category - 1], kinds[kind - 1], '>', ' '};
}

void SLog_ResetMarker(SLog* log) {
    if (log) log->marker.clear();
}

void SLog_WriteRaw(SLog* log, std::string_view text) {
    if (!log) return;
    const std::string line = TakeMarker(*log).append(UpToNul(text)).append("\n");
    std::int64_t end = 0;
    if (const Session session(*log, Purpose::Append); session) {
        // In one piece, so that lines of other processes never stand in the middle.
        if (!Write(session.file, std::exchange(log->buffered, {}) + line)) return;
        end = FileIO_GetPos64(session.file);
        log->lastLine = static_cast<double>(end - static_cast<std::int64_t>(line.size()));
    }
    if (end > longestLog) SLog_TruncateBySize(log, keptOfALongOne);
}

void SLog_WriteDT(SLog* log, std::string_view text) {
    if (log) SLog_WriteRaw(log, Stamped(*log, text));
}

double SLog_GetLastLinePos(const SLog* log) {
    return log ? log->lastLine : -1;
}

void SLog_BufferedWriteRaw(SLog* log, std::string_view text) {
    Buffer(log, UpToNul(text));
}

void SLog_BufferedWriteDT(SLog* log, std::string_view text) {
    if (log) Buffer(log, Stamped(*log, UpToNul(text)));
}

void SLog_FlushBuffer(SLog* log) {
    if (!log || log->buffered.empty()) return;
    const std::string lines = std::exchange(log->buffered, {});
    if (const Session session(*log, Purpose::Append); session) Write(session.file, lines);
}

bool SLog_Search(SLog* log, std::string_view text) {
    if (!log) return false;
    const Session session(*log, Purpose::Read);
    if (!session) return false;
    Lines lines(session.file);
    for (std::string_view line; lines.read(line);)
        if (StringOp_ContainsString(line, text)) return true;
    return false;
}

void SLog_PatchupRaw(SLog* log, std::string_view search, std::string_view text, double position) {
    if (!log) return;
    std::string line = TakeMarker(*log).append(UpToNul(text));
    const Session session(*log, Purpose::Patch);
    if (!session) return;
    FileIO_Seek64(session.file, 0, SeekOrigin::End);
    Write(session.file, std::exchange(log->buffered, {}));

    std::int64_t place = -1;
    std::size_t length = 0;
    const auto tryLine = [&](const Lines& lines, std::string_view old) {
        if (!StringOp_ContainsString(old, search)) return false;
        place = lines.begin();
        length = old.size();
        return true;
    };
    std::string_view old;
    Lines named(session.file, position >= 0 ? static_cast<std::int64_t>(position) : 0);
    if (position < 0 || !named.read(old) || !tryLine(named, old)) {
        Lines lines(session.file);
        while (lines.read(old)) tryLine(lines, old); // the last one counts
    }
    if (place >= 0) {
        line.resize(length, ' ');
        FileIO_Seek64(session.file, place, SeekOrigin::Start);
    } else {
        FileIO_Seek64(session.file, 0, SeekOrigin::End);
    }
    Write(session.file, line + "\n");
}

void SLog_PatchupDT(SLog* log, std::string_view search, std::string_view text, double position) {
    if (log) SLog_PatchupRaw(log, search, Stamped(*log, text), position);
}

void SLog_TruncateByLines(SLog* log, std::int32_t count) {
    if (!log || count < 0) return;
    const Session session(*log, Purpose::Read);
    if (!session) return;
    std::int64_t surplus = -std::int64_t{count};
    Lines lines(session.file);
    for (std::string_view line; lines.read(line);) ++surplus;
    if (surplus > 0) Rewrite(*log, session, 0, [&](std::string_view) { return surplus-- <= 0; });
}

void SLog_TruncateBySize(SLog* log, double bytes) {
    if (!log || !(bytes >= 0)) return;
    const Session session(*log, Purpose::Read);
    if (!session) return;
    FileIO_Seek64(session.file, 0, SeekOrigin::End);
    const std::int64_t length = FileIO_GetPos64(session.file);
    if (static_cast<double>(length) <= bytes) return;
    const std::int64_t cut = length - static_cast<std::int64_t>(bytes);
    Lines lines(session.file, cut);
    std::string_view partOfALine;
    lines.read(partOfALine);
    Rewrite(*log, session, lines.next(), [](std::string_view) { return true; });
}

void SLog_TruncateByDate(SLog* log, std::int32_t days) {
    if (!log || days < 0) return;
    const Session session(*log, Purpose::Read);
    if (!session) return;
    const std::int64_t now = std::time(nullptr), limit = std::int64_t{days} * 86400;

    Lines lines(session.file);
    std::optional<std::int64_t> first;
    for (std::string_view line; !first && lines.read(line);) first = TimeOf(line);
    if (!first || (*first <= now && now - *first <= limit)) return;

    bool keeps = now - *first < limit; // lines without a time go with the one before them
    const auto kept = Rewrite(*log, session, 0, [&](std::string_view line) {
        if (const auto time = TimeOf(line)) keeps = now - *time < limit;
        return keeps;
    });
    if (kept == 0) DirAcces_RemoveFile(log->path);
}

void SLog_InstallReserver(const SLogReserver& newReserver) {
    reserver = newReserver;
}

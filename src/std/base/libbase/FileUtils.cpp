#include "std/base/libbase/FileUtils.h"

#include "std/base/libbase/Digests.h"
#include "std/base/libbase/Env.h"
#include "std/base/libbase/Msg.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <sys/stat.h>
#include <tuple>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;

namespace {

constinit FuCode lastCode = FuCode::None;
constinit int lastErrno = 0;

bool Fail(FuCode code, int systemError, std::string_view path = {}) {
    lastCode = code;
    lastErrno = systemError;
    if (!path.empty()) MsgSupplyAdditionalInfo(path);
    MsgError("FUtils", static_cast<std::uint32_t>(code));
    return false;
}

// Hands the file over to take(bytes, count) until that answers FALSE.
template <class Take> bool ReadBlocks(std::string_view path, FuCode notOpened, FuCode readFailed, Take take) {
    std::FILE* file = std::fopen(std::string(path).c_str(), "rbe");
    if (!file) return Fail(notOpened, errno, path);
    std::vector<char> block(32768);
    bool taken = true;
    for (std::size_t count; taken && (count = std::fread(block.data(), 1, block.size(), file)) > 0;)
        taken = take(block.data(), count);
    const int error = std::ferror(file) ? errno : 0;
    std::fclose(file);
    return error == 0 ? taken : Fail(readFailed, error, path);
}

template <class Digest> bool DigestOf(std::string_view path, FuCode readFailed, Owned<Digest> digest,
                                      void (*update)(Digest&, const void*, std::size_t),
                                      void (*finish)(Owned<Digest>&, TextOut), TextOut text) {
    const bool read =
        ReadBlocks(path, FuCode::Unreadable, readFailed, [&](const char* bytes, std::size_t count) {
            update(*digest, bytes, count);
            return true;
        });
    text.set("");
    if (read) finish(digest, text);
    return read;
}

} // namespace

FuCode FuError() {
    return lastCode;
}

int FuErrno() {
    return lastErrno;
}

bool FuAssertDir(std::string_view path, std::uint32_t mode) {
    if (path.empty()) return true;
    const std::string directory(path);
    struct stat status;
    if (stat(directory.c_str(), &status) == 0) {
        if (!S_ISDIR(status.st_mode)) lastErrno = ENOTDIR;
        return S_ISDIR(status.st_mode);
    }
    const std::size_t slash = path.rfind('/');
    if (slash == npos) return false;
    const std::string_view parent = path.substr(0, path.find_last_not_of('/', slash) + 1);
    if (parent.empty() || !FuAssertDir(parent, mode)) return false;
    if (slash + 1 == path.size()) return true; // the parent was all of it
    return mkdir(directory.c_str(), mode) == 0 && chmod(directory.c_str(), mode) == 0;
}

bool FuLookup(std::string_view variable, std::string_view defaultList, std::string_view name, TextOut path) {
    const std::string file(name); // may be the result
    path.set("");
    std::string list(EnvLookupNonEmpty(variable));
    if (list.empty()) list = defaultList;
    for (std::size_t begin = 0; begin <= list.size();) {
        const std::size_t end = std::min(list.find(':', begin), list.size());
        const std::string directory = list.substr(begin, end - begin);
        const std::string candidate = directory.empty() ? file : directory + "/" + file;
        if (access(candidate.c_str(), F_OK) == 0) {
            if (path.set(candidate)) return true;
            path.set("");
            std::fprintf(stderr,
                         list.empty() ? "FuLookup: path too long %s/%s\n"
                                      : "FuLookup: path too long '%s'/'%s'\n",
                         list.c_str() + begin, file.c_str());
            return false;
        }
        begin = end + 1;
    }
    return false;
}

bool FuCat(std::string_view path, std::FILE* output) {
    return ReadBlocks(path, FuCode::NotOpened, FuCode::ReadFailed, [&](const char* bytes, std::size_t count) {
        return std::fwrite(bytes, 1, count, output) == count || Fail(FuCode::WriteFailed, errno);
    });
}

bool FuCp(std::string_view source, std::string_view target) {
    const fs::path from(source), to(target);
    struct stat status;
    std::error_code error;
    if (lstat(from.c_str(), &status) != 0) return false;
    if (S_ISLNK(status.st_mode)) {
        if (fs::equivalent(from, to, error) && !fs::is_symlink(to, error)) return false; // it would be lost
        const fs::path text = fs::read_symlink(from, error);
        if (!error) fs::remove(to, error);
        if (!error) fs::create_symlink(text, to, error);
        return !error;
    }
    if (!S_ISREG(status.st_mode)) return false;
    if (!fs::copy_file(from, to, fs::copy_options::overwrite_existing, error)) return false;
    // The owner first, as a new one takes special permissions away; only root may give files away.
    std::ignore = chown(to.c_str(), status.st_uid, status.st_gid);
    std::ignore = chmod(to.c_str(), status.st_mode & 07777);
    return true;
}

bool FuGrep(std::FILE* stream, const RegPattern& pattern, std::size_t offset, std::size_t count, int search,
            const FuLine& onMatch) {
    char* buffer = nullptr;
    std::size_t room = 0;
    bool found = false, going = true;
    RegMatches matches;
    for (std::size_t number = 0; going; ++number) {
        const ssize_t length = getline(&buffer, &room, stream);
        if (length < 0) break;
        std::string_view line(buffer, static_cast<std::size_t>(length));
        line.remove_suffix(line.ends_with('\n'));
        if (!RegExec(pattern, line, offset, count, matches, search)) continue;
        found = true;
        going = onMatch && onMatch(line, number, matches);
    }
    const int error = std::ferror(stream) ? errno : 0;
    std::free(buffer);
    return error == 0 ? found : Fail(FuCode::ReadFailed, error);
}

bool FuGrepPat(std::string_view path, std::string_view pattern, std::size_t offset, std::size_t count,
               int syntax, int search, const FuLine& onMatch) {
    const Owned<RegPattern> compiled = RegComp(pattern, syntax);
    if (!compiled) return Fail(FuCode::BadPattern, RegErrno(), pattern);
    std::FILE* file = std::fopen(std::string(path).c_str(), "re");
    if (!file) return Fail(FuCode::Unreadable, errno, path);
    const bool found = FuGrep(file, *compiled, offset, count, search, onMatch);
    std::fclose(file);
    return found;
}

bool FuMD5(std::string_view path, TextOut digest) {
    return DigestOf(path, FuCode::Unreadable, MD5Create(), MD5Update, MD5Final, digest);
}

bool FuCRC32(std::string_view path, TextOut digest) {
    return DigestOf(path, FuCode::ReadFailed, CRC32Create(), CRC32Update, CRC32Final, digest);
}

bool FuSum(std::string_view path, bool bsd, TextOut digest) {
    return DigestOf(path, FuCode::ReadFailed, SumCreate(bsd), SumUpdate, SumFinal, digest);
}

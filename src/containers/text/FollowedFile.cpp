#include "containers/text/FollowedFile.h"

#include "base/Text.h"

#include <algorithm>
#include <cerrno>
#include <string>
#include <sys/stat.h>

FileStamp FileStamp::Of(std::string_view path) {
    struct stat status;
    const std::string name(UpToNul(path));
    if (stat(name.c_str(), &status) != 0 && lstat(name.c_str(), &status) != 0) {
        constexpr int answers[] = {ENOENT, ENOTDIR, EACCES, ELOOP, ENAMETOOLONG};
        return {.size = std::ranges::count(answers, errno) > 0 ? missing : unknown};
    }
    return {status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec, status.st_size, status.st_ino};
}

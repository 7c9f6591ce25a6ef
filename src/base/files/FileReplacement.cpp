#include "base/files/FileReplacement.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"

#include <sys/stat.h>
#include <tuple>
#include <unistd.h>

FileReplacement::FileReplacement(std::string_view path, FileContents contents) : path_(path) {
    if (std::string resolved; DirAcces_RealPath(path_, resolved)) path_ = resolved;
    struct stat old;
    const bool exists = lstat(path_.c_str(), &old) == 0; // still a link when it leads nowhere now
    const bool isProtected = exists && (old.st_mode & 0222) == 0 && contents == FileContents::New;
    if (exists && (!S_ISREG(old.st_mode) || isProtected || eaccess(path_.c_str(), W_OK) != 0)) {
        FileIO_IOError(ioNotPermitted, path_);
        return;
    }
    std::string directory, name;
    DirAcces_ExcludePath(path_, directory, name);
    SFilMisc_CreateTmpNameWD(name, ".tmp");
    temporary_ = DirAcces_IncludePath(directory, name);
    file_ = exists ? FileIO_CreatePrivate(temporary_) : FileIO_Create(temporary_, FileAccessMode::ReadWrite);
    if (!file_ || !exists) return;
    // Only root may give files away; others can at least keep a group of their own.
    if (fchown(file_.descriptor, old.st_uid, old.st_gid) != 0)
        std::ignore = fchown(file_.descriptor, static_cast<uid_t>(-1), old.st_gid);
    fchmod(file_.descriptor, old.st_mode & 07777);
}

FileReplacement::~FileReplacement() {
    if (file_) Finish(false);
}

bool FileReplacement::Finish(bool written, FileSync sync) {
    if (!file_) return false;
    std::uint8_t syncError = ioNone;
    if (written && sync == FileSync::Yes) {
        FileIO_Sync(file_);
        syncError = FileIO_ioError;
    }
    FileIO_Close(file_);
    if (syncError != ioNone) FileIO_ioError = syncError; // callers tell the reason
    if (written && FileIO_ioError == ioNone) {
        DirAcces_AtomicRename(temporary_, path_);
        if (DirAcces_dirError == dirNone) return true;
    }
    unlink(temporary_.c_str()); // DirAcces would forget the reasons
    return false;
}

bool FileReplacement_Save(std::string_view path, std::string_view bytes) {
    FileReplacement replacement(path);
    if (!replacement.file()) return false;
    FileIO_Write(replacement.file(), bytes.data(), bytes.size());
    return replacement.Finish(FileIO_ioError == ioNone);
}

bool FileReplacement_Copy(std::string_view source, std::string_view path) {
    ErrorLevel level;
    FileReplacement replacement(path, source == path ? FileContents::Same : FileContents::New);
    if (replacement.file()) DirAcces_Copy(source, replacement.temporary());
    const bool replaced = replacement.Finish(DirAcces_dirError == dirNone, FileSync::No);
    level.End(); // the caller gets the reasons
    return replaced;
}

void FileReplacement_Detach(std::string_view path) {
    struct stat status;
    const std::string name(path);
    if (stat(name.c_str(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_nlink < 2) return;
    if (eaccess(name.c_str(), W_OK) != 0) return; // nobody writes over it, then
    const ErrorLevel level;
    if (!FileReplacement_Copy(path, path)) unlink(name.c_str()); // the disk is full
}

#include "base/files/FileReplacement.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"

FileReplacement::FileReplacement(std::string_view path) : path_(path) {
    if (std::string resolved; DirAcces_RealPath(path_, resolved)) path_ = resolved;
    std::string directory, name;
    DirAcces_ExcludePath(path_, directory, name);
    SFilMisc_CreateTmpNameWD(name, ".tmp");
    temporary_ = DirAcces_IncludePath(directory, name);
    file_ = FileIO_Create(temporary_, FileAccessMode::ReadWrite);
}

FileReplacement::~FileReplacement() {
    if (file_) Finish(false);
}

bool FileReplacement::Finish(bool written) {
    if (!file_) return false;
    FileIO_Close(file_);
    if (written && FileIO_ioError == ioNone) {
        DirAcces_AtomicRename(temporary_, path_);
        if (DirAcces_dirError == dirNone) return true;
    }
    DirAcces_RemoveFile(temporary_);
    return false;
}

// The current directory, and files opened from another one.
#include "base/files/DirAcces.h"

#include "base/messages/Messages.h"
#include "base/process/Processe.h"

#include <cerrno>
#include <filesystem>
#include <unistd.h>

namespace {

struct CurrentDirectory {
    std::string logical;
    std::string canonical;
    bool changed = false; // by DirAcces_ChDir: the logical form counts
};
constinit Lasting<CurrentDirectory> current;
constinit Lasting<std::string> lastFound;

std::string WorkingDirectory() {
    std::error_code error;
    return std::filesystem::current_path(error).native();
}

// A program that starts another one elsewhere may leave it the PWD of its own directory.
std::string DirectoryOfTheShell() {
    const std::string named = DirAcces_EnvVar("PWD");
    return named.starts_with('/') && DirAcces_FilesEqual(named, ".") ? named : WorkingDirectory();
}

CurrentDirectory& SetUp() {
    if (current->logical.empty()) {
        current->changed = false;
        current->logical = DirectoryOfTheShell();
        current->canonical = WorkingDirectory();
        DirAcces_dirError = dirNone;
        if (current->canonical.empty()) {
            ErrorLevel level;
            Processe_System("pwd"); // tells on the terminal what is wrong
            DirAcces_dirError = dirNotADirectory;
        }
    }
    return *current;
}

// The path as the user would follow it: ".." leads back out of a link.
std::string Follow(std::string directory, std::string_view path) {
    if (path.starts_with('/')) directory = DirAcces_CutPathHead(path);
    while (!path.empty()) {
        const std::string_view component = DirAcces_CutPathHead(path);
        if (component == ".") continue;
        if (component == "..") {
            std::string last;
            DirAcces_ExcludePath(directory, directory, last);
        } else {
            directory = DirAcces_IncludePath(directory, component);
        }
    }
    return directory;
}

template <class File> File Search(std::string_view list, std::string_view name, FileAccessMode mode,
                                  File (*open)(std::string_view, FileAccessMode)) {
    for (std::string_view directory; DirAcces_GetPath(list, directory);) {
        std::string path = DirAcces_IncludePath(directory, name);
        ErrorLevel level;
        if (const File file = open(path, mode)) {
            *lastFound = std::move(path);
            return file;
        }
    }
    return {};
}

template <class File> File Report(File file, std::string_view variable, std::string_view name) {
    DirAcces_dirError = dirNone;
    if (!file) {
        std::string text;
        Messages_GetMsg("DirAcces", dirNotFound, text);
        text.append(variable).append(", ").append(name);
        lastFound->clear();
        Messages_SupplyAdditionalInfo(text);
        DirAcces_DirError(dirFailed);
    }
    return file;
}

template <class File> File LookUp(std::string_view variable, std::string_view name, FileAccessMode mode,
                                  File (*open)(std::string_view, FileAccessMode)) {
    File file;
    {
        ErrorLevel level;
        file = open(name, mode);
    }
    if (file) {
        *lastFound = name;
    } else {
        file = Search(DirAcces_EnvVar(variable), name, mode, open);
    }
    return Report(file, variable, name);
}

template <class File> File LookUpInList(std::string_view variable, std::string_view defaultList,
                                        std::string_view name, FileAccessMode mode,
                                        File (*open)(std::string_view, FileAccessMode)) {
    const std::string value = variable.empty() ? "" : DirAcces_EnvVar(variable);
    return Report(Search(value.empty() ? defaultList : value, name, mode, open), variable, name);
}

} // namespace

std::string DirAcces_LogicalCurrentDir() {
    return SetUp().logical;
}

std::string DirAcces_CanonicalCurrentDir() {
    return SetUp().canonical;
}

std::string DirAcces_CurrentDir() {
    const CurrentDirectory& directory = SetUp();
    return directory.changed ? directory.logical : directory.canonical;
}

void DirAcces_UpdateCurrDir() {
    SetUp().changed = false;
}

void DirAcces_ChDir(std::string_view path) {
    CurrentDirectory& directory = SetUp();
    std::string reached = Follow(directory.logical, path);
    std::error_code error; // resolved first, so that a failure leaves the program where it is
    std::string resolved = std::filesystem::canonical(reached, error).native();
    if (!error && chdir(reached.c_str()) != 0) error.assign(errno, std::generic_category());
    if (error) {
        Messages_SupplyAdditionalInfo(reached);
        Messages_SupplyAdditionalInfo(path);
        return DirAcces_Error(error.value());
    }
    directory = {std::move(reached), std::move(resolved), true};
    DirAcces_dirError = dirNone;
}

BFileIO DirAcces_BOpenRefFile(std::string_view referenceFile, std::string_view name, FileAccessMode mode) {
    DirAcces_dirError = dirNone;
    std::string directory, reference;
    DirAcces_ExcludePath(referenceFile, directory, reference);
    ErrorLevel level;
    const BFileIO file =
        BFileIO_Open(name.starts_with('/') ? std::string(name) : DirAcces_IncludePath(directory, name), mode);
    level.End();
    if (!file) DirAcces_DirError(dirFailed);
    return file;
}

FileIO DirAcces_PathLookup(std::string_view variable, std::string_view name, FileAccessMode mode) {
    return LookUp(variable, name, mode, FileIO_Open);
}

BFileIO DirAcces_BPathLookup(std::string_view variable, std::string_view name, FileAccessMode mode) {
    return LookUp(variable, name, mode, BFileIO_Open);
}

FileIO DirAcces_PathLookup1(std::string_view variable, std::string_view defaultList, std::string_view name,
                            FileAccessMode mode) {
    return LookUpInList(variable, defaultList, name, mode, FileIO_Open);
}

BFileIO DirAcces_BPathLookup1(std::string_view variable, std::string_view defaultList, std::string_view name,
                              FileAccessMode mode) {
    return LookUpInList(variable, defaultList, name, mode, BFileIO_Open);
}

std::string DirAcces_LastFilePath() {
    return *lastFound;
}

// A new file that takes another one's place when it is whole; until then the old one stays as it is.
// It keeps the old one's mode and, where allowed, its owner. What is write-protected or out of reach stays.
//
//     FileReplacement replacement(path);
//     const bool written = replacement.file() && OutIn_WriteStringLn(replacement.file(), text);
//     return replacement.Finish(written);
#pragma once

#include "base/files/FileIO.h"

#include <string>
#include <string_view>

// After a power cut the new name may lead to an empty file, unless all of it was on the disk before. For
// whole images that takes too long.
enum class FileSync : bool { No = false, Yes = true };

// Even a write-protected file can be replaced by one of the same contents.
enum class FileContents : bool { New = false, Same = true };

class FileReplacement {
public:
    // Behind a link, what it leads to is replaced.
    explicit FileReplacement(std::string_view path, FileContents contents = FileContents::New);
    ~FileReplacement(); // what wasn't finished is removed
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    FileIO file() const { return file_; } // null when it can't be made; the error is raised
    const std::string& temporary() const { return temporary_; } // its name until then, for commands
    bool Finish(bool written, FileSync sync = FileSync::Yes);   // closes it; FALSE when the old file stays

private:
    std::string path_;
    std::string temporary_;
    FileIO file_;
};

bool FileReplacement_Save(std::string_view path, std::string_view bytes); // all of it at once

// Files may have other names, as linked images have them. Those keep the old contents when a copy takes the
// place of this name, and when it gets a copy of its own before somebody writes over it.
bool FileReplacement_Copy(std::string_view source, std::string_view path);
void FileReplacement_Detach(std::string_view path);

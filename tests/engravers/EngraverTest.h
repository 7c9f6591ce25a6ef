// Files as the engravers get them.
#pragma once

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "support/SmallDisk.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <string>

inline void Put(const std::filesystem::path& path, const std::string& text) {
    if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary) << text;
}

inline std::string Contents(const std::filesystem::path& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

inline testing::AssertionResult Holds(const std::string& text, const std::string& part) {
    if (text.find(part) != npos) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "no \"" << part << "\" in:\n" << text;
}

inline std::string Here(const std::string& name) {
    return std::filesystem::current_path() / name;
}

// The current directory is the engraver's D:\JOBS.
inline void MapHere() {
    Put(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "unixdos.Quelor"), Here("") + " D:\\JOBS\n");
}

// The directory "full", in which these files say "old" and nothing else has room.
inline bool FullDisk(std::initializer_list<const char*> names) {
    if (!MountSmallDisk("full", "size=64k")) return false;
    for (const char* name : names) Put(std::filesystem::path("full") / name, "old");
    Put("full/ballast", std::string(65536, 'x'));
    return true;
}

inline std::ptrdiff_t FilesIn(const char* directory) {
    return std::distance(std::filesystem::directory_iterator(directory), {});
}

inline std::string Reasons() {
    std::string all;
    for (std::string reason; Messages_ErrorReason(reason);) all += reason + "\n";
    return all;
}

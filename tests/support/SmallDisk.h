// A disk that is soon full, seen by this process alone. It vanishes with it.
#pragma once

#include <filesystem>
#include <fstream>
#include <sched.h>
#include <string>
#include <sys/mount.h>
#include <unistd.h>

// On a new directory; the size as "size=1m".
inline bool MountSmallDisk(const std::string& path, const char* size) {
    const std::string user = "0 " + std::to_string(getuid()) + " 1",
                      group = "0 " + std::to_string(getgid()) + " 1";
    if (unshare(CLONE_NEWNS) != 0) { // not the administrator, so one of our own
        if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << user;
        std::ofstream("/proc/self/gid_map") << group;
    }
    std::filesystem::create_directory(path);
    return mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount("tmpfs", path.c_str(), "tmpfs", 0, size) == 0;
}

// Disks seen by this process alone, and by those that it starts. They vanish with its place.
#pragma once

#include <filesystem>
#include <fstream>
#include <sched.h>
#include <string>
#include <sys/mount.h>
#include <unistd.h>
#include <vector>

inline std::vector<std::string> mountedDisks;

// One that is soon full, on a new directory; the size as "size=1m".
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
    if (mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("tmpfs", path.c_str(), "tmpfs", 0, size) != 0)
        return false;
    mountedDisks.push_back(std::filesystem::absolute(path));
    return true;
}

// For fixed names in /tmp, where other programs may be at work. The test's own place stays where it is.
inline bool MountOwnTmp() {
    const std::string place = std::filesystem::current_path().parent_path();
    if (!MountSmallDisk("/tmp", "size=1m")) return false;
    std::filesystem::create_directories(place);
    return mount("..", place.c_str(), nullptr, MS_BIND, nullptr) == 0 &&
           chdir((place + "/here").c_str()) == 0;
}

#include "base/process/BSysInfo.h"
#include "base/files/DirAcces.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sys/statvfs.h>
#include <sys/sysinfo.h>

TEST(BSysInfo, TheInnermostMountDecides) {
    const std::vector<MountEntry> list = {
        {"/dev/sda", "/", "ext4"}, {"host:/jobs", "/jobs", "nfs4"}, {"tmpfs", "/jobs/fast", "tmpfs"}};
    const auto type = [&](std::string_view path) { return BSysInfo_FindMount(list, path)->type; };
    EXPECT_EQ(type("/jobs/a"), "nfs4");
    EXPECT_EQ(type("/jobs/fast/a"), "tmpfs");
    EXPECT_EQ(type("/jobs2"), "ext4");
    EXPECT_EQ(BSysInfo_FindMount({}, "/"), nullptr);

    const std::vector<MountEntry>& mounts = BSysInfo_GetMountList();
    EXPECT_NE(BSysInfo_FindMount(mounts, "/proc"), nullptr);
    EXPECT_EQ(BSysInfo_FindMount(mounts, "/proc/self")->type, "proc");
    EXPECT_FALSE(BSysInfo_OnNetworkVolume("/proc"));
    EXPECT_FALSE(BSysInfo_OnNetworkVolume(""));
}

TEST(BSysInfo, FileSystemsOfTheSite) {
    std::ofstream(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "mnttab"))
        << "/proc\n/\n/no/such\n\n/tmp\n";
    const std::vector<FSInfo> list = BSysInfo_GetMntInfo();
    ASSERT_EQ(list.size(), 3u);
    EXPECT_EQ(list[0].path, "/");
    struct statvfs root;
    statvfs("/", &root);
    EXPECT_EQ(list[0].total * 512, static_cast<double>(root.f_blocks) * static_cast<double>(root.f_frsize));
    EXPECT_FALSE(list[1].valid);
    EXPECT_EQ(list[1].nameLimit, 255u);
    EXPECT_TRUE(list[2].valid);
}

TEST(BSysInfo, MemoryAndNames) {
    MemInfo memory;
    EXPECT_TRUE(BSysInfo_GetMemInfo(memory));
    struct sysinfo system;
    sysinfo(&system);
    EXPECT_EQ(memory.total, static_cast<std::int64_t>(system.totalram * system.mem_unit / 1024));
    EXPECT_GT(memory.cached, 0);
    HostNames names;
    BSysInfo_UName(names);
    EXPECT_EQ(names.system, "Linux");
    EXPECT_EQ(BSysInfo_PIDSize(), 2u);
    EXPECT_GT(BSysInfo_MaxEnvSize(), BSysInfo_EnvSize());
}

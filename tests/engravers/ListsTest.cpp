#include "engravers/EngraverTest.h"
#include "engravers/SUnixDos.h"
#include "engravers/mdc/SMDCfa.h"
#include "engravers/mdc/SMDClfs.h"
#include "engravers/mdc/SMDCsvs.h"

using enum FileAccessMode;

TEST(SMDCfa, WritesItsZeroLineFirstOrLastAndReadsWithoutIt) {
    for (const auto& [where, text] : {std::pair{SMDCfaZeroLine::First, "0 0\n10 20\n21 39\n0 39\n"},
                                      std::pair{SMDCfaZeroLine::Last, "10 20\n21 39\n0 39\n0 0\n"}}) {
        Owned<SMDCfa> list = SMDCfa_Open("a.fa", where, Write);
        SMDCfa_AddAdvance(list, 10, 20);
        SMDCfa_SetScaleFactor(list, 2);
        SMDCfa_AddAdvance(list, 10, 20);
        SMDCfa_AddAdvance(list, 0, 20);
        ASSERT_TRUE(SMDCfa_Close(list));
        EXPECT_EQ(Contents("a.fa"), text);
        EXPECT_EQ(std::filesystem::status("a.fa").permissions(), std::filesystem::perms(0666));

        list = SMDCfa_Open("a.fa", where, Read);
        std::vector<SMDCAdvance> read;
        for (SMDCAdvance advance; SMDCfa_GetNextAdvance(list, advance);) read.push_back(advance);
        EXPECT_EQ(read, (std::vector<SMDCAdvance>{{10, 20}, {21, 39}, {0, 39}}));
        ASSERT_TRUE(SMDCfa_GetFirstAdvance(list, read[2]));
        EXPECT_EQ(read[2], read[0]);
    }
    Put("bad.fa", "# comment\n1 2\n3 x\n");
    EXPECT_FALSE(SMDCfa_Open("bad.fa", SMDCfaZeroLine::Last, Read));
    EXPECT_FALSE(SMDCfa_Open("nowhere/a.fa", SMDCfaZeroLine::Last, Write));
}

TEST(SMDCfa, NoListOfAnEarlierImageStays) {
    Put("a.fa", "1 2\n");
    Owned<SMDCfa> list = SMDCfa_Open("a.fa", SMDCfaZeroLine::Last, Write);
    EXPECT_TRUE(SMDCfa_Close(list));
    EXPECT_EQ(FilesIn("."), 0);

    if (!FullDisk({"a.fa"})) GTEST_SKIP() << "no disk can be mounted";
    list = SMDCfa_Open("full/a.fa", SMDCfaZeroLine::Last, Write);
    SMDCfa_AddAdvance(list, 1, 2);
    EXPECT_FALSE(SMDCfa_Close(list));
    EXPECT_EQ(FilesIn("full"), 1);
}

TEST(SMDCsvs, HasDosLinesAndKeepsZeros) {
    Owned<SMDCsvs> list = SMDCsvs_Open("a.svs", Write);
    SMDCsvs_AddAdvance(list, 0, 0);
    SMDCsvs_AddAdvance(list, 5, 9);
    ASSERT_TRUE(SMDCsvs_Close(list));
    EXPECT_EQ(Contents("a.svs"), "0 0\r\n5 9\r\n");
    list = SMDCsvs_Open("a.svs", Read);
    SMDCAdvance advance{1, 1};
    ASSERT_TRUE(SMDCsvs_GetFirstAdvance(list, advance));
    EXPECT_EQ(advance, SMDCAdvance{});
}

TEST(SMDClfs, GivesPositionsInMillimetres) {
    Owned<SMDClfs> list = SMDClfs_Open("a.lfs", Write);
    SMDClfs_SetJobname(list, "100%s");
    SMDClfs_SetSizes(list, 120, 60.5);
    SMDClfs_SetAxialResolution(list, 40);
    SMDClfs_AddAdvance(list, 10, 20);
    ASSERT_TRUE(SMDClfs_Close(list));
    EXPECT_EQ(
        Contents("a.lfs"),
        "[LDF FastSkip]\n\n# Jobname: 100%s\n# Size: 120.000 cm x 60.500 cm\n#\n10 20 2.500 5.000 10 20\n");
    list = SMDClfs_Open("a.lfs", Read);
    SMDCAdvance skip;
    ASSERT_TRUE(SMDClfs_GetFirstAdvance(list, skip));
    EXPECT_EQ(skip, (SMDCAdvance{10, 20, 0.25, 0.5}));
    for (const char* text : {"10 20 2.5 5.0\n", "[LDF FastSkip]\n10 20 2.5\n"}) {
        Put("bad.lfs", text);
        EXPECT_FALSE(SMDClfs_Open("bad.lfs", Read)) << text;
    }
}

TEST(SUnixDos, MapsWholeComponentsBothWays) {
    Put(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "unixdos.Quelor"),
        " # /data X:\n/lonely\n/data/jobs/\tD:\\JOBS\\\r\n\"/my files\" \"E:\\MY FILES\"\n/nfs/testhost/work "
        "W:");
    const std::pair<std::string, std::string> cases[] = {{"/data/jobs/a/b.tif", "D:\\JOBS\\a\\b.tif"},
                                                         {"/my files/c", "E:\\MY FILES\\c"},
                                                         {"/nfs/testhost/work/x", "W:\\x"},
                                                         {"/data/jobsX/c", ""},
                                                         {"/data/jobs", ""},
                                                         {"/lonely/a", ""},
                                                         {"/nfs/other/work/x", ""}};
    std::string path;
    for (const auto& [here, there] : cases) {
        EXPECT_EQ(SUnixDos_UnixToDosPath(here, path), !there.empty()) << here;
        EXPECT_EQ(path, there);
        EXPECT_EQ(SUnixDos_DosToUnixPath(there, path), !there.empty());
        EXPECT_EQ(path, there.empty() ? "" : here);
    }
    EXPECT_TRUE(SUnixDos_UnixToDosPath("/work/x", path));
    EXPECT_EQ(path, "W:\\x");
}

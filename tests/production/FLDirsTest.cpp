#include "production/FLDirs.h"

#include "containers/text/SRename.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

TEST(FLDirs, NamesDataFilesAfterTheirLayout) {
    const struct {
        const char* layout;
        const char* suffix;
        std::int32_t number;
        bool forDos;
        const char* name;
    } cases[] = {{"/c/AB12_Z2/AB12_Z2.ldl", ".qgf", 3, false, "/c/AB12_Z2/AB12_Z2_3.qgf"},
                 {"/c/AB12_Z2/AB12_Z2.ldl", "_tmp.qgf", 3, false, "/c/AB12_Z2/AB12_Z2_3_tmp.qgf"},
                 {"/jobs/My%20data%s.ruz", ".qgf", 12, false, "/jobs/My%20data%s_12.qgf"},
                 {"/v1.2/job", ".qgf", 1, false, "/v1.2/job_1.qgf"},
                 {"/c/ABCDEFGH_Z2/ABCDEFGH_Z2.ldl", ".qgf", 3, true, "/c/ABCDEFGH_Z2/2.3ABCDE.qgf"},
                 {"/c/ABCDEFGH_Z2/ABCDEFGH_Z2.ldl", ".qgf", 1, true, "/c/ABCDEFGH_Z2/2ABCDEFG.qgf"},
                 {"/d/LONGNAME9.ldl", ".qgf", 12, true, "/d/12LONGNA.qgf"},
                 {"/d/A_Z12345.ldl", ".qgf", 6789, true, "/d/12345.6789.qgf"},
                 {"AB.ldl", ".qgf", 1, true, "AB_1.qgf"}};
    for (const auto& c : cases)
        EXPECT_EQ(FLDirs_GravDataFileName(c.layout, c.suffix, c.number, c.forDos), c.name);
    EXPECT_EQ(FLDirs_GravDataFileCounter("/c/X/AB12_Z2.ldl"), "/c/X/.AB12_Z2.fileCount");
}

TEST(FLDirs, NamesDataFilesByAScheme) {
    std::ofstream("short.qrs") << "V2 [NAME1]<LETTER>1-20[DELIMITER]<\"_\">1-1[COUNTER]<0-999>1\n"
                                  "=> [1]^\"-\"[3]\n"
                                  "EXAMPLE \"ab_7\"\n";
    EXPECT_EQ(FLDirs_GravDataFileName("/c/job.ldl", ".qgf", 7, false, "short"), "/c/JOB-7.qgf");
    std::filesystem::remove("short.qrs");
    EXPECT_EQ(FLDirs_GravDataFileName("/c/job.ldl", ".qgf", 8, false, "short"), "/c/JOB-8.qgf");
    EXPECT_EQ(FLDirs_GravDataFileName("/c/job.ldl", ".qgf", 12, false, "short"), "/c/job_12.qgf"); // no match
    EXPECT_EQ(FLDirs_GravDataFileName("/c/job.ldl", ".qgf", 8, false, "missing"), "/c/job_8.qgf");
}

TEST(FLDirs, FindsTheNumbersInNames) {
    const struct {
        const char* path;
        bool found;
        const char* cylinder;
        std::int32_t cylinderNumber, number;
    } cases[] = {{"/x/AB12_Z1_3.qgf", true, "AB12", 1, 3},
                 {"AB12_Z1_3x.qgf", false, "", 0, 3},
                 {"AB12.qgf", false, "", 0, 0},
                 {"AB12_3.qgf", false, "", -1, 3},
                 {"AB12_Z2x_4.qgf", true, "AB12", 2, 4},
                 {"_Z2_4.qgf", false, "", -1, 4},
                 {"AB_Z99999999999_1", false, "AB", -1, 1},
                 {"A_Z1_Z2_5.qgf", true, "A_Z1", 2, 5}};
    for (const auto& c : cases) {
        std::string cylinder;
        std::int32_t cylinderNumber = 9, number = 9;
        EXPECT_EQ(FLDirs_SplitGravDataFileName(c.path, cylinder, cylinderNumber, number), c.found) << c.path;
        EXPECT_EQ(cylinder, c.cylinder) << c.path;
        EXPECT_EQ(cylinderNumber, c.cylinderNumber) << c.path;
        EXPECT_EQ(number, c.number) << c.path;
    }
}

#include "production/FLDirs.h"

#include "containers/text/SRename.h"
#include "production/Site.h"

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

TEST(FLDirs, ChecksAndMendsNames) {
    site::Configure("reziz.cfg", "VERSION = 73; MAXORDERNAMELENGTH = 12;");
    const struct {
        bool (*check)(std::string_view, TextOut);
        const char* name;
        std::string reason;
    } cases[] = {{FLDirs_OrderNameOK, "AB-1.x_Y9012", ""},
                 {FLDirs_OrderNameOK, "AB-1.x_Y90123", "The name may have at most 12 characters."},
                 {FLDirs_OrderNameOK, "A", "The name must have at least 2 characters."},
                 {FLDirs_OrderNameOK, "A/B", R"(A name may only hold letters, digits, "-", "." and "_".)"},
                 {FLDirs_CylinderNameOK, "1234567890123456789.ldl", ""},
                 {FLDirs_BatchNameOK, "12345678901234567890", "The name may have at most 19 characters."},
                 {FLDirs_PrintLayoutNameOK, "a b.ldl", ""},
                 {FLDirs_PrintLayoutNameOK, "ab.LDL", R"(The name of a print layout must end in ".ldl".)"}};
    for (const auto& c : cases) {
        std::string reason = "old";
        EXPECT_EQ(c.check(c.name, reason), c.reason.empty()) << c.name;
        EXPECT_EQ(reason, c.reason);
    }
    for (auto [name, valid] : {std::pair<std::string, std::string>{"A", "A_"},
                               {"..", "__"},
                               {"a b/c6789012345", "a_b_c6789012"}}) {
        FLDirs_BuildValidOrderName(name);
        EXPECT_EQ(name, valid);
    }
}

TEST(FLDirs, NamesLayoutsAndFindsTheirOrder) {
    EXPECT_EQ(FLDirs_BuildPrintLayoutName("AB12", {3}), "AB12_03.ldl");
    EXPECT_EQ(FLDirs_BuildPrintLayoutName("A%d", {3, 2}), "A%d_3b.ldl");
    EXPECT_EQ(FLDirs_BuildPrintLayoutName("AB12", {12, 27}), "AB12_12?.ldl");
    std::string order;
    FLPrintLayoutNumber number;
    EXPECT_TRUE(FLDirs_SplitPrintLayoutName("/x/A_B_3b.ldl", order, number));
    EXPECT_EQ(order, "A_B");
    EXPECT_TRUE(FLDirs_EqualPrintLayoutNumber(number, {3, 2}));
    for (const char* name : {"AB12_3bc.ldl", "AB12.ldl", "_03.ldl", "AB_b.ldl"})
        EXPECT_EQ(FLDirs_OrderFromLDLName(name), "") << name;
    for (const char* name : {"AB12_Z2", "/c/AB12_03_Z2.ldl"})
        EXPECT_TRUE(FLDirs_OrderFromCylinderName(name, order) && order == "AB12") << name;
    for (const char* name : {"AB12_3b_Z2", "AB12_Z", "A_1_Z2_C", "_Z1"})
        EXPECT_FALSE(FLDirs_OrderFromCylinderName(name, order)) << name;

    const std::string orders = FLDirs_GetOrderDir();
    EXPECT_EQ(FLDirs_OrderName(orders + "/AB12/pool/x.tif"), "AB12");
    EXPECT_EQ(FLDirs_OrderName(orders + "/AB12/tmp/x.tif"), "");
    std::string path = " " + orders + "/AB12/pool/x.tif";
    FLDirs_ClipOneupPath(path);
    EXPECT_EQ(path, "AB12/pool/x.tif");
    FLDirs_CompleteOneupPath(path);
    FLDirs_ConvertToHRpath(path);
    EXPECT_EQ(path, orders + "/AB12/gravurepool/x.tif");
    FLDirs_ClipOneupPath(path = orders + "2/x");
    EXPECT_EQ(path, orders + "2/x");
}

TEST(FLDirs, KeepsOrdersBelowALongRoot) {
    namespace fs = std::filesystem;
    EXPECT_EQ(FLDirs_GetDataRoot(), "");
    EXPECT_TRUE(fs::is_directory(DirAcces_EnvVar("QL_PROJECTS") + "/flexdat/screens/version1"));
    const std::string here = fs::current_path(), root = here + "/a $(b) " + std::string(200, 'r');
    EXPECT_FALSE(FLDirs_SetDataRoot(here + "/no/such"));
    fs::create_directory(root);
    ASSERT_TRUE(FLDirs_SetDataRoot(root));
    EXPECT_EQ(FLDirs_GetDataRoot(), root);
    ASSERT_TRUE(FLDirs_MkOrderDirs("AB12") && FLDirs_MkCylinderDir("AB12_Z1"));
    EXPECT_EQ(fs::status(root + "/flexorders/AB12/gravurepool").permissions(), fs::perms::all);

    EXPECT_TRUE(FLDirs_ChangeToPrintLayoutPath("AB12"));
    EXPECT_FALSE(FLDirs_ChangeToOrder("none"));
    EXPECT_TRUE(FLDirs_ChangeToCylinder("AB12_Z1"));
    FLDirs_ReturnToCurrent();
    EXPECT_EQ(fs::current_path(), root + "/flexorders/AB12/data");
    FLDirs_ReturnToCurrent();
    FLDirs_ReturnToCurrent();
    EXPECT_EQ(fs::current_path(), here);

    for (const char* name : {"..", ".", "", "../..", "AB12/"}) {
        FLDirs_RemoveOrder(name);
        FLDirs_RemoveCylinder(name);
    }
    EXPECT_TRUE(fs::exists(FLDirs_PoolPath("AB12")) && fs::exists(FLDirs_CylinderPath("AB12_Z1")));
    FLDirs_RemoveOrder("AB12");
    EXPECT_TRUE(fs::is_empty(root + "/flexorders"));
}

TEST(FLDirs, AnImageTakesItsCompanionsAlong) {
    namespace fs = std::filesystem;
    for (const std::string& name :
         {std::string("a.tif"), std::string("a.QIt"), std::string("a.QKt"), FLDirs_QhfName("a.tif")})
        std::ofstream(name) << name;
    EXPECT_FALSE(FLDirs_MoveImage("a.tif", "missing/b.tif", true));
    EXPECT_TRUE(FLDirs_MoveImage("none.tif", "b.tif", true));
    EXPECT_TRUE(FLDirs_CopyImage("a.tif", "b.qif", false));
    EXPECT_EQ(ReadFile("b.tif") + ReadFile("b.QIt") + ReadFile("b.QKt"), "a.tifa.QIta.QKt");
    EXPECT_FALSE(fs::exists(FLDirs_QhfName("b.tif")));
    EXPECT_TRUE(FLDirs_RemoveImage("a.tif", true) && FLDirs_RemoveImage("b.tif", false));
    EXPECT_TRUE(fs::is_empty("."));
}

TEST(FLDirs, NothingOfAnOlderImageStaysBesideANewOne) {
    namespace fs = std::filesystem;
    for (const auto operation : {FLDirs_CopyImage, FLDirs_MoveImage}) {
        for (const char* name : {"a.tif", "a.PXt", "b.tif", "b.QIt", "b.PXt", "b.QKt", "b.QHt", "b.svs"})
            WriteFile(name, name);
        EXPECT_TRUE(operation("a.tif", "b.tif", true));
        EXPECT_EQ(ReadFile("b.tif") + ReadFile("b.PXt"), "a.tifa.PXt");
        EXPECT_TRUE(FLDirs_RemoveImage("a.tif", true));
        fs::remove("b.tif");
        fs::remove("b.PXt");
        EXPECT_TRUE(fs::is_empty("."));
    }
    WriteFile("b.QKt", "");
    EXPECT_TRUE(FLDirs_CopyImage("none.tif", "b.tif", true));
    EXPECT_TRUE(fs::exists("b.QKt"));
}

TEST(FLDirs, ImagesThatShareCompanionsDoNotLoseThem) {
    for (const auto operation : {FLDirs_CopyImage, FLDirs_MoveImage, FLDirs_LinkImage}) {
        for (const char* name : {"a.ct", "a.tif", "a.QKt", "b.QKt", "b.svs"}) WriteFile(name, name);
        EXPECT_TRUE(operation("a.ct", "b.ct", true) && operation("a.tif", "b.tif", true));
        EXPECT_EQ(ReadFile("b.QKt"), "a.QKt");
        EXPECT_FALSE(std::filesystem::exists("b.svs")); // a removed image's
        EXPECT_TRUE(FLDirs_RemoveImage("b.ct", true) && FLDirs_RemoveImage("b.tif", true));
    }
}

TEST(FLDirs, FindsTheGravurePoolWhateverElseIsCalledPool) {
    const std::string root = std::filesystem::current_path() / "pool";
    std::filesystem::create_directory(root);
    ASSERT_TRUE(FLDirs_SetDataRoot(root));
    for (const char* order : {"AB12", "pool"}) {
        std::string path = FLDirs_PoolPath(order) + "/pool/x.tif";
        FLDirs_ConvertToHRpath(path);
        EXPECT_EQ(path, FLDirs_GravurePoolPath(order) + "/pool/x.tif");
        FLDirs_ConvertToHRpath(path = FLDirs_OrderDataPath(order) + "/x.tif");
        EXPECT_EQ(path, FLDirs_OrderDataPath(order) + "/x.tif");
    }
    const std::pair<std::string, std::string> others[] = {
        {"/pool/orders/AB12/pool/x.tif", "/pool/orders/AB12/gravurepool/x.tif"}, // another site's
        {"AB12/pool/pool/x.tif", "AB12/gravurepool/pool/x.tif"}};
    for (auto [path, fine] : others) {
        FLDirs_ConvertToHRpath(path);
        EXPECT_EQ(path, fine);
    }
}

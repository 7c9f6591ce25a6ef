#include "production/machines/FLEngCls.h"

#include "production/FLDirs.h"
#include "production/Site.h"

#include <gtest/gtest.h>

using enum FLEngClassType;

TEST(FLEngCls, ABareSiteHasItsOwnLaser) {
    EXPECT_TRUE(FLEngCls_DefaultConfiguration());
    EXPECT_EQ(FLEngCls_DefaultClassID(), (FLEngClassID{DrovenkaLaser, "DROVENKA"}));
    EXPECT_EQ(FLEngCls_GetExportOptions({}, false), "-a 1 -r 2 -m -h");
    EXPECT_EQ(FLEngCls_error, FLEngClsError::NoReference);

    const FLEngClassID other{MDCrti, "XYZ"};
    EXPECT_EQ(FLEngCls_GetExportFormat(other), ".oct");
    EXPECT_EQ(FLEngCls_error, FLEngClsError::NotConfigured);
    EXPECT_EQ(FLEngCls_GetEngineClass(other), FLEngCls_GetEngineClass(other));
}

TEST(FLEngCls, AnswersForASitesClasses) {
    site::Install("rezizEngineClasses.cfg");
    const FLEngClassID laser{MDCLaser, "LASER"}, dtg{MDCElectromechanical, "DTG"}, flexo{Pelgast, "FLEXO"};
    EXPECT_EQ(FLEngCls_PossibleOneupVersions(), FLOneupVersion::Both);
    EXPECT_EQ(FLEngCls_PossibleScreenTypes().bits(), 7);
    EXPECT_EQ(FLEngCls_DefaultClassID(), flexo); // the last mark of the file
    EXPECT_EQ(FLEngCls_DefaultClassIDByVersion(FLOneupVersion::Normal).value().type, MDCrti);
    EXPECT_TRUE(std::filesystem::is_directory(FLEngCls_RtiExportDir()));
    EXPECT_EQ(FLEngCls_ClassIDForImport("", SIdPool_EnterId("Pdf"), SEngCtrlEngineType::MDCLaser), dtg);
    EXPECT_EQ(FLEngCls_ClassIDForImport("", SIdPool_EnterId("eps"), SEngCtrlEngineType::MDCLaser), laser);

    EXPECT_EQ(FLEngCls_GetExportOptions(laser, true), "-f .ldf -r 1 -h");
    EXPECT_EQ(FLEngCls_GetExportOptions(dtg, false), "-f .tif -s ziv -r 1 -n");
    EXPECT_EQ(FLEngCls_GetExportOptions(flexo, false), "-f .tif -s r -r 2 -h");
    EXPECT_EQ(FLEngCls_GetDataFilename(dtg, "AB12_Z2", 3), FLDirs_CylinderPath("AB12_Z2") + "/2.3AB12_.tif");
    EXPECT_EQ(FLEngCls_GetFastAdvanceFilename(laser, "a.ldf"), "a.lfs");

    const FLEngineClass* found = FLEngCls_GetEngineClass(laser);
    EXPECT_EQ(FLEngCls_GetServerRef(found, "")->folder, "/first");
    EXPECT_EQ(FLEngCls_GetServerRef(found, "H:/d"), &found->servers.at(1));
    EXPECT_EQ(FLEngCls_GetServerRef(found, "elsewhere"), nullptr);

    std::string choice;
    for (const FLEngineClass& c : FLEngCls_CreateEngineClassList(FLOneupVersion::Normal))
        choice += FLEngCls_GetEngineClassInfo(c) + (c.enabled ? "+" : "-");
    EXPECT_EQ(choice, "LASER-DTG+RTI-FLEXO-");
}

static std::string Dump() {
    BFileIO file = BFileIO_Create("dump", FileAccessMode::Write);
    FLEngCls_DumpConfiguration(file);
    BFileIO_Close(file);
    return ReadFile("dump");
}

TEST(FLEngCls, TheDumpTellsWhatWasUnderstood) {
    const std::string path = site::CustomerFile("rezizEngineClasses.cfg");
    std::filesystem::create_symlink("/no/such/share", path);
    EXPECT_EQ(Dump(), "Reading configuration " + path + " ...\n\nConfigured engine classes:\n");
    std::filesystem::remove(path);

    site::Configure("rezizEngineClasses.cfg",
                    ReadFile(SITE "/rezizEngineClasses.cfg") + "ENGINECLASS = { TYPE = 5; };");
    const std::string dump = Dump();
    for (const char* text :
         {"Engine class LASER: Invalid or incomplete server definition. Server ftp://U@H/d ignored.\n"
          "Engine class DTG: Unknown attribute COLOUR\nEngine class RTI: okay\nEngine class FLEXO: okay\n"
          "\nConfigured engine classes:\n\nFLEXO: Type = Pelgast\n",
          "FLEXO: File proof at export = folder:/proofs, format:.tif, specialOpts:, resolution:150.0 dpi\n",
          "RTI: Recycle ELO number = true\n"})
        EXPECT_NE(dump.find(text), npos) << text << dump;
}

#include "production/FLConfig.h"

#include "base/files/DirAcces.h"
#include "base/process/UArgs.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <sys/resource.h>
#include <vector>

namespace fs = std::filesystem;

namespace {

// A site's reziz.cfg. Each change gets a time of its own, as files are followed by whole seconds.
class SettingsFile {
public:
    void write(const std::string& text) {
        std::ofstream(path) << text;
        DirAcces_ChTime(path, ++time_);
    }
    std::string text() const {
        std::stringstream all;
        all << std::ifstream(path).rdbuf();
        return all.str();
    }
    const std::string path = DirAcces_IncludeSpecialPath(SpecialPath::Customer, "reziz.cfg");

private:
    std::int64_t time_ = 1'000'000'000;
};

FLConfigSettings loaded() {
    FLConfigSettings settings;
    FLConfig_LoadSettings(settings);
    return settings;
}

void becomeServer() {
    static char name[] = "/opt/quelor/TarvBoxServer";
    UArgs_argv[0] = name;
}

const std::string current = "VERSION = 73;\n";

} // namespace

TEST(FLConfig, ExplainsEachKeyInTheFile) {
    const SettingsFile file;
    loaded(); // there is none yet
    const std::string text = file.text();
    EXPECT_TRUE(
        text.starts_with("(* Configuration file containing global settings valid in the Reziz software. *)\n"
                         "(* 'true' enables a feature, 'false' disables it. *)\n"
                         "(* If you make changes to this file, restart the Reziz software. *)\n"
                         "\n"
                         "(* Version of this configuration file (for internal use only): *)\n"
                         "VERSION   = 73;\n"
                         "\n"
                         "(* Enable anilox engraving in machine control frontend: *)\n"
                         "ANILOX    = false;\n"))
        << text;
    EXPECT_NE(text.find("\n\n(* Compensation of helix engraving (0=off, 2=twin beam, 4=four beams): *)\n"
                        "HELIXCOMPENSATION = 0;\n"
                        "RANDOMIZE_HELIXCOMPENSATION = {\n"
                        "    CIRCUMFERENCE_PART = 0.01;\n"
                        "    STRIP_WIDTH = 8;\n"
                        "};\n"
                        "\n"
                        "(* Circumferential beam shifts in 2-beam-mode (2 offsets in \xB5m separated by *)\n"
                        "(* space): *)\n"
                        "BEAMSHIFT2 = \"0 0\";\n"),
              npos)
        << text;
    EXPECT_TRUE(text.ends_with("GLOBAL_IMAGING_LOG = \"\";\n"));
    EXPECT_EQ(fs::status(file.path).permissions(), fs::perms(0666));
}

TEST(FLConfig, KeepsWhatIsSaved) {
    FLConfigSettings settings = loaded();
    settings.blackLasers3D = true;
    settings.importMode = FLImportMode::Taverlind2;
    settings.printingMethods = {FLPrintingMethod::Unknown, FLPrintingMethod::Gravure};
    settings.irregularScreenMode = FLIrregularScreenMode::PlusNewStyle;
    settings.correctOpaqueWhiteMode = FLOpaqueWhiteMode::DependingOnUserSetting;
    settings.maxLaserLampCurrent = 42.5;
    settings.archiveDir = "/a \"quoted\" \\ path";
    settings.proofExport.mode = FLProofExportMode::GMG;
    settings.engravingFailedMail.to = "a@b, c@d";
    settings.randomizeHelixCompensation.stripWidth = -3;
    ASSERT_TRUE(FLConfig_SaveSettings(settings));

    const FLConfigSettings again = loaded(); // although the file may be of the same second
    EXPECT_TRUE(again.blackLasers3D);
    EXPECT_EQ(again.importMode, settings.importMode);
    EXPECT_EQ(again.printingMethods, settings.printingMethods);
    EXPECT_EQ(again.defaultPrintingMethod, FLPrintingMethod::Gravure);
    EXPECT_EQ(again.irregularScreenMode, settings.irregularScreenMode);
    EXPECT_EQ(again.correctOpaqueWhiteMode, settings.correctOpaqueWhiteMode);
    EXPECT_EQ(again.maxLaserLampCurrent, settings.maxLaserLampCurrent);
    EXPECT_EQ(again.archiveDir, settings.archiveDir);
    EXPECT_EQ(again.proofExport.mode, settings.proofExport.mode);
    EXPECT_EQ(again.engravingFailedMail.to, settings.engravingFailedMail.to);
    EXPECT_EQ(again.randomizeHelixCompensation.stripWidth, -3);
    EXPECT_FALSE(FLConfig_UseProjectNumber());
    EXPECT_EQ(FLConfig_ImportMode(), FLImportMode::Taverlind2);
}

TEST(FLConfig, ReadsValuesByTheirRules) {
    using S = FLConfigSettings;
    const struct {
        const char* text;
        bool (*holds)(const S&);
    } cases[] = {
        {"MAXORDERNAMELENGTH = 5;", [](const S& s) { return s.maxOrderNameLength == 8; }},
        {"MAXORDERNAMELENGTH = 40;", [](const S& s) { return s.maxOrderNameLength == 32; }},
        {"PRINTINGMETHOD = \"foo\";",
         [](const S& s) { return s.printingMethods == FLTypes_AllPrintingMethods(); }},
        {"MDCGRADATIONFOLDER = \"/g\";",
         [](const S& s) { return s.mdcLaserGradationFolder == "/g" && s.mdcRtiGradationFolder == "/g"; }},
        {"CORRECTOPAQUEWHITEMODE = never; CORRECTOPAQUEWHITE = true;",
         [](const S& s) { return s.correctOpaqueWhiteMode == FLOpaqueWhiteMode::Never; }},
        {"CORRECTOPAQUEWHITE = false;",
         [](const S& s) { return s.correctOpaqueWhiteMode == FLOpaqueWhiteMode::Never; }},
        {"LASER_CONTROL_SOFTWARE = \"QUELOR fotravo\"; LASER_CONTROL_SOFTWARE = \"unknown\";",
         [](const S& s) { return s.laserControlSoftware == FLLaserControlSoftware::Fotravo; }},
        {"NEWER_KEY = { A = [1]; }; INFOPRINT = { B = 1; SKETCH = false; }; ANILOX = TRUE;",
         [](const S& s) { return s.anilox && !s.infoPrint.sketch && s.infoPrint.orderInfos; }},
        {"MISEXPORT = { MODE = \"godx\"; DESTINATIONPATH = \"/m\"; };",
         [](const S& s) { return s.misExport.destinationPath == "/m" && FLConfig_UseProjectNumber(); }},
    };
    SettingsFile file;
    for (const auto& c : cases) {
        file.write(current + c.text);
        EXPECT_TRUE(c.holds(loaded())) << c.text;
        std::string error;
        EXPECT_FALSE(FLConfig_GetLoadError(error)) << error;
        EXPECT_EQ(file.text(), current + c.text); // nothing to bring up to date
    }
}

TEST(FLConfig, NeverReplacesAFileThatItCouldNotRead) {
    SettingsFile file;
    const std::string damaged = "ANILOX = true;\nHEADCOUNT = two;\nCROWNING = true;\n";
    file.write(damaged);
    testing::internal::CaptureStderr();
    FLConfigSettings settings = loaded();
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "Parse error: " + file.path + "\n  Integer is expected (line 2)\n");
    EXPECT_TRUE(settings.anilox); // what stands in front of the damage
    EXPECT_FALSE(settings.crowning);
    std::string error;
    EXPECT_TRUE(FLConfig_GetLoadError(error));
    EXPECT_EQ(error, "The settings in " + file.path + " can't be read: Integer is expected (line 2)");
    EXPECT_FALSE(FLConfig_SaveSettings(settings));
    const double shifts[] = {0, 10};
    EXPECT_FALSE(FLConfig_SetBeamShift(2, shifts, 0));
    EXPECT_EQ(file.text(), damaged);

    file.write("HEADCOUNT = 2;");
    settings = loaded();
    EXPECT_EQ(settings.headCount, 2);
    EXPECT_FALSE(FLConfig_GetLoadError(error));
    EXPECT_TRUE(FLConfig_SaveSettings(settings));

    for (const std::string& target : {file.path, std::string("/no/such/share/reziz.cfg")}) {
        fs::remove(file.path);
        fs::create_symlink(target, file.path); // exists, and can't be opened
        testing::internal::CaptureStderr();
        EXPECT_FALSE(FLConfig_SaveSettings(settings)); // not yet loaded again
        EXPECT_EQ(loaded().headCount, 1);
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "Cannot open: " + file.path + "\n");
        EXPECT_TRUE(FLConfig_GetLoadError(error));
        EXPECT_TRUE(fs::is_symlink(file.path));
    }
}

TEST(FLConfig, SavesOverNothingThatAnotherProgramHasChanged) {
    SettingsFile file;
    file.write(current);
    FLConfigSettings settings = loaded();
    file.write(current + "BEAMSHIFT4 = \"0 12 25 38\"; ORDER_TABLE_COLUMNS = \"NUMBER\";");
    settings.headCount = 2;
    EXPECT_TRUE(FLConfig_SaveSettings(settings));
    for (const char* line :
         {"HEADCOUNT = 2;", "BEAMSHIFT4 = \"0 12 25 38\";", "ORDER_TABLE_COLUMNS = \"NUMBER\";"})
        EXPECT_NE(file.text().find(line), npos) << file.text();

    const std::string damaged = "HEADCOUNT = two;";
    file.write(damaged);
    EXPECT_FALSE(FLConfig_SaveSettings(settings));
    EXPECT_EQ(file.text(), damaged);
    file.write(current); // repaired
    EXPECT_TRUE(FLConfig_SaveSettings(settings));

    file.write(damaged);
    settings = loaded(); // defaults, which nobody wants in the repaired file
    file.write(current);
    double shifts[4];
    FLConfig_GetBeamShift(4, shifts); // reads it
    EXPECT_FALSE(FLConfig_SaveSettings(settings));
    EXPECT_EQ(file.text(), current);
}

TEST(FLConfig, TriesAFileAgainThatCouldNotBeOpened) {
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    const rlimit none{3, files.rlim_max};
    SettingsFile file;
    for (bool (*holds)() : {+[] { return loaded().headCount == 2; }, FLConfig_UseProjectNumber,
                            +[] { return FLConfig_ImportMode() == FLImportMode::Taverlind2; }}) {
        file.write(current +
                   "HEADCOUNT = 2; IMPORTMODE = \"TAVERLIND-2\"; MISEXPORT = { MODE = \"godx\"; };");
        setrlimit(RLIMIT_NOFILE, &none);
        EXPECT_EQ(loaded().headCount, 1);
        setrlimit(RLIMIT_NOFILE, &files);
        EXPECT_TRUE(holds());
    }
}

TEST(FLConfig, BringsOldFilesUpToDate) {
    const struct {
        const char* version;
        bool removes, mirrors;
    } cases[] = {{"", true, true},
                 {"VERSION = 59;", true, true},
                 {"VERSION = 60;", true, false},
                 {"VERSION = 62;", false, false}};
    SettingsFile file;
    for (const auto& c : cases) {
        file.write(c.version + std::string("IMPORTMODE = \"Taverlind\"; LOST = 1;"));
        for (int i = 0; i < 2; ++i) { // from the old file and from the new one
            const FLConfigSettings settings = loaded();
            EXPECT_EQ(settings.forceRemoveAfterExport, c.removes) << c.version;
            EXPECT_EQ(settings.printingSideMirroring == FLPrintingSideMirroring::TaverlindVerpackung,
                      c.mirrors)
                << c.version;
            EXPECT_NE(file.text().find("VERSION   = 73;"), npos);
        }
    }

    file.write(current + "ARCHIVEDIR = \"/opt/ruvenko/archives\";");
    const std::string moved = fs::path(DirAcces_EnvVar("YOLTLIB")).parent_path() / "archives";
    EXPECT_EQ(loaded().archiveDir, moved);
    EXPECT_NE(file.text().find(moved), npos);
}

TEST(FLConfig, IsNeverWrittenByTheServer) {
    becomeServer();
    SettingsFile file;
    EXPECT_EQ(loaded().headCount, 1);
    EXPECT_FALSE(fs::exists(file.path));
    const std::string old = "IMPORTMODE = \"Taverlind\"; ARCHIVEDIR = \"/opt/ruvenko/archives\";";
    file.write(old);
    EXPECT_TRUE(loaded().forceRemoveAfterExport);
    EXPECT_EQ(file.text(), old);
}

TEST(FLConfig, KeepsTheShiftsOfBeams) {
    SettingsFile file;
    file.write(current + "BEAMSHIFT4 = \"0 12.4 25 37.6 (1.5)\"; BEAMSHIFT3 = \"1 2\"; BEAMSHIFT5 = \"x\";");
    std::vector<double> shifts(5, 7.0);
    EXPECT_TRUE(FLConfig_GetBeamShift(4, shifts));
    EXPECT_EQ(shifts, (std::vector<double>{0, 12.4, 25, 37.6, 0}));
    EXPECT_FALSE(FLConfig_GetBeamShift(3, shifts)); // refused, as it has too few
    EXPECT_EQ(shifts, std::vector<double>(5));
    EXPECT_FALSE(FLConfig_GetBeamShift(6, shifts));
    EXPECT_FALSE(FLConfig_GetBeamShift(9, shifts));
    EXPECT_FALSE(FLConfig_GetBeamShift(0, shifts));

    const double two[] = {0, -12.5};
    EXPECT_TRUE(FLConfig_SetBeamShift(2, two, 0.25));
    EXPECT_FALSE(FLConfig_SetBeamShift(9, two, 0));
    EXPECT_NE(file.text().find("BEAMSHIFT2 = \"0 -13 (0.250000)\";"), npos) << file.text();
    EXPECT_NE(file.text().find("BEAMSHIFT4 = \"0 12 25 38 (1.500000)\";"), npos);
    std::string text;
    EXPECT_TRUE(FLConfig_GetBeamShiftStr(4, text));
    EXPECT_EQ(text, "0 12 25 38");
    EXPECT_FALSE(FLConfig_GetBeamShiftStr(8, text));
}

TEST(FLConfig, KeepsTheColumnsOfTheOrderTable) {
    const struct {
        const char* text;
        const char* columns;
    } cases[] = {{"number(sortable) dessin", "NUMBER(sortable) DESSIN"},
                 {"NAME COLOR", "NAME(sortable) DESCRIPTION"},
                 {"  ", "NAME(sortable) DESCRIPTION"},
                 {"name name name name name name", "NAME(sortable) DESCRIPTION"}};
    SettingsFile file;
    for (const auto& c : cases) {
        file.write(current + "ORDER_TABLE_COLUMNS = \"" + c.text + "\";");
        FLOrderTableDef table;
        FLConfig_GetOrderTableDef(table);
        std::string text;
        FLConfig_TableDefToString(table, text);
        EXPECT_EQ(text, c.columns) << c.text;
    }
}

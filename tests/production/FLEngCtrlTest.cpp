#include "production/machines/FLEngCtrlFrequency.h"

#include "production/Layouts.h"

#include <unistd.h>

namespace fs = std::filesystem;
using namespace site;

namespace {

std::string DataFile() {
    return FLEngCls_GetDataFilename(FLEngCls_DefaultClassID(), "AB12_Z1", 1);
}

bool WriteControlFile(LDpages& page, std::optional<FLError>& error) {
    return FLEngCtrl_WriteControlFile(page, FLDpages_GetAddInfo(&page), FLEngCtrlKind::Plain, DataFile(),
                                      SEngCtrlChecksumMode::None, error);
}

std::map<std::string, std::string> AllFiles() {
    std::map<std::string, std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(DirAcces_GetSpecialPath(SpecialPath::Projects)))
        if (entry.is_regular_file()) files[entry.path()] = ReadFile(entry.path());
    return files;
}

} // namespace

TEST(FLEngCtrl, TellsWhatTheMarginsLeaveOfTheScaledSize) {
    ConfigureClass("mdc_rti");
    MakeOrder();
    const struct {
        FLScaleValues scale;
        double width, height; // mm; the one-up has 20 x 10 cm, and the cylinder is 60 around
    } cases[] = {{{1, 1}, 160, 80}, {{1.5, 1.5}, 260, 130}, {{1, 1, FLAutoYScale::ToCylinder, 5}, 160, 580}};
    const auto value = [](const std::string& elo, const std::string& key) {
        const std::size_t at = elo.find("\n" + key + " ");
        return at == npos ? 0 : std::stod(elo.substr(at + key.size() + 2));
    };
    for (const auto& c : cases) {
        Owned<LDpages> page = NewCylinder();
        FLAddInf* info = FLDpages_GetAddInfo(page);
        const FLGraSep separation = Place(page, 0, {}, {0, 0}, c.scale);
        FLAddInf_SetCropValues(info, separation, {20, 10, 2, 2, 1, 1});
        for (const bool again : {false, true}) {
            if (again) FLDpages_Reimport(*page, info, Unexpected);
            std::optional<FLError> error;
            ASSERT_TRUE(WriteControlFile(*page, error));
            const std::string elo = ReadFile(FLEngCtrl_LoadLocalEloFilename(DataFile()));
            EXPECT_NEAR(value(elo, "width"), c.width, 1e-6);
            EXPECT_NEAR(value(elo, "height"), c.height, 1e-6);
        }
    }
}

TEST(FLEngCtrl, TellsWhatALaserLacks) {
    ConfigureClass("mdc_laser");
    MakeOrder();
    const Owned<LDpages> page = NewCylinder();
    FLAddInf* info = FLDpages_GetAddInfo(page);
    Place(page, 0, {}, {0, 0});
    std::optional<FLError> error;
    EXPECT_FALSE(FLEngCtrl_AssertFreqComputation(page->fileName, *page, error));
    EXPECT_TRUE(FLError_GetText(*error).ends_with("the engine control has no laser gradation."));

    SEngCtrl_SetGradation(*FLAddInf_GetEngineControl(info), LaserGradation());
    EXPECT_FALSE(WriteControlFile(*page, error));
    const std::string text = FLError_GetText(*error);
    EXPECT_NE(text.find("can't be written. The engraver can't reach this path: unixdos.Quelor"), npos)
        << text;
    EXPECT_TRUE(text.ends_with("has no entry for it. " + LaserGradation())) << text;
}

TEST(FLEngCtrl, KeepsEloNamesThatItCanNotRead) {
    const std::string path = FLEngCtrl_GetEloRefFilename("data.tif"),
                      names = "local\nremote\nCYLNUMBER 7: B\n";
    WriteFile(path, names);
    fs::permissions(path, fs::perms(0222));
    fs::permissions(".", fs::perms::all);
    const bool isRoot = geteuid() == 0; // who can read it
    EXPECT_TRUE(!isRoot || seteuid(65534) == 0);
    FLEngCtrl_SaveEloFilename("data.tif", "new", {});
    EXPECT_TRUE(!isRoot || seteuid(0) == 0);
    fs::permissions(path, fs::perms(0666));
    EXPECT_EQ(ReadFile(path), names);
    FLEngCtrl_SaveEloFilename("data.tif", "new", {});
    EXPECT_EQ(ReadFile(path), "new\nremote\nCYLNUMBER 7: B\n");
}

TEST(FLEngCtrl, ExportsNothingFromDamagedInformation) {
    for (const char* type : {"mdc_laser", "mdc_rti", "ohio"}) {
        SCOPED_TRACE(type);
        ConfigureClass(type);
        MakeOrder();
        Owned<LDpages> page = NewCylinder();
        Place(page, 2, {}, {1, 1});
        std::optional<FLError> error;
        ASSERT_TRUE(FLDIO_Save(page, true));
        const std::string infoFile = FLAddInf_FileName(page->fileName);
        WriteFile(infoFile, "NEWS = { A = 1; };\n" + ReadFile(infoFile));
        page = Load(page->fileName);
        FLDpages_Reexport(*page, FLDpages_GetAddInfo(page), Unexpected);

        fs::resize_file(infoFile, fs::file_size(infoFile) / 2);
        WriteFile(FLEngCtrl_ResultFilename(page->fileName), "FREQUENCY = 35;");
        const auto before = AllFiles();
        page = Load(page->fileName);
        EXPECT_FALSE(FLEngCtrl_AssertFreqComputation(page->fileName, *page, error));
        EXPECT_TRUE(FLError_GetText(error.value()).ends_with("is damaged."));
        EXPECT_FALSE(WriteControlFile(*page, error));
        EXPECT_TRUE(FLError_GetText(error.value()).ends_with("is damaged."));
        std::vector<std::string> heard;
        FLDpages_Reexport(*page, FLDpages_GetAddInfo(page),
                          [&](std::string_view message) { heard.emplace_back(message); });
        EXPECT_TRUE(heard.size() == 1 && heard[0].ends_with("information is damaged."));
        EXPECT_EQ(AllFiles(), before);

        ASSERT_TRUE(FLDIO_Save(page, true));
        FLDpages_Reexport(*page, FLDpages_GetAddInfo(page), Unexpected);
    }
}

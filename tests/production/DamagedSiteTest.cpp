// What layouts and orders hold while a site's own files can't be read.
#include "production/FLInfosO.h"
#include "production/Layouts.h"
#include "support/Programs.h"

namespace fs = std::filesystem;
using namespace site;

namespace {

const std::string ohio = "ENGINECLASS = { TYPE = ohio; IDENTIFIER = \"A\"; };";

// A print layout and a cylinder with one of its separations.
class StoredLayouts {
public:
    StoredLayouts() {
        OfferResourceManager();
        MakeOrder();
        const Owned<LDpages> print = Load(PrintLayout());
        FLAddInf* info = FLDpages_GetAddInfo(print);
        FLAddInf_SetOutline(info, 0, {.narrowing = {.width = 0.5}});
        FLScreen* screen = FLAddInf_GetScreenRef(info, 0);
        FLScreen_SetHalftoneSetValues(*screen, {.name = "Cyan", .correctOpaqueWhite = false});
        FLScreen_SetHalftoneValues(*screen, 0, 255, {.dotgainGradation = "/gain.grd"});
        EXPECT_TRUE(FLDIO_Save(print, true));
        const Owned<LDpages> cylinder = NewCylinder();
        Place(cylinder, 0, {}, {1, 1});
        EXPECT_TRUE(FLDIO_Save(cylinder, true));
        FLDpages_Reexport(*cylinder, FLDpages_GetAddInfo(cylinder), Unexpected);
        texts_ = Texts();
    }
    bool hold(std::string_view text) const {
        return std::ranges::all_of(texts_, [&](const std::string& file) { return file.find(text) != npos; });
    }
    void expectNoChange() const { // by a program that reads the site's files now
        EXPECT_EQ(Child("SavesTheLayoutsAgain").output(), "11");
        EXPECT_EQ(Texts(), texts_);
    }

private:
    static std::vector<std::string> Texts() {
        return {ReadFile(FLAddInf_FileName(PrintLayout())),
                ReadFile(FLAddInf_FileName(FLDirs_CylinderFullName("AB12_Z1")))};
    }
    std::vector<std::string> texts_;
};

// Of the site's two classes the file loses the second, both, or itself.
void ExpectNoChangeWithout(const std::string& own) {
    const std::string file = CustomerFile("rezizEngineClasses.cfg");
    WriteFile(file, ohio + own + "; };");
    const StoredLayouts layouts;
    ASSERT_TRUE(layouts.hold("MASTERSCREEN"));
    for (const std::string& damaged : {ohio + own + " };", own + " };"}) {
        WriteFile(file, damaged);
        layouts.expectNoChange();
    }
    fs::remove(file);
    fs::create_symlink("/no/such/share/classes", file);
    WriteFile("rezizEngineClasses.cfg", "ENGINECLASS = { TYPE = drovenka_laser; };");
    setenv("YOLTENV", (DirAcces_EnvVar("YOLTENV") + ":.").c_str(), 1);
    layouts.expectNoChange();
}

} // namespace

PROGRAM(SavesTheLayoutsAgain) {
    const Owned<LDpages> cylinder = Load(FLDirs_CylinderFullName("AB12_Z1"));
    std::printf("%d%d", FLDIO_Save(Load(PrintLayout()), true), FLDIO_Save(cylinder, true));
    FLDpages_Reexport(*cylinder, FLDpages_GetAddInfo(cylinder),
                      [](std::string_view message) { std::puts(std::string(message).c_str()); });
}

PROGRAM(MakesALayout) {
    MakePrintLayout();
}

TEST(DamagedSite, LayoutsKeepTheirEngraversAndScreens) {
    ExpectNoChangeWithout("ENGINECLASS = { TYPE = mdc_laser; IDENTIFIER = \"B\"; DEFAULT = true");
    Child("MakesALayout").status();
    EXPECT_EQ(ReadFile(FLAddInf_FileName(PrintLayout())).find("DROVENKA"), npos);
}

TEST(DamagedSite, LayoutsKeepWhatIsForTheDefaultClass) {
    ExpectNoChangeWithout("ENGINECLASS = { TYPE = mdc_laser; IDENTIFIER = \"B\"");
}

TEST(DamagedSite, LayoutsKeepTheScreensAndOutlinesOfAClassThatWasRenamed) {
    ConfigureClass("ohio", "HRDATA = true; SCREENTYPE = halftone_screen;");
    const StoredLayouts layouts;
    ASSERT_TRUE(layouts.hold("HALFTONESCREEN") && layouts.hold("NARROWING"));
    Configure("rezizEngineClasses.cfg", ohio);
    layouts.expectNoChange();
}

PROGRAM(TellsWhatItDoesWithADotGain) {
    const Owned<LDpages> page = Load(PrintLayout());
    const FLScreen& screen = *FLAddInf_GetScreenRef(FLDpages_GetAddInfo(page), 0);
    std::printf("applied %d, in use %d", !screen.halftone.ranges[0].descriptor.dotgainGradation.empty(),
                FLScreen_GradationUsed(screen, "/gain.grd"));
}

TEST(DamagedSite, LayoutsKeepWhatTheSettingsMaySwitchOn) {
    const std::string settings =
        "VERSION = 73; DOTGAIN_GRADATION = true; CORRECTOPAQUEWHITEMODE = dependingOnUserSetting;";
    Configure("reziz.cfg", settings);
    const StoredLayouts layouts;
    ASSERT_TRUE(layouts.hold("/gain.grd") && layouts.hold("CORRECT_OPAQUE_WHITE = false"));
    Configure("reziz.cfg", "ANILOX = true " + settings);
    layouts.expectNoChange();
    EXPECT_EQ(Child("TellsWhatItDoesWithADotGain").output(), "applied 0, in use 1");

    Configure("reziz.cfg", "VERSION = 73;"); // a site that uses neither
    Child("SavesTheLayoutsAgain").status();
    const std::string saved = ReadFile(FLAddInf_FileName(PrintLayout()));
    EXPECT_TRUE(saved.find("DOTGAIN") == npos && saved.find("OPAQUE") == npos) << saved;
}

PROGRAM(AppendsAOneup) {
    std::printf("%d%d", static_cast<int>(FLInfosO_OneupVersion("AB12")),
                FLInfosO_AppendOneup("AB12", "b.tif", "second"));
}

TEST(DamagedSite, OrdersKeepTheirOneupVersion) {
    OfferResourceManager();
    FLDirs_MkOrderDirs("AB12");
    Configure("rezizEngineClasses.cfg", ohio + "ENGINECLASS = { TYPE = mdc_laser; IDENTIFIER = \"B\"; };");
    FLOrderInfo info = FLInfosO_Create();
    info.params.oneupVersion = FLOneupVersion::Normal;
    ASSERT_TRUE(FLInfosO_Save(info, "AB12"));
    Configure("rezizEngineClasses.cfg", "ENGINECLASS = { TYPE = ohio IDENTIFIER = \"A\"; };");
    EXPECT_EQ(Child("AppendsAOneup").output(), "11");
    EXPECT_EQ(FLInfosO_CreateAndLoad("AB12").value().params.oneupVersion, FLOneupVersion::Normal);
}

// From an order to the files on an engraver's server. Each step knows only what the files tell it.
#include "engravers/EngraverFiles.h"
#include "engravers/SUnixDos.h"
#include "formats/tiff/STIFFr.h"
#include "production/FLInfosO.h"
#include "production/Layouts.h"
#include "production/machines/FLEngCtrlFrequency.h"

#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace site;
using enum SEngCtrlChecksumMode;

namespace {

void InNewProcess(FunctionRef<void()> step) {
    if (testing::Test::HasFailure()) return;
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        step();
        std::fflush(nullptr);
        _exit(testing::Test::HasFailure());
    }
    int status = -1;
    waitpid(child, &status, 0);
    ASSERT_EQ(status, 0);
}

void MakeSite(const std::string& type) {
    OfferResourceManager();
    fs::create_directory("server");
    ConfigureClass(type,
                   "SERVER = { CONNECTION = nfs; FOLDER = \"" + fs::absolute("server").string() + "\"; };");
    Configure("unixdos.Quelor", DirAcces_GetSpecialPath(SpecialPath::Projects) + " D:\\JOBS\n");
    Configure("Laserstar-Frequency.cfg",
              "MAX_ROTATIONSPEED = 21.0; POWERTHRESHOLD = 180.0; AREAWIDTH = 0.5; AREAHEIGHT = 0.5;");
    Configure("Laserstar-Elongation.cfg",
              R"(TABLE = { ENGRAVINGFREQUENCY = 35.0; SCREEN = "100 140"; ELONGATION = "0.1 0.3"; };)");
}

std::string Cylinder(const std::string& name = "AB12_Z1") {
    return FLDirs_CylinderFullName(name);
}

void MakeCylinder(const std::string& name) {
    const Owned<LDpages> page = NewCylinder(name);
    SEngCtrl& control = *FLAddInf_GetEngineControl(FLDpages_GetAddInfo(page));
    if (SEngCtrl_GetEngineType(control) == SEngCtrlEngineType::MDCLaser)
        SEngCtrl_SetGradation(control, LaserGradation());
    Place(page, 0, {.turn = 1}, {15, 7});
    ASSERT_TRUE(FLDIO_Save(page, true));
}

void UpToTheCylinder() {
    InNewProcess([] {
        ASSERT_TRUE(FLDirs_MkOrderDirs("AB12"));
        FLOrderInfo order = FLInfosO_Create();
        ASSERT_TRUE(FLInfosO_Save(order, "AB12"));
    });
    InNewProcess([] {
        WriteOneup(Oneup());
        ASSERT_TRUE(FLInfosO_AppendOneup("AB12", "label.tif", "The label"));
    });
    InNewProcess(MakePrintLayout);
    InNewProcess([] { MakeCylinder("AB12_Z1"); });
    InNewProcess([] {
        const Owned<LDpages> page = Load(Cylinder());
        FLAddInf* info = FLDpages_GetAddInfo(page);
        FLDpages_Reimport(*page, info, Unexpected);
        ASSERT_TRUE(FLDIO_Save(page, true));
        ExpectBox(FrameOf(page, Cyan()), {5, 7, 15, 27});
        EXPECT_TRUE(FLAddInf_EqualScaleVals(FLAddInf_GetScaleValues(info, Cyan()), {}));
    });
}

std::string DataFile(const std::string& cylinder = "AB12_Z1") {
    return FLEngCls_GetDataFilename(FLEngCls_DefaultClassID(), cylinder, 1);
}

// Blank, but of the size that the screen asks for.
void WriteLaserData(const std::string& cylinder) {
    const Owned<LDpages> page = Load(Cylinder(cylinder));
    const SScreen& screen = *FLAddInf_GetSeparationScreenRef(FLDpages_GetAddInfo(page), Cyan())->master;
    const auto& master = std::get<SMstScrScreen>(screen.record);
    STIFFrNewFile layout;
    SScreen_GetInputSize(&screen, layout.width, layout.height, 10, 20);
    layout.xResolution = layout.width / 10.0;
    layout.yResolution = layout.height / 20.0;
    layout.ldfAngle = SMstScr_CalcResultingAngle(master.angleType, master.elongation);
    Owned<STIFFr> file = STIFFr_Create(DataFile(cylinder), layout);
    const std::vector<std::uint8_t> line(static_cast<std::size_t>(layout.width), 255);
    for (std::int32_t y = layout.height - 1; y >= 0; --y) STIFFr_WriteScan(*file, y, line);
    STIFFr_Close(file);
}

bool WriteControlFile(const std::string& cylinder, std::optional<FLError>& error) {
    const Owned<LDpages> page = Load(Cylinder(cylinder));
    return FLEngCtrl_WriteControlFile(*page, FLDpages_GetAddInfo(page), FLEngCtrlKind::Plain,
                                      DataFile(cylinder), Compute, error);
}

void Export() {
    std::optional<FLError> error;
    ASSERT_TRUE(WriteControlFile("AB12_Z1", error));
    const FLEngClassRef id = FLEngCls_DefaultClassID();
    for (const std::string& path : {DataFile(), FLEngCls_GetControlFilename(id, DataFile())}) {
        std::string destination;
        EXPECT_TRUE(FLServer_TransferFile(*FLEngCls_GetServerRef(FLEngCls_GetEngineClass(id), ""),
                                          *FLTypes_CreateFile(path, "", "", FLFileType::Data), "AB12",
                                          destination, error));
    }
}

std::vector<std::string> Values(const std::string& text, const std::string& key) {
    std::vector<std::string> values;
    for (std::size_t at = 0; (at = text.find("\n" + key + " = ", at)) != npos;) {
        at += key.size() + 4;
        values.push_back(text.substr(at, text.find("\r\n", at) - at));
    }
    return values;
}

} // namespace

TEST(Road, ToALaser) {
    MakeSite("mdc_laser");
    UpToTheCylinder();
    InNewProcess([] {
        const Owned<LDpages> print = Load(PrintLayout());
        FLAddInf_SetPassPosition(FLDpages_GetAddInfo(print), 0, 10);
        ASSERT_TRUE(FLDIO_Save(print, true));
    });
    for (const bool first : {true, false}) {
        InNewProcess([&] {
            const Owned<LDpages> page = Load(Cylinder());
            if (!first) page->parts.clear(); // rendered again, it would be white, and fit for 70 kHz
            std::optional<FLError> error;
            EXPECT_EQ(FLEngCtrl_ValidFreqComputation(Cylinder(), FLDpages_GetAddInfo(page), error), !first);
            EXPECT_TRUE(FLEngCtrl_AssertFreqComputation(Cylinder(), *page, error));
            EXPECT_TRUE(
                ReadFile(FLDirs_CylinderPath("AB12_Z1") + "/.AB12_Z1.freq").starts_with("FREQUENCY = 35"));
            const Owned<LDpages> print = Load(PrintLayout());
            const SScreen& screen = *FLAddInf_GetScreenRef(FLDpages_GetAddInfo(print), 0)->master;
            EXPECT_NEAR(std::get<SMstScrScreen>(screen.record).elongation, 0.2, 1e-9);
            double position = 0; // which the cylinder, with a turned separation, doesn't know
            EXPECT_TRUE(FLAddInf_GetPassPosition(FLDpages_GetAddInfo(print), 0, position) && position == 10);
        });
    }
    InNewProcess([] { WriteLaserData("AB12_Z1"); });
    InNewProcess(Export);

    const std::string lay = ReadFile("server/AB12_Z1_1.lay");
    EXPECT_EQ(std::ranges::count(lay, '\n'), std::ranges::count(lay, '\r'));
    SUnixDos_Init();
    for (const char* key : {"GradFile", "TiffFile"}) {
        const std::string dos = Values(lay, key).at(0);
        std::string path;
        EXPECT_TRUE(dos.starts_with("D:\\JOBS\\") && SUnixDos_DosToUnixPath(dos, path) && fs::exists(path))
            << dos;
    }
    ASSERT_EQ(std::system("cksum < server/AB12_Z1_1.ldf | cut -d' ' -f1 > sum"), 0);
    EXPECT_EQ(Values(lay, "Checksum").at(0) + "\n", ReadFile("sum"));
    EXPECT_EQ(SMDClay_Load("server/AB12_Z1_1.lay").value().jobs.at(0).frequency, 35);
}

TEST(Road, ToAnRtiEngraver) {
    MakeSite("mdc_rti");
    UpToTheCylinder();
    InNewProcess([] {
        const Owned<LDpages> page = Load(Cylinder());
        std::optional<FLError> error;
        EXPECT_TRUE(FLEngCtrl_AssertFreqComputation(Cylinder(), *page, error));
        EXPECT_FALSE(fs::exists(FLEngCtrl_ResultFilename(Cylinder())));
        SImage_SetLineRes(10, 10);
        Owned<SImage> data =
            SImage_Create(DataFile(), 100, 200, 1, SImageAccess::Write, SImageScanOrder::TopBottom, "");
        const Owned<SScan> row = SScan_Create(1, 100, false);
        std::memset(row->channels[0], 128, 100);
        for (int y = 0; y < 200; ++y) data->writeScan(*data, row);
        SImage_Close(data);
        WriteFile(EngraverFiles_WithSuffix(DataFile(), ".fastAdvance"), "0 0\n100 500\n");
    });
    InNewProcess(Export);
    InNewProcess(Export); // keeps its number

    const std::string elo = FLEngCtrl_LoadLocalEloFilename(DataFile());
    EXPECT_TRUE(elo.starts_with(FLEngCls_RtiExportDir()) && elo.ends_with(".elo")) << elo;
    EXPECT_EQ(ReadFile(FLDirs_CylinderPath("AB12_Z1") + "/.AB12_Z1_1.elo.ref"), elo + "\n\n");
    EXPECT_NE(ReadFile("server/" + EngraverFiles_NameOf(elo)).find("AB12_Z1"), npos);
    EXPECT_TRUE(fs::exists("server/AB12_Z1_1.oct"));
    EXPECT_EQ(std::distance(fs::directory_iterator("server"), {}), 2);
    // The engraver has 645 rows for the data's 100, and a range loses one at each end.
    EXPECT_EQ(ReadFile(EngraverFiles_WithSuffix(DataFile(), ".fa")), "646 3224\n0 0\n");

    FLEngCtrlEloOwner other{.cylinderName = "CD34_Z1"};
    EXPECT_FALSE(FLEngCtrl_RecyclableEloFilename(elo, FLEngCls_RtiExportDir(), other));
    other = {true, FLEngCtrlKind::ByCylinderNumber, "CD34_Z1", "AB12", "CD34"};
    EXPECT_TRUE(FLEngCtrl_RecyclableEloFilename(elo, FLEngCls_RtiExportDir(), other));
    FLEngCtrl_SaveEloFilename(DataFile(), "B", other);
    FLEngCtrl_SaveEloFilename(DataFile(), "R", {.remote = true});
    EXPECT_EQ(ReadFile(FLEngCtrl_GetEloRefFilename(DataFile())), elo + "\nR\nCYLNUMBER AB12: B\n");
    EXPECT_EQ(FLEngCtrl_LoadRemoteEloFilename(DataFile(), "AB12", other.kind), "B");
    EXPECT_EQ(FLEngCtrl_LoadRemoteEloFilename(DataFile(), "8", other.kind), "");
    EXPECT_EQ(FLEngCtrl_LoadRemoteEloFilename(DataFile(), "AB12", FLEngCtrlKind::Plain), "R");
}

TEST(Road, PartnersShareTheirMastersFileOnceAllHaveData) {
    MakeSite("mdc_laser");
    MakeOrder();
    for (const char* name : {"AB12_Z1", "AB12_Z2", "AB12_Z3"}) MakeCylinder(name);
    const Owned<LDpages> page = Load(Cylinder());
    FLAddInf* info = FLDpages_GetAddInfo(page);
    FLAddInf_AppendPartner(info, {"AB12_Z3", false});
    FLAddInf_AppendPartner(info, {"AB12_Z2", true});
    FLAddInf_SetPassPosition(info, 0, 3);
    FLAddInf_SetEngravingShift(info, 0, 5);
    FLAddInf_GetSeparationScreenRef(info, Cyan())->master->render.cutOff = 204;
    ASSERT_TRUE(FLDIO_Save(page, true));

    const std::string lay = EngraverFiles_WithSuffix(DataFile("AB12_Z2"), ".lay");
    std::optional<FLError> error;
    WriteLaserData("AB12_Z1");
    WriteLaserData("AB12_Z2");
    WriteFile(lay, "of an earlier export");
    EXPECT_TRUE(WriteControlFile("AB12_Z1", error));
    EXPECT_FALSE(fs::exists(lay));
    EXPECT_TRUE(fs::exists(SEngCtrl_GetChecksumFilename(DataFile())));

    WriteLaserData("AB12_Z3");
    EXPECT_TRUE(WriteControlFile("AB12_Z1", error));
    const SMDClay layout = SMDClay_Load(lay).value();
    std::string order;
    for (std::size_t job = 0; job < layout.jobs.size(); ++job)
        order += SMDClay_GetLDFname(layout, job, 0) + " ";
    EXPECT_EQ(order, "AB12_Z2_1.ldf AB12_Z1_1.ldf AB12_Z3_1.ldf ");
    EXPECT_NEAR(layout.jobs.at(1).pictureOffset, 580, 1e-6);
    EXPECT_NEAR(layout.jobs.at(1).gradCutoff, 20, 1e-6);

    WriteFile(DataFile("AB12_Z3"), "no image");
    EXPECT_FALSE(WriteControlFile("AB12_Z1", error));
    EXPECT_FALSE(fs::exists(lay));
}

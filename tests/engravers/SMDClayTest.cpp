#include "engravers/EngraverTest.h"
#include "engravers/SEngCtrl.h"
#include "engravers/SUnixDos.h"
#include "formats/tiff/STIFFr.h"

#include <cstdlib>
#include <vector>

using enum SEngCtrlChecksumMode;

namespace {

// 700 x 1000 pixels of 50 x 125 micrometres.
std::string MakeImage(const std::string& name, double angle, double xResolution = 200) {
    std::filesystem::create_directory("data");
    STIFFrNewFile layout;
    layout.width = 700;
    layout.height = 1000;
    layout.xResolution = xResolution;
    layout.yResolution = 80;
    layout.ldfAngle = angle;
    Owned<STIFFr> file = STIFFr_Create("data/" + name, layout);
    const std::vector<std::uint8_t> line(700, 99);
    for (int y = layout.height - 1; y >= 0; --y) STIFFr_WriteScan(*file, y, line);
    STIFFr_Close(file);
    return Here("data/" + name);
}

SEngCtrl Laser() {
    SMDClayParams params;
    params.gradation = Here("fine.grd");
    params.horizontalOffset = 1.5;
    params.frequency = SMDClayFrequency::KHz35;
    params.fiberType = SMDClayFiberType::SuperHalfAutotypical;
    params.thresholds = {true, 1.1, 1.2, 2.1, 2.2, 2.5};
    params.cylinder = {true, SMDClayCylType::Shaftless, 120, 100, 90, 80, 7, true, 6};
    return {true, params};
}

std::string WithDosLines(const std::string& text) {
    std::string result;
    for (const char c : text) result += c == '\n' ? "\r\n" : std::string(1, c);
    return result;
}

} // namespace

TEST(SMDClay, AnImageBecomesAJobByteForByte) {
    MapHere();
    setenv("TZ", "UTC", 1);
    tzset();
    const std::string image = MakeImage("cyl.tif", 30);
    DirAcces_ChTime(image, 1700000000);
    Put("data/cyl.lfs", "[LDF FastSkip]\n100 199 10.000 12.660 100 199\n");
    ASSERT_EQ(std::system("cksum < data/cyl.tif | cut -d' ' -f1 > sum"), 0);
    SEngCtrlJobInfo info;
    info.pictureOffset = 0.2;
    info.gradCutoff = 3;
    ASSERT_TRUE(SEngCtrl_WriteControlFile(Laser(), Here("job.tif"), image, Compute, info));

    // 700000 pixels are 499 pairs of rows of 1401 and one more; 899 rows take 18 s, the skip 13.
    const std::string expected = WithDosLines(R"([Layout]
D:\JOBS\job.lay
LastJob = 1

[Job 1]
Status = free
GradFile = D:\JOBS\fine.grd
TiffFile = D:\JOBS\data\cyl.tif
Date = 14.11.2023 22:13:20
Checksum = )" + Contents("sum") + R"(StartPosition = 15.000000
ScreenInputMode = 1
CellScreen = 117.713238
CellDiameter = 84.952212
Angle = 30.000000
DistortionFactor = 0.000000
Frequency = 35.000000
Magnification = 1.000000
FiberType = 4
PictureOffset [mm]  = 2.000000
Seamless = 0
SharpFactor = 50
GradCutOff = 3.000000
CopyFileToLocal = 1
ImageWidth = 700.500000
ImageLength = 999.000000
Engraving Head = 1
a1 = 50.000000
a2 = 125.000000
SharpProcedure = 0
LineWidth = 1.000000
Elongation = 0.000000
AreaScreen = 126.491106
Helix = 0
TiffFile_Head2 = noname.ldf
ImageWidth2 = 0.000000
ImageLength2 = 0.000000
Magnification_Head2 = 0.569900
Head1ToHead2Distance = 410.000000
EngravingTime = 34
ThresholdMeasurement = 1
Threshold1A = 1.100000
Threshold1B = 1.200000
Threshold2A = 2.100000
Threshold2B = 2.200000
ThresholdStart = 25.000000

[CylinderParameter]
Automatic = 1
CylType = HL
CylFullLength = 1200.000000
CylFaceLength = 1000.000000
OperatingLength = 900.000000
PreUnloadingLength = 800.000000
GripPositionDiameter = 70.000000
Keyway = 1
StartKeywayPosition = 60.000000
)");
    EXPECT_EQ(Contents("job.lay"), expected);
    EXPECT_EQ(Contents("data/.cyl.tif.chksum"), "1700000000 " + Contents("sum"));

    SMDClay layout = SMDClay_Load("job.lay").value();
    std::string path;
    ASSERT_TRUE(SUnixDos_DosToUnixPath(layout.jobs[0].heads[0].engravingFile, path));
    EXPECT_EQ(path, image);
    SMDClay_SetMTimeAndChecksum(layout, 0, 0, -1, "0");
    SMDClay_SetLDFpath(layout, 0, 1, ""); // was read as "noname.ldf"
    SMDClay_SetDateAndChecksum(layout, 0);
    ASSERT_TRUE(SMDClay_Save(layout, "again.lay", Here("job.lay")));
    EXPECT_EQ(Contents("again.lay"), expected);
}

TEST(SMDClay, AStoredChecksumHoldsUntilTheImageChanges) {
    MapHere();
    const std::string image = MakeImage("a.tif", 90);
    const auto hasChecksum = [&](SEngCtrlChecksumMode mode) {
        EXPECT_TRUE(SEngCtrl_WriteControlFile(Laser(), Here("a"), image, mode, {}));
        return Contents("a.lay").find("Checksum") != npos;
    };
    EXPECT_FALSE(hasChecksum(Stored));
    ASSERT_TRUE(SEngCtrl_StoreChecksum(image, SEngCtrlEngineType::MDCLaser));
    EXPECT_TRUE(hasChecksum(Stored));
    EXPECT_FALSE(hasChecksum(None));
    DirAcces_ChTime(image, 1000);
    EXPECT_FALSE(hasChecksum(Stored));

    std::filesystem::remove("data/.a.tif.chksum");
    std::filesystem::create_directory("data/.a.tif.chksum"); // can't be stored
    EXPECT_TRUE(hasChecksum(Compute));
}

TEST(SMDClay, AFailedExportSaysWhyAndLeavesNoControlFile) {
    MapHere();
    const std::string image = MakeImage("a.tif", 45);
    const std::string outside = DirAcces_IncludeSpecialPath(SpecialPath::Temporary, "a.tif");
    std::filesystem::copy(image, outside);
    Put("text.tif", "no image");
    const struct {
        std::string data, gradation, reason;
    } cases[] = {{outside, "", "unixdos.Quelor"},
                 {image, "/elsewhere/fine.grd", "/elsewhere/fine.grd"},
                 {Here("text.tif"), "", "TIFF"},
                 {MakeImage("sizeless.tif", 45, 0), "", "TIFF"}};
    for (const auto& [data, gradation, reason] : cases) {
        SCOPED_TRACE(data);
        SEngCtrl laser = Laser();
        SEngCtrl_SetGradation(laser, gradation);
        Put("a.lay", "old");
        EXPECT_FALSE(SEngCtrl_WriteControlFile({}, Here("a.lay"), data, Compute, {}));
        EXPECT_EQ(Contents("a.lay"), "old");
        const ErrorLevel level;
        EXPECT_FALSE(SEngCtrl_WriteControlFile(laser, Here("a.lay"), data, Compute, {}));
        EXPECT_TRUE(Holds(Reasons(), reason));
        EXPECT_FALSE(std::filesystem::exists("a.lay"));
    }

    if (!FullDisk({"a.lay"})) GTEST_SKIP() << "no disk can be mounted";
    SMDClay layout;
    SMDClay_SetLDFfile(layout, 0, 0, image);
    const ErrorLevel level;
    EXPECT_FALSE(SMDClay_Save(layout, Here("full/a.lay"), ""));
    EXPECT_EQ(SMDClay_error, layNotWritten);
    EXPECT_EQ(Contents("full/a.lay"), "old");
    EXPECT_EQ(FilesIn("full"), 2);
}

TEST(SMDClay, TheLeadingHeadGivesTheScreen) {
    MapHere();
    SMDClay layout;
    SMDClay_SetNoOfHeads(layout, 1, 2);
    SMDClay_SetHeads(layout, 0, layHead2);
    SMDClay_SetLDFfile(layout, 1, 0, MakeImage("a.tif", 45));
    for (const std::size_t job : {0, 1}) SMDClay_SetLDFfile(layout, job, 1, MakeImage("b.tif", 90));
    EXPECT_EQ(layout.jobs[0].angle, 90);
    EXPECT_EQ(layout.jobs[1].angle, 45);
    EXPECT_EQ(layout.jobs[1].heads[1].imageWidth, 700);
    EXPECT_EQ(SMDClay_GetLDFname(layout, 1, 1), "b.tif");
    EXPECT_TRUE(SMDClay_Save(layout, Here("a.lay"), ""));

    const ErrorLevel level;
    SMDClay_SetStatus(layout, 128, SMDClayStatus::Locked);
    EXPECT_EQ(SMDClay_error, layNoSuchNumber);
    SMDClay_SetNoOfHeads(layout, 2, 3);
    EXPECT_EQ(SMDClay_error, layBadHeads);
    EXPECT_FALSE(SMDClay_Save(layout, Here("a.lay"), ""));
    EXPECT_EQ(SMDClay_error, layNoEngravingFile);
    EXPECT_TRUE(SMDClay_SaveNoCheck(layout, "a.lay"));
    EXPECT_TRUE(Contents("a.lay").starts_with("[Layout]\r\nDOSNAME\r\nLastJob = 3\r\n"));
}

TEST(SMDClay, RefusesDamagedFiles) {
    const std::pair<const char*, bool> cases[] = {
        {"LastJob = 1\n\n[Job 1]\nFuture = 1\n[Job 2]\nrubbish\n", true},
        {"LastJob = 0\n[Job 1]\n", false},
        {"LastJob = 1\n", false},
        {"LastJob = 2\n[Job 1]\n[CylinderParameter]\n", false},
        {"LastJob = 2000000000\n[Job 1]\n", false},
        {"LastJob = 1\n[Job 1]\nFrequency=70\n", false},
        {"LastJob = 1\n[Job 1]\n[CylinderParameter]\nKeyway\n", false}};
    for (const auto& [text, good] : cases) {
        Put("a.lay", std::string("[Layout]\nDOSNAME\n") + text);
        EXPECT_EQ(SMDClay_Load("a.lay").has_value(), good) << text;
        EXPECT_EQ(SMDClay_error, good ? layNone : layDamaged);
    }
    EXPECT_FALSE(SMDClay_Load("missing.lay"));
    EXPECT_EQ(SMDClay_error, layNotOpened);
}

TEST(SMDClay, ACopyPointsIntoTheNewDataDirectory) {
    MapHere();
    Put("a.lay", "[Layout]\nX:\\a.lay\nLastJob = 1\n[Job 1]\nStatus = locked\nTiffFile = X:\\old\\cyl.ldf\n");
    std::string heard;
    const auto hear = [&](std::string& name, bool) { heard += name; };
    ASSERT_TRUE(SEngCtrl_CopyControlFile("a.lay", "b.lay", "", Here("new"), hear));
    EXPECT_EQ(heard, "cyl.ldf");
    EXPECT_TRUE(Holds(Contents("b.lay"),
                      "D:\\JOBS\\new\\b.lay\r\nLastJob = 1\r\n\r\n[Job 1]\r\nStatus = locked\r\n"
                      "GradFile = noname.grd\r\nTiffFile = D:\\JOBS\\new\\cyl.ldf\r\nStart"));
    EXPECT_FALSE(SEngCtrl_CopyControlFile("a.lay", "c.lay", "", "/elsewhere", hear));
    EXPECT_FALSE(std::filesystem::exists("c.lay"));
}

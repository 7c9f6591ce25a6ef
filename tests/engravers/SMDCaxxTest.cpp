#include "engravers/EngraverTest.h"
#include "engravers/SEngCtrl.h"

namespace {

SEngCtrlJobInfo Info(const char* job, const char* colour) {
    SEngCtrlJobInfo info;
    info.jobName.set(job);
    info.colourName.set(colour);
    return info;
}

bool Export(const SMDCaxxParams& params, const SEngCtrlJobInfo& info) {
    return SEngCtrl_WriteControlFile({params.directMode, params}, "job.tif", Here("a.tif"), {}, info);
}

} // namespace

TEST(SMDCaxx, NamesTheScreenInOneOfThreeWays) {
    MapHere();
    SMDCaxxParams params;
    params.screen.mdcAngle = SDTGScrMDCAngle::Angle2;
    params.gradation = "/data/grad/fine.grd";
    ASSERT_TRUE(Export(params, Info("JOB1", "Cyan")));
    EXPECT_EQ(Contents("job.ax2"),
              "; Start Gravure Parameter File\r\n;\r\nScreen=R70\r\n;\r\nAngle=2\r\n;\r\nInfotext=JOB1 "
              "(Cyan)\r\n;\r\n"
              "; "
              "Gradation=/data/grad/"
              "fine.grd\r\nGradation=fine\r\n;\r\nSharpen=50\r\n;\r\nCircumference=AUTO\r\n;\r\n"
              "Jobfile=D:\\JOBS\\a.tif\r\n;\r\n; End Gravure Parameter File\r\n");

    params.gradation = "";
    params.directMode = true;
    params.helical = false;
    ASSERT_TRUE(Export(params, {}));
    EXPECT_TRUE(Holds(Contents("job.axx"),
                      "Screen=DHQ\r\n;\r\nAngle=DHQ\r\n;\r\nKindOfEngraving=RING\r\n;\r\nSharpen"));

    params.directMode = false;
    params.screen.mdcAngle = SDTGScrMDCAngle::No;
    ASSERT_TRUE(Export(params, {}));
    EXPECT_TRUE(Holds(Contents("job.axx"), "Screen=125.000000\r\n;\r\nAngle=30.000000\r\n"));
}

TEST(SMDCaxx, SeveralFilesGoThroughACopybase) {
    MapHere();
    SEngCtrl control;
    SEngCtrl_SetEngineType(control, SEngCtrlEngineType::MDCdtg, true);
    SEngCtrlMultiJob jobs[] = {{Here("a.tif"), Info("JOB1", "Cyan")}, {"/elsewhere/b.tif", Info("JOB2", "")}};
    const ErrorLevel level;
    EXPECT_FALSE(SEngCtrl_WriteControlFilesMulti(control, Here("job"), jobs));
    EXPECT_EQ(SMDCaxx_error, axxNoDosPath);
    EXPECT_EQ(FilesIn("."), 0);

    const std::vector<SEngCtrlMultiJob> tooMany(15, jobs[0]);
    EXPECT_FALSE(SEngCtrl_WriteControlFilesMulti(control, Here("job"), tooMany));
    EXPECT_EQ(SMDCaxx_error, axxTooManyFiles);
    EXPECT_FALSE(SMDCaxx_WriteCopybase("job.xxx", std::vector(15, Here("a.tif"))));
    EXPECT_EQ(FilesIn("."), 0);
    EXPECT_TRUE(SMDCaxx_WriteCopybase("job.xxx", std::vector(14, Here("a.tif"))));

    jobs[1].dataFile = Here("b.tif");
    ASSERT_TRUE(SEngCtrl_WriteControlFilesMulti(control, Here("job"), jobs));
    std::string slots = "D:\\JOBS\\a.tif\r\nD:\\JOBS\\b.tif\r\n";
    for (int i = 0; i < 12; ++i) slots += "?\r\n";
    EXPECT_EQ(Contents("job.xxx"), slots);
    EXPECT_TRUE(Holds(Contents("job.axx"),
                      "DTGdirect\r\n;\r\nKindOfEngraving=HELIX\r\n;\r\nInfotext=JOB1 (Cyan) + JOB2\r\n"));
    EXPECT_TRUE(Holds(Contents("job.axx"), "Jobfile=D:\\JOBS\\job.xxx\r\n"));
}

TEST(SMDCaxx, AFullDiskKeepsTheOldFiles) {
    MapHere();
    if (!FullDisk({"a.axx", "a.xxx"})) GTEST_SKIP() << "no disk can be mounted";
    const std::string files[] = {Here("a.tif")};
    SMDCaxx job;
    SMDCaxx_SetTIFFfile(job, files[0]);
    const ErrorLevel level;
    EXPECT_FALSE(SMDCaxx_Save(job, "full/a.axx"));
    EXPECT_EQ(SMDCaxx_error, axxNotWritten);
    EXPECT_FALSE(SMDCaxx_WriteCopybase("full/a.xxx", files));
    EXPECT_EQ(Contents("full/a.axx") + Contents("full/a.xxx"), "oldold");
}

TEST(SMDCaxx, EstimatesTheTime) {
    Put("a.svs", "11 30\r\n");
    SMDCaxxParams params;
    const auto seconds = [&](bool skips) {
        return SMDCaxx_EstimateEngravingTime("a.tif", skips, 100, 4000, 10, 10, params);
    };
    EXPECT_EQ(seconds(false),
              45 + 10 + 50); // R70 is in no list here: the file's own size, 4000 cells a second
    EXPECT_EQ(seconds(true), 45 + (10 + 5) + (7 + 2) + (10 + 35));

    params.helical = false; // 990 x 990 pixels, and 1400 cells of waiting for each ring
    params.screen = {SDTGScrMDCAngle::No, "", 45, 70, SDTGScrEngraverType::Helioklischograph};
    EXPECT_EQ(seconds(false), 45 + 10 + 296);

    std::string screen = "name:\nR70\n"; // 990 rows and 500 tracks
    for (int i = 0; i < 5; ++i) screen += "vibration\n2000\n-\n0.2\n-\n500\n-\n";
    Put(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "gravosc1.buf"), screen + "\n");
    params.screen = {};
    EXPECT_EQ(seconds(false), 45 + 10 + 264); // 500 x (495 + 1125 / 2) / 2000
}

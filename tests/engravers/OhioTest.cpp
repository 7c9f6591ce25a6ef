#include "colour/SImgGrad.h"
#include "engravers/EngraverTest.h"
#include "engravers/ohio/SExpOhio.h"
#include "engravers/ohio/SMDCelo.h"
#include "engravers/ohio/SOhioGam.h"

#include <map>
#include <regex>

namespace {

using Object = std::map<std::string, std::string>;

// A layout file as an engraver would take it in.
struct Layout {
    std::map<std::string, Object> objects; // by class and id
    std::vector<std::string> references;   // likewise

    explicit Layout(const std::string& path) {
        std::istringstream file(std::regex_replace(Contents(path), std::regex("\\\\\n"), ""));
        std::string current;
        for (std::string line; std::getline(file, line);) {
            const std::size_t blank = line.find(' ');
            if (blank == npos) continue;
            const std::string key = line.substr(0, blank), value = line.substr(blank + 1);
            if (key == "_unnamed")
                current = value;
            else if (value.starts_with("CO"))
                references.push_back(value);
            else if (key != "//")
                objects[current][key] = value;
        }
    }
};

void Expect(const Object& object, const Object& values) {
    for (const auto& [key, value] : values)
        EXPECT_EQ(object.contains(key) ? object.at(key) : "missing", value) << key;
}

std::string Numbers(int first, int step, int count, const char* between = " ") {
    std::string text = std::to_string(first);
    for (int i = 1; i < count; ++i) text += between + std::to_string(first + i * step);
    return text;
}

const std::string gammaStart =
    "// a gamma\n_root COGamma 0\nx COOther 1\n_unnamed COGamma 0\n{\n_version 1\n";

SMDCelo Job() {
    SMDCelo job;
    job.engravingImage = Here("jobs/a/img.oct");
    Put(job.engravingImage, "image");
    Put("jobs/a/img.fa", "10 209\n0 0\n");
    SMDCelo_SetJobinfos(job, "Job", "Side 2 - Cylinder A and more", "Cyan", 10, 10);
    return job;
}

} // namespace

TEST(SMDCelo, AJobRefersOnlyToWhatIsThere) {
    SMDCelo job = Job();
    Put("a.gam", gammaStart + "data " + Numbers(255, -1, 256, " \\\n") + "\n}\n%EOF%\n");
    Put("cylinder.gs820",
        "CYLINDER = { NAME = \"big\"; GS820_CYLINDER = { FACELENGTH = 100; HEADLENGTH = 10; "
        "TAILLENGTH = 12; KEYWAY = right_keyway; KEYWAYLENGTH = 3; }; };");
    job.params.gamma = "a.gam";
    job.params.edge = {8, 2, 100};
    job.params.densimetric = {0.2, 1.2};
    job.params.automation = {{1, 2, 3, 4, 5, 6}, SCylGeomType::GS820, ".", "big", 7};
    std::filesystem::create_directory("jobs/ab");
    ASSERT_TRUE(SMDCelo_Save(job, Here("jobs/ab/job.elo")));

    Layout file("jobs/ab/job.elo");
    EXPECT_EQ(file.references.size(), 9u);
    EXPECT_EQ(file.objects.size(), 9u);
    for (const std::string& reference : file.references)
        EXPECT_TRUE(file.objects.contains(reference)) << reference;
    Expect(file.objects["COEngraveLayout 0"], {{"cylName", "Side 2 - Cylinder A a"},
                                               {"jobId", ""},
                                               {"fastForward", "true"},
                                               {"ohioMetricEndY", "2249.000000000"},
                                               {"ohioImperialScreen", "0.000000000"}});
    Expect(file.objects["COOhioEngraverParams 1"], {{"resX", "0.155101290"},
                                                    {"resY", "0.044444444"},
                                                    {"endX", "644"},
                                                    {"horizontalNum", "45.590000000"},
                                                    {"verticalNum", "75.000000000"},
                                                    {"stepOverMode", "false"},
                                                    {"fullCellWidth", "138"},
                                                    {"cylMountType", "2"},
                                                    {"cylFullLength", "1220.000000000"},
                                                    {"cylLKeywayLength", "0.000000000"},
                                                    {"cylRKeywayLength", "30.000000000"},
                                                    {"cylZero", "70.000000000"},
                                                    {"postTestCutPosX", "50.000000000"}});
    Object& bitmap = file.objects["COBitMapElement 5"];
    Expect(
        bitmap,
        {{"name", "../a/img.oct"}, {"filterMask", "1"}, {"mirrorHoriz", "true"}, {"vIntelliedgeId", "-1"}});
    EXPECT_EQ(Contents("jobs/ab/" + bitmap["name"]), "image");
    Expect(file.objects["COEngraveGamma 6"],
           {{"number", bitmap["gammaId"]}, {"data", Numbers(255, -1, 256)}});
    Expect(file.objects["COEngraveEdge 7"],
           {{"number", bitmap["edgeId"]}, {"data", Numbers(0, 0, 34) + " " + Numbers(34, 1, 222)}});
    Expect(file.objects["COEngraveDensimetric 8"], {{"number", bitmap["densimetricId"]}});
    EXPECT_TRUE(
        Contents("jobs/ab/job.elo").ends_with(" \\\n1.188235 1.192157 1.196078 1.200000 \n}\n%EOF%\n"));
    EXPECT_EQ(Contents("jobs/ab/job.fa"), "10 209\n0 0\n");
    EXPECT_EQ(FilesIn("jobs/ab"), 2);

    // 645 revolutions of an eighth of a second, or 200 of them advanced over in 3 s.
    EXPECT_EQ(SMDCelo_EstimateEngravingTime("jobs/ab/job.elo", false, {}, 10, 10, {}), 81);
    EXPECT_EQ(SMDCelo_EstimateEngravingTime("jobs/ab/job.elo", true, {}, 10, 10, {}), 59);
}

TEST(SMDCelo, AnImperialJobInRingsWithAGradationFile) {
    SMDCelo job = Job();
    std::filesystem::remove("jobs/a/img.fa");
    Put("job.fa", "of an earlier job");
    const Owned<SImgGrad> gradation = SImgGrad_Create("a.grd", false);
    SImgGrad_SetRef(gradation, 0, SRGrada_Create("black", {}));
    ASSERT_TRUE(SImgGrad_Save(gradation));
    job.params.gamma = "a.grd";
    job.params.helical = false;
    job.params.screen.engraverType = SRTIScrEngraverType::Imperial;
    job.params.densimetric = {0.5, 1.75}; // nothing without an edge
    ASSERT_TRUE(SMDCelo_Save(job, "job.elo"));

    Layout file("job.elo");
    EXPECT_EQ(file.objects.size(), 7u);
    Expect(file.objects["COEngraveLayout 0"], {{"fastForward", "false"},
                                               {"ohioImperialScreen", "152.400000000"},
                                               {"ohioMetricScreen", "0.000000000"}});
    Expect(file.objects["COOhioEngraverParams 2"],
           {{"resX", "0.196745392"}, {"endX", "645"}, {"stepOverMode", "true"}, {"cylZero", "10.000000000"}});
    Expect(file.objects["COEngraveGamma 6"], {{"data", Numbers(0, 1, 256)}});
    EXPECT_FALSE(std::filesystem::exists("job.fa"));
}

TEST(SMDCelo, ARefusedJobLeavesTheOldFiles) {
    const std::pair<void (*)(SMDCelo&), SMDCeloError> cases[] = {
        {[](SMDCelo& job) { job.engravingImage = ""; }, eloNoImage},
        {[](SMDCelo& job) { job.height = 0; }, eloNoSize},
        {[](SMDCelo& job) { job.params.screen.angle = 90; }, eloBadScreen},
        {[](SMDCelo& job) { job.params.gamma = "missing.gam"; }, eloNoGamma},
        {[](SMDCelo& job) { job.params.gamma = "missing.grd"; }, eloNoGamma},
        {[](SMDCelo& job) { job.params.automation.cylinderGeometry = "unknown"; }, eloNoCylinder},
        {[](SMDCelo& job) { job.engravingImage = "out/" + std::string(117, 'x') + ".oct"; }, eloNotWritten}};
    Put("out/job.elo", "old");
    Put("out/job.fa", "old");
    const ErrorLevel level;
    for (const auto& [spoil, error] : cases) {
        SMDCelo job = Job();
        spoil(job);
        EXPECT_FALSE(SMDCelo_Save(job, "out/job.elo"));
        EXPECT_EQ(SMDCelo_error, error);
        EXPECT_EQ(Contents("out/job.elo") + Contents("out/job.fa"), "oldold");
    }

    if (!FullDisk({"job.elo", "job.fa", "spare"})) GTEST_SKIP() << "no disk can be mounted";
    for (int i = 0; i < 2; ++i) { // then with room for the list alone
        EXPECT_FALSE(SMDCelo_Save(Job(), "full/job.elo"));
        EXPECT_EQ(SMDCelo_error, eloNotWritten);
        EXPECT_FALSE(SMDCelo_CopyElo("out/job.elo", "full/job.elo", "", "", [](std::string&, bool) {}));
        EXPECT_EQ(Contents("full/job.elo") + Contents("full/job.fa"), "oldold");
        std::filesystem::remove("full/spare");
        EXPECT_EQ(FilesIn("full"), 3);
    }
}

TEST(SMDCelo, ACopyGetsNewPathsAndNames) {
    ASSERT_TRUE(SMDCelo_Save(Job(), "jobs/a/img.elo")); // shares the image's list
    const std::string original = Contents("jobs/a/img.elo");
    const auto rename = [](std::string& name, bool isCylinder) {
        if (isCylinder) name = "other";
    };
    ASSERT_TRUE(SMDCelo_CopyElo("jobs/a/img.elo", "copy.elo", "/m/layouts", "/m/data", rename));
    std::string expected = std::regex_replace(original, std::regex("name ./img"), "name ../data/img");
    expected = std::regex_replace(expected, std::regex("cylName .*"), "cylName other");
    EXPECT_EQ(Contents("copy.elo"), expected);
    EXPECT_EQ(Contents("copy.fa"), "10 209\n0 0\n");
    EXPECT_TRUE(SMDCelo_RemoveElo("copy.elo"));
    EXPECT_EQ(FilesIn("."), 1);
    EXPECT_EQ(SMDCelo_BuildRelativePath("/data/jobs/a/i.oct", "/data/x/j.elo"), "../jobs/a/i.oct");
    EXPECT_EQ(SMDCelo_BuildRelativePath("/data/ab/i.oct", "/data/j.elo"), "ab/i.oct");
}

TEST(SExpOhio, WritesTheNewestFirstAndAnswersQuestions) {
    SExpOhio layout;
    layout.header.cylName = "Side 2 - Cylinder A";
    layout.header.jobId = "4711";
    layout.gs900.raster = 70;
    layout.gs900.ribbons = {1.5, -2};
    layout.gs900.lastRibbonEnd = 812.5;
    SExpOhio_AddExclusionObject(layout, SExpOhio_InitializeExclusion(layout));
    for (const std::string& name : {std::string("a"), std::string(200, 'b')}) {
        SExpOhioBitMapElement bitmap = SExpOhio_InitializeBitmap(layout);
        bitmap.name = name;
        SExpOhio_AddBitmapObject(layout, bitmap);
    }
    SExpOhio_AddEdgeObject(layout, SExpOhio_InitializeEngraveEdge(layout, 8, 0, 0));
    const std::string name(150, 'n'), path = name + ".elo";
    ASSERT_TRUE(SExpOhio_WriteLayoutFile(layout, name + ".tif"));

    const std::string text = Contents(path);
    EXPECT_TRUE(
        std::regex_search(text, std::regex("^// Created by .*-\\d{4} / .* testhost\n_root COEngraveLayout 0\n"
                                           "_unnamed COEngraveLayout 0\n\\{\n_version 2\n")));
    EXPECT_TRUE(Holds(
        text, "gs900Raster 70\ngs900Angle 0\n%ENDHEADER%\nohioMetric COOhioEngraverParams 1\n"
              "ohioImperial COOhioEngraverParams 2\ndigitalMetric CODigitalEngraverParams 3\n"
              "gs900Metric COGS900EngraverParams 4\nelement COBitMapElement 7\nelement COBitMapElement 6\n"
              "element COExclusionElement 5\nedge COEngraveEdge 8\n}\n_unnamed COOhioEngraverParams 1\n"));
    EXPECT_TRUE(Holds(text, "numRibbons 2\nribbon0 1.500000000\nribbon1 -2.000000000\nlastRibbonEnd"));
    EXPECT_TRUE(Holds(text, "\nname " + std::string(122, 'b') + "\n"));
    EXPECT_TRUE(Holds(text, "number 8\ndata " + Numbers(0, 0, 16) + " \\\n"));
    EXPECT_TRUE(Holds(text, " \\\n30 31 32 33 34 35 36 37 39 40 31 42 44 45 47 49 \\\n"));
    EXPECT_TRUE(text.ends_with(" 248 251 255\n}\n%EOF%\n"));

    std::string jobId, cylinder;
    std::int32_t side = 0, raster = 0;
    double end = 0;
    EXPECT_TRUE(SExpOhio_ParseLayoutHeader(path, jobId, side, cylinder));
    EXPECT_TRUE(SExpOhio_ParseLayoutForRasterAndSize(path, raster, end));
    EXPECT_EQ(std::tuple(jobId, side, cylinder, raster, end), std::tuple("4711", 2, "Cylinder A", 70, 812.5));

    Put("b.elo", "  // cylName x\n%ENDHEADER%\ncylName y\ngs900Raster 3\nraster 0\nlastRibbonEnd 5\n");
    EXPECT_FALSE(SExpOhio_ParseLayoutForCylName("b.elo", cylinder));
    EXPECT_FALSE(SExpOhio_ParseLayoutForRaster("b.elo", raster));
    EXPECT_FALSE(SExpOhio_ParseLayoutForCylName("missing.elo", cylinder));
    EXPECT_EQ(SExpOhio_error, ohioNotFound);
}

TEST(SOhioGam, ReadsTableAndPointsOrNothing) {
    const std::string data = "data " + Numbers(300, 1, 300) + "\n";
    Put("a.gam", gammaStart +
                     "control 200 1 1\ncontrol 10.0 2 1\ncontrol 50 3 0\ncontrol 256 4 1\ncontrol 100 5 1\n" +
                     data);
    SOhioGam gamma = SOhioGam_Load("a.gam").value();
    EXPECT_EQ(SOhioGam_GetLUT(&gamma)[0], 44);
    std::vector<double> points;
    for (double x = 0, y = 0; SOhioGam_GetNextControlPoint(gamma, x, y);) points.insert(points.end(), {x, y});
    EXPECT_EQ(points, (std::vector<double>{10, 2, 100, 5, 200, 1}));

    for (const std::string& text :
         {"{\n" + data, "_root COGamma 0\n\n" + gammaStart + data, gammaStart + "\n" + data,
          "a COGamma 0\n" + data, gammaStart + "data " + Numbers(0, 1, 255) + " \\"}) {
        Put("a.gam", text);
        EXPECT_FALSE(SOhioGam_Load("a.gam")) << text;
    }
}

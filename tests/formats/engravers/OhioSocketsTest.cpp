#include "base/texts/StringOp.h"
#include "engravers/EngraverTest.h"
#include "formats/Contract.h"
#include "image/SISOpt.h"
#include "support/Pixels.h"

namespace {

class SIosocks : public testing::Test {
protected:
    void SetUp() override {
        const std::filesystem::path programs = DirAcces_IncludeSpecialPath(SpecialPath::Installation, "bin");
        std::filesystem::create_directories(programs);
        std::filesystem::copy(STAND_INS "/Quobrant", programs); // no link: the project may itself be in /tmp
    }

    static Owned<SImage> Open(const std::string& list, SImageScanOrder order = SImageScanOrder::Random) {
        Put("a.osc", list);
        return SImage_Open("a.osc", true, SImageAccess::Read, order);
    }
    static std::string Starts() {
        return Contents(DirAcces_IncludeSpecialPath(SpecialPath::Temporary, "Quobrant.log"));
    }

    ErrorLevel level;
};

} // namespace

TEST_F(SIosocks, RendersAChannelForEachLayout) {
    const std::string directory = "a b'$(touch x) %s";
    Put("12.size", "40 30");
    Put(directory + "/7.size", "42 30");
    SISOpt_SetSpecialOpt(":L=60");
    const auto image = Open("# layouts\n12\n -1\n7 " + directory + "\n", SImageScanOrder::TopBottom);
    ASSERT_TRUE(image) << Reasons();
    Picture wanted{40, 30, 3, 60, 60};
    for (int y = 0; y < 30; ++y) {
        for (int x = 0; x < 40; ++x) {
            wanted.at(x, 29 - y, 0) = std::uint8_t(255 - (x + 3 * y + 12));
            wanted.at(x, 29 - y, 1) = 255;
            wanted.at(x, 29 - y, 2) = std::uint8_t(255 - (x + 3 * y + 7));
        }
    }
    EXPECT_TRUE(ReadPicture(*image) == wanted);
    EXPECT_EQ(Starts(), "12|6.000|6.000\n" + directory + "/7|6.000|6.000\n12|6.000|6.000|0|0|30|40\n" +
                            directory + "/7|6.000|6.000|0|0|30|40\n");
    EXPECT_FALSE(std::filesystem::exists("x"));
    std::string options;
    SISOpt_GetSpecialOpt(options);
    EXPECT_EQ(options, "");
}

TEST_F(SIosocks, KeepsTheRenderersWordsButNotBehindALink) {
    if (!MountOwnTmp()) GTEST_SKIP() << "no disk can be mounted";
    const std::filesystem::path renderer =
        DirAcces_IncludeSpecialPath(SpecialPath::Installation, "bin/Quobrant");
    std::filesystem::rename(renderer, "Quobrant");
    Put(renderer, "#!/bin/sh\necho words\nexec " + ShellQuote(Here("Quobrant")) + " \"$@\"\n");
    std::filesystem::permissions(renderer, std::filesystem::perms(0755));
    Put("1.size", "40 30");
    const std::string log = "/tmp/oeemsg.txt";
    EXPECT_TRUE(Open("1")) << Reasons();
    EXPECT_EQ(Contents(log), "words\n");

    Put("precious", "data"); // another one's, so that it can't be removed
    ASSERT_EQ(mount("precious", log.c_str(), nullptr, MS_BIND, nullptr), 0);
    EXPECT_TRUE(Open("1")) << Reasons();
    EXPECT_EQ(Contents("precious"), "data");
}

TEST_F(SIosocks, StartsAnewOnlyForAnotherWindow) {
    Put("0.size", "40 30 5");
    const auto image = Open("0");
    ASSERT_TRUE(image) << Reasons();
    const auto scan = SScan_Create(1, 40, false);
    for (const auto& [x, y] : {std::pair(4, 10), {4, 9}, {4, 7}, {4, 11}, {5, 10}}) {
        image->getScan(*image, x, y, 1, scan);
        EXPECT_EQ(PixelsOf(scan), Pixels{255 - x - 3 * (29 - y)});
    }
    EXPECT_EQ(
        Starts(),
        "0|12.000|12.000\n0|12.000|12.000|19|4|11|1\n0|12.000|12.000|18|4|12|1\n0|12.000|12.000|19|5|11|1\n");
    image->getScan(*image, 5, 5, 1, scan); // the renderer has broken off
    EXPECT_EQ(SImage_imgError, imgDriverFailed);
}

TEST_F(SIosocks, TakesTheLayoutsOwnEndAndRefusesWhatDoesNotFit) {
    Put("1.size", "1000 1000 1");
    Put("2.size", "1003 1000 1");
    Put("3.size", "1000 1000 0");
    const std::string layout = DirAcces_IncludeSpecialPath(SpecialPath::Projects, "gs900_layouts/1.elo");
    for (const auto& [end, height] : {std::pair("84.17", 1010), {"85.84", 1000}}) {
        Put(layout, std::string("raster 70\nlastRibbonEnd ") + end + "\n");
        const auto image = Open("1");
        ASSERT_TRUE(image) << Reasons();
        EXPECT_EQ(image->vertRes, height);
    }
    for (const auto& [list, reason] :
         {std::pair("1\n2", "Quobrant 2"), {"3", "Quobrant 3"}, {"-1", "data are damaged"}}) {
        EXPECT_FALSE(Open(list));
        EXPECT_TRUE(Holds(Reasons(), reason));
    }
}

#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "formats/Contract.h"
#include "formats/drivers/lists/SIbitmap.h"
#include "support/Files.h"

#include <filesystem>

namespace fs = std::filesystem;
using enum SImageScanOrder;

namespace {

std::string Log() {
    return ReadFile(std::string(std::getenv("TMP")) + "/SIbitmap_LOG.txt");
}

void MakeMontage(const std::string& name, const Picture& picture) {
    SavePicture(name + ".tif", picture, "b");
    const double width = picture.width * 10 / picture.linesCMx,
                 height = picture.height * 10 / picture.linesCMy;
    WriteFile(name, SPrintf_Format("BACKPLANE BLACK %.3f %.3f\nBITMAP MAX 0 0 %.3f %.3f %s.tif\n", width,
                                   height, width, height, fs::path(name).filename().string()));
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Bitmap, Contract,
                         testing::Values(DriverCase{
                             .name = "a.bmf", .channels = 1, .colours = -1, .make = MakeMontage}));

TEST(BitmapMontage, CombinesBitsAndBytesAlike) {
    struct Place {
        std::string how;
        int x, y;
    };
    const Place places[] = {{" SRC", -5, -3},  {" MAX", 3, 2},   {"- MIN", 21, 9},   {"- SRC", 70, 31},
                            {" MIN", 89, -11}, {" NUL", 10, 10}, {"- MAX", -34, 25}, {" SRC", 200, 200}};
    fs::create_directory("d");
    for (const bool bits : {false, true}) {
        Picture source = SomePicture(37, 19, 1, bits ? -1 : 0), wanted{100, 40, 1, 10, 10};
        source.linesCMx = source.linesCMy = 10;
        SavePicture("d/s.tif", source, bits ? "b" : "");
        std::ranges::fill(wanted.bytes, bits ? 255 : 0);
        std::string text = std::string("a comment\n BACKPLANE ") + (bits ? "WHITE" : "BLACK") + " 100 40\n";
        for (const auto& [how, left, bottom] : places) {
            text += SPrintf_Format("BITMAP%s %d %d 37 19 s.tif\n", how, left, bottom);
            for (int y = std::max(bottom, 0); y < std::min(bottom + 19, 40); ++y) {
                for (int x = std::max(left, 0); x < std::min(left + 37, 100); ++x) {
                    const std::uint8_t value = source.at(x - left, y - bottom, 0) ^ (how[0] == '-' ? 255 : 0);
                    std::uint8_t& pixel = wanted.at(x, y, 0);
                    pixel = how.ends_with("SRC")   ? value
                            : how.ends_with("MAX") ? std::max(pixel, value)
                            : how.ends_with("MIN") ? std::min(pixel, value)
                                                   : pixel;
                }
            }
        }
        WriteFile("d/m.bmf", text);
        EXPECT_TRUE(SIbitmap_CheckBMF("d/m.bmf"));
        for (const SImageScanOrder order : {TopBottom, BottomTop}) {
            const auto image = SImage_Open("d/m.bmf", true, SImageAccess::Read, order);
            EXPECT_EQ(image->bilevel, bits);
            EXPECT_EQ(ReadPicture(*image).bytes, wanted.bytes) << bits << int(order);
        }
    }
}

TEST(BitmapMontage, LogsWhatItLeavesOutOrRefuses) {
    SavePicture("a.qtf", {10, 10, 1, 10, 10});
    SavePicture("rgb.qtf", {10, 10, 3, 10, 10});
    const std::string plane = "BACKPLANE WHITE 20 20\n", place = "BITMAP SRC 0 0 10 10 ",
                      good = place + "a.qtf\n";
    struct Case {
        std::string text, logged;
        bool opens, passesCheck;
    };
    const Case cases[] = {
        {plane + place + "no.qtf\n" + good, "Failed to open bitmap no.qtf\n", true, false},
        {plane + place + "m.bmf\n" + good, "BMF-references in BMF not allowed\n", true, false},
        {plane + place + "rgb.qtf\n" + good, "rgb.qtf has more than 1 channel\n", true, true},
        {plane + "BITMAP SRC 0 0 12 8 a.qtf", "", true, true},
        {plane + "BITMAP SRC 0 0 13 10 a.qtf", "Wrong size for a.qtf\n", false, true},
        {plane + "BITMAP SRC 1e30 0 10 10 a.qtf", "Wrong size for a.qtf\n", false, true},
        {plane + "BITMAP XOR 0 0 10 10 a.qtf", "Missed bitmap operation MIN, MAX, SRC or NUL\n", false,
         false},
        {plane + place, "", false, false},
        {"BACKPLANE GREY 1 1\n" + good, "Missed BACKGROUND WHITE or BLACK\n", false, false},
        {"BACKPLANE WHITE 1e12 1\n" + good, "", false, true},
        {good, "Missing BACKGROUND\n", false, false}};
    for (const Case& one : cases) {
        SCOPED_TRACE(one.text);
        WriteFile("m.bmf", one.text);
        const ErrorLevel level;
        EXPECT_EQ(bool(SImage_Open("m.bmf", true, SImageAccess::Read, TopBottom)), one.opens);
        EXPECT_EQ(Log(), "Successfully opened file m.bmf\n" + one.logged);
        EXPECT_EQ(SIbitmap_CheckBMF("m.bmf"), one.passesCheck);
    }
}

TEST(BitmapMontage, LogsNothingBehindALink) {
    WriteFile("precious", "data");
    fs::permissions("precious", fs::perms(0600));
    fs::create_symlink(fs::absolute("precious"), std::string(std::getenv("TMP")) + "/SIbitmap_LOG.txt");
    MakeMontage("a.bmf", {10, 10, 1, 10, 10});
    EXPECT_EQ(LoadPicture("a.bmf").width, 10);
    EXPECT_EQ(ReadFile("precious"), "data");
    EXPECT_EQ(fs::status("precious").permissions(), fs::perms(0600));
}

TEST(BitmapMontage, RemovesTheBitmapsBesideIt) {
    fs::create_directory("d_hi");
    for (const char* name : {"b.tif", "d_hi/a_lo.tif", "d_hi/a_hi.tif", "d_hi/b.tif", "d_hi/c_hi.tif"})
        WriteFile(name, "");
    const std::string place = "BITMAP SRC 0 0 1 1 ";
    WriteFile("d_hi/m.bmf", place + "a_lo.tif\n" + place + "b.tif\n" + place + "c_hi.tif\n");
    std::size_t removed = 0;
    SIbitmap_RemoveNamedBMFTiffs("d_hi/m.bmf", "_hi", removed);
    EXPECT_TRUE(removed == 1 && !fs::exists("d_hi/c_hi.tif"));
    SIbitmap_RemoveVariantBMFTiffs("d_hi/m.bmf", "_hi", "_lo", removed);
    EXPECT_TRUE(removed == 1 && !fs::exists("d_hi/a_hi.tif"));
    SIbitmap_RemoveAllBMFTiffs("d_hi/m.bmf", removed);
    EXPECT_TRUE(removed == 2 && !fs::exists("d_hi/b.tif") && fs::exists("b.tif"));
}

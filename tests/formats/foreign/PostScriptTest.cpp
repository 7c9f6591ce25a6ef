#include "formats/Contract.h"

#include "base/files/BOutIn.h"
#include "base/messages/Messages.h"
#include "formats/drivers/foreign/SIps.h"
#include "formats/foreign/postscript/Sps.h"
#include "support/Files.h"
#include "support/Pixels.h"
#include "support/SmallDisk.h"

#include <filesystem>

namespace fs = std::filesystem;
using namespace std::string_literals;

namespace {

using Bytes = std::vector<std::uint8_t>;

Picture InPoints(Picture picture) { // a pixel is a point
    picture.linesCMx = picture.linesCMy = 72 / 2.54;
    return picture;
}

// Ghostscript's pages at 72 dots per inch, as the image object has pixels.
Picture Rendered(const std::string& name, int channels, int page = 1) {
    fs::copy_file(name, "input", fs::copy_options::overwrite_existing);
    const std::string device = channels == 4 ? "pamcmyk32" : "ppmraw"; // its grey device changes some levels
    const std::string command =
        "gs -q -dSAFER -dBATCH -dNOPAUSE -dEPSCrop -dUseFastColor -r72 -sDEVICE=" + device +
        " -o page%d.pnm -c '/string { dup 65535 gt { beyondLevel2 } if //string } def' -f input";
    EXPECT_EQ(std::system(command.c_str()), 0);
    std::istringstream file(ReadFile("page" + std::to_string(page) + ".pnm"));
    int width = 0, height = 0;
    for (std::string line; std::getline(file, line) && line != "255" && line != "ENDHDR";) {
        std::sscanf(line.c_str(), "%d %d", &width, &height);
        std::sscanf(line.c_str(), "WIDTH %d", &width);
        std::sscanf(line.c_str(), "HEIGHT %d", &height);
    }
    Picture picture{width, height, channels};
    for (int i = 0; i < width * height * channels; ++i) {
        picture.at(i / channels % width, height - 1 - i / channels / width, i % channels) =
            std::uint8_t(channels == 4 ? 255 - file.get() : file.get());
        if (channels == 1) file.ignore(2);
    }
    return InPoints(picture);
}

// A picture of one channel whose pixels a function tells.
Picture Grey(int width, int height, auto pixel) {
    Picture picture{width, height, 1};
    for (int i = 0; i < width * height; ++i) picture.bytes[i] = std::uint8_t(pixel(i % width, i / width));
    return InPoints(picture);
}

SpsOptions Bare(const std::string& prologue = "") { // the device "bare"
    WriteFile("bare.pre", prologue);
    WriteFile("bare.post", "");
    return {.device = "bare"};
}

} // namespace

TEST(PostScript, RendersToTheSourcePixels) {
    const struct {
        const char *name, *options;
        int width, channels;
    } cases[] = {{"a.ps", "", 101, 1},
                 {"a.ps", "h", 101, 3},
                 {"a.eps", "", 101, 4},
                 {"a.eps", "h", 32, 4},
                 {"a.ps", "", 70001, 3},
                 {"a.ps", "h", 20000, 1},
                 {"a(b\\$PATH\n.ps", "t:L=') quit'", 101, 3}};
    for (const auto& [name, options, width, channels] : cases) {
        const Picture picture = InPoints(SomePicture(width, 9, channels));
        SavePicture(name, picture, options);
        EXPECT_TRUE(Rendered(name, channels) == picture) << name << " " << options << " " << width;
    }
    EXPECT_NE(ReadFile(cases[6].name).find("%%Title: (a\\(b\\\\\\044PATH.ps)\n"), npos);
}

TEST(PostScript, RendersPlatesPagesAndTurnedImages) {
    const Picture picture = InPoints(SomePicture(50, 11, 4));
    SavePicture("a.ps", picture, "fn");
    for (int c = 0; c < 4; ++c) {
        EXPECT_TRUE(Rendered("a.ps"s + "cmyk"[c], 1) ==
                    Grey(50, 11, [&](int x, int y) { return 255 - picture.at(x, y, c); }));
    }
    for (const char* options : {"d", "dh"}) {
        SavePicture("b.ps", picture, options);
        Bytes bytes = Rendered("b.ps", 4, 2).bytes;
        EXPECT_EQ(bytes.size(), 50u * 6 * 4);
        std::ranges::copy(Rendered("b.ps", 4, 1).bytes, std::back_inserter(bytes));
        EXPECT_TRUE(bytes == picture.bytes) << options;
    }
    const Picture grey = InPoints(SomePicture(50, 11, 1));
    SavePicture("c.ps", grey, "r:R=90");
    EXPECT_TRUE(Rendered("c.ps", 1) ==
                Grey(11, 50, [&](int x, int y) { return grey.at(49 - y, 10 - x, 0); }));
    for (const char* options : {"m:L=label", "mc"}) {
        SavePicture("d.ps", grey, options);
        EXPECT_GT(Rendered("d.ps", 1).width, 100) << options;
    }
}

TEST(PostScript, RendersLineworkAsGreys) {
    const Picture some = SomePicture(400, 30, 1);
    const Picture picture = Grey(400, 600, [&](int x, int y) { return x < 3 ? 7 : some.at(x, y / 20, 0); });
    for (const char* options : {"l", "lh"}) {
        SavePicture("a.ps", picture, options);
        EXPECT_LT(fs::file_size("a.ps"), 100000u);
        EXPECT_TRUE(Rendered("a.ps", 1) == Grey(400, 600, [&](int x, int y) {
                        return picture.at(x, y, 0) == 1 ? 0 : picture.at(x, y, 0);
                    }));
    }

    // Over rows of half its resolution.
    SImage_SetLineRes(36 / 2.54, 36 / 2.54);
    auto image = SImage_Create("b.ps", 2, 1, 1, SImageAccess::Write, SImageScanOrder::TopBottom, ":X=4:Y=2");
    SIps_PuthrLWscan(*image, 0, Bytes{9, 255}, Bytes{1, 3});
    image->writeScan(*image, ScanOf({{100, 200}}));
    SIps_PuthrLWscan(*image, 0, Bytes{255, 1}, Bytes{3, 1});
    SImage_Close(image);
    EXPECT_EQ(Rendered("b.ps", 1).bytes, (Bytes{100, 100, 200, 0, 9, 100, 200, 200}));
}

TEST(PostScript, JoinsRunsToRectangles) {
    const auto stream = [](int width, int emptyLines, int lines, bool binary) {
        SpsOptions options = Bare();
        options.binary = binary;
        options.linework = true;
        options.lwHoriRes = width;
        auto ps = Sps_Create("a", 1, 1, 2, options);
        const Bytes lengths(width / 100, 100);
        for (int line = 0; line < emptyLines + lines; ++line)
            Sps_PuthrLWscan(*ps, 1, Bytes(lengths.size(), line < emptyLines ? 255 : 1), lengths);
        EXPECT_TRUE(Sps_Close(ps));
        return ReadFile("a");
    };
    EXPECT_EQ(stream(300, 0, 0, true), std::string(6, 0));
    EXPECT_EQ(stream(300, 0, 1, true), "\0\0\0\0\0\1\0\1\0\0\1\x2C\1\0\0\0\0\0\0"s);
    EXPECT_EQ(stream(300, 0, 300, false), "000000FE000100010000012CFF"
                                          "0000002D000100010000012C2D"
                                          "000000000000\r");
    EXPECT_EQ(stream(100, 65540, 1, false), "0000FFFF0000"
                                            "00000005000100010000006401"
                                            "000000000000");
    EXPECT_EQ(stream(140000, 0, 1, false), "00000000000200020000FFFF01FFFFFFFF01"
                                           "0001000000010001FFFE22E201"
                                           "00\r0000000000");

    SpsOptions options = Bare();
    options.lwHoriRes = 1;
    auto shared = Sps_Create("a", 1, 1, 2, options);
    const ErrorLevel level;
    EXPECT_TRUE(Sps_PuthrLWscan(*shared, 0, Bytes{0}, Bytes{1}));
    EXPECT_FALSE(Sps_PuthrLWscan(*shared, 1, Bytes{0}, Bytes{1}));
    EXPECT_FALSE(Sps_Close(shared));
}

TEST(PostScript, ReplacesVariables) {
    SpsOptions options =
        Bare("$PLATENAME|$SCREENANGLE|$SCREENFREQ|$DATAVOLUME|$WIDTH|$INT_BRUTTOWIDTH|$ADDLABEL|"
             "$HIRES_LINES_CM|$Prolog|");
    const std::string customer = std::getenv("QL_CUSTOMER");
    fs::create_directories(customer + "/psdevice/d/p");
    WriteFile(customer + "/psdevice/d/p/Prolog", "ours");
    fs::create_directory(customer + "/ps.screens");
    WriteFile(customer + "/ps.screens/fine", "# angle, lines\n\n10 50\n45 60");
    options.separateFiles = options.margin = options.centre = true;
    options.separation = 2;
    options.deviceDir = "d";
    options.profileDir = "p";
    options.linesPerCmX = options.linesPerCmY = 100;
    const auto text = [&] {
        auto ps = Sps_Create("a", 100, 10, 1, options);
        Sps_UseCustomTrailer(
            ps, [](BFileIO file, std::int32_t separation) { BOutIn_WriteInt(file, separation, 0); });
        EXPECT_TRUE(Sps_Close(ps));
        return ReadFile("a");
    };
    EXPECT_EQ(text(), "Yellow|  0.0000|137.1600|1011| 28.3465|      86| 10.0 \xD7   1.0 mm|100|ours|" +
                          std::string(1000, 0) + "2");
    options.screenFile = " *?!@&1  fine";
    EXPECT_EQ(text().substr(0, 25), "Yellow| 45.0000|152.4000|");
}

TEST(PostScript, LeavesNoFileThatIsNotWhole) {
    const ErrorLevel level;
    const Picture picture = SomePicture(300, 100, 4);
    const auto failure = [&](const std::string& name, const std::string& options) {
        auto image =
            SImage_Create(name, 300, 100, 4, SImageAccess::Write, SImageScanOrder::TopBottom, options);
        SImage_Close(image);
        EXPECT_FALSE(fs::exists(name) || fs::exists(name + "c")) << options;
        return int{SImage_imgError};
    };
    EXPECT_EQ(failure("a.ps", ":D=none"), imgCreateFailed);
    EXPECT_EQ(failure("a.eps", "d"), imgCreateFailed);
    EXPECT_EQ(failure("a.ps", "l"), imgWrongChannels);
    fs::create_directory("a.psy");
    EXPECT_EQ(failure("a.ps", "f"), imgCreateFailed);
    Bare();
    EXPECT_EQ(failure("a.ps", "d:D=bare"), imgWriteFailed);
    fs::remove("bare.post");
    EXPECT_EQ(failure("a.ps", ":D=bare"), imgWriteFailed);

    SavePicture("a.ps", picture);
    EXPECT_FALSE(SImage_Open("a.ps", true, SImageAccess::Read, SImageScanOrder::TopBottom));
    EXPECT_EQ(SImage_imgError, imgOpenFailed);

    if (!MountSmallDisk("disk", "size=100k")) GTEST_SKIP() << "no disk can be mounted";
    EXPECT_EQ(failure("disk/a.ps", ""), imgWriteFailed);
}

// Merge lists, montages, stacks, print files and channel lists.
#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "formats/drivers/lists/SIpmf.h"
#include "formats/drivers/lists/SIprfS.h"
#include "formats/own/Sprf.h"
#include "image/SISOpt.h"
#include "support/Files.h"
#include "support/Pixels.h"

#include <filesystem>

namespace fs = std::filesystem;
using enum SImageScanOrder;

namespace {

Picture Saved(const std::string& name, int width, int height, int channels = 1, double lines = 10) {
    Picture picture = SomePicture(width, height, channels);
    for (std::size_t i = 0; i < picture.bytes.size(); ++i)
        picture.bytes[i] += std::uint8_t(name[0] * (i % 5 + 1));
    picture.linesCMx = picture.linesCMy = lines;
    SavePicture(name, picture);
    return picture;
}

Picture White(int width, int height, int channels) {
    Picture picture{width, height, channels, 10, 10};
    std::ranges::fill(picture.bytes, 255);
    return picture;
}

// The darker pixel wins; `top` counts from above.
void Draw(Picture& target, int channel, int left, int top, const Picture& source, int from = 0) {
    for (int y = std::max(-top, 0); y < source.height && top + y < target.height; ++y) {
        for (int x = 0; x < source.width && left + x < target.width; ++x) {
            std::uint8_t& pixel = target.at(left + x, target.height - 1 - top - y, channel);
            pixel = std::min(pixel, source.at(x, source.height - 1 - y, from));
        }
    }
}

Owned<SImage> Open(const std::string& name, const std::string& options = "",
                   SImageScanOrder order = TopBottom) {
    SISOpt_SetSpecialOpt(options);
    auto image = SImage_Open(name, true, SImageAccess::Read, order);
    SISOpt_SetSpecialOpt("");
    return image;
}

// The reasons why it doesn't open.
std::string Refusal(const std::string& name, const std::string& text) {
    WriteFile(name, text);
    const ErrorLevel level;
    EXPECT_FALSE(Open(name)) << name << ": " << text;
    EXPECT_EQ(SImage_imgError, imgOpenFailed) << name << ": " << text;
    std::string reasons;
    for (std::string reason; Messages_ErrorReason(reason);) reasons += reason + "\n";
    return reasons;
}

// A file for each channel, beside the list; answers their lines.
template <class Line> std::string Separate(const std::string& list, const Picture& picture, Line line) {
    std::string lines;
    for (int c = 0; c < picture.channels; ++c) {
        Picture one = White(picture.width, picture.height, 1);
        one.linesCMx = one.linesCMy = picture.linesCMx;
        Draw(one, 0, 0, 0, picture, c);
        const std::string name = list + std::to_string(c) + ".qtf";
        SavePicture(name, one);
        lines += line(name) + "\n";
    }
    return lines;
}

void MakeMergeList(const std::string& name, const Picture& picture) {
    WriteFile(name, Separate(name, picture, [](fs::path file) { return "0:" + file.filename().string(); }));
}

void MakeChannelList(const std::string& name, const Picture& picture) {
    WriteFile(name, "3\n" + Separate(name, picture, std::identity()));
}

void MakePrintFile(const std::string& name, const Picture& picture) {
    WriteFile(name, "1\n3\n10\n" + Separate(name, picture, std::identity()));
}

} // namespace

// A merge list that is cut is a shorter list.
INSTANTIATE_TEST_SUITE_P(
    Lists, Contract,
    testing::Values(DriverCase{.name = "a.pmf", .make = MakeMergeList, .without = {Trial::CutFiles}},
                    DriverCase{.name = "a.prs", .make = MakeChannelList},
                    DriverCase{.name = "a.prf", .make = MakePrintFile}));

TEST(Lists, NeitherRecurseNorRunAnything) {
    const std::pair<std::string, std::string> forms[] = {
        {".pmf", "0:"},
        {".mim", "1\n"},
        {".prf", "1\n1\n10\n"},
        {".prs", "1\n"},
        {".bmf", "BACKPLANE WHITE 5 5\nBITMAP SRC 0 0 5 5 "}};
    Saved("a.qtf", 5, 5);
    for (const auto& [suffix, front] : forms) {
        WriteFile("good" + suffix, front + "a.qtf\n");
        EXPECT_TRUE(Open("good" + suffix)) << suffix;
        for (const std::string& member : {"self" + suffix, "./self" + suffix, std::string("missing.qtf"),
                                          std::string("x; touch ran; pipe.dev"), std::string("back.prs")}) {
            WriteFile("back.prs", "1\nself" + suffix + "\n");
            Refusal("self" + suffix, front + member + "\n");
            const ErrorLevel level;
            SImageCaps caps;
            SImage_InquireCapabilities("self" + suffix, SImageAccess::Read, "", 1, caps);
        }
        for (int i = 1; i < 70; ++i)
            WriteFile(std::to_string(i) + suffix,
                      front + (i < 69 ? std::to_string(i + 1) + suffix : "a.qtf"));
        Refusal("0" + suffix, front + "1" + suffix);

        const ErrorLevel level;
        EXPECT_FALSE(SImage_Create("new" + suffix, 5, 5, 1, SImageAccess::Write, TopBottom, ""));
        EXPECT_EQ(SImage_imgError, imgCreateFailed);
    }
    EXPECT_FALSE(fs::exists("ran"));
}

TEST(Lists, ReportAMemberThatBreaksOff) {
    const std::tuple<std::string, std::string, int> cases[] = {
        {"a.pmf", "0:cut.tif", imgOpenFailed},
        {"a.prs", "1\ncut.tif", imgOpenFailed},
        {"a.prf", "2\n1\n1000\n1\na.qtf\ncut.tif", imgOpenFailed},
        {"a.bmf", "BACKPLANE WHITE 100 100\nBITMAP SRC 0 0 100 100 cut.tif", imgOpenFailed},
        {"a.mim", "1\ncut.tif", imgNone}};
    Saved("a.qtf", 1200, 1200, 1, 120);
    for (const auto& [name, text, wanted] : cases) {
        Saved("cut.tif", 1200, 1200, 1, 120);
        WriteFile(name, text);
        const auto image = Open(name);
        ASSERT_TRUE(image) << name;
        fs::resize_file("cut.tif", fs::file_size("cut.tif") / 2);
        const auto scan = SScan_Create(1, image->horiRes, false);
        const ErrorLevel level;
        for (int y = 0; y < image->vertRes; ++y) image->readScan(*image, scan);
        EXPECT_EQ(SImage_imgError, wanted) << name;
    }
}

TEST(Lists, OpenTheirMembersWithTheirOwnOptions) {
    Picture half = White(64, 64, 1);
    half.linesCMx = half.linesCMy = 80;
    Draw(half, 0, 0, 0, {64, 32, 1});
    SavePicture("bits.tif", half, "b");
    const Picture grey = ReadPicture(*Open("bits.tif", "8"));
    ASSERT_EQ(std::tuple(grey.width, grey.at(0, 7, 0), grey.at(0, 0, 0)), std::tuple(8, 0, 255));

    WriteFile("print.prf", "2\n1\n8\n8\nbits.tif\nbits.tif\n");
    WriteFile("inner.prs", "1\nbits.tif\n");
    WriteFile("outer.prs", "1\nprint.prf\n");
    WriteFile("merged.pmf", "0:inner.prs\n0:bits.tif\n");
    WriteFile("stack.prf", "2\n1\n8\n8\ninner.prs\nbits.tif\n");
    for (const auto& [name, options] :
         {std::pair{"outer.prs", ""}, {"merged.pmf", "8"}, {"stack.prf", "8"}, {"print.prf", "8"}}) {
        const auto image = Open(name, options);
        ASSERT_TRUE(image) << name;
        SISOpt_SetSpecialOpt("x");
        const Picture picture = ReadPicture(*image);
        std::string left;
        SISOpt_GetSpecialOpt(left);
        EXPECT_EQ(left, "x") << name;
        EXPECT_EQ(picture.width, 8) << name;
        for (int y = 0; y < picture.height; ++y)
            EXPECT_EQ(picture.at(0, y, 0), grey.at(0, y % 8, 0)) << name << y;
    }
}

TEST(MergeList, TakesEachChannelFromItsLine) {
    fs::create_directory("d");
    const Picture a = Saved("d/a-b 1.qtf", 40, 9, 3), b = Saved("b.tif", 40, 9);
    const SIpmfEntry entries[] = {
        {"a-b 1.qtf", 2}, {}, {fs::absolute("b.tif")}, {"./a-b 1.qtf"}, {"a-b 1.qtf", 2}};
    ASSERT_TRUE(SIpmf_Generate("d/m.pmf", entries));
    EXPECT_TRUE(ReadFile("d/m.pmf").starts_with("2:a\\-b\\ 1.qtf\n-\n0:/"));
    Picture wanted = White(40, 9, 5);
    Draw(wanted, 0, 0, 0, a, 2);
    Draw(wanted, 2, 0, 0, b);
    Draw(wanted, 3, 0, 0, a, 0);
    Draw(wanted, 4, 0, 0, a, 2);
    EXPECT_EQ(LoadPicture("d/m.pmf").bytes, wanted.bytes);

    // The TIFF file, which is read in sequence, isn't needed at first.
    const auto image = Open("d/m.pmf");
    const auto scan = SScan_Create(2, 40, false);
    SImage_SelectChannels(image, {1, 4});
    image->readScan(*image, scan);
    EXPECT_TRUE(scan->uniChannels.has(0));
    EXPECT_EQ(PixelsOf(scan, 1), Pixels(&a.at(0, 8, 2), &a.at(0, 8, 2) + 40));
    image->skipScan(*image);
    SImage_SelectChannels(image, {2});
    image->readScan(*image, scan);
    EXPECT_EQ(PixelsOf(scan), Pixels(&b.at(0, 6, 0), &b.at(0, 6, 0) + 40));

    SImageCaps caps;
    SImage_InquireCapabilities("d/m.pmf", SImageAccess::Read, "", 1, caps);
    EXPECT_EQ(caps.orders, (std::array<bool, 7>{true, true, true}));
}

TEST(MergeList, SaysWhatIsWrong) {
    Saved("a.qtf", 8, 8);
    Saved("small.qtf", 8, 7);
    Saved("finer.qtf", 8, 8, 1, 10.001);
    Saved("rgb.qtf", 8, 8, 3);
    SavePicture("bits.tif", {8, 8, 1, 10, 10}, "b");
    WriteFile("fixed.prs", "2\na.qtf\na.qtf\n");
    std::string many;
    for (int i = 0; i < 129; ++i) many += "0:a.qtf\n";
    const std::pair<std::string, std::string> cases[] = {{"", "m.pmf can't be read"},
                                                         {"0:a.qtf\n\n", "can't be read"},
                                                         {"-1:a.qtf", "can't be read"},
                                                         {"0:", "can't be read"},
                                                         {many, "can't be read"},
                                                         {"0:no.qtf", "no.qtf can't be opened"},
                                                         {"3:rgb.qtf", "doesn't have"},
                                                         {"0:a.qtf\n0:small.qtf", "in size"},
                                                         {"0:a.qtf\n0:finer.qtf", "in resol"},
                                                         {"0:a.qtf\n0:bits.tif", "in depth"},
                                                         {"1:fixed.prs", "Single channels"},
                                                         {"-\n-\n", "names no image"}};
    for (const auto& [text, reason] : cases) EXPECT_NE(Refusal("m.pmf", text).find(reason), npos) << text;
}

TEST(Montage, FramesImagesSideBySide) {
    const Picture a = Saved("a.qtf", 100, 80, 2), b = Saved("b.qtf", 50, 120, 2);
    WriteFile("m.mim", " 1\n# two\n\n  a.qtf\nb.qtf");
    Picture wanted = White(178, 122, 2);
    for (const auto& [left, member] : {std::pair{0, &a}, {126, &b}}) {
        for (int c = 0; c < 2; ++c) {
            Draw(wanted, c, left, 0, {member->width + 2, 1, 1});
            Draw(wanted, c, left, 0, {1, member->height + 1, 1});
            Draw(wanted, c, left + member->width + 1, 0, {1, member->height + 1, 1});
            Draw(wanted, c, left, member->height + 1, {member->width + 1, 1, 1});
            Draw(wanted, c, left + 1, 1, *member, c);
        }
    }
    EXPECT_EQ(LoadPicture("m.mim"), wanted);

    const auto image = Open("m.mim", "", LeftRight);
    const auto scan = SScan_Create(1, 178, false);
    for (int y = 121; y > 0; y -= 2) {
        image->skipScan(*image);
        image->readScan(*image, scan);
        ASSERT_EQ(PixelsOf(scan), Pixels(&wanted.at(0, y - 1, 0), &wanted.at(0, y - 1, 0) + 178)) << y;
    }

    Saved("grey.qtf", 5, 5);
    std::string many = "1\n";
    for (int i = 0; i < 17; ++i) many += "a.qtf\n";
    for (const char* text : {"2\na.qtf\n", "1\n# none\n", "1\na.qtf\ngrey.qtf\n", many.c_str()})
        Refusal("m.mim", text);
}

TEST(Stack, OverlapsLongMembersAndClosesUpShortOnes) {
    const Picture a = Saved("a.qtf", 30, 120), wide = Saved("w.qtf", 900, 50, 4),
                  narrow = Saved("n.qtf", 9, 8);
    struct Case {
        std::vector<SprfEntry> list;
        std::vector<std::pair<const Picture*, int>> tops;
        int height;
        double length;
    };
    const Case cases[] = {
        {{{"a.qtf", 100}, {"w.qtf", 1}}, {{&a, 0}, {&wide, 100}}, 150, 150},
        {{{"a.qtf", 100}, {"w.qtf", 100}, {"n.qtf", 1}}, {{&a, 0}, {&wide, 100}, {&narrow, 150}}, 158, 208},
        {{{"a.qtf", 50}, {"n.qtf", 60}, {"w.qtf", 1}}, {{&a, 0}, {&narrow, 50}, {&wide, 110}}, 160, 160},
        {{{"a.qtf", 112}, {"n.qtf", 8}, {"w.qtf", 1}}, {{&a, 0}, {&narrow, 112}, {&wide, 120}}, 170, 170}};
    std::int32_t width = 0, height = 0;
    double across = 0, down = 0;
    for (const Case& one : cases) {
        const auto stack = Sprf_Open(2, one.list, width, height, across, down);
        ASSERT_TRUE(stack);
        ASSERT_EQ(height, one.height);
        EXPECT_DOUBLE_EQ(down, one.height * 10 / one.length);
        Picture wanted = White(30, one.height, 1);
        for (const auto& [member, top] : one.tops) Draw(wanted, 0, 0, top, *member, member == &wide ? 2 : 0);
        const auto scan = SScan_Create(1, 30, false);
        for (int y = height; y-- > 0;) {
            ASSERT_TRUE(y % 7 == 0 ? Sprf_SkipScan(stack) : Sprf_ReadScan(stack, scan));
            if (y % 7 != 0)
                ASSERT_EQ(PixelsOf(scan), Pixels(&wanted.at(0, y, 0), &wanted.at(0, y, 0) + 30)) << y;
        }
        EXPECT_FALSE(Sprf_ReadScan(stack, scan));
    }
    const ErrorLevel level;
    EXPECT_FALSE(Sprf_Open(4, cases[0].list, width, height, across, down));
    EXPECT_FALSE(Sprf_Open(0, {}, width, height, across, down));
}

TEST(PrintFile, BringsItsChannelsToOneResolution) {
    const Picture a = Saved("a.qtf", 40, 100), coarse = Saved("c.qtf", 20, 50, 1, 5);
    Picture doubled = White(40, 100, 1), wanted = White(40, 200, 3);
    for (int i = 0; i < 4000; ++i) doubled.at(i % 40, i / 40, 0) = coarse.at(i % 40 / 2, i / 80, 0);
    for (const int top : {0, 100}) {
        Draw(wanted, 0, 0, top, a);
        Draw(wanted, 2, 0, top, doubled);
    }
    WriteFile("p.prf", "2\n3\n100\n100\na.qtf\na.qtf\nnull\nx\nc.qtf\nc.qtf\n");
    EXPECT_EQ(ReadPicture(*Open("p.prf", "q")), wanted);
    const Picture fine = ReadPicture(*Open("p.prf", ":r=60"));
    EXPECT_EQ(std::tuple(fine.width, fine.height, fine.linesCMy), std::tuple(240, 1200, 60.0));

    // Channel 0 loses (0.25 x 100 x 0.5 - 0) mm and 3 mm at its top; channel 1 is shortened, and loses
    // 0.25 x 20 / 1.25 mm and 3 mm.
    SavePicture("black.qtf", {40, 100, 1, 10, 10});
    WriteFile("p.prf", "1\n2\n7\na.qtf\nblack.qtf\n1 1.25\nskip=3\n100 20\n");
    wanted = White(40, 100, 2);
    Draw(wanted, 0, 0, -16, a);
    Draw(wanted, 1, 0, -7, {40, 80, 1});
    EXPECT_EQ(LoadPicture("p.prf"), wanted);

    SavePicture("flat.qtf", {96, 12, 1, 48, 12});
    WriteFile("p.prf", "1\n1\n10\nflat.qtf\n1\nskip=1e9\n");
    wanted = White(48, 24, 1);
    wanted.linesCMx = wanted.linesCMy = 24;
    EXPECT_EQ(ReadPicture(*Open("p.prf", "2")), wanted);

    for (const char* text :
         {"0\n1\n", "1\n0\n10\n", "33\n1\n", "1\n129\n", "1\n1\n10\nnull\n", "1\n1\n10\n",
          "1\n1\n10\na.qtf\n0\n", "1\n1\n10\na.qtf\n1e-9\n", "1\n2\n10\na.qtf\na.qtf\n1\n"}) {
        Refusal("p.prf", text);
    }
}

TEST(ChannelList, IsWhiteWhereMembersEnd) {
    Picture a = Saved("a.qtf", 30, 100), b = Saved("b.qtf", 45, 80);
    WriteFile("l.prs", "3\na.qtf\nnull\nb.qtf\nignored");
    for (const char* options : {"", " N"}) {
        Picture wanted = White(45, 100, 3);
        Draw(wanted, 0, 0, 0, a);
        Draw(wanted, 2, 0, 0, b);
        EXPECT_EQ(ReadPicture(*Open("l.prs", options)), wanted);
        for (Picture* member : {&a, &b}) {
            for (auto& byte : member->bytes) byte = 255 - byte;
        }
    }

    SavePicture("bits.tif", {64, 32, 1, 80, 80}, "b");
    WriteFile("l.prs", "1\nbits.tif\n");
    EXPECT_EQ(Open("l.prs")->horiRes, 8);
    EXPECT_EQ(Open("l.prs", "x")->horiRes, 64);

    Saved("rgb.qtf", 5, 5, 3);
    for (const char* text : {"1\nrgb.qtf\n", "2\na.qtf\n", "129\n", "2\nnull\nnull\n"})
        Refusal("l.prs", text);
    EXPECT_EQ(ReadPicture(*Open("l.prs", ":d=100,50,10,10")), White(100, 50, 2));
}

TEST(ChannelList, RemovesItsMontages) {
    for (const char* name : {"a.bmf", "b.tif", "c.bmf"}) WriteFile(name, "");
    WriteFile("l.prs", "3\na.bmf\nb.tif\ngone.bmf\nc.bmf\n");
    std::size_t removed = 0;
    SIprfS_RemoveAllPRSBMFs("l.prs", removed);
    EXPECT_EQ(removed, 1);
    EXPECT_TRUE(!fs::exists("a.bmf") && fs::exists("b.tif") && fs::exists("c.bmf"));
}

#include "colour/SImgSpCo.h"

#include "base/messages/Messages.h"
#include "image/SISOpt.h"
#include "image/SImage.h"
#include "image/ScanOps.h"
#include "support/Files.h"
#include "support/Pixels.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

namespace {

SColSepaChannel Ink(SColSepaKind kind) {
    SColSepaChannel channel;
    SColSepa_InitChannel(channel, kind);
    return channel;
}

SColSepaChannel Spot(std::string_view name, std::array<double, 4> cmyk, double opacity = 0) {
    SColSepaChannel channel{.kind = SColSepaKind::Spot, .cmykDefined = true, .opacity = opacity};
    channel.name.set(name);
    std::ranges::copy(cmyk, channel.cmyk);
    return channel;
}

SColMap Dictionary() {
    SColSepaTable table;
    SColSepa_Default(4, table);
    table[4] = Spot("Gold (matt)", {20, 40, 0, 10}, 80);
    table[5] = Spot("Gr\xFCn\\", {100, 0, 100, 0});
    SColMap dictionary{.defaultSpotColor = SColMapDefault::All};
    SColMap_EnterOrderColors(6, table, dictionary);
    SColMap_EnterMapping("/Cyan", SColSepaKind::Cyan, 1, dictionary);
    SColMap_EnterMapping("Gold (alt)", SColSepaKind::Spot, 4, dictionary);
    SColMap_EnterMapping("Lack", SColSepaKind::Spot, SColMap_toCmyk, dictionary);
    return dictionary;
}

} // namespace

TEST(Dictionary, SurvivesItsFile) {
    SColMap dictionary = Dictionary();
    SColMap_Save(dictionary, "a.colorTableDict");
    const std::string text = ReadFile("a.colorTableDict");
    for (const char* part :
         {"<< \n/ColorTableVersion 1\n/Colors << \n  /Cyan null\n",
          "  (Gold \\050matt\\051) cvn [ 0.20 0.40 0.00 0.10 ]\n", "/Map << \n  /Cyan /Magenta\n",
          "  (Lack) cvn /ToCmyk\n",
          "  /QuelorOrderColor02 (Gr\\374n\\134) cvn\n  /QuelorOrderColor03 /None\n",
          "  /QuelorDefaultSpotColor /All\n  >>\n/Opaqueness << \n  (Gold \\050matt\\051) cvn 80.00\n",
          "  (Gr\\374n\\134) cvn 2\n  >>\n>>\n"})
        EXPECT_NE(text.find(part), npos) << part << "is missing in\n" << text;
    const auto loaded = SColMap_CreateAndLoad("a.colorTableDict");
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(SColMap_Equal(*loaded, dictionary));
    EXPECT_EQ(SColMap_ResolveColor(*loaded, "Gold (alt)"), 4);
    EXPECT_TRUE(SColMap_HasUnresolvedColors(*loaded));

    for (std::size_t size = 0; size + 2 < text.size(); ++size) {
        WriteFile("cut", text.substr(0, size));
        EXPECT_FALSE(SColMap_CreateAndLoad("cut")) << size;
    }
}

TEST(Dictionary, ReadsTheOldFormAndTellsWhatIsWrong) {
    using enum SColMapError;
    WriteFile(
        "old",
        "<< /Cyan null /Gold [0.1 0.2\n0.3 0.4] >>\n<< /Black /Gold /Red /All /Blue /Blue >> << /Gold 50 >>");
    SColMap dictionary;
    SColMap_Load("old", dictionary);
    ASSERT_EQ(SColMap_error, None);
    EXPECT_EQ(dictionary.orderColors[1].cmyk[3], 40);
    EXPECT_EQ(dictionary.orderColors[1].opacity, 50);
    EXPECT_EQ(dictionary.map, (std::vector<SColMapEntry>{{"Black", SColSepaKind::Black, 1},
                                                         {"Red", SColSepaKind::Spot, -2},
                                                         {"Blue", SColSepaKind::Spot, -1}}));

    std::string many = "<<";
    for (int i = 0; i < 17; ++i) many += " /Cyan null";
    const std::pair<std::string, SColMapError> cases[] = {
        {"<<", Version},
        {"<< /ColorTableVersion 2 >>", Version},
        {"<< /Colors << >> >>", NoOrderColors},
        {"<< /Colors << /Cyan null >> /Other 1 >>", UnknownKey},
        {"<< /Cyan null\n\n/Black null >> << >>", Syntax},
        {"<< /Cyan null >> << >> << /Cyan 120 >>", Opacity},
        {"<< /Cyan null >> << >> << /Cyan 12x >>", Syntax},
        {many, Index}};
    for (const auto& [text, error] : cases) {
        WriteFile("bad", text);
        SColMap_Load("bad", dictionary);
        EXPECT_EQ(SColMap_error, error) << text;
    }
}

TEST(Dictionary, AFailedSaveLeavesTheOldFile) {
    if (!MountSmallDisk("small", "size=4k")) GTEST_SKIP() << "no disk can be mounted";
    WriteFile("small/a", "old");
    SColMap empty, dictionary = Dictionary();
    SColMap_Save(empty, "small/a");
    EXPECT_EQ(SColMap_error, SColMapError::NoOrderColors);
    SColMap_Save(dictionary, "small/a");
    EXPECT_EQ(SColMap_error, SColMapError::NotCreated);
    SImgSpCoList mapping;
    SImgSpCo_Append({}, mapping, Ink(SColSepaKind::Cyan), 0);
    EXPECT_EQ(SImgSpCo_Save("small/a", {}, mapping), SImgSpCoSaved::Failed);
    EXPECT_EQ(ReadFile("small/a"), "old");
}

TEST(Mapping, IsSavedComparedAndMerged) {
    SImgSpCoList order, mapping;
    SImgSpCo_Append({}, order, Ink(SColSepaKind::Black), 0);
    SImgSpCo_Append({}, order, Spot("Gr\xFCn", {90, 0, 80, 0}, 0.25), 1);
    order.back().check = SImgSpCoCheck::NonEmpty;
    SImgSpCo_Append(order, mapping, Spot("Gold (matt)", {20, 40, 0, 10}), 1);
    SImgSpCo_Append(order, mapping, Spot("END Color", {}), SColMap_none);
    EXPECT_EQ(mapping.front().assignmentText, " 2 (Gr\xFCn)");
    EXPECT_EQ(mapping.front().displayColor, (SImgSpCoRGB{184, 138, 230}));
    EXPECT_EQ(mapping.back().assignmentText, "leave out");

    ASSERT_EQ(SImgSpCo_Save("map", order, mapping), SImgSpCoSaved::Done);
    EXPECT_NE(ReadFile("map").find(
                  "    COLORCHECK02        =nonempty\n    OPACITY02           =0.250\nEND ExportColorStatus\n"
                  "BEGIN Color\n    NAME                =\"Gold \\050matt\\051\"\n"
                  "    CATEGORY            =4\n    C_APPROX            =20\n"),
              npos);
    EXPECT_FALSE(SImgSpCo_ContainsChangedColors(order, mapping, "map"));
    order.back().channel.opacity = 0.27;
    EXPECT_TRUE(SImgSpCo_ContainsChangedColors(order, mapping, "map"));

    SImgSpCoList loaded;
    ASSERT_EQ(SImgSpCo_Load("map", order, loaded), SImgSpCoLoaded::Done);
    EXPECT_EQ(order.back().channel.opacity, 0.25);
    EXPECT_EQ(loaded.front().displayName, "Gold (matt)");
    std::string name;
    EXPECT_EQ(SImgSpCo_MergeColorMappings(order, mapping, loaded, name), SImgSpCoMerge::Merged);
    SImgSpCo_Assign(order, mapping.back(), 0);
    EXPECT_EQ(SImgSpCo_MergeColorMappings(order, mapping, loaded, name), SImgSpCoMerge::Differently);
    EXPECT_EQ(name, "END Color");
    EXPECT_TRUE(SImgSpCo_ContainsChangedColors(order, mapping, "map"));

    SColSepaTable table;
    ASSERT_TRUE(SImgSpCo_TransformColorTypeToSemantics(mapping, order, table));
    EXPECT_EQ(table[0].cmyk[0], 90);
    EXPECT_EQ(table[1].kind, SColSepaKind::Black);
    EXPECT_EQ(SColSepa_Defined(table), 2);

    for (const char* text : {"# a\nColor\n", "BEGIN ExportColorStatus\n"}) {
        WriteFile("bad", text);
        EXPECT_EQ(SImgSpCo_Load("bad", order, loaded), SImgSpCoLoaded::Syntax);
    }
}

TEST(Mapping, ColoursKeepTheirNames) {
    SImgSpCoList mapping, order, loaded;
    for (const char* name : {"Gr\xFCn (matt)", "Gold \"matt\" 2", "\"Rot\" hell", "Silber"})
        SImgSpCo_Append({}, mapping, Spot(name, {}), 0);
    ASSERT_EQ(SImgSpCo_Save("map", {}, mapping), SImgSpCoSaved::Done);
    ASSERT_EQ(SImgSpCo_Load("map", order, loaded), SImgSpCoLoaded::Done);
    EXPECT_TRUE(std::ranges::equal(mapping, loaded, [](const SImgSpCoEntry& a, const SImgSpCoEntry& b) {
        return a.channel.name == b.channel.name && a.name == b.name;
    }));
    WriteFile("map", "BEGIN Color\nNAME = \"Gold\nASSIGN=1\nEND Color\n");
    ASSERT_EQ(SImgSpCo_Load("map", order, loaded), SImgSpCoLoaded::Done);
    EXPECT_EQ(loaded.back().name, "Gold");
}

namespace {

class MappedImage : public testing::Test {
protected:
    // Two rows, both with these pixels.
    void Make(const std::vector<std::pair<SColSepaChannel, std::int32_t>>& assigned,
              const std::vector<Pixels>& pixels) {
        const auto channels = static_cast<std::int32_t>(pixels.size());
        auto image = SImage_Create("a.qtf", static_cast<std::int32_t>(pixels[0].size()), 2, channels,
                                   SImageAccess::Write, SImageScanOrder::TopBottom, "");
        image->putTag(*image, "ORDER", std::string_view("4711"));
        for (int row = 0; row < 2; ++row) image->writeScan(*image, ScanOf(pixels));
        SImage_Close(image);
        SColSepaTable table;
        SImgSpCoList mapping;
        for (const auto& [channel, assignment] : assigned) {
            table[mapping.size()] = channel;
            SImgSpCo_Append({}, mapping, channel, assignment);
        }
        SColSepa_SaveAlways("a.qtf", channels, table);
        SImgSpCo_Save("map", {}, mapping);
    }

    Owned<SImage> Open(SImageScanOrder order, std::string_view options = ":c=missing:c= map ") {
        SISOpt_SetSpecialOpt(options);
        return SImage_Open("a.qtf", true, SImageAccess::Read, order);
    }
};

} // namespace

TEST_F(MappedImage, ShowsBlackAndFourSpotColours) {
    // Each pixel has one ink: the dropped one, gold, the one that becomes yellow, the varnish, some black.
    Make({{Spot("Cut", {100, 100, 100, 100}), SColMap_none},
          {Spot("Gold (matt)", {20, 40, 0, 0}), SColMap_toCmyk},
          {Spot("Gr\xFCn", {90, 0, 80, 0}), 2},
          {Spot("Varnish", {0, 0, 0, 0}), SColMap_leaveMeUnchanged},
          {Ink(SColSepaKind::Black), 3}},
         {{0, 255, 255, 255, 255},
          {255, 0, 255, 255, 255},
          {255, 255, 0, 255, 255},
          {255, 255, 255, 7, 255},
          {255, 255, 255, 255, 100}});
    auto image = Open(SImageScanOrder::TopBottom);
    ASSERT_TRUE(image);
    ASSERT_EQ(image->channels, 5);
    std::string tag;
    EXPECT_TRUE(image->getTag(*image, "ORDER", tag));
    EXPECT_EQ(tag, "4711");
    const auto scan = SScan_Create(5, 5, false);
    image->skipScan(*image);
    image->readScan(*image, scan);
    // 20 and 40 per cent are 51 and 102, and take 49 and 100 of the light.
    EXPECT_EQ(PixelsOf(scan, 0), (Pixels{255, 206, 255, 255, 100}));
    EXPECT_EQ(PixelsOf(scan, 1), (Pixels{255, 155, 255, 255, 100}));
    EXPECT_EQ(PixelsOf(scan, 2), (Pixels{255, 255, 2, 255, 100}));
    EXPECT_EQ(PixelsOf(scan, 3), (Pixels{255, 255, 255, 255, 100}));
    EXPECT_EQ(PixelsOf(scan, 4), (Pixels{255, 255, 255, 7, 255}));
    image->readScan(*image, scan);
    EXPECT_EQ(SImage_imgError, imgNoScan);
    SImage_Close(image);
    EXPECT_EQ(std::count(ScanOps_whiteBuffer, ScanOps_whiteBuffer + 5, 255), 5);

    image = Open(SImageScanOrder::SuperRandom);
    image->getColumn(*image, 1, 0, 2, scan);
    EXPECT_EQ(PixelsOf(scan, 1), (Pixels{155, 155}));
}

TEST_F(MappedImage, OneChannelAndWhatCannotBeShown) {
    const auto scan = SScan_Create(4, 2, false);
    for (const auto& [assignment, green] : {std::pair{SColMap_toCmyk, 155}, {SColMap_leaveMeUnchanged, 0}}) {
        Make({{Spot("Gold", {20, 40, 0, 0}), assignment}}, {{0, 255}});
        const auto image = Open(SImageScanOrder::Random);
        image->getScan(*image, 0, 1, 2, scan);
        EXPECT_EQ(PixelsOf(scan, image->channels == 1 ? 0 : 1), (Pixels{green, 255}));
    }
    const ErrorLevel level;
    EXPECT_FALSE(Open(SImageScanOrder::Random, ":c=missing"));
    EXPECT_EQ(SImage_imgError, imgOpenFailed);
    Make({{Spot("Gold", {}), SColMap_none}}, {{0, 255}});
    EXPECT_FALSE(Open(SImageScanOrder::Random));
    EXPECT_EQ(SImage_imgError, imgWrongChannels);
}

TEST_F(MappedImage, ShowsAllThatIsAssignedAndNothingElse) {
    const SColSepaChannel gold = Spot("Gold", {20, 40, 0, 0}), cyan = Ink(SColSepaKind::Cyan),
                          magenta = Ink(SColSepaKind::Magenta), black = Ink(SColSepaKind::Black),
                          mask = Ink(SColSepaKind::Mask);
    const Pixels first{0, 255, 255}, second{255, 0, 255}, third{255, 255, 100}, white{255, 255, 255};
    const struct {
        std::vector<std::pair<SColSepaChannel, std::int32_t>> assigned;
        std::vector<Pixels> shown;
    } cases[] = {{{{gold, 3}, {cyan, SColMap_none}, {black, 3}}, {{2, 255, 100}}},
                 {{{gold, 1}, {black, 3}, {magenta, 1}}, {second, {2, 255, 100}}},
                 {{{gold, SColMap_leaveMeUnchanged}, {cyan, SColMap_none}, {magenta, 1}}, {first, third}},
                 {{{black, 3}, {gold, SColMap_none}, {mask, SColMap_leaveMeUnchanged}}, {first, third}},
                 {{{gold, SColMap_toCmyk}, {cyan, SColMap_none}, {magenta, SColMap_none}},
                  {{206, 255, 255}, {155, 255, 255}, white, white}}};
    for (const auto& [assigned, shown] : cases) {
        SISOpt_SetSpecialOpt("");
        Make(assigned, {first, second, third});
        const auto image = Open(SImageScanOrder::TopBottom);
        ASSERT_EQ(std::size_t(image->channels), shown.size());
        const auto scan = SScan_Create(image->channels, 3, false);
        image->readScan(*image, scan);
        for (std::size_t c = 0; c < shown.size(); ++c) EXPECT_EQ(PixelsOf(scan, c), shown[c]) << c;
    }
}

TEST_F(MappedImage, DeliversWhatIsLeftUnchangedBehindTheInks) {
    const auto clear = [](const char* name) { return Spot(name, {}); }; // prints nothing
    using enum SColSepaKind;
    const std::pair cyan(Ink(Cyan), 0), magenta(Ink(Magenta), 1), yellow(Ink(Yellow), 2),
        black(Ink(Black), 3), printed(clear("A"), SColMap_toCmyk), b(clear("B"), SColMap_leaveMeUnchanged),
        c(clear("C"), SColMap_leaveMeUnchanged), mask(Ink(Mask), SColMap_leaveMeUnchanged),
        white(Ink(White), SColMap_leaveMeUnchanged);
    const struct {
        std::vector<std::pair<SColSepaChannel, std::int32_t>> assigned;
        std::vector<std::size_t> shown; // the channels of the file
    } cases[] = {{{cyan, magenta, yellow, black, printed, b}, {0, 1, 2, 3, 5}},
                 {{b, cyan, magenta, yellow, black, printed, c}, {1, 2, 3, 4, 0, 6}},
                 {{cyan, magenta, yellow, b}, {0, 1, 2, 3}},
                 {{cyan, magenta, yellow, black, mask}, {0, 1, 2, 3, 4}},
                 {{mask, cyan, magenta, yellow, white, mask, b}, {1, 2, 3, 0, 4, 5, 6}},
                 {{black, b, c}, {0, 1, 2}},
                 {{b, cyan, c, mask, magenta}, {0, 1, 2, 3, 4}},
                 {{b, c, mask}, {0, 1, 2}},
                 {{black, black, b}, {0, 1, 2}}};
    for (const auto& [assigned, shown] : cases) {
        SCOPED_TRACE(&assigned - &cases[0].assigned);
        std::vector<Pixels> pixels(assigned.size(), Pixels(assigned.size(), 255));
        for (std::size_t i = 0; i < pixels.size(); ++i) pixels[i][i] = std::uint8_t(10 * i + 9);
        SISOpt_SetSpecialOpt("");
        Make(assigned, pixels);
        const auto image = Open(SImageScanOrder::TopBottom);
        ASSERT_TRUE(image);
        ASSERT_EQ(std::size_t(image->channels), shown.size());
        const auto scan = SScan_Create(image->channels, pixels.size(), false);
        image->readScan(*image, scan);
        for (std::size_t place = 0; place < shown.size(); ++place)
            EXPECT_EQ(scan->channels[place][shown[place]], pixels[shown[place]][shown[place]]) << place;
    }
}

TEST_F(MappedImage, IsMappedOnceWhateverItIsMadeOf) {
    using enum SColSepaKind;
    Make({{Ink(Cyan), 0}, {Ink(Magenta), 1}, {Ink(Yellow), 2}, {Ink(Black), 3}},
         {{200, 200}, {150, 150}, {100, 100}, {230, 230}});
    WriteFile("list.pmf", "0:a.qtf\n1:a.qtf\n2:a.qtf\n3:a.qtf\n");
    std::string names = "4\n";
    for (const int c : {0, 1, 2, 3}) {
        const std::string name = std::to_string(c) + ".pmf";
        WriteFile(name, std::to_string(c) + ":a.qtf\n");
        names += name + "\n";
    }
    WriteFile("list.prs", names);
    WriteFile("of.pmf", "0:list.prs\n1:list.prs\n2:list.prs\n3:list.prs\n");
    WriteFile("list.prf", "1\n4\n10\na.qtf\na.qtf\na.qtf\na.qtf\n");
    std::filesystem::copy_file("a.qtf", "unnamed");
    for (const char* name : {"a.qtf", "unnamed", "list.pmf", "list.prs", "of.pmf", "list.prf"}) {
        SISOpt_SetSpecialOpt(":c=map");
        const auto image = SImage_Open(name, true, SImageAccess::Read, SImageScanOrder::TopBottom);
        ASSERT_TRUE(image) << name;
        const auto scan = SScan_Create(4, 2, false);
        image->readScan(*image, scan);
        EXPECT_EQ((Pixels{scan->channels[0][0], scan->channels[1][0], scan->channels[2][0]}),
                  (Pixels{175, 125, 75}))
            << name;
    }
}

TEST_F(MappedImage, TakesScansLikeEveryImage) {
    WriteFile("a.pgm", "P2 3 2 255 9 9 9 0 0 255 "); // it can only be read line by line
    SColSepaTable table{Spot("Gold", {20, 40, 0, 0})};
    SColSepa_SaveAlways("a.pgm", 1, table);
    SImgSpCoList mapping;
    SImgSpCo_Append({}, mapping, table[0], SColMap_toCmyk);
    SImgSpCo_Save("map", {}, mapping);
    SISOpt_SetSpecialOpt(":c=map");
    const auto image = SImage_Open("a.pgm", true, SImageAccess::Read, SImageScanOrder::TopBottom);
    image->skipScan(*image);
    const ErrorLevel level;
    image->readScan(*image, SScan_Create(4, 2, false));
    EXPECT_EQ(SImage_imgError, imgScanTooShort);
    const auto runs = SScan_Create(3, 3, true);
    image->readScan(*image, runs);
    EXPECT_EQ(SImage_imgError, imgNone);
    EXPECT_EQ(RunsOf(runs), (Pixels{2, 1}));
    EXPECT_EQ(PixelsOf(runs, 1), (Pixels{155, 255}));
}

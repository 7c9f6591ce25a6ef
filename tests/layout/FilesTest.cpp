#include "Shapes.h"

#include "base/messages/Messages.h"
#include "layout/LDIO.h"
#include "layout/LDscheme.h"
#include "layout/geometry/SQOF.h"
#include "support/Files.h"
#include "support/Programs.h"
#include "support/SmallDisk.h"

#include <random>

namespace {

using enum LDpartKind;
namespace fs = std::filesystem;

LDparts& Place(LDpages& page, LDpartKind kind, const SGeo2DBox& box, double radians = 0) {
    LDparts& part = *LDpages_Add(page, LDparts_Create(kind)).part;
    LDparts_InitGeoMat(&part, box, radians);
    LDparts_InitImageMat(LDpartsFit::Cover, &part, 0, 0);
    return part;
}

Owned<LDpages> RichPage() {
    auto page = LDpages_Create();
    page->backplane.channels = 5;
    page->backplane.extensionMode = LDbackplExtension::BottomTop;
    page->backplane.fileName = "./noname.qif";
    page->backplane.background[4] = 12.5;
    LDmarker_Insert(page->backplane.marks, 2, 7, {1.5, -2});
    SColSepa_Default(5, page->separations);
    page->separations[4].name = "Gold (matt)";
    LDpages_AddAlignment(*page, {3, 1e-11, -90});

    Place(*page, Frame, {0, 0, 20, 30}).fileName = "order \"7\"|Cyan";
    LDparts& image = Place(*page, Image, {1, 2, 11, 7}, 0.3); // its file is missing
    image.channelMap[1] = 255;
    image.channelMap[4] = 0;
    image.addonNumber = 3;
    LDparts_SetWhiteTransparent(&image);
    LDparts& disc = Place(*page, Colour, {5, 5, 9, 9}, 1.5707963267948966);
    disc.colour[4] = 100.0 / 3;
    disc.outline = Disc();
    disc.outlineName = "shapes.qof|disc";
    disc.outlineFromFile = true;
    EXPECT_TRUE(LDparts_SaveQOF(&disc));
    Place(*page, Frame, {0, 0, 20, 30}).fileName = "ENDGRAVFILE";
    return page;
}

Owned<LDpages> PageFrom(const std::string& text) {
    std::ofstream("page.ldl") << text;
    Owned<LDpages> page;
    const ErrorLevel level;
    LDIO_Read("page.ldl", page);
    return page;
}

} // namespace

PROGRAM(SavesLayoutAgain) {
    Owned<LDpages> page;
    LDparts_lastSavedColor.fill(50); // another user's
    LDIO_Read("first.ldl", page);
    LDIO_Write("second.ldl", *page);
}

TEST(LDIO, AnotherProcessSavesTheSameBytes) {
    const auto page = RichPage();
    ASSERT_TRUE(LDIO_Write("first.ldl", *page));
    EXPECT_EQ(page->fileName, "first.ldl");
    Child child("SavesLayoutAgain");
    ASSERT_EQ(child.status(), 0) << child.errors();
    EXPECT_EQ(ReadFile("second.ldl"), ReadFile("first.ldl"));
    EXPECT_EQ(ReadFile("second.qks"), ReadFile("first.qks"));

    Owned<LDpages> read;
    ASSERT_TRUE(LDIO_Read("second.ldl", read));
    EXPECT_EQ(read->backplane, page->backplane);
    EXPECT_EQ(read->separations[4].name, "Gold (matt)");
    EXPECT_EQ(read->alignments.front().line, (LDalignsLine{3, 0, 270}));
    EXPECT_EQ(LDpages_NumSelected(*read), 0u);
    ASSERT_EQ(LDpages_Size(*read), 4u);
    for (auto a = read->parts.begin(), b = page->parts.begin(); a != read->parts.end(); ++a, ++b) {
        const LDparts &got = *a->part, &put = *b->part;
        EXPECT_TRUE(got.kind == put.kind && got.fileName == put.fileName &&
                    got.addonNumber == put.addonNumber);
        EXPECT_TRUE(Close(got.geometry, put.geometry));
        EXPECT_TRUE(Close(got.imageMatrix, put.imageMatrix));
        EXPECT_TRUE(Close(got.colour, put.colour));
        EXPECT_EQ(got.channelMap, put.channelMap);
        EXPECT_EQ(got.outline, put.outline);
        EXPECT_EQ(LDparts_IsWhiteTransparent(&got, 5), got.kind == Image);
    }
}

TEST(LDIO, RealsAreWrittenAgainAsTheyWereRead) {
    Owned<LDpages> page = LDpages_Create();
    std::mt19937 random(3);
    for (int i = 0; i < 1000; ++i) {
        const double x = std::sin(random()) * std::pow(10, i % 14 - 7);
        LDpages_AddAlignment(*page, {x, (1 + i % 10) * (1 + x * 1e-9), -1 - x * 1e-12});
    }
    LDIO_Write("first.ldl", *page);
    LDIO_Read("first.ldl", page);
    LDIO_Write("second.ldl", *page);
    EXPECT_EQ(ReadFile("second.ldl"), ReadFile("first.ldl"));

    const ErrorLevel level;
    for (const LDbackpl& unreadable : {LDbackpl{.width = std::nan("")}, LDbackpl{.channels = 129}}) {
        page->backplane = unreadable;
        EXPECT_FALSE(LDIO_Write("second.ldl", *page));
    }
    EXPECT_EQ(ReadFile("second.ldl"), ReadFile("first.ldl"));
}

TEST(LDIO, WritesOnlyWhatDiffersFromTheDefaults) {
    const auto page = LDpages_Create();
    LDpages_AddAlignment(*page, {.x = 2.5});
    LDparts& part = *LDpages_Add(*page, MakeOwned<LDparts>()).part;
    part.geometry[0][1] = 1e-13;
    part.channelMap[2] = 255;
    const std::string head = "BEGIN PAGE\n    BACKPLANE = {};\n"
                             "    LINE  {\n            X         = 2.5;\n            }\n    ;\n";
    LDIO_WriteAlwaysSepa("page.ldl", *page, LDpagesParts::Without);
    EXPECT_EQ(ReadFile("page.ldl"), head + "END PAGE.\n\n");
    EXPECT_TRUE(fs::exists("page.qks"));
    LDIO_Write("page.ldl", *page);
    EXPECT_EQ(ReadFile("page.ldl"), head + "    PART {}\n    FILL  {\n"
                                           "            CHANNEL_MAP = [     1,     2,   255,     4 ];\n"
                                           "            };\nEND PAGE.\n\n");
    EXPECT_FALSE(fs::exists("page.qks"));
}

TEST(LDIO, ConvertsOldPlacements) {
    const auto page = PageFrom("BEGIN PAGE BACKPLANE = {};"
                               "PART {X_OFFSET = 1; Y_OFFSET = 2; X_SCALE = 10; Y_SCALE = 10}"
                               "FILL {WIDTH = 200; HEIGHT = 100; IMAGE_BOX = [0.5, 0, 0.5, 0.5, 0]};"
                               "PART {X_SCALE = 0} FILL {}; END PAGE.");
    ASSERT_TRUE(page);
    const LDparts &cropped = *page->parts.front().part, &plain = *page->parts.back().part;
    EXPECT_TRUE(Close(LDparts_BBox(&cropped, LDpartsShape::Geometry), {1, 2, 11, 12}));
    EXPECT_TRUE(Close(cropped.imageMatrix, {{{20, 0, 0}, {0, 10, 0}, {-9, 2, 1}}}));
    EXPECT_EQ(cropped.oldImageBox.width, -1);
    EXPECT_EQ(plain.geometry[0][0], 0.01);
    EXPECT_EQ(plain.imageMatrix, STrans2D_identityMat);
}

TEST(LDIO, DamagedLayoutsLeaveTheCallersPage) {
    using enum LDpagesError;
    const std::pair<const char*, LDpagesError> cases[] = {
        {"PAGE", NoBegin},
        {"BEGIN BACKPLANE = {};", NoPage},
        {"BEGIN PAGE BACKPLANE = {WIDTH = wide}; END PAGE.", BadItem},
        {"BEGIN PAGE BACKPLANE = {CHANNELS = 129}; END PAGE.", BadItem},
        {"BEGIN PAGE BACKPLANE = {}; LINE {} END PAGE.", NoSemicolon},
        {"BEGIN PAGE BACKPLANE = {}; PART {}; END PAGE.", BadItem},
        {"BEGIN PAGE BACKPLANE = {}; PART {} FILL {}; LINE {}; END PAGE.", NoEnd}};
    for (const auto& [text, error] : cases) {
        EXPECT_FALSE(PageFrom(text)) << text;
        EXPECT_EQ(LDpages_pgError, error) << text;
    }

    Owned<LDpages> page = RichPage();
    LDIO_Write("page.ldl", *page);
    const ErrorLevel level;
    for (auto size = fs::file_size("page.ldl") - 4; size > 37; size -= 37) {
        fs::resize_file("page.ldl", size);
        ASSERT_FALSE(LDIO_Read("page.ldl", page)) << size;
        EXPECT_EQ(LDIO_lioError, lioNotParsed);
    }
    EXPECT_FALSE(LDIO_Read("missing.ldl", page));
    EXPECT_EQ(LDIO_lioError, lioNotOpened);
    EXPECT_EQ(LDpages_Size(*page), 4u);
}

TEST(LDIO, ALayoutWhoseSeparationsCanNotBeReadIsRefused) {
    LDIO_Write("page.ldl", *RichPage());
    const std::string cut = ReadFile("page.qks").substr(0, 60), newer = "#QKS 9\n";
    for (const std::string& text : {cut, newer, std::string()}) {
        fs::remove("page.qks");
        text.empty() ? fs::create_symlink("/no/such/share", "page.qks") : WriteFile("page.qks", text);
        const ErrorLevel level;
        Owned<LDpages> page;
        EXPECT_FALSE(LDIO_Read("page.ldl", page)) << text;
        EXPECT_EQ(LDIO_lioError, lioNotParsed);
        std::string reasons;
        for (std::string reason; Messages_ErrorReason(reason);) reasons += reason;
        EXPECT_NE(reasons.find("page.qks"), npos) << reasons;
    }
}

TEST(LDIO, AFullDiskLeavesBothOldFiles) {
    if (!MountSmallDisk("disk", "size=12k")) GTEST_SKIP() << "no mounts here";
    const auto page = RichPage();
    ASSERT_TRUE(LDIO_Write("disk/page.ldl", *page, LDpagesParts::Without));
    const std::string layout = ReadFile("disk/page.ldl"), separations = ReadFile("disk/page.qks");
    page->backplane.width = 50;
    page->separations[4].name = "Silver";
    for (int i = 0; i < 20; ++i) Place(*page, Colour, {0, 0, 2, 2});

    // The one free block takes the short layout, but not its separations too; nor the long one.
    for (const LDpagesParts parts : {LDpagesParts::Without, LDpagesParts::With}) {
        const ErrorLevel level;
        EXPECT_FALSE(LDIO_Write("disk/page.ldl", *page, parts));
        EXPECT_EQ(LDIO_lioError, lioNotOpened);
        std::string reasons;
        for (std::string reason; Messages_ErrorReason(reason);) reasons += reason;
        EXPECT_NE(reasons.find("No space left"), npos) << reasons;
        EXPECT_EQ(ReadFile("disk/page.ldl"), layout);
        EXPECT_EQ(ReadFile("disk/page.qks"), separations);
        EXPECT_EQ(std::distance(fs::directory_iterator("disk"), {}), 2);
    }
}

PROGRAM(TriesALayout) {
    LDscheme_Body();
    const ErrorLevel level;
    Owned<LDpages> page = LDpages_Create();
    LDIO_Read("page.ldl", page);
    const int reading = LDIO_lioError;
    LDIO_Write("page.ldl", *page);
    std::printf("%d %d %d", reading, LDIO_lioError, static_cast<int>(LDscheme_error));
    std::fflush(stdout);
}

TEST(LDscheme, OnlyTheDeliveredSchemeServes) {
    LDIO_Write("page.ldl", *RichPage());
    const std::string layout = ReadFile("page.ldl");
    const std::string scheme = ReadFile(std::string(getenv("YOLTLIB")) + "/env/qldl17.ats");
    fs::create_directories("installed/env");
    const auto outcome = [&] {
        Child child("TriesALayout", {"YOLTLIB=" + fs::absolute("installed").string()});
        EXPECT_EQ(child.status(), 0) << child.errors();
        EXPECT_EQ(ReadFile("page.ldl"), layout);
        return child.output();
    };
    EXPECT_EQ(outcome(), "2 1 5");
    std::ofstream("installed/env/qldl17.ats") << scheme << ' ';
    EXPECT_EQ(outcome(), "2 1 5");
    std::ofstream("installed/env/qldl17.ats") << scheme;
    EXPECT_EQ(outcome(), "0 0 0");
}

TEST(SQOF, WritesPathsInTheOrderOfTheirNames) {
    using namespace std::string_literals;
    SQOF outlines;
    SQOF_PutPath(outlines, "b", {{{1, -2}, 18}});
    SQOF_PutPath(outlines, "", {});
    SQOF_Save(outlines, "x.qof");
    EXPECT_EQ(ReadFile("x.qof"),
              "\x27\x65\0\0\2"s + std::string(1019, '\0') +
                  "<default>\n0\n{ } ;\nb\n1\n\0\0\0\0\0\0\xf0\x3f\0\0\0\0\0\0\0\xc0\x12{ } ;\n"s);

    const std::string longName(200, 'c');
    SQOF_PutPath(outlines, longName, Disc());
    SQOF_Save(outlines, "x.qof");
    outlines = SQOF_Load("x.qof").value();
    EXPECT_EQ(SQOF_GetPath(outlines, longName), Disc());
    std::string name;
    EXPECT_TRUE(SQOF_GetFirstId(outlines, name) && name == "<default>");
    SQOF_DeletePath(outlines, "b");
    EXPECT_TRUE(SQOF_GetNextId(outlines, name) && name == longName.substr(0, 128));
    EXPECT_FALSE(SQOF_GetNextId(outlines, name));
}

TEST(SQOF, RefusesDamagedFiles) {
    const auto header = [](std::string start) { return start + std::string(1024 - start.size(), '\0'); };
    const std::string one = header({"\x27\x65\0\0\1", 5});
    const std::pair<std::string, int> cases[] = {{one.substr(0, 1023), 3},
                                                 {header("\x65\x27"), 4},
                                                 {header("\x27\x65\1"), 5},
                                                 {one, 3},
                                                 {one + "\n1\n", 3},
                                                 {one + "a\nmany\n", 4},
                                                 {one + "a\n1\n" + std::string(16, '\0'), 7},
                                                 {one + "a\n1\n" + std::string(17, '\xff') + "{ } ;\n", 7},
                                                 {one + "a\n4000000000\n", 7}};
    for (const auto& [bytes, error] : cases) {
        std::ofstream("x.qof") << bytes;
        ErrorLevel level;
        EXPECT_FALSE(SQOF_Load("x.qof"));
        EXPECT_EQ(SQOF_error, error) << &bytes - &cases[0].first;
        EXPECT_TRUE(level.Catch());
    }
}

TEST(SQOF, NeverWritesPointsThatItWouldRefuse) {
    SQOF_Save({{{"a", Disc()}}, {}}, "x.qof");
    for (const double bad : {std::nan(""), -HUGE_VAL}) {
        const SQOF outlines{{{"a", Disc()}, {"b", {{{1, 1}, 1}, {{2, bad}, 2}}}}, {}};
        ErrorLevel level;
        EXPECT_FALSE(SQOF_Save(outlines, "x.qof"));
        EXPECT_EQ(SQOF_error, qofBadPoints);
        EXPECT_TRUE(level.Catch());
        EXPECT_EQ(SQOF_Load("x.qof").value().paths, (decltype(SQOF::paths){{"a", Disc()}}));
    }
}

TEST(LDparts, SavingAnOutlineKeepsTheOthersOfItsFile) {
    SQOF_Save({{{"a", Disc()}, {"b", Disc()}}, {}}, "x.qof");
    LDparts part;
    part.outlineFromFile = part.outlineModified = true;
    for (const char* name : {"x.qof|c", "x.qof"}) {
        part.outlineName.set(name);
        EXPECT_TRUE(LDparts_SaveQOF(&part));
    }
    EXPECT_TRUE(!part.outlineModified && part.outlineStamp.days > 0);
    EXPECT_EQ(SQOF_Load("x.qof")->paths,
              (decltype(SQOF::paths){{"a", part.outline}, {"b", Disc()}, {"c", part.outline}}));

    fs::resize_file("x.qof", 1100);
    EXPECT_FALSE(LDparts_SaveQOF(&part));
    EXPECT_EQ(fs::file_size("x.qof"), 1100u);
}

TEST(LDparts, NeverSavesWhatStandsInForAnOutline) {
    for (const std::string name : {"missing.qof|a", "damaged.qof|a", "x.qof|b"}) {
        SCOPED_TRACE(name);
        SQOF_Save({{{"a", Disc()}}, {}}, "x.qof");
        fs::remove("missing.qof");
        std::ofstream("damaged.qof") << "damaged";
        const std::string file = name.substr(0, name.find('|')), stored = ReadFile(file);
        const auto page = PageFrom("BEGIN PAGE BACKPLANE = {}; PART {OUTLINE_IN_FILE = TRUE; OUTLINE = \"" +
                                   name + "\"} FILL {}; END PAGE.");
        ASSERT_TRUE(page);
        LDparts& part = *page->parts.front().part;
        LDparts other;
        LDpages_TransferGeometry(part, other);
        for (LDparts* unknown : {&part, &other}) {
            EXPECT_TRUE(LDparts_HasStandIn(unknown));
            EXPECT_FALSE(LDparts_SaveQOF(unknown));
        }
        EXPECT_EQ(ReadFile(file), stored);
        LDparts_ResetGeometry(&other);
        EXPECT_FALSE(LDparts_HasStandIn(&other));

        part.outline = Square(0, 0, 1, 0.5);
        part.outlineModified = true;
        EXPECT_EQ(LDparts_SaveQOF(&part), file != "damaged.qof");
        if (file == "damaged.qof") SQOF_Save({{{"a", Disc()}}, {}}, file);
        EXPECT_TRUE(LDparts_LoadQOF(&part));
        EXPECT_FALSE(LDparts_HasStandIn(&part));
        EXPECT_TRUE(LDparts_SaveQOF(&part));
    }
}

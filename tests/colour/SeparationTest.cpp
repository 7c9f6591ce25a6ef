#include "colour/SColSepa.h"

#include "base/messages/Messages.h"
#include "support/Files.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

namespace {

using enum SColSepaKind;
namespace fs = std::filesystem;

std::string Unused(int lines) {
    std::string text;
    while (lines-- > 0) text += "?\n";
    return text;
}

SColSepaTable TableOf(std::initializer_list<const char*> spots) {
    SColSepaTable table;
    SColSepa_Default(4 + static_cast<std::int32_t>(spots.size()), table);
    std::size_t i = 4;
    for (const char* name : spots) table[i++].name.set(name);
    return table;
}

} // namespace

TEST(SColSepa, FindsTheFileBesideImagesAndLayouts) {
    const char* cases[][2] = {{"a.b/page.ldl", "a.b/page.qks"},
                              {"photo.tif", "photo.QKt"},
                              {"x.QHf", "x.QKf"},
                              {"x.qks", "x.qks"},
                              {"x.QKt", "x.QKt"},
                              {"a.b/x", "a.b/x.QKu"}};
    for (const auto& [name, expected] : cases) EXPECT_EQ(SColSepa_MakeQKSname(name), expected);
}

TEST(SColSepa, WritesAndReadsEveryKindOfLine) {
    SColSepaTable table = TableOf({"Gold (matt)", "Gr\xfcn", "", ""});
    table[3].name = "Tiefe";
    table[4] = {"Gold (matt)", Spot,         true, {0, 20, 100, 10}, true, {0.83, 0.69, 0.22},
                true,          {72, -4, 61}, 0.5};
    table[5] = {"Gr\xfcn", Spot, false, {}, true, {0, 1, 0.25}};
    SColSepa_InitChannel(table[6], White);
    SColSepa_InitChannel(table[7], Mask);
    SColSepa_Save("page.ldl", 8, table);
    const std::string expected =
        "#QKS 3\n,Cyan\n,Magenta\n,Yellow\n,Black\n"
        "   0.0  20.0 100.0  10.0 0.830 0.690 0.220L72.000 -4.000 61.000O 0.500,Gold (matt)\n"
        " 0.000 1.000 0.250,Gr\xfcn\n:White\n!Mask\n" +
        Unused(8);
    EXPECT_EQ(ReadFile("page.qks"), expected);
    EXPECT_EQ(fs::status("page.qks").permissions(), static_cast<fs::perms>(0666));

    fs::rename("page.qks", "other.qks"); // past the cache
    SColSepaTable read;
    SColSepa_Load("other.ldl", 8, read);
    EXPECT_TRUE(SColSepa_Equal(table, read, 128));
    fs::create_hard_link("other.qks", "link.qks");
    SColSepa_Save("other.ldl", 8, read);
    EXPECT_EQ(ReadFile("other.qks"), expected);

    SColSepa_SaveAlways("other.ldl", 4, TableOf({}));
    EXPECT_EQ(ReadFile("link.qks"), "#QKS 0\n,Cyan\n,Magenta\n,Yellow\n,Black\n" + Unused(12));
    SColSepa_Save("other.ldl", 4, TableOf({}));
    EXPECT_FALSE(fs::exists("other.qks"));
    SColSepa_Load("other.ldl", 4, read);
    EXPECT_TRUE(SColSepa_IsDefault(read, 4));
}

TEST(SColSepa, KeepsWhatAnUnnamedSpotColourLooksLike) {
    const auto saved = [](const SColSepaChannel& channel) {
        SColSepaTable table = TableOf({"-"});
        table[4] = channel;
        SColSepa_Save("page.ldl", 5, table);
        return fs::exists("page.qks");
    };
    EXPECT_TRUE(saved({"-", Spot, true, {0, 20, 100, 10}}));
    EXPECT_TRUE(saved({"-", Spot, false, {}, true, {0, 1, 0.25}}));
    EXPECT_TRUE(saved({"-", Spot, false, {}, false, {}, true, {72, -4, 61}}));
    EXPECT_TRUE(saved({"-", Spot, false, {}, false, {}, false, {}, 0.5}));
    EXPECT_FALSE(saved({"-", Spot}));
}

TEST(SColSepa, KeepsAnotherWordForAnInk) {
    const auto saved = [](std::size_t ink, const char* name) {
        SColSepaTable table = TableOf({});
        table[ink].name.set(name);
        SColSepa_Save("page.ldl", 4, table);
        return fs::exists("page.qks");
    };
    EXPECT_TRUE(saved(0, "CYAN"));
    EXPECT_TRUE(saved(2, "Gelb"));
    EXPECT_FALSE(saved(2, "Sun")) << "it would be read as a spot colour";
    EXPECT_FALSE(saved(3, "Schwarz")) << "files always say \"Black\"";
}

TEST(SColSepa, ASecondProcessColourIsASpotColour) {
    setenv("QL_COLOR_NAMES_REMOVE_LEADING_WHITESPACE", "1", 1);
    std::ofstream("x.qks") << "#QKS 2\n,  GELB\n 0.0 0.0 5.0 0.0,yellow\nO 0.300,Yellow\n,Schwarz\n"
                           << Unused(12);
    SColSepaTable table;
    SColSepa_Load("x.qks", 4, table);
    EXPECT_EQ(SColSepa_WhereIs(table, Yellow), 0);
    EXPECT_EQ(SColSepa_WhereIs(table, Black), 3);
    EXPECT_EQ(SColSepa_WhereIs(table, Cyan), -1);
    EXPECT_TRUE(table[1].kind == Spot && table[1].name == "yellow" && table[1].cmyk[2] == 5);
    EXPECT_TRUE(table[2].kind == Spot && table[2].cmykDefined && table[2].cmyk[2] == 100);
    EXPECT_EQ(table[2].opacity, 0);
}

TEST(SColSepa, ReadsAgainWhenMoreChannelsAreAskedFor) {
    std::ofstream("x.qks") << "#QKS 4\n" << Unused(19) << ",Last\n";
    SColSepaTable table;
    SColSepa_Load("x.qks", 16, table);
    EXPECT_EQ(table[19].kind, Unknown);
    SColSepa_Load("x.qks", 20, table);
    EXPECT_EQ(table[19].name, "Last");
}

TEST(SColSepa, RefusesDamagedFiles) {
    const std::pair<const char*, int> cases[] = {
        {"", 2}, {"#QKX 0\n", 2}, {"#QKS 5\n", 3}, {"#QKS 0\n,Red\n", 4}, {"#QKS 0\n,Red\n;Blue\n", 4}};
    for (const auto& [text, error] : cases) {
        std::ofstream("x.qks") << text;
        ErrorLevel level;
        SColSepaTable table;
        SColSepa_Load("x.qks", 4, table);
        EXPECT_TRUE(level.Catch());
        EXPECT_EQ(SColSepa_error, error) << text;
        EXPECT_EQ(table[0].name, error == 4 ? "Red" : "Cyan");
        EXPECT_EQ(table[1].kind, Magenta);
    }
    fs::remove("x.qks");
    fs::create_symlink("/no/such/share/x.qks", "x.qks");
    ErrorLevel level;
    SColSepaTable table;
    SColSepa_Load("x.qks", 4, table);
    EXPECT_TRUE(level.Catch());
    EXPECT_EQ(SColSepa_error, sepNotOpened);
}

TEST(SColSepa, AFullDiskLeavesTheOldFile) {
    if (!MountSmallDisk("disk", "size=4k")) GTEST_SKIP() << "no mounts here";
    SColSepa_Save("disk/page.ldl", 5, TableOf({"Old"}));
    const std::string old = ReadFile("disk/page.qks");
    const ErrorLevel level;
    SColSepa_Save("disk/page.ldl", 5, TableOf({"New"}));
    EXPECT_EQ(SColSepa_error, sepNotCreated);
    EXPECT_EQ(ReadFile("disk/page.qks"), old);
    EXPECT_EQ(std::distance(fs::directory_iterator("disk"), {}), 1);

    fs::create_hard_link("disk/page.qks", "disk/link.qks");
    SColSepaTable large;
    large.fill({"A spot colour whose name is long enough to fill the disk", Spot});
    SColSepa_Save("disk/page.ldl", 128, large);
    EXPECT_EQ(SColSepa_error, sepNotCreated);
    EXPECT_EQ(ReadFile("disk/link.qks"), old);
}

TEST(SColSepa, MatchesByKindAndName) {
    SColSepaTable page = TableOf({"Gold", "-", "-", ""});
    SColSepa_InitChannel(page[7], White);
    SColSepaMap map;
    ChannelSet unmatched;
    SColSepa_Match(TableOf({"Gold", "Red", "Blue", "Green"}), page, {0, 2, 3, 4, 5, 6, 7}, map, unmatched);
    EXPECT_EQ(std::vector(map.begin(), map.begin() + 9),
              (std::vector<std::uint32_t>{0, 255, 2, 3, 4, 5, 6, 254, 255}));
    EXPECT_EQ(unmatched, ChannelSet{7});

    SColSepa_Match(TableOf({"-", "-"}), TableOf({"-", "-"}), {4, 5}, map, unmatched);
    EXPECT_TRUE(map[4] == 4 && map[5] == 5) << "nameless spot colours don't share a channel";
}

TEST(SColSepa, CopiesAndAddsChosenChannels) {
    SColSepaTable table = TableOf({"Gold", "Red"});
    std::int32_t count;
    SColSepa_Copy(table, 5, {3, 4, 5}, table, count);
    EXPECT_EQ(count, 2);
    EXPECT_TRUE(SColSepa_Add(table, TableOf({"Blue"}), {4, 5}));
    EXPECT_EQ(SColSepa_Defined(table), 3);
    EXPECT_TRUE(table[0].kind == Black && table[1].name == "Gold" && table[2].name == "Blue");
    SColSepa_Default(127, table);
    EXPECT_FALSE(SColSepa_Add(table, TableOf({}), {0, 1}));
    EXPECT_EQ(table[127].kind, Cyan);
}

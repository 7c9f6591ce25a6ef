#include "production/FLTypes.h"

#include "base/files/DirAcces.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <limits>
#include <string>

namespace fs = std::filesystem;

namespace {

std::string textOf(FLEngraveKindSet kinds) {
    std::string text;
    FLTypes_EngraveKindSetToString(kinds, text);
    return text;
}

FLEngraveKindSet kindsOf(std::string_view text) {
    FLEngraveKindSet kinds = {FLEngraveKind::Kind3DScreen};
    FLTypes_StringToEngraveKindSet(text, kinds);
    return kinds;
}

std::string items(const FLItem* list) {
    std::string text;
    for (; list; list = list->next)
        text += (list->enabled ? "[" : "(") + list->name.str() + "|" + list->info.str() + "]";
    return text;
}

} // namespace

TEST(FLTypes, NamesKindsOfEngraving) {
    EXPECT_EQ(textOf(FLEngraveKindSet::fromBits(0x45)), "2D,3D+Gradation,layeredScreen");
    EXPECT_EQ(textOf({}), "");
    EXPECT_EQ(kindsOf("3D,,foo,3Doutline").bits(), 0x22);
    EXPECT_EQ(kindsOf("2D, 3D").bits(), 1); // a blank belongs to the name
    EXPECT_EQ(kindsOf("").bits(), 0);
}

TEST(FLTypes, CountsThePassesOfLayers) {
    constexpr std::int32_t most = std::numeric_limits<std::int32_t>::max();
    const struct {
        std::int32_t count, first, last, interval, passes;
    } cases[] = {{10, 1, 10, 0, 10}, {10, 1, 10, 3, 13}, {10, 2, 10, 3, 12},     {10, 4, 3, 3, 0},
                 {10, 9, 3, 0, 0},   {10, 4, 5, 3, 2},   {10, 2, most, 2, most}, {most, 1, most, 1, most},
                 {10, 3, 3, 3, 2},   {10, -5, 5, 5, 14}, {0, 0, 0, 0, 0}};
    for (const auto& c : cases) {
        FLLayerParams params;
        params.layerCount = c.count;
        params.firstLayer = c.first;
        params.lastLayer = c.last;
        params.extraPassInterval = c.interval;
        EXPECT_EQ(FLTypes_EffectiveLayerCount(params), c.passes)
            << c.first << " to " << c.last << " of " << c.count << " by " << c.interval;
    }
}

TEST(FLTypes, ComparesWhatMatters) {
    FLLayerParams a, b;
    b.extraPassFocusOffset = 1;
    b.layers[3].brushMode = FLBrushMode::Both;
    EXPECT_TRUE(FLTypes_EqualLayerParams(a, b));
    a.layerCount = b.layerCount = 3;
    EXPECT_TRUE(FLTypes_EqualLayerParams(a, b));
    a.layerCount = b.layerCount = 1000;
    EXPECT_FALSE(FLTypes_EqualLayerParams(a, b));
    b.layers[3].brushMode = FLBrushMode::Off;
    a.extraPassInterval = b.extraPassInterval = 1;
    EXPECT_FALSE(FLTypes_EqualLayerParams(a, b));

    EXPECT_TRUE(FLTypes_EqualBrushParams({FLBrushMode::Off, true}, {FLBrushMode::Off, false}));
    EXPECT_FALSE(FLTypes_EqualBrushParams({FLBrushMode::Return, true}, {FLBrushMode::Return, false}));

    FLPrnLayoutParams x, y;
    FLTypes_InitPrnLayoutParams(x);
    FLTypes_InitPrnLayoutParams(y);
    EXPECT_EQ(x.separations[3].name, "Black");
    EXPECT_EQ(x.separations[4].kind, SColSepaKind::Unknown);
    y.separations[4].kind = SColSepaKind::Mask; // not in use
    EXPECT_TRUE(FLTypes_EqualPrnLayoutParams(x, y));
    y.separations[2].kind = SColSepaKind::Mask;
    EXPECT_FALSE(FLTypes_EqualPrnLayoutParams(x, y));
}

TEST(FLTypes, ReadsNamesOfInterfacesInAnyCase) {
    Text<20> text;
    FLTypes_ImportModeToString(FLTypes_StringToImportMode("tops"), text);
    EXPECT_EQ(text, "Taverlind");
    EXPECT_EQ(FLTypes_StringToImportMode("Taverlind-2"), FLImportMode::Taverlind2);
    FLTypes_MISExportModeToString(FLTypes_StringToMISExportMode("godx"), text);
    EXPECT_EQ(text, "GodX");
    FLImportSource source = FLImportSource::SAP;
    EXPECT_FALSE(FLTypes_StringToImportSource("ERP", source));
    EXPECT_EQ(source, FLImportSource::None);
    FLFileType type = FLFileType::Data;
    EXPECT_FALSE(FLTypes_StringToFileType("DataFile", type));
    EXPECT_TRUE(FLTypes_StringToFileType("fastAdvanceFile", type));
    EXPECT_EQ(type, FLFileType::FastAdvance);
}

TEST(FLTypes, MakesItemsOfNames) {
    FLNamelist names = FLTypes_NNew();
    names->name = "a";
    names->description = " \fLong name";
    names->next = FLTypes_NNew();
    names->next->name = "b";
    EXPECT_EQ(FLTypes_CountEntries(names), 2u);
    FLItemlist list = FLTypes_CopyNameToItemList(names);
    EXPECT_EQ(items(list), "[a|Long name:  a][b|b]");
    list->enabled = false;
    EXPECT_EQ(items(FLTypes_CopyItemlist(list)), "(a|Long name:  a][b|b]");
    EXPECT_EQ(FLTypes_GetFirstEnabledItem(list), FLTypes_SearchItem(list, "b"));
    EXPECT_FALSE(FLTypes_GetNthItem(list, 2));
    std::string description, name;
    FLTypes_SplitItemInfo(list->info, description, name);
    EXPECT_EQ(description + "/" + name, "Long name/a");

    static int disposed = 0;
    FLTypes_DestroyNamelistAndAddInfo(names, [](void*&) { ++disposed; });
    EXPECT_TRUE(disposed == 2 && !names);
    for (int i = 0; i < 200'000; ++i) { // freed one by one, not through each other
        FLItemlist item = FLTypes_CreateItem("", "");
        item->next = std::move(list);
        list = std::move(item);
    }
}

TEST(FLTypes, ListsTheEnginesOfTheSite) {
    const fs::path customer = std::getenv("QL_CUSTOMER"), installation = fs::absolute("installation");
    fs::create_directories(installation / "env");
    DirAcces_PutEnvVar("YOLTLIB", installation.string());
    EXPECT_FALSE(FLTypes_CreateEnginelist()); // not even the default one
    std::ofstream(installation / "env" / "laser1.fedf") << "engine";
    EXPECT_EQ(items(FLTypes_CreateEnginelist()), "(laser1|laser1]");
    EXPECT_TRUE(fs::exists(customer / "laser1.fedf"));
    fs::remove(installation / "env" / "laser1.fedf");
    fs::rename(customer / "laser1.fedf", customer / "big.v2.fedf");
    std::ofstream(customer / "x.FEDF");
    fs::create_directory(customer / "folder.fedf");
    EXPECT_EQ(items(FLTypes_CreateEnginelist()), "(big.v2|big.v2]");
}

TEST(FLTypes, ColoursAndTheirNames) {
    EXPECT_EQ(FLTypes_InkPixel(0, 1), (std::array<std::uint8_t, 3>{192, 0, 0}));
    EXPECT_EQ(FLTypes_InkPixel(255, 8), (std::array<std::uint8_t, 3>{175, 63, 255}));
    EXPECT_EQ(FLTypes_InkPixel(9, 10), (std::array<std::uint8_t, 3>{128, 128, 128}));

    SColSepaTable table;
    SColSepa_Default(4, table);
    table[1] = table[0];
    table[2].name.set(std::string(128, 'x'));
    table[3].name.set(std::string(128, 'x'));
    FLTypes_AssertUniqueColorNames(std::span(table).first(4));
    EXPECT_EQ(table[0].name, "Cyan");
    EXPECT_EQ(table[1].name, "Cyan #2");
    EXPECT_EQ(table[1].kind, SColSepaKind::Spot);
    EXPECT_TRUE(table[1].cmykDefined && table[1].cmyk[0] == 100);
    EXPECT_EQ(table[3].name, std::string(125, 'x') + " #2");
    EXPECT_EQ(table[3].cmyk[3], 100);
}

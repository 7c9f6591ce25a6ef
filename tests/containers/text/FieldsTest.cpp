#include "containers/text/SDataIOFields.h"

#include "base/Near.h"
#include "base/messages/Messages.h"
#include "containers/text/FollowedFile.h"
#include "support/Files.h"

#include <gtest/gtest.h>

#include <array>
#include <filesystem>

namespace {

enum class Kind : std::uint8_t { Flexo = 0, Gravure = 2 };
constexpr std::string_view kinds[] = {"flexo", "", "gravure"};

struct Mark {
    double x = 0;
    bool operator==(const Mark&) const = default;
};
void MarkFields(SDataIOFields& io, Mark& mark) {
    io("X", mark.x);
}
void ParseMark(Mark& mark) {
    SDataIO_Parse(mark = {}, MarkFields);
}
void GenerateMark(SIdPoolId key, const Mark& mark) {
    SDataIO_Generate(key, mark, MarkFields);
}

struct Plate {
    double width = 1;
    Kind kind = Kind::Flexo;
    std::uint8_t beams = 0;
    std::string name;
    bool sleeve = false;
    std::array<std::int32_t, 2> grid{};
    std::vector<Mark> marks;
    std::optional<Mark> origin;
    std::variant<std::int32_t, Mark> anchor;
    bool operator==(const Plate&) const = default;

    void operator()(SDataIOFields& io) {
        io("WIDTH", width);
        io("KIND", kind, kinds);
        io("A_KEY_OF_MORE_THAN_32_CHARACTERS_IN_ALL", beams);
        io("NAME", name);
        if (io.when(sleeve)) io("SLEEVE", sleeve);
        io("GRID", grid);
        io.each("MARK", marks, MarkFields);
        io.each("ORIGIN", origin, ParseMark, GenerateMark);
        io.one<std::int32_t>("CORNER", anchor);
        io.one<Mark>("ANCHOR", anchor, MarkFields);
        if (double mm = 0; io.old("WIDTH_MM", mm)) width = mm / 10;
    }
};

} // namespace

TEST(Fields, OneListWritesAndReads) {
    Plate plate{2.5, Kind::Gravure, 200, "left", false, {3, -4}, {{1}, {2}}, std::nullopt, Mark{7}};
    ASSERT_TRUE(SDataIO_SaveFields("plate", 2, plate));
    EXPECT_EQ(ReadFile("plate"),
              "WIDTH     = 2.5;\nKIND      = gravure;\nA_KEY_OF_MORE_THAN_32_CHARACTERS = 200;\n"
              "NAME      = \"left\";\nGRID      = [3, -4];\n"
              "MARK      = {\n  X         = 1;\n};\nMARK      = {\n  X         = 2;\n};\n"
              "ANCHOR    = {\n  X         = 7;\n};\n");
    EXPECT_EQ(std::filesystem::status("plate").permissions(), std::filesystem::perms(0666));
    Plate read;
    std::string message;
    ASSERT_TRUE(SDataIO_LoadFields("plate", read, message));
    EXPECT_EQ(read, plate);

    WriteFile("old", "WIDTH_MM = 30; SLEEVE = true; NEW = {a = 1;}; ORIGIN = {X = 5;};");
    ASSERT_TRUE(SDataIO_LoadFields("old", read, message));
    EXPECT_NE(message.find("NEW"), npos);
    EXPECT_TRUE(Agree(read, Plate{.width = 3.00001, .sleeve = true, .origin = Mark{5}}, 1e-4, &Plate::width,
                      &Plate::sleeve, &Plate::origin));
}

TEST(Fields, DamageIsNeverSound) {
    for (const char* text : {"WIDTH_MM = x;", "KIND = offset;", "WIDTH = 1; (* try without\nSLEEVE = true;",
                             "MACRO m; SLEEVE = true;"}) {
        WriteFile("plate", text);
        Plate plate;
        std::string message;
        EXPECT_FALSE(SDataIO_LoadFields("plate", plate, message)) << text;
        EXPECT_EQ(plate, Plate{}) << text;
    }
}

TEST(Fields, AFullPoolFailsTheSave) {
    WriteFile("plate", "good");
    const ErrorLevel level;
    for (int i = 0; SIdPool_EnterId("n" + std::to_string(i)) != SIdPool_NoName;) ++i;
    EXPECT_FALSE(SDataIO_SaveFields("plate", 4, [](SDataIOFields& io) { io("UNHEARD_OF", 3); }));
    EXPECT_EQ(ReadFile("plate"), "good");
}

TEST(Fields, LoadsInsideAParseDisturbNothing) {
    WriteFile("plate", "MARK = {X = 1;}; WIDTH = 4;");
    Plate plate, inner;
    std::string message;
    const auto list = [&](SDataIOFields& io) {
        EXPECT_FALSE(SDataIO_LoadFields("plate", inner, message));
        const ErrorLevel level;
        FileIO file = FileIO_Open("plate", FileAccessMode::Read);
        SDataIO_StartParse(file);
        EXPECT_EQ(SDataIO_error, SDataIOError::NestedParse);
        FileIO_Close(file); // and never finished
        plate(io);
    };
    EXPECT_TRUE(SDataIO_LoadFields("plate", list, message));
    EXPECT_EQ(plate, (Plate{.width = 4, .marks = {{1}}}));
    EXPECT_TRUE(SDataIO_LoadFields("plate", inner, message));
    EXPECT_EQ(inner, plate);
}

TEST(FollowedFile, ReadsOnlyChangesAndKeepsTheLastGoodContent) {
    FollowedFile<std::string> followed;
    int reads = 0;
    const auto follow = [&] {
        return followed.Follow("f",
                               [&](std::string& fresh) { return ++reads, (fresh = ReadFile("f")) != "bad"; });
    };
    WriteFile("f", "one");
    EXPECT_TRUE(follow() && follow());
    EXPECT_EQ(reads, 1);
    WriteFile("g", "two"); // of the same size and second
    std::filesystem::rename("g", "f");
    EXPECT_TRUE(follow());
    WriteFile("g", "bad");
    std::filesystem::rename("g", "f");
    EXPECT_FALSE(follow() || follow());
    EXPECT_EQ(reads, 4);
    EXPECT_EQ(followed.content(), "two");
}

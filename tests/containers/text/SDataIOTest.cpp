#include "containers/text/SDataIO.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "image/ChannelSet.h"
#include "support/Files.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <array>
#include <fstream>
#include <functional>
#include <limits>
#include <sstream>

namespace {

enum class Kind : std::uint8_t { Flexo, Gravure, Sleeve };

SIdPoolId id(const char* name) {
    return SIdPool_EnterId(name);
}

const std::array<SIdPoolId, 3>& kinds() {
    static const std::array<SIdPoolId, 3> names = {id("flexo"), id("gravure"), id("sleeve")};
    return names;
}

// Every kind of field. A reader that knows only the first half keeps the others.
struct Plate {
    std::int32_t width = 0;
    std::uint32_t serial = 0;
    std::int64_t pixels = 0;
    double depth = 0;
    std::string name;
    Text<8> code;
    Kind kind = Kind::Flexo;

    bool mirrored = false;
    std::uint32_t heads = 0;
    ChannelSet channels;
    std::array<std::uint32_t, 3> cards{};
    std::array<std::int32_t, 20> ints{};
    std::array<std::int64_t, 2> longs{};
    std::array<double, 9> reals{};
    std::string comment;
    std::int32_t inner = 0;
    std::string innerName;

    SDataIOUnknownList unknown;

    bool operator==(const Plate& other) const {
        return width == other.width && serial == other.serial && pixels == other.pixels &&
               depth == other.depth && name == other.name && code == other.code && kind == other.kind &&
               mirrored == other.mirrored && heads == other.heads && channels == other.channels &&
               cards == other.cards && ints == other.ints && longs == other.longs && reals == other.reals &&
               comment == other.comment && inner == other.inner && innerName == other.innerName;
    }
};

void writeKnown(const Plate& plate) {
    SDataIO_WriteInt(id("width"), plate.width);
    SDataIO_WriteCard(id("serial"), plate.serial);
    SDataIO_WriteInt64(id("pixels"), plate.pixels);
    SDataIO_WriteReal(id("depth"), plate.depth);
    SDataIO_WriteStr(id("name"), plate.name);
    SDataIO_WriteStr(id("code"), plate.code);
    SDataIO_WriteEnum(id("kind"), plate.kind, kinds());
}

void writeRest(const Plate& plate) {
    SDataIO_WriteBool(id("mirrored"), plate.mirrored);
    SDataIO_WriteBitset(id("heads"), plate.heads);
    SDataIO_WriteChannelSet(id("channels"), plate.channels);
    SDataIO_WriteCardArray(id("cards"), plate.cards);
    SDataIO_WriteIntArray(id("ints"), plate.ints);
    SDataIO_WriteInt64Array(id("longs"), plate.longs);
    SDataIO_WriteRealArray(id("longRealNames"), plate.reals);
    SDataIO_WriteStr(id("comment"), plate.comment);
    SDataIO_WriteSub(id("inner"), [&] {
        SDataIO_WriteInt(id("width"), plate.inner);
        SDataIO_WriteStr(id("name"), plate.innerName);
    });
}

bool readKnown(Plate& plate, SIdPoolId field) {
    if (field == id("width"))
        SDataIO_ReadInt(plate.width);
    else if (field == id("serial"))
        SDataIO_ReadCard(plate.serial);
    else if (field == id("pixels"))
        SDataIO_ReadInt64(plate.pixels);
    else if (field == id("depth"))
        SDataIO_ReadReal(plate.depth);
    else if (field == id("name"))
        SDataIO_ReadStr(plate.name);
    else if (field == id("code"))
        SDataIO_ReadStr(plate.code);
    else if (field == id("kind"))
        SDataIO_ReadEnum(plate.kind, kinds());
    else
        return false;
    return true;
}

void readAll(Plate& plate, SIdPoolId field) {
    if (readKnown(plate, field)) return;
    if (field == id("mirrored"))
        SDataIO_ReadBool(plate.mirrored);
    else if (field == id("heads"))
        SDataIO_ReadBitset(plate.heads);
    else if (field == id("channels"))
        SDataIO_ReadChannelSet(plate.channels);
    else if (field == id("cards"))
        SDataIO_ReadCardArray(plate.cards);
    else if (field == id("ints"))
        SDataIO_ReadIntArray(plate.ints);
    else if (field == id("longs"))
        SDataIO_ReadInt64Array(plate.longs);
    else if (field == id("longRealNames"))
        SDataIO_ReadRealArray(plate.reals);
    else if (field == id("comment"))
        SDataIO_ReadStr(plate.comment);
    else if (field == id("inner"))
        SDataIO_ReadSub([&](SIdPoolId innerField) {
            if (innerField == id("width"))
                SDataIO_ReadInt(plate.inner);
            else if (innerField == id("name"))
                SDataIO_ReadStr(plate.innerName);
            else
                SDataIO_UnknownAttribute(innerField);
        });
    else
        SDataIO_UnknownAttribute(field);
}

Plate example() {
    Plate plate;
    plate.width = std::numeric_limits<std::int32_t>::min();
    plate.serial = 4000000000;
    plate.pixels = std::numeric_limits<std::int64_t>::min();
    plate.depth = -12.5;
    plate.name = "two  blanks (* no \"comment\" ; \\";
    plate.code = "ABCDEFGH";
    plate.kind = Kind::Sleeve;
    plate.mirrored = true;
    plate.heads = 1u << 31 | 5;
    plate.channels = {0, 7, 127};
    plate.cards = {1, 4000000000, 3};
    for (std::size_t i = 0; i < plate.ints.size(); ++i) plate.ints[i] = static_cast<std::int32_t>(i) - 1;
    plate.longs = {std::numeric_limits<std::int64_t>::max(), -1};
    plate.reals = {0.5, -0.25, 1.5e15, 123456789, 0.00001, 3, 1e-7, 99999, 2};
    plate.comment = "it's  [open ( and ends; with a \\\" and *) (*";
    plate.inner = 7;
    plate.innerName = "};\x1A\n"; // 26 would be the end of the input anywhere else
    return plate;
}

void put(const char* name, std::string_view text) {
    std::ofstream(name, std::ios::binary) << text;
}

// What a reader makes of "x = TEXT;", and the message.
std::string load(const std::string& value, const std::function<void()>& read) {
    put("value", "x = " + value + ";\n");
    std::string message;
    const bool loaded = SDataIO_Load(
        "value", [&](SIdPoolId) { read(); }, message);
    EXPECT_EQ(loaded, message.empty());
    return message;
}

} // namespace

TEST(SDataIO, ReadsBackWhatItWrote) {
    const Plate plate = example();
    ASSERT_TRUE(SDataIO_Save("plate", [&] {
        writeKnown(plate);
        writeRest(plate);
    }));
    Plate loaded;
    std::string message;
    EXPECT_TRUE(SDataIO_Load(
        "plate", [&](SIdPoolId field) { readAll(loaded, field); }, message));
    EXPECT_EQ(message, "");
    EXPECT_EQ(loaded, plate);
}

PROGRAM(LoadsAText) {
    std::string text, message;
    SDataIO_Load(
        "value", [&](SIdPoolId) { SDataIO_ReadStr(text); }, message);
    std::fputs(text.c_str(), stdout);
}

TEST(SDataIO, NoAccentBeginsWithTheSecondOfTwoBackslashes) {
    put("value", R"(x = "\\\\laser\\neu\\M\"uller";)");
    Child child("LoadsAText", {"QL_TEX_UMLAUTS=1"});
    EXPECT_EQ(child.output(), "\\\\laser\\neu\\M\xFCller");
}

TEST(SDataIO, KeepsTheFieldsThatAnOlderProgramDoesNotKnow) {
    const Plate plate = example();
    ASSERT_TRUE(SDataIO_Save("plate", [&] {
        writeKnown(plate);
        writeRest(plate);
    }));

    for (int round = 0; round < 2; ++round) {
        Plate older;
        std::string message;
        ASSERT_TRUE(SDataIO_Load(
            "plate",
            [&](SIdPoolId field) {
                if (!readKnown(older, field)) SDataIO_ReadUnknown(older.unknown, field);
            },
            message))
            << message;
        EXPECT_EQ(older.unknown.size(), 9u);
        const std::string before = ReadFile("plate");
        ASSERT_TRUE(SDataIO_Save("plate", [&] {
            writeKnown(older);
            SDataIO_WriteUnknown(older.unknown);
        }));
        if (round == 1) EXPECT_EQ(ReadFile("plate"), before);
    }

    Plate loaded;
    std::string message;
    EXPECT_TRUE(SDataIO_Load(
        "plate", [&](SIdPoolId field) { readAll(loaded, field); }, message))
        << message;
    EXPECT_EQ(loaded, plate);
}

TEST(SDataIO, WritesTheFixedLayout) {
    std::array<std::int32_t, 18> numbers{};
    numbers.fill(5);
    ASSERT_TRUE(SDataIO_Save("layout", [&] {
        SDataIO_WriteComment(
            "A comment whose words are gathered into lines of at most \"seventy-three characters\" each");
        SDataIO_WriteEmptyLine();
        SDataIO_WriteInt(id("ab"), -5);
        SDataIO_WriteSub(id("aLongerName"), [&] {
            SDataIO_WriteIntArray(id("list"), numbers);
            SDataIO_WriteBitset(id("set"), 0x80000005);
        });
        SDataIO_SurpressDefault(true);
        SDataIO_WriteInt(id("no"), 0);
        SDataIO_WriteStr(id("no"), "");
        SDataIO_WriteBitset(id("no"), 0);
        SDataIO_WriteRealArray(id("no"), {});
        SDataIO_WriteBool(id("yes"), false);
        SDataIO_BeginComment();
        SDataIO_WriteStr(id("off"), "*) on = 1; (*");
    }));
    EXPECT_EQ(ReadFile("layout"),
              "(* A comment whose words are gathered into lines of at most \"seventy-three *)\n"
              "(* characters\" each *)\n"
              "\n"
              "ab        = -5;\n"
              "aLongerName = {\n"
              "    list      = [5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, \n"
              "            5, 5];\n"
              "    set       = {0,2,31};\n"
              "};\n"
              "yes       = false;\n"
              "(********************\n"
              "off       = \"* ) on = 1; ( *\";\n"
              "********************)\n");
    std::string message;
    EXPECT_TRUE(SDataIO_Load(
        "layout", [](SIdPoolId field) { SDataIO_UnknownAttribute(field); }, message));
    EXPECT_EQ(message, "Unknown entries: ab, aLongerName, yes");
}

TEST(SDataIO, ReadsNumbersAsFarAsTheyFit) {
    std::int32_t integer = 1;
    const auto readInt = [&] { SDataIO_ReadInt(integer); };
    EXPECT_EQ(load("3.0", readInt), "");
    EXPECT_EQ(integer, 3);
    for (const char* wrong : {"3.5", "3000000000", "+3", "1E400", "\"3\"", ""})
        EXPECT_EQ(load(wrong, readInt), "Integer is expected (line 1)") << wrong;
    EXPECT_EQ(integer, 3);

    std::uint32_t cardinal = 0;
    EXPECT_EQ(load("-1", [&] { SDataIO_ReadCard(cardinal); }), "");
    EXPECT_EQ(cardinal, 0xFFFFFFFF);

    std::int64_t large = 0;
    EXPECT_EQ(load("10000000000", [&] { SDataIO_ReadInt64(large); }), "");
    EXPECT_EQ(large, 10000000000);
    EXPECT_EQ(load("1E10", [&] { SDataIO_ReadInt64(large); }), "Integer is expected (line 1)");

    std::array<std::int32_t, 2> two = {8, 9};
    EXPECT_EQ(load("[1]", [&] { SDataIO_ReadIntArray(two); }), "");
    EXPECT_EQ(two, (std::array<std::int32_t, 2>{1, 9}));
    EXPECT_EQ(load("[1, 2, 3]", [&] { SDataIO_ReadIntArray(two); }),
              "There are more values than expected (line 1)");
}

TEST(SDataIO, TellsTheFirstErrorAndItsLine) {
    struct Case {
        const char* text;
        const char* message;
    };
    const Case cases[] = {
        {"width = 1;\n\nwidth 2;", "= is expected (line 3)"},
        {"width = 1\nname = \"a\";", "; is expected (line 2)"},
        {"width = 1;\n}", "EOF is expected (line 2)"},
        {"inner = {\nwidth = 1;\n", "} is expected (line 2)"},
        {"kind = round;", "flexo, gravure or sleeve is expected (line 1)"},
        {"kind = 1;", "Enumeration value is expected (line 1)"},
        {"heads = {1,32};", "Number is expected (line 1)"},
        {"other = {(]};", "] is not expected here (line 1)"},
    };
    for (const Case& wrong : cases) {
        put("wrong", wrong.text);
        Plate plate;
        std::string message;
        EXPECT_FALSE(SDataIO_Load(
            "wrong", [&](SIdPoolId field) { readAll(plate, field); }, message));
        EXPECT_EQ(message, wrong.message) << wrong.text;
    }
}

TEST(SDataIO, TellsWhenAFileCanNotBeRead) {
    std::string message;
    const auto none = [](SIdPoolId) { FAIL(); };
    EXPECT_FALSE(SDataIO_Load("missing", none, message));
    EXPECT_NE(message, "");
    EXPECT_FALSE(SDataIO_Load(".", none, message)); // which can be opened
    EXPECT_NE(message.find("can't be read to its end"), std::string::npos) << message;
}

TEST(SDataIO, MissesAFileThatItCanNotInclude) {
    DirAcces_PutEnvVar("LOOP", "$LOOP");
    put("again", "INCLUDE \"again\" width = 2;");
    put("outer", "INCLUDE \"lost\"\n");
    const std::pair<std::string, std::string> cases[] = {
        {"\nINCLUDE \"lost\"\nwidth = 2;", "The file 'lost' can't be included (line 2)"},
        {"INCLUDE \"$LOOP\" width = 2;", "The file '$LOOP' can't be included (line 1)"},
        {"INCLUDE \"again\"", "The file 'again' can't be included"},
        {"INCLUDE \"outer\" width = 2;", "The file 'lost' can't be included"},
        {"width = 2;\nserial =\n INCLUDE \"lost\";", "The file 'lost' can't be included (line 3)"},
    };
    for (const auto& [text, expected] : cases) {
        put("file", text);
        Plate plate;
        std::string message;
        EXPECT_FALSE(SDataIO_Load(
            "file", [&](SIdPoolId field) { readAll(plate, field); }, message));
        EXPECT_EQ(message, expected) << text;
        EXPECT_EQ(plate.width, 2) << text; // what stands behind it is read
    }
}

TEST(SDataIO, ListsNineOfManyUnknownFields) {
    std::string text;
    for (char c = 'a'; c <= 'k'; ++c) text += std::string(2, c) + " = {[1]};";
    put("many", text);
    std::string message;
    EXPECT_TRUE(SDataIO_Load(
        "many", [](SIdPoolId field) { SDataIO_UnknownAttribute(field); }, message));
    EXPECT_EQ(message, "Unknown entries: aa, bb, cc, dd, ee, ff, gg, hh, ii, ...");
}

TEST(SDataIO, RefusesAParseInsideAnotherOne) {
    put("outer", "width = 1; name = \"outer\";");
    put("inner", "width = 2; name = \"inner\";");
    Plate outer, inner;
    std::string message, innerMessage;
    EXPECT_TRUE(SDataIO_Load(
        "outer",
        [&](SIdPoolId field) {
            EXPECT_FALSE(SDataIO_Load(
                "inner", [&](SIdPoolId innerField) { readAll(inner, innerField); }, innerMessage));
            readAll(outer, field);
        },
        message));
    EXPECT_EQ(message, "");
    EXPECT_EQ(innerMessage, "Files like this can't be read while another one is.");
    EXPECT_EQ(outer.name, "outer");
    EXPECT_EQ(inner.width, 0);
}

TEST(SDataIO, LeavesTheOldFileWhenTheNewOneCanNotBeWritten) {
    put("old", "width = 1;\n");
    EXPECT_FALSE(SDataIO_Save("old", [] { SDataIO_WriteEnum(id("kind"), 3, kinds()); }));
    EXPECT_EQ(ReadFile("old"), "width = 1;\n");

    FileIO full = FileIO_Open("/dev/full", FileAccessMode::Write);
    const ErrorLevel level;
    SDataIO_StartGenerate(full, 4);
    SDataIO_WriteInt(id("width"), 1);
    EXPECT_FALSE(SDataIO_FinishGenerate());
}

TEST(SDataIO, SharesAFileWithOtherContents) {
    std::string message;
    BFileIO file = BFileIO_Create("shared", FileAccessMode::ReadWrite);
    BFileIO_Write(file, "head\n", 5);
    SDataIO_AttachGenerator(file, 4);
    SDataIO_WriteInt(id("width"), 3);
    EXPECT_TRUE(SDataIO_DetachGenerator(file));
    BFileIO_Write(file, "; tail", 6);
    BFileIO_Close(file);
    EXPECT_EQ(ReadFile("shared"), "head\nwidth     = 3;\n; tail");

    file = BFileIO_Open("shared", FileAccessMode::Read);
    BFileIO_Seek(file, SeekOrigin::Start, 5);
    Plate plate;
    SDataIO_AttachParser(file);
    SDataIO_ParseFields([&](SIdPoolId field) { readAll(plate, field); });
    EXPECT_TRUE(SDataIO_DetachParser(file, message));
    EXPECT_EQ(plate.width, 3);
    char tail[5] = {};
    BFileIO_Read(file, tail, 5);
    EXPECT_EQ(std::string(tail, 5), " tail");
    BFileIO_Close(file);
}

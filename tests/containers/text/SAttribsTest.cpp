#include "containers/text/SAttriGe.h"

#include "base/Text.h"
#include "base/messages/Messages.h"
#include "containers/text/SEchoBuf.h"
#include "containers/text/Scanner.h"
#include "containers/text/SyntaxGe.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <sstream>

namespace {

// As the layout has them: fields that a scheme describes one by one.
struct Part {
    bool mirrored = false;
    double width = 1;
    std::int32_t group = -1;
    std::uint32_t count = 2;
    std::uint8_t kind = 0;
    Text<128> name;
    Text<1024> path;
    Text<5120> comment;
    double marks[128] = {};
    std::uint8_t flags[3] = {};
    double matrix[2][2] = {{1, 0}, {0, 1}};
};
static_assert(offsetof(Part, width) == 8 && offsetof(Part, kind) == 24 && offsetof(Part, name) == 25);
static_assert(offsetof(Part, marks) == 6304 && sizeof(Part) % 8 == 0);

constexpr std::string_view partScheme =
    "{ mirrored : BOOLEAN; width : REAL; group : INTEGER; count : CARDINAL;;\n"
    "  kind : (flexo, gravure, sleeve); name : STRING; path : PATH; comment : LSTRING;\n"
    "  marks : [0 .. 128 | count : REAL]; flags : [BOOLEAN, BOOLEAN, (off, blue)];\n"
    "  matrix : [2 : [2 : REAL]]; }";

SIdPoolId id(const char* name) {
    return SIdPool_EnterId(name);
}

// Reads what stands in the text with the lexer on its first symbol.
template <class Read> auto parse(std::string_view text, Read read) {
    std::ofstream("input") << text;
    const FileIO_Guard file(FileIO_Open("input", FileAccessMode::Read));
    Scanner_LongStrings(true);
    Scanner_SetInput(file);
    Scanner_GetSym();
    return read();
}

SAttriScheme scheme(std::string_view text) {
    return parse(text, SAttriPa_ParseScheme);
}

SAttriPaError parseInto(const SAttriScheme& scheme, SAttribs& list, std::string_view text) {
    return parse(text, [&] {
        SAttriPa_ParseAttrList(scheme, list);
        return SAttriPa_sapError;
    });
}

std::string generate(const SAttriScheme& scheme, const SAttribs& list, const SAttribs& defaults = {},
                     const SAttribs& counts = {}) {
    FileIO file = FileIO_Create("output", FileAccessMode::Write);
    SyntaxGe_col = 0;
    SAttriGe_GenerateAttrList(file, 0, scheme, list, defaults, counts);
    FileIO_Close(file);
    std::ostringstream text;
    text << std::ifstream("output").rdbuf();
    return text.str();
}

template <class Value> Value valueOf(const SAttribs& list, const char* name) {
    Value value{};
    if (const void* found = SAttribs_GetAttribute(list, id(name))) std::memcpy(&value, found, sizeof value);
    return value;
}

} // namespace

TEST(SAttribs, RestoresARecordFromWhatDiffersFromTheDefaults) {
    const SAttriScheme declared = scheme(partScheme);
    ASSERT_EQ(SAttriPa_sapError, SAttriPaError::None);
    Part prototype, part;
    std::memcpy(static_cast<void*>(&part), &prototype, sizeof part); // with the gaps, which are compared too
    part.width = -12.25;
    part.group = -2147483647;
    part.count = 3;
    part.kind = 2;
    part.name = "a \"name\" \\ with  blanks (* ; }";
    part.comment.set(std::string(5119, 'c'));
    part.marks[0] = 0.5;
    part.marks[2] = 1e9;
    part.flags[1] = 1;
    part.flags[2] = 1;
    part.matrix[1][0] = 7;

    const SAttribs defaults = SAttriPa_Construct(declared, prototype);
    ASSERT_EQ(SAttriPa_sapError, SAttriPaError::None);
    EXPECT_EQ(generate(declared, defaults, defaults), "{}");
    const std::string text = generate(declared, SAttriPa_Construct(declared, part), defaults);
    EXPECT_EQ(text.find("mirrored"), std::string::npos);
    EXPECT_EQ(text.find("path"), std::string::npos);
    EXPECT_TRUE(text.starts_with(" {\n    matrix    = [ [ 1, 0 ], [ 7, 1 ] ];\n"
                                 "    flags     = [ OFF, ON, blue ];\n"
                                 "    marks     = [ 0.5, 0,  1.0000000000E+009 ];\n"))
        << text.substr(0, 200);

    Part read;
    std::memcpy(static_cast<void*>(&read), &prototype, sizeof read);
    SAttribs fields = SAttriPa_Construct(declared, read);
    ASSERT_EQ(parseInto(declared, fields, text), SAttriPaError::None);
    EXPECT_EQ(std::memcmp(&read, &part, sizeof part), 0);
    EXPECT_EQ(Scanner_currSym, ScannerSymbol::End);
}

TEST(SAttribs, WritesAsManyElementsAsTheCountSays) {
    const SAttriScheme declared =
        scheme("{ N : INTEGER; r : [2 .. 4 | N : REAL]; s : [1 .. 2 | M : INTEGER] }");
    EXPECT_EQ(declared[1].type.size, 32u);
    SAttribs list;
    EXPECT_EQ(parseInto(declared, list, "{ r = [1, 2, 3] }"), SAttriPaError::None);
    testing::internal::CaptureStderr();
    EXPECT_EQ(generate(declared, list), " {\n    r         = [ 1, 2, 3, 0 ];\n    }");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "N not found in attribute list\n");

    std::int32_t count = 3;
    SAttribs counts;
    SAttribs_AddTypedAttribute(counts, SAttribsType::Integer, id("N"), &count);
    EXPECT_EQ(generate(declared, list, {}, counts), " {\n    r         = [ 1, 2, 3 ];\n    }");
    count = 1000; // never more than there are
    EXPECT_EQ(generate(declared, list, {}, counts), " {\n    r         = [ 1, 2, 3, 0 ];\n    }");
    count = -1; // nor fewer than there must be
    EXPECT_EQ(generate(declared, list, {}, counts), " {\n    r         = [ 1, 2 ];\n    }");
    EXPECT_EQ(parseInto(declared, list, "{ N = 1 }"), SAttriPaError::None);
    EXPECT_EQ(generate(declared, list), " {\n    N         = 1;\n    r         = [ 1, 2 ];\n    }");
}

TEST(SAttribs, RefusesWhatTheSchemeDoesNotAllow) {
    using enum SAttriPaError;
    const std::pair<const char*, SAttriPaError> schemes[] = {
        {"a : REAL", LeftBrace},
        {"{}", Identifier},
        {"{ a REAL }", Colon},
        {"{ a : DOUBLE }", Type},
        {"{ a : REAL; a : REAL }", Twice},
        {"{ a : (x, 5) }", EnumName},
        {"{ a : (x }", RightParen},
        {"{ a : [1.5 : REAL] }", Cardinal},
        {"{ a : [1 .. 2 | 3 : REAL] }", Identifier},
        {"{ a : [REAL }", RightBracket},
        {"{ a : REAL", RightBrace},
        {"{ a : [16000000 : [16000000 : REAL]] }", Range},
    };
    for (const auto& [text, error] : schemes) {
        scheme(text);
        EXPECT_EQ(SAttriPa_sapError, error) << text;
    }
    EXPECT_EQ(scheme("{ a : " + std::string(100000, '[')).size(), 0u);

    const SAttriScheme declared = scheme(
        "{ b : BOOLEAN; i : INTEGER; c : CARDINAL; r : REAL; s : STRING; e : (x, y); l : [1 .. 2 : REAL] }");
    const std::pair<const char*, SAttriPaError> lists[] = {
        {"{}", None},
        {"{;;}", None},
        {"{ z = 1 }", Undeclared},
        {"{ b 1 }", Equal},
        {"{ b = 1 }", Boolean},
        {"{ i = 2.999999 }", Integer},
        {"{ i = 2147483648 }", Range},
        {"{ c = 4294967295 }", Range},
        {"{ c = -1 }", Cardinal},
        {"{ r = x }", Real},
        {"{ s = x }", String},
        {"{ e = 1 }", EnumName},
        {"{ e = z }", EnumValue},
        {"{ l = [] }", TooFew},
        {"{ l = 1 }", LeftBracket},
        {"{ l = [1, 2, 3] }", RightBracket},
        {"{ i = 1 i = 2 }", RightBrace},
    };
    for (const auto& [text, error] : lists) {
        SAttribs list;
        EXPECT_EQ(parseInto(declared, list, text), error) << text;
    }
    SAttribs list;
    EXPECT_EQ(parseInto(declared, list, "{ i = -2.9999999; c = 3.000001; b = ON }"), None);
    EXPECT_EQ(valueOf<std::int32_t>(list, "i"), -3);
    EXPECT_EQ(valueOf<std::uint32_t>(list, "c"), 3u);
    EXPECT_TRUE(valueOf<bool>(list, "b"));

    list.clear();
    *static_cast<std::uint8_t*>(SAttribs_AddNewAttribute(list, id("e"), 1)) = 7;
    EXPECT_EQ(generate(declared, list), " {\n    e         = <<illegal enum=  7>>;\n    }");
}

TEST(SAttribs, TellsWhenARecordDoesNotFit) {
    const SAttriScheme declared = scheme("{ b : BOOLEAN; r : REAL }");
    alignas(8) std::byte record[16];
    EXPECT_EQ(SAttriPa_Construct(declared, record, 16).size(), 2u);
    EXPECT_EQ(SAttriPa_sapError, SAttriPaError::None);
    ErrorLevel level;
    EXPECT_EQ(SAttriPa_Construct(declared, record, 9).size(), 1u);
    EXPECT_EQ(SAttriPa_sapError, SAttriPaError::RecordSize);
    std::string reason;
    Messages_ErrorReason(reason);
    Messages_ErrorReason(reason);
    EXPECT_EQ(reason, "    The record has 9 bytes, the scheme 16.");
}

constexpr std::string_view keptScheme = "{ i : INTEGER; s : STRING; texts : [2 : STRING] }";
constexpr std::string_view keptList = "{ i = 5; s = \"text\"; texts = [\"one\", \"two\"] }";

PROGRAM(SavesAList) {
    for (const char* name : {"texts", "other", "s"}) id(name); // numbers that the reader doesn't have
    SAttribs list;
    parseInto(scheme(keptScheme), list, keptList);
    SIdPool_SavePoolB(BFileIO_Guard(BFileIO_Create("pool", FileAccessMode::Write)));
    SAttribs_SaveAttrListB(BFileIO_Guard(BFileIO_Create("portable", FileAccessMode::Write)), list);
    SAttribs_SaveAttrList(FileIO_Guard(FileIO_Create("raw", FileAccessMode::Write)), list);
}

TEST(SAttribs, KeepsListsInFiles) {
    ASSERT_EQ(Child("SavesAList").status(), 0);
    const SAttriScheme declared = scheme(keptScheme);
    SAttribs list;
    ASSERT_EQ(parseInto(declared, list, keptList), SAttriPaError::None);
    const std::string text = generate(declared, list);
    ASSERT_TRUE(SIdPool_LoadPoolB(BFileIO_Guard(BFileIO_Open("pool", FileAccessMode::Read))));

    BFileIO portable = BFileIO_Open("portable", FileAccessMode::ReadWrite);
    SAttribs loaded;
    EXPECT_TRUE(SAttribs_LoadAttrListB(portable, loaded));
    EXPECT_EQ(generate(declared, loaded), text);
    BFileIO_Truncate(portable, BFileIO_GetPos(portable) - 1);
    BFileIO_Seek(portable, SeekOrigin::Start, 0);
    EXPECT_FALSE(SAttribs_LoadAttrListB(portable, loaded));
    EXPECT_TRUE(loaded.empty());
    BFileIO_Close(portable);

    FileIO raw = FileIO_Open("raw", FileAccessMode::Read);
    EXPECT_TRUE(SAttribs_LoadAttrList(raw, loaded));
    EXPECT_EQ(generate(declared, loaded), text);
    FileIO_Close(raw);

    // A scheme whose texts have grown since: the old value is widened before it is used.
    const SAttriScheme newer = scheme("{ i : INTEGER; s : LSTRING; texts : [3 : STRING] }");
    EXPECT_EQ(generate(newer, loaded, list), "{}");
    EXPECT_NE(generate(newer, loaded).find("[ \"one\", \"two\", \"\" ]"), std::string::npos);
    EXPECT_EQ(parseInto(newer, loaded, "{ s = \"" + std::string(5000, 's') + "\" }"), SAttriPaError::None);
}

TEST(SAttribs, BreaksLongListsBelowTheirFirstElement) {
    const SAttriScheme declared = scheme("{ marks : [8 : INTEGER] }");
    SAttribs list;
    parseInto(declared, list,
              "{ marks = [10000001, 10000002, 10000003, 10000004, 10000005, 10000006, 7, 8] }");
    EXPECT_EQ(generate(declared, list),
              " {\n    marks     = [ 10000001, 10000002, 10000003, 10000004, 10000005, 10000006,\n"
              "                  7, 8 ];\n    }");
}

TEST(SAttribs, JoinsAndSupplementsLists) {
    SAttribs first, second;
    std::int32_t field = 5;
    SAttribs_AddAttribute(first, id("a"), &field);
    *static_cast<std::int32_t*>(SAttribs_AddNewAttribute(second, id("a"), 4)) = 6;
    *static_cast<std::int32_t*>(SAttribs_AddNewAttribute(second, id("b"), 4)) = 7;
    SAttribs joined = first, supplemented = first;
    SAttribs_JoinAttrLists(joined, second);
    SAttribs_SupplementAttrList(supplemented, second);
    EXPECT_EQ(valueOf<std::int32_t>(joined, "a"), 6);
    EXPECT_EQ(valueOf<std::int32_t>(supplemented, "a"), 5);
    EXPECT_EQ(valueOf<std::int32_t>(supplemented, "b"), 7);
    EXPECT_EQ(field, 5);
}

#include "containers/settings/SConfigF.h"
#include "containers/settings/SImgInfo.h"
#include "containers/text/STxtMerg.h"

#include "base/files/DirAcces.h"
#include "support/Files.h"

#include <gtest/gtest.h>

namespace {

std::string Merged(const STxtMerg& table, const std::string& text) {
    WriteFile("template", text);
    BFileIO input = BFileIO_Open("template", FileAccessMode::Read);
    BFileIO output = BFileIO_Create("merged", FileAccessMode::Write);
    STxtMerg_Merge(table, input, output);
    BFileIO_Close(input);
    BFileIO_Close(output);
    return ReadFile("merged");
}

TEST(STxtMerg, PutsTextsAndFilesInPlace) {
    WriteFile("setup", "<$TITLE>\r\n");
    const Owned<STxtMerg> table = STxtMerg_Create();
    STxtMerg_EnterFile(*table, "$TITLE", "setup");
    STxtMerg_Enter(*table, "$TITLE", "Report");
    STxtMerg_Enter(*table, "$SAME", "$SAME");
    STxtMerg_Enter(*table, "", "");
    STxtMerg_EnterFile(*table, "$Setup", "setup");
    STxtMerg_EnterFile(*table, "$Missing", "missing");
    EXPECT_EQ(Merged(*table, "$TITLE, $TITLE: $SAME"), "Report, Report: $SAME");
    EXPECT_EQ(Merged(*table, "a $Setup$Missing b $Setup"), "a <$TITLE>\r\n b <$TITLE>\r\n");
    DirAcces_PutEnvVar("LF_EOL", "on");
    EXPECT_EQ(Merged(*table, "a\r\nb"), "a\n\nb");
}

// Wherever the key lies, also across the places where the text is read and written in parts.
TEST(STxtMerg, FindsKeysAcrossBlocks) {
    WriteFile("file", "FILE");
    const Owned<STxtMerg> table = STxtMerg_Create();
    STxtMerg_Enter(*table, "$TEXT", "text");
    STxtMerg_EnterFile(*table, "$File", "file");
    for (std::size_t length = 3950; length < 4110; ++length) {
        const std::string filling(length, '.');
        ASSERT_EQ(Merged(*table, filling + "$File$TEXT" + filling), filling + "FILEtext" + filling) << length;
    }
}

TEST(STxtMerg, EndsWhenATextHoldsItsOwnKey) {
    const Owned<STxtMerg> table = STxtMerg_Create();
    STxtMerg_Enter(*table, "$X", "a$X");
    const std::string text = Merged(*table, "$X");
    EXPECT_EQ(text, std::string(text.size() - 2, 'a') + "$X");
    EXPECT_LE(text.size(), 8191u);
}

TEST(SConfigF, ReadsFieldsLinesAndComments) {
    WriteFile("fields", "# comment\n\n   \n  # another\n first:a\\:b:\\#c # rest\nlong\\\n\t line::end\\\n");
    const Owned<SConfigF> file = SConfigF_Open("", "fields");
    ASSERT_TRUE(file);
    std::string all, field;
    while (SConfigF_FirstField(*file, field)) {
        do all += "[" + field + "]";
        while (SConfigF_NextField(*file, field));
        all += "\n";
    }
    EXPECT_EQ(all, "[ first][a:b][#c ]\n[longline][][end]\n");
    SConfigF_Rewind(*file);
    EXPECT_TRUE(SConfigF_FirstField(*file, field));
    EXPECT_FALSE(SConfigF_Open("", "missing"));
}

TEST(SConfigF, ContinuesLongLines) {
    const std::string text(50, 'x');
    for (const char* name : {"long.cfg", "long.jtp"}) {
        Owned<SConfigF> file = SConfigF_Create("", name);
        SConfigF_AddField(*file, text);
        SConfigF_AddField(*file, "a:b\nc");
        SConfigF_AddField(*file, text);
        SConfigF_Comment(*file, " first");
        EXPECT_EQ(ReadFile(name), ""); // not before it is whole
        SConfigF_Close(file);
    }
    EXPECT_EQ(ReadFile("long.cfg"), "# first\n" + text + ":a\\:b\\nc:\\\n\t" + text + "\n");
    EXPECT_EQ(ReadFile("long.jtp"), "# first\n" + text + ":a\\:b\\nc:" + text + "\n");
}

TEST(SImgInfo, StoresWhatItRetrieves) {
    const std::pair<const char*, const char*> entries[] = {{"mode", "a:b#c"}, {"path", "C:\\dir\\"},
                                                           {"last", "x=y"},   {"empty", ""},
                                                           {"hash", "\\#"},   {"also", "\\\\"}};
    Owned<SImgInfo> info = SImgInfo_Create();
    for (const auto& [key, value] : entries) SImgInfo_Add(*info, key, value);
    SImgInfo_Store("image.tif", info);
    EXPECT_TRUE(ReadFile("image.jtt").starts_with("#J Quelor-1.0 Job ticket and image info file\n"));
    EXPECT_NE(ReadFile("image.jtt").find("\nmode=a\\:b\\#c\n"), npos);
    info = SImgInfo_Retrieve("image.tif");
    std::string key, value;
    for (const auto& entry : entries) {
        EXPECT_TRUE(SImgInfo_Lookup(info, entry.first, value)) << entry.first;
        EXPECT_EQ(value, entry.second);
    }
    std::size_t count = 0;
    for (bool first = true; SImgInfo_Browse(info, first, key, value); first = false) ++count;
    EXPECT_EQ(count, std::size(entries));

    WriteFile("hand.jtp", "key=x:y\nalone\n");
    info = SImgInfo_Retrieve("hand.ps");
    EXPECT_TRUE(SImgInfo_Lookup(info, "key", value));
    EXPECT_EQ(value, "x:y");
    EXPECT_TRUE(SImgInfo_Lookup(info, "alone", value));
    EXPECT_EQ(value, "");
    EXPECT_FALSE(SImgInfo_Browse(SImgInfo_Retrieve("none.tif").get(), true, key, value));
}

TEST(SImgInfo, NamesItsFilesAndSets) {
    for (const auto& [name, expected] : {std::pair{"a.b/x.pdf", "a.b/x.jtpd"},
                                         {"x.jtp", "x.jtp"},
                                         {"x.jtpd", "x.jtpd"},
                                         {"a.b/x", "a.b/x.jtu"}}) {
        std::string changed = name;
        SImgInfo_InfoFilename(changed);
        EXPECT_EQ(changed, expected);
    }
    std::string text;
    SImgInfo_BitsetToString(5, 4, text);
    EXPECT_EQ(text, "TFTF");
    EXPECT_EQ(SImgInfo_BitsetFromString("tFT"), 5u);
}

} // namespace

#include "GravureData.h"

#include "base/files/DirAcces.h"

#include <csignal>
#include <map>
#include <sys/resource.h>

namespace {

SQGFParams ParamsOf(const GravureFile& file) {
    SQGFParams params;
    params.version = file.version;
    params.lines = static_cast<std::int32_t>(file.lines.size());
    params.bytesPerLine = static_cast<std::int32_t>(file.lines[0].size());
    params.coding = file.grey ? SQGFCoding::Greyscale : SQGFCoding::Bilevel;
    params.axialAdvance = 12.5;
    params.name.set("//host/a.qgf");
    return params;
}

std::map<std::string, std::string> TagsOf(SQGF* qgf) {
    std::map<std::string, std::string> tags;
    std::string name, value;
    for (bool more = SQGF_GetFirstTag(qgf, name, value); more; more = SQGF_GetNextTag(qgf, name, value))
        tags[name] = value;
    return tags;
}

} // namespace

TEST(QgfWrite, OthersReadEveryVersionAndCoding) {
    const ErrorLevel level;
    std::string written;
    const auto files = MakeGravureFiles();
    for (const GravureFile& file : files) {
        SCOPED_TRACE(file.base);
        Line line;
        auto qgf = SQGF_Create(file.base + "-new.qgf", line.connection, ParamsOf(file));
        ASSERT_TRUE(qgf);
        Write(qgf, file.lines[0]);
        SQGF_WriteNWhiteScans(qgf, 2);
        for (std::size_t i = 3; i < file.lines.size(); ++i) {
            auto scan = ScanOf(file.lines[i]);
            if (i % 2) SScan_Compress(scan, scan);
            SQGF_WriteScanLeftRight(qgf, scan);
            ASSERT_EQ(SQGF_error, qgfNone);
        }
        SQGF_WriteScanLeftRight(qgf, ScanOf(file.lines[0]));
        EXPECT_EQ(SQGF_error, qgfAllLinesWritten);
        EXPECT_TRUE(SQGF_Close(qgf));
        SetContents(file.base + "-new.stream", line.received());
        written += " " + file.base + "-new.qgf " + file.base + "-new.stream";
    }
    // Checks their directories and grey levels, too.
    ASSERT_TRUE(GravureTool("check" + written));
    for (const GravureFile& file : files) {
        SCOPED_TRACE(file.base);
        EXPECT_EQ(LinesOf(Contents(file.base + "-new.read"), 700), file.lines);
        auto qgf = SQGF_Open(file.base + "-new.qgf", SQGFAccess::Read, SQGFOrder::LastToFirst);
        SQGFParams params;
        SQGF_GetParams(qgf, params);
        // Only what needs a newer version keeps it.
        EXPECT_EQ(params.version, file.version == 5 && file.grey ? 5 : std::min(file.version, 3));
        EXPECT_TRUE(SQGF_EqualParams(params, ParamsOf(file), true));
        EXPECT_TRUE(TagsOf(qgf).contains("CREATOR"));

        GreyLevelCount counts, expected = {};
        for (const std::string& each : file.lines)
            for (const char pixel : each) ++expected[static_cast<std::uint8_t>(pixel)];
        EXPECT_TRUE(SQGF_GetGreyStatistics(qgf, counts));
        EXPECT_EQ(counts, expected);
    }
}

TEST(QgfWrite, CodesOfKnownLines) {
    const ErrorLevel level;
    const struct {
        std::int32_t version;
        bool grey;
        std::string line, coded;
    } cases[] = {
        {2, false, std::string(300, '\0') + std::string(10, '\xff'), "\x7f\x7f\x2b\x89"},
        {2, false, std::string(5, 'd') + std::string(5, '\xc8'), "\x84\x84"},
        {2, true, std::string(600, '\x0a'), "\xff\xf5\xff\xf5\x5a\xf5"},
        {2, true, std::string(3, '\x80'), "\x03\x7f"},
    };
    for (const auto& c : cases) {
        SQGFParams params;
        params.version = c.version;
        params.lines = 1;
        params.bytesPerLine = static_cast<std::int32_t>(c.line.size());
        params.coding = c.grey ? SQGFCoding::Greyscale : SQGFCoding::Bilevel;
        auto qgf = SQGF_CreateFile("known.tif", params);
        Write(qgf, c.line);
        EXPECT_TRUE(SQGF_Close(qgf));
        EXPECT_EQ(Contents("known.qgf").substr(1024, 4 + c.coded.size()), std::string(4, '\0') + c.coded);
    }
}

TEST(QgfWrite, ASiteCanDoWithoutSkips) {
    DirAcces_SetFlag("QGF_NO_SKIP", true);
    SQGFParams params;
    params.lines = params.bytesPerLine = 2;
    auto qgf = SQGF_CreateFile("whole", params);
    SQGF_WriteNWhiteScans(qgf, 2);
    EXPECT_TRUE(SQGF_Close(qgf));
    EXPECT_EQ(Contents("whole.qgf").substr(1024, 4), std::string(4, '\0')); // data follow
}

TEST(QgfWrite, BlankLinesBecomeSkips) {
    const ErrorLevel level;
    SQGFParams params;
    params.lines = 70'003;
    params.bytesPerLine = 1;
    Line line;
    auto qgf = SQGF_Create("skips.qgf", line.connection, params);
    const auto white = ScanOf("\xff"), black = ScanOf(std::string_view("\0", 1));
    for (int i = 0; i < 70'000; ++i) SQGF_WriteScanLeftRight(qgf, white);
    SQGF_WriteScanLeftRight(qgf, black);
    SQGF_WriteNWhiteScans(qgf, 10);
    EXPECT_TRUE(SQGF_Close(qgf));

    auto codes = CodesBehindHeader(Contents("skips.qgf"));
    codes.resize(4);
    EXPECT_EQ(codes, (std::vector<std::int32_t>{65536, 4464, -1, 2}));
    std::vector<std::int32_t> expected(68, 1024);
    expected.insert(expected.end(), {368, -1, 2});
    EXPECT_EQ(CodesBehindHeader(line.received()), expected);

    // The line that fills a code still belongs to it.
    qgf = SQGF_Open("skips.qgf", SQGFAccess::Read, SQGFOrder::LastToFirst);
    std::int32_t count = 0;
    EXPECT_TRUE(SQGF_SkipScans(qgf, 3));
    EXPECT_TRUE(SQGF_SkipPending(qgf, true, count));
    EXPECT_EQ(count, 70'000);
}

TEST(QgfWrite, LinesThatALayerLeavesOutAreSkippedOnItsConnection) {
    const ErrorLevel level;
    SQGFParams params;
    params.version = 3;
    params.lines = 4;
    params.bytesPerLine = 4;
    params.coding = SQGFCoding::Greyscale;
    SQGFLut lut;
    for (std::int32_t i = 0; i < 256; ++i) lut[static_cast<std::size_t>(i)] = i < 100 ? 0 : i;
    Line line;
    auto qgf = SQGF_Create("layer.qgf", line.connection, params);
    SQGF_SetLUT(qgf, lut);
    for (const char* pixels :
         {"\xf0\xf1\xf2\xf3", "\xa0\xff\xff\xff", "\xff\xff\xff\xff", "\xa0\xa0\xa0\x01"})
        Write(qgf, pixels);
    EXPECT_TRUE(SQGF_Close(qgf));
    auto codes = CodesBehindHeader(line.received());
    codes.resize(2);
    EXPECT_EQ(codes, (std::vector<std::int32_t>{3, 0}));
    qgf = SQGF_Open("layer.qgf", SQGFAccess::Read, SQGFOrder::FirstToLast);
    EXPECT_EQ(ReadLines(qgf), (std::vector<std::string>{"\xf0\xf1\xf2\xf3", "\xa0\xff\xff\xff",
                                                        "\xff\xff\xff\xff", "\xa0\xa0\xa0\x01"}));
}

TEST(QgfWrite, ClosesEarlyAndReportsLostBytes) {
    const ErrorLevel level;
    SQGFParams params;
    params.version = 3;
    params.lines = 100;
    params.bytesPerLine = 3;
    params.axialRepeat = 4;
    auto qgf = SQGF_Create("early.qgf", nullptr, params);
    Write(qgf, "a\xff\xff");
    Write(qgf, std::string_view("\0\0a", 3));
    SQGF_WriteScanLeftRight(qgf, ScanOf("ab"));
    EXPECT_EQ(SQGF_error, qgfIllegalScan);
    EXPECT_TRUE(SQGF_PrematureClose(qgf));
    qgf = SQGF_Open("early.qgf", SQGFAccess::Read, SQGFOrder::FirstToLast);
    SQGF_GetParams(qgf, params);
    EXPECT_EQ(params.lines, 2);
    EXPECT_EQ(params.auxInt3, 2);
    EXPECT_EQ(params.axialRepeat, 1);
    EXPECT_EQ(ReadLines(qgf).size(), 2u);
    EXPECT_FALSE(SQGF_PrematureClose(qgf));
    EXPECT_TRUE(qgf);

    // Lines that were announced but never written aren't made up.
    params.lines = 5;
    qgf = SQGF_Create("missing.qgf", nullptr, params);
    Write(qgf, "abc");
    EXPECT_TRUE(SQGF_Close(qgf));
    qgf = SQGF_Open("missing.qgf", SQGFAccess::Read, SQGFOrder::FirstToLast);
    EXPECT_EQ(ReadLines(qgf).size(), 1u);

    std::signal(SIGXFSZ, SIG_IGN);
    const rlimit little = {2000, RLIM_INFINITY};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &little), 0);
    params.lines = 2000;
    params.version = 2;
    qgf = SQGF_Create("full.qgf", nullptr, params);
    for (int i = 0; i < 2000; ++i)
        SQGF_WriteScanLeftRight(qgf, ScanOf("a\xff"
                                            "b"));
    EXPECT_FALSE(SQGF_Close(qgf));
    EXPECT_EQ(SQGF_error, qgfWriteError);
    EXPECT_FALSE(SQGF_Open("full.qgf", SQGFAccess::Read, SQGFOrder::FirstToLast));
}

TEST(QgfWrite, TagsAndParametersChangeInPlace) {
    const ErrorLevel level;
    SQGFParams params;
    params.lines = 1;
    params.bytesPerLine = 2;
    auto qgf = SQGF_Create("tags.qgf", nullptr, params);
    SQGF_SetStringTag(qgf, "B", "old");
    SQGF_SetIntTag(qgf, "A", -5);
    SQGF_SetRealTag(qgf, "C", 0.25);
    SQGF_SetStringTag(qgf, "B", "new");
    SQGF_SetBoolTag(qgf, "D", true);
    SQGF_SetStringTag(qgf, "blank", "12 ");
    SQGF_SetStringTag(qgf, std::string(200, 'n'), std::string(5000, 'v'));
    Write(qgf, "\xff\xff");
    EXPECT_TRUE(SQGF_Close(qgf));

    qgf = SQGF_Open("tags.qgf", SQGFAccess::Update, SQGFOrder::FirstToLast);
    auto tags = TagsOf(qgf);
    EXPECT_EQ(tags.size(), 8u);
    EXPECT_EQ(tags["A"], "-5");
    EXPECT_EQ(tags["B"], "new");
    EXPECT_EQ(tags["C"], "0.2500000000");
    EXPECT_EQ(tags["GREYSTATISTICS"], "2 0");
    EXPECT_EQ(tags[std::string(127, 'n')], std::string(4095, 'v'));
    std::int32_t number = 1;
    double real = 1;
    bool flag = false;
    EXPECT_TRUE(SQGF_GetIntTag(qgf, "A", number));
    EXPECT_EQ(number, -5);
    EXPECT_FALSE(SQGF_GetIntTag(qgf, "blank", number));
    EXPECT_TRUE(SQGF_GetRealTag(qgf, "C", real));
    EXPECT_EQ(real, 0.25);
    EXPECT_TRUE(SQGF_GetBoolTag(qgf, "D", flag) && flag);
    EXPECT_TRUE(SQGF_GetBoolTag(qgf, "B", flag) && !flag);
    EXPECT_FALSE(SQGF_GetStringTag(qgf, "none", tags["none"]));

    SQGF_DeleteTag(qgf, "CREATOR");
    SQGF_SetStringTag(qgf, "E", "more");
    SQGF_GetParams(qgf, params);
    params.focusOffset = 7;
    params.lines = 3; // would not fit the file
    SQGF_SetParams(qgf, params);
    EXPECT_TRUE(SQGF_Close(qgf));

    qgf = SQGF_Open("tags.qgf", SQGFAccess::Read, SQGFOrder::FirstToLast);
    SQGF_GetParams(qgf, params);
    EXPECT_EQ(params.focusOffset, 7);
    EXPECT_EQ(ReadLines(qgf), std::vector<std::string>{"\xff\xff"});
    tags = TagsOf(qgf);
    EXPECT_EQ(tags["E"], "more");
    EXPECT_FALSE(tags.contains("CREATOR"));
    SQGF_SetStringTag(nullptr, "A", "");
    EXPECT_EQ(SQGF_error, qgfNoHandle);
}

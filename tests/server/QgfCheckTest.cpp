#include "GravureData.h"

namespace {

std::string ReportOf(SQGF* qgf, bool expected) {
    BFileIO file = BFileIO_Create("report", FileAccessMode::Write);
    EXPECT_EQ(SQGF_SanityCheck(qgf, file), expected);
    BFileIO_Close(file);
    return Contents("report");
}

std::string Sent(const std::string& name, bool backwards, bool layerSpecific, const SQGFLut* lut) {
    Line line;
    EXPECT_TRUE(SQGF_Send(name, line.connection, backwards, layerSpecific, lut));
    return line.received();
}

} // namespace

TEST(QgfCheck, AcceptsWhatIsRightAndShowsWhatIsWrong) {
    const ErrorLevel level;
    for (const GravureFile& file : MakeGravureFiles()) {
        SCOPED_TRACE(file.base);
        auto qgf = SQGF_Open(file.base + ".qgf", SQGFAccess::Read, SQGFOrder::FirstToLast);
        const std::string data =
            file.version < 3 ? "    Runlength compressed tracks = " : "    ZLib compressed tracks = ";
        std::string end = file.grey ? "    Tracks = 1518        Skips = 1510\n" + data + "8\n"
                                    : "    Tracks = 1516        Skips = 1510\n" + data + "6\n";
        if (file.version == 5 && file.grey)
            end = "    Tracks = 1518        Skips = 1510\n    Uncompressed tracks = 2\n" + data + "6\n";
        const std::string report = ReportOf(qgf, true);
        EXPECT_TRUE(report.starts_with("    Skip code:   3 (track =     0)\n")) << report;
        EXPECT_TRUE(report.ends_with(end)) << report;
        EXPECT_EQ(ReadLines(qgf), file.lines); // the check is no reading
    }

    SQGFParams params;
    params.lines = 3;
    params.bytesPerLine = 10;
    auto qgf = SQGF_Create("checked.qgf", nullptr, params);
    Write(qgf, std::string(9, '\0') + "\xff");
    SQGF_WriteNWhiteScans(qgf, 2);
    SQGF_Close(qgf);
    const std::string good = Contents("checked.qgf");
    const struct {
        std::size_t at;
        char byte;
        SQGFError error;
        const char* report;
    } cases[] = {
        {1028, 10, qgfCorrupted,
         "Scan corrupted: track = 0 (file pos = 1028)\n"
         "    Buffer:    0   0   0   0   0   0 < 10> 128   0   0   0   2   0 \n"},
        {1033, 9, qgfTooManyTracks, "    Skip code:   9 (track =     1)\nToo many tracks: 10\n"},
        {35, 50, qgfDataEndEarly,
         "    Skip code:   2 (track =     1)\nFile position after reading image data < start of line "
         "directory\n"},
    };
    for (const auto& c : cases) {
        std::string bytes = good;
        bytes[c.at] = c.byte;
        if (c.at == 35) bytes.append(100, '\0');
        SetContents("checked.qgf", bytes);
        qgf = SQGF_Open("checked.qgf", SQGFAccess::Read, SQGFOrder::Any);
        ASSERT_TRUE(qgf);
        EXPECT_EQ(ReportOf(qgf, false), c.report);
        EXPECT_EQ(SQGF_error, c.error);
    }
    EXPECT_FALSE(SQGF_SanityCheck(nullptr, BFileIO_StdOut()));
}

TEST(QgfSend, WholeFilesInBothDirections) {
    const ErrorLevel level;
    std::string sent;
    const auto files = MakeGravureFiles();
    for (const GravureFile& file : files) {
        for (const bool backwards : {false, true}) {
            const std::string name = file.base + (backwards ? "-back.stream" : "-sent.stream");
            SetContents(name, Sent(file.base + ".qgf", backwards, true, nullptr));
            sent += " " + name;
        }
    }
    ASSERT_TRUE(GravureTool("check" + sent));
    for (const GravureFile& file : files) {
        SCOPED_TRACE(file.base);
        EXPECT_EQ(LinesOf(Contents(file.base + "-sent.read"), 700), file.lines);
        const std::vector<std::string> reversed(file.lines.rbegin(), file.lines.rend());
        EXPECT_EQ(LinesOf(Contents(file.base + "-back.read"), 700), reversed);
    }
    Line line;
    EXPECT_FALSE(SQGF_Send("missing.qgf", line.connection, false, false, nullptr));
}

TEST(QgfSend, LeavesOutWhatALayerDoesNotEngrave) {
    const ErrorLevel level;
    SQGFParams params;
    params.version = 3;
    params.lines = 2007;
    params.bytesPerLine = 4;
    params.coding = SQGFCoding::Greyscale;
    auto qgf = SQGF_Create("layer.qgf", nullptr, params);
    SQGF_WriteNWhiteScans(qgf, 2);
    for (const char* pixels : {"\xf0\xf1\xf2\xf3", "\xa0\xff\xff\xff"}) Write(qgf, pixels);
    SQGF_WriteNWhiteScans(qgf, 2000);
    for (const char* pixels : {"\xa0\xf1\xf2\xf3", "\xa0\xff\xff\xff", "\x01\xff\xff\xff"})
        Write(qgf, pixels);
    SQGF_Close(qgf);
    SQGFLut lut = {};
    lut[254] = 1;
    testing::internal::CaptureStderr();
    auto codes = CodesBehindHeader(Sent("layer.qgf", false, true, &lut));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "  Generated layer specific skip: track 0 - 2003\n"
                                                      "  Generated layer specific skip: track 2004 - 2005\n");
    codes.resize(3);
    EXPECT_EQ(codes, (std::vector<std::int32_t>{2004, 2, 0}));
}

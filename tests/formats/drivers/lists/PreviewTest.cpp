#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "formats/Contract.h"
#include "support/Files.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

std::string Header(std::string_view names, int width, int height, std::string_view coding = "/Binary /None",
                   std::string_view matrix = "3 0 0 -2 0 2", std::string_view dpi = "254 254") {
    return SPrintf_Format(
        "CIP3BeginSheet\r\n/CIP3AdmSeparationNames [%s] def\r\n\t/CIP3PreviewImageWidth %d def\n"
        "/CIP3PreviewImageHeight %d def\n/CIP3PreviewImageEncoding %s def\n"
        "/CIP3PreviewImageCompression %s def\n/CIP3PreviewImageMatrix [%s] def\n"
        "/CIP3PreviewImageResolution [%s] def\n/CIP3PreviewImageDataSize 6 def\n",
        names, width, height, coding, coding, matrix, dpi);
}

void MakePreview(const std::string& name, const Picture& picture) {
    std::string text = Header("(Cyan) (Magenta) (Yellow) (Black)", picture.width, picture.height);
    for (int c = 0; c < 4; ++c) {
        text += "\nCIP3PreviewImage\r\n";
        for (int y = picture.height; y-- > 0;)
            text.append(&picture.at(0, y, c), &picture.at(0, y, c) + picture.width);
    }
    WriteFile(name, text);
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Ppf, Contract,
                         testing::Values(DriverCase{.name = "a.ppf", .channels = 4, .make = MakePreview}));

TEST(Preview, DecodesRunsAcrossRows) {
    // Gold: a run of 4 and 2 literals, on a long line that ends in CR. Black: 4 literals, then the end.
    WriteFile("a.ppf", Header("( Gold )(Black)", 3, 2, "/ASCIIHexDecode /RunLengthDecode") +
                           "CIP3PreviewImage fD11 01" + std::string(6000, ' ') + "2233>\r\n" +
                           "  CIP3PreviewImage\n03 0102\n0304 80>\nCIP3EndSeparation\n");
    const Picture picture = LoadPicture("a.ppf");
    ASSERT_EQ(picture.channels, 5);
    const auto channel = [&](int c) {
        Bytes bytes;
        for (int i = 0; i < 6; ++i) bytes.push_back(picture.at(i % 3, 1 - i / 3, c));
        return bytes;
    };
    EXPECT_EQ(channel(1), Bytes(6, 255));
    EXPECT_EQ(channel(3), (Bytes{1, 2, 3, 4, 127, 127}));
    EXPECT_EQ(channel(4), (Bytes{0x11, 0x11, 0x11, 0x11, 0x22, 0x33}));
}

TEST(Preview, TurnsByItsMatrix) {
    WriteFile("a.ppf", Header("(Black)", 3, 2, "/ASCIIHexDecode /None", "0 3 2 0 0 0", "50.8 254") +
                           "CIP3PreviewImage 010203047f06");
    EXPECT_EQ(LoadPicture("a.ppf"), (Picture{2, 3, 1, 100, 20, {127, 6, 3, 4, 1, 2}}));
}

TEST(Preview, RefusesBadHeaders) {
    const std::pair<std::string, std::string> cases[] = {
        {Header("", 3, 2), "No separation found"},
        {Header("(K)", -3, 2), "Could not read image width"},
        {Header("(K)", 3, 0), "Could not read image height"},
        {Header("(K)", 3, 2, "/Binary /DCTDecode"), "Compression not supported"},
        {Header("(K)", 3, 2, "/ASCII85Decode /None"), "Encoding not supported"},
        {Header("(K)", 3, 2, "/Binary /None", "3 0 0 -2 0 2.5"), "Could not parse image matrix"},
        {Header("(K)", 3, 2, "/Binary /None", "3 0 0 2 0 0", "72 0"), "Could not read y-res"},
        {Header("(C) (K)", 3, 2), ""}};
    for (const auto& [header, complaint] : cases) {
        WriteFile("a.ppf", header + "CIP3PreviewImage\n123456");
        const ErrorLevel level;
        testing::internal::CaptureStderr();
        EXPECT_FALSE(SImage_Open("a.ppf", true, SImageAccess::Read, SImageScanOrder::TopBottom)) << header;
        EXPECT_NE(testing::internal::GetCapturedStderr().find(complaint), npos) << complaint;
    }
}

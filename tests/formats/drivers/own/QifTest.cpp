#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "image/SImgTag.h"
#include "image/overviews/SFImage.h"
#include "support/Files.h"
#include "support/Pixels.h"

#include <filesystem>

namespace fs = std::filesystem;
using enum SImageScanOrder;

namespace {

// The composite has the name of its first channel.
Owned<SImage> OpenSeparated(std::string_view name, bool expand, SImageAccess access, SImageScanOrder order) {
    std::vector<Owned<SImage>> channels;
    for (const char label : {'C', 'M', 'Y'}) {
        channels.push_back(
            SImage_Open(std::string(name).replace(name.size() - 5, 1, 1, label), expand, access, order));
        const SImage* image = channels.back();
        if (!image || image->horiRes != channels[0]->horiRes || image->vertRes != channels[0]->vertRes)
            return nullptr;
    }
    return SFImage_Join(std::move(channels));
}

DriverCase Separated(const char* name, bool resolution) {
    return {.name = name,
            .options = "f",
            .keepsResolution = resolution,
            .without = {Trial::FewChannels},
            .create = SFImage_Create,
            .open = OpenSeparated};
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Qif, Contract,
                         testing::Values(DriverCase{.name = "a.qif", .channels = 4}, Separated("a.qif", true),
                                         Separated("a.qtf", true), Separated("a.pgm", false)));

TEST(SIqif, SharesAFileOnlyWhileItIsThatFile) {
    SavePicture("a.qif", SomePicture(5, 4, 1));
    auto old = SImage_Open("a.qif", true, SImageAccess::Read, Random);
    const ErrorLevel level;
    EXPECT_FALSE(SImage_Open("a.qif", true, SImageAccess::Update, Random));
    EXPECT_FALSE(SImage_Create("a.qif", 1, 1, 1, SImageAccess::Write, Random, "z"));
    EXPECT_EQ(SImage_imgError, imgDriverFailed);
    EXPECT_EQ(LoadPicture("a.qif"), SomePicture(5, 4, 1));

    SavePicture("a.qif", SomePicture(9, 2, 3));
    const auto fresh = SImage_Open("a.qif", true, SImageAccess::Read, Random);
    EXPECT_EQ(ReadPicture(*fresh), SomePicture(9, 2, 3));
    EXPECT_EQ(ReadPicture(*old), SomePicture(5, 4, 1));
    SImage_Close(old);
    EXPECT_FALSE(SImage_Open("a.qif", true, SImageAccess::Update, Random)) << "the new one is still known";
}

TEST(SIqif, KeepsItsResolutionInATagAndCanBeUpdated) {
    SImage_Create("a.qif", 2, 1, 1, SImageAccess::Write, TopBottom, "a 120 62.5");
    auto image = SImage_Open("a.qif", true, SImageAccess::Update, TopBottom);
    std::string tag;
    SImgTag_GetTag(image, "_LINERES", tag);
    EXPECT_EQ(tag, "120.0000000000000, 62.5000000000000" + std::string(93, '\0'));
    EXPECT_EQ(image->linesCMx, 120);
    SImgTag_SaveString(image, "_LINERES", "80 l/cm");
    image->writeScan(*image, ScanOf({{7, 8}}));
    SImage_Close(image);
    EXPECT_EQ(LoadPicture("a.qif"), (Picture{2, 1, 1, 80, 80, {7, 8}}));
}

TEST(SFImage, SpreadsChannelsOverFiles) {
    SFImage_SetLineRes(40, 40);
    auto image = SFImage_Create("page.qif", 2, 1, 4, SImageAccess::Write, Random, "f");
    EXPECT_EQ(image->format, SImageFormatCode::Separated);
    EXPECT_EQ(SFImage_FineImage(image, 2)->name, "pageY.qif");
    image->putScan(*image, 0, 0, 2, ScanOf({{1, 2}, {3, 4}, {5, 6}}));
    EXPECT_EQ(SFImage_imgError, imgWrongChannels);
    SFImage_SelectChannels(image, {1, 3});
    image->putScan(*image, 0, 0, 2, ScanOf({{1, 2}, {3, 4}}));
    image->putScan(*image, 1, 0, 2, ScanOf({{9, 9}, {9, 9}}));
    EXPECT_EQ(SFImage_imgError, imgNone);
    EXPECT_TRUE(SImgTag_SaveInteger(image, "N", 3));
    image->putTag(*image, "M", std::string("4"));
    SFImage_Close(image);
    EXPECT_EQ(LoadPicture("pageK.qif"), (Picture{2, 1, 1, 40, 40, {3, 4}}));
    std::int32_t number = 0;
    EXPECT_TRUE(
        SImgTag_LoadInteger(SFImage_Open("pageC.qif", true, SImageAccess::Read, Random), "M", number));
    EXPECT_EQ(number, 4);

    WriteFile("page.qif", "");
    SFImage_Remove("page.qif", "f");
    EXPECT_TRUE(fs::is_empty("."));

    const ErrorLevel level;
    EXPECT_FALSE(SFImage_Create("page.qif", 2, 1, 17, SImageAccess::Write, Random, "f"));
    EXPECT_EQ(SFImage_Create("page.qif", 2, 1, 4, SImageAccess::Write, Random, ":X=f")->format,
              SImageFormatCode::Qif);
}

TEST(SFImage, CanBeWrittenOneFileAfterTheOther) {
    const ErrorLevel level;
    for (const std::string suffix : {".qif", ".qtf", ".pgm"}) {
        auto image = SFImage_Create("page" + suffix, 2, 3, 3, SImageAccess::Write, TopBottom, "f");
        for (const std::size_t c : {1, 0, 2}) {
            SFImage_SelectChannels(image, {c});
            for (int y = 0; y < 3; ++y) {
                image->writeScan(*image, ScanOf({{int(c), y}}));
                EXPECT_EQ(SFImage_imgError, imgNone) << suffix << c;
            }
            image->writeScan(*image, ScanOf({{7, 7}}));
            EXPECT_NE(SFImage_imgError, imgNone) << "behind the end";
        }
        SFImage_Close(image);
        EXPECT_EQ(SFImage_imgError, imgNone);
        for (const int c : {0, 1, 2}) {
            const std::uint8_t ink = c;
            EXPECT_EQ(LoadPicture(std::string("page") + "CMY"[c] + suffix).bytes,
                      (std::vector<std::uint8_t>{ink, 2, ink, 1, ink, 0}));
        }
    }
}

TEST(SFImage, TakesTheOverviewsAlong) {
    WriteFile("a.tif", "");
    WriteFile("a.QIt", "");
    SFImage_Rename("a.tif", "b.tif");
    SFImage_ChMod("b.tif", 0600);
    EXPECT_EQ(SFImage_imgError, imgNone);
    EXPECT_EQ(fs::status("b.QIt").permissions(), fs::perms(0600));
    const ErrorLevel level;
    SFImage_Rename("a.tif", "c.tif");
    EXPECT_EQ(SFImage_imgError, 3);
}

TEST(SImgTag, KeepsValuesAndFiles) {
    const std::string odd = "-a b\n'$(touch x)";
    for (const char* name : {"a.qif", "a.qtf"}) {
        WriteFile(odd, "contents");
        const Picture noise = SomePicture(1000, 1000, 1);
        WriteFile("large", std::string(noise.bytes.begin(), noise.bytes.end()));
        auto image = SImage_Create(name, 1, 1, 1, SImageAccess::Update, Random, "");
        EXPECT_TRUE(SImgTag_SaveString(image, "empty", "") && SImgTag_SaveString(image, "half", ".5") &&
                    SImgTag_SaveReal(image, "real", -1.25e10) && SImgTag_SaveFileContent(image, "file", odd));
        EXPECT_FALSE(SImgTag_SaveFileContent(image, "file", "large"));
        EXPECT_EQ(SImgTag_error, SImgTagError::NotPacked);
        SImage_Close(image);

        image = SImage_Open(name, true, SImageAccess::Read, Random);
        std::string text;
        std::int32_t integer = 1;
        double real = 0;
        EXPECT_TRUE(SImgTag_LoadString(image, "empty", text) && text == "  ");
        EXPECT_FALSE(SImgTag_LoadInteger(image, "half", integer) || integer != 0);
        EXPECT_TRUE(SImgTag_LoadReal(image, "real", real) && real == -1.25e10);
        fs::remove(odd);
        EXPECT_TRUE(SImgTag_LoadFileContent(image, "file", odd));
        EXPECT_EQ(ReadFile(odd), "contents");
        EXPECT_FALSE(fs::exists("x"));
        EXPECT_FALSE(SImgTag_LoadString(image, "none", text));
        EXPECT_EQ(SImgTag_error, SImgTagError::NotRead);
        EXPECT_FALSE(SImgTag_SaveInteger(image, "N", 1));
        EXPECT_EQ(SImgTag_error, SImgTagError::WrongAccess);
    }
    EXPECT_FALSE(
        SImgTag_SaveInteger(SImage_Create("null.dev", 1, 1, 1, SImageAccess::Write, Random, ""), "N", 1));
    EXPECT_EQ(SImgTag_error, SImgTagError::NoTags);
}

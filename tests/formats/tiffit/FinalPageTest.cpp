#include "formats/tiffit/STitFP.h"

#include "Directories.h"
#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "image/SISOpt.h"
#include "support/Pixels.h"

#include <filesystem>

using namespace std::string_literals;

namespace {

void MakePage(const std::string& name, const Picture& picture) {
    const std::string contone = name.substr(0, name.size() - 3) + ".ct";
    SavePicture(contone, picture, ":Z=N");
    ASSERT_TRUE(STitFP_CreateFP(name, contone, ""));
}

INSTANTIATE_TEST_SUITE_P(TitFP, Contract,
                         testing::Values(DriverCase{.name = "a.fp", .channels = 4, .make = MakePage}));

Picture Plain(int width, int height, double resolution, const Pixels& colour) {
    Picture picture{width, height, 4, resolution, resolution};
    for (std::size_t i = 0; i < picture.bytes.size(); ++i)
        picture.bytes[i] = static_cast<std::uint8_t>(colour[i / width % 4]);
    return picture;
}

Pixels At(const Picture& picture, int x, int fromTop) {
    Pixels colour;
    for (int c = 0; c < picture.channels; ++c)
        colour.push_back(picture.at(x, picture.height - 1 - fromTop, c));
    return colour;
}

Picture Load(const std::string& name, const std::string& options) {
    SISOpt_SetSpecialOpt(options);
    return LoadPicture(name);
}

const Pixels white = {255, 255, 255, 255}, photo = {100, 110, 120, 130}, type = {10, 20, 30, 40};

// A page of 4 x 3 cm at 10 lines per cm: the picture covers columns 5 to 24 of rows 10 to 29, and a bar of
// type, six times as fine, columns 20 to 29 of rows 15 to 19.
class FinalPage : public testing::Test {
protected:
    FinalPage() {
        std::filesystem::create_directory("job");
        SavePicture("job/ct_01.CT", Plain(20, 20, 10, photo));
        Picture linework = Plain(120, 60, 60, {254, 254, 254, 254});
        for (int i = 0; i < 60 * 30 * 4; ++i)
            linework.at(60 + i % 60, i / 240, i / 60 % 4) = static_cast<std::uint8_t>(type[i / 60 % 4]);
        SavePicture("job/type.lw", linework, ":Z=N");
        WritePage("job/page.fp", 4, 3,
                  {{"job/ct_01.CT", 0.5, 1, " CT 01 "}, {"job/type.lw", 1, 1, "type.lw"}});
    }
};

TEST_F(FinalPage, TheTypeLiesOverThePicture) {
    for (const std::string options : {"", ":q", ":o", ":l"}) {
        const Picture page = Load("job/page.fp", options);
        ASSERT_EQ(std::tuple(page.width, page.height, page.channels), std::tuple(40, 30, 4));
        for (int i = 0; i < 40 * 30; ++i) {
            const int x = i % 40, y = i / 40;
            const bool typed = options != ":o" && x >= 20 && x < 30 && y >= 15 && y < 20;
            const bool pictured = options != ":l" && x >= 5 && x < 25 && y >= 10;
            ASSERT_EQ(At(page, x, y), typed      ? type
                                      : pictured ? photo
                                                 : white)
                << options << " " << x << " " << y;
        }
    }
}

TEST_F(FinalPage, AnotherJobsPictureIsShownOnlyWhereThereIsNoOther) {
    SavePicture("other.ct", Plain(20, 20, 10, type));
    std::filesystem::rename("other.ct", "CT 01"); // just as the page calls its own
    EXPECT_EQ(At(Load("job/page.fp", ":o"), 10, 15), photo);
    std::filesystem::remove("job/ct_01.CT");
    EXPECT_EQ(At(Load("job/page.fp", ":o"), 10, 15), type);
}

TEST_F(FinalPage, OptionsReachTheCombiner) {
    SavePicture("photo.ct", Plain(40, 30, 100, photo), ":Z=N");
    SavePicture("dark.lw", Plain(63, 60, 600, type), ":Z=N"); // ends in the middle of column 10
    SavePicture("pale.lw", Plain(60, 60, 600, {250, 252, 252, 252}), ":Z=N");
    const auto black = [](const std::string& linework, const std::string& options) {
        WritePage("other.fp", 0.4, 0.3, {{"photo.ct", 0, 0}, {linework, 0, 0}});
        return At(Load("other.fp", options), 10, 5)[3];
    };
    EXPECT_NEAR(black("dark.lw", ""), (130 + 40) / 2, 1);
    EXPECT_EQ(black("dark.lw", ":k=150"), 40);
    EXPECT_EQ(black("dark.lw", ":h:a"), 130);
    EXPECT_EQ(black("pale.lw", ""), 130);
    EXPECT_EQ(black("pale.lw", ":v=2,1,1,1:m=20,20,20,20"), 255); // the picture is kept away
}

TEST_F(FinalPage, SkippedLinesKeepBothInStep) {
    SISOpt_SetSpecialOpt(":h");
    auto image = SImage_Open("job/page.fp", true, SImageAccess::Read, SImageScanOrder::TopBottom);
    auto scan = SScan_Create(4, 40, false);
    for (int i = 0; i < 15; ++i) image->skipScan(*image);
    image->readScan(*image, scan);
    EXPECT_EQ(std::tuple(scan->channels[3][19], scan->channels[3][20]), std::tuple(130, 40));
    EXPECT_NE(image->readHRScan(*image), nullptr);
}

TEST_F(FinalPage, TheLineworkAloneKeepsItsResolutionAndNumbers) {
    SISOpt_SetSpecialOpt(":L");
    const Picture numbers =
        ReadPicture(*SImage_Open("job/page.fp", false, SImageAccess::Read, SImageScanOrder::TopBottom));
    ASSERT_EQ(std::tuple(numbers.width, numbers.height), std::tuple(240, 180));
    EXPECT_EQ(At(numbers, 120, 90), Pixels{1});
    EXPECT_EQ(At(numbers, 119, 90), Pixels{0});
    EXPECT_EQ(At(LoadPicture("job/page.fp"), 179, 119), type);

    WritePage("job/page.fp", 4, 3, {{"job/ct_01.CT", 0, 0}});
    EXPECT_EQ(LoadPicture("job/page.fp").bytes, Bytes(40 * 30 * 4, 255));
}

TEST_F(FinalPage, SaysAtTheCloseThatNewColoursCouldntBeStored) {
    SISOpt_SetSpecialOpt(":L");
    auto image = SImage_Open("job/page.fp", false, SImageAccess::Read, SImageScanOrder::TopBottom);
    image->setLUT(*image, 1, 4, {{{9, 9, 9, 9}}});
    std::filesystem::remove("job/type.lw");
    SImage_Close(image); // an error that is raised would end the program
    EXPECT_EQ(SImage_imgError, imgOpenFailed);
}

TEST_F(FinalPage, LineworkALittleTooSmallIsPaddedAndOtherwiseRefused) {
    SavePicture("near.lw", Plain(237, 180, 60, type), ":Z=N");
    WritePage("other.fp", 4, 3, {{"near.lw", 0, 0}});
    const Picture page = LoadPicture("other.fp");
    EXPECT_EQ(At(page, 236, 179), type);
    EXPECT_EQ(At(page, 239, 0), white);

    SavePicture("coarse.lw", Plain(20, 15, 5, type));
    WritePage("other.fp", 4, 3, {{"job/ct_01.CT", 0, 0}, {"coarse.lw", 0, 0}});
    EXPECT_EQ(At(Load("other.fp", ":q"), 39, 29), type);
    ErrorLevel level;
    TitImage image;
    EXPECT_FALSE(STitFP_Open("other.fp", "", false, image));
    EXPECT_FALSE(STitFP_Open("job/page.fp", ":h:n", false, image));
}

TEST_F(FinalPage, PagesAreWrittenAndListed) {
    std::string contone, linework;
    ASSERT_TRUE(STitFP_GetSubImages("job/page.fp", false, contone, linework));
    EXPECT_EQ(contone, "CT 01");
    ASSERT_TRUE(STitFP_GetSubImages("job/page.fp", true, contone, linework));
    EXPECT_EQ(contone + " " + linework, "ct_01.CT type.lw");

    ASSERT_TRUE(STitFP_CreateFP("job/new.fp", "job/ct_01.CT", "job/type.lw"));
    const Picture page = LoadPicture("job/new.fp");
    EXPECT_EQ(At(page, 10, 5), type);
    EXPECT_EQ(At(page, 9, 5), photo);
    TitImage image;
    STitFPComponent picture, text;
    ASSERT_TRUE(STitFP_Infos(STitFP_Open("job/page.fp", "", false, image), image, picture, text));
    EXPECT_EQ(std::tuple(picture.offsetX, picture.offsetY, text.offsetX, text.image.channels),
              std::tuple(5, 10, 60, 4));

    for (const std::string name : {"new.fp", "ct_01.CT", "type.lw"}) {
        EXPECT_EQ(std::system(("tiffinfo job/" + name + " 2>&1 | grep -q 'Make: Quelor'").c_str()), 0)
            << name;
    }

    SavePicture("turned.lw", Plain(5, 5, 60, type), ":O=3");
    WritePage("turned.fp", 4, 3, {{"turned.lw", 0, 0}});
    ErrorLevel level;
    EXPECT_FALSE(STitFP_CreateFP("job/new.fp", "job/ct_01.CT", "turned.lw"));
    EXPECT_FALSE(STitFP_Open("turned.fp", "", false, image));

    Bytes looped = BytesOfFile("job/new.fp");
    StoreNumber<std::uint32_t>(&looped[10 + 12 * looped[8]], 8, ByteOrder::LittleEndian);
    WriteBytes("job/new.fp", looped);
    EXPECT_FALSE(STitFP_Open("job/new.fp", "", false, image));
}

TEST_F(FinalPage, IsRefusedWhereItWouldLackAComponent) {
    SavePicture("job/two.ct", Plain(9, 9, 10, photo));
    SavePicture("job/two.lw", Plain(9, 9, 10, type));
    SavePicture("job/two.hc", Plain(9, 9, 10, type));
    for (const auto& [name, opening, listed] : {std::tuple{"two.ct"s, ":l:L"s, "two.ct type.lw"s},
                                                {"two.lw"s, ":o"s, "ct_01.CT two.lw"s},
                                                {"two.hc"s, ":o:l:L"s, "ct_01.CT type.lw"s}}) {
        WritePage(
            "job/page.fp", 4, 3,
            {{"job/ct_01.CT", 0, 0, "CT 01"}, {"job/type.lw", 0, 0, "type"}, {"job/" + name, 1, 1, "Two"}});
        std::string contone, linework, reason;
        EXPECT_TRUE(STitFP_GetSubImages("job/page.fp", true, contone, linework));
        EXPECT_EQ(contone + " " + linework, listed);

        const ErrorLevel level;
        TitImage image;
        for (const std::string options : {":o", ":l", ":L"}) {
            EXPECT_EQ(bool(STitFP_Open("job/page.fp", options, false, image)), opening.find(options) != npos)
                << name << options;
        }
        EXPECT_FALSE(STitFP_Open("job/page.fp", "", false, image)) << name;
        EXPECT_TRUE(Messages_ErrorReason(reason) && Messages_ErrorReason(reason));
        EXPECT_EQ(reason, "    Two");
    }
}

TEST_F(FinalPage, PreviewsArePassedOver) {
    const TitTag mark = STitHDR_CreateTag(TIFFTAG_SUBFILETYPE, TIFF_LONG, {FILETYPE_REDUCEDIMAGE}),
                 screen = STitHDR_CreateTag(TIFFTAG_PHOTOMETRIC, TIFF_SHORT, {PHOTOMETRIC_RGB});
    WriteForeign("small.ct", {1, 1, 4, 1, 1}, COMPRESSION_NONE, {mark}, {0, 0, 0, 0});
    WriteForeign("last.ct", {1, 1, 4, 2, 2}, COMPRESSION_NONE, {mark}, {0, 0, 0, 0});
    WriteForeign("small.hc", {1, 1, 4, 1, 1}, COMPRESSION_IT8MP, {mark}, {});
    WriteForeign("small.tif", {1, 1, 3, 1, 1}, COMPRESSION_NONE, {screen}, {0, 0, 0});
    const Picture page = LoadPicture("job/page.fp");
    WritePage("job/page.fp", 4, 3,
              {{"small.ct", 0, 0},
               {"job/ct_01.CT", 0.5, 1, "ct_01"},
               {"job/type.lw", 1, 1, "type"},
               {"small.ct", 0, 0},
               {"small.hc", 0, 0},
               {"small.tif", 0, 0}});
    EXPECT_EQ(LoadPicture("job/page.fp"), page);

    WritePage("job/page.fp", 4, 3, {{"small.ct", 0, 0}, {"last.ct", 0, 0}});
    EXPECT_EQ(LoadPicture("job/page.fp").linesCMx, 2) << "there is nothing else to show";
}

TEST_F(FinalPage, ShowsAFileThatIsNamedTwiceForOnePlace) {
    const Picture page = LoadPicture("job/page.fp");
    std::vector<Placed> components = {{"job/ct_01.CT", 0.5, 1, "ct_01"},
                                      {"job/type.lw", 1, 1, "type"},
                                      {"job/type.lw", 1, 1, "TYPE.lw"},
                                      {"job/ct_01.CT", 0.5, 1, "CT 01"}};
    WritePage("job/page.fp", 4, 3, components);
    EXPECT_EQ(LoadPicture("job/page.fp"), page);

    components[3].x = 1;
    WritePage("job/page.fp", 4, 3, components);
    const ErrorLevel level;
    TitImage image;
    EXPECT_FALSE(STitFP_Open("job/page.fp", "", false, image));
}

TEST_F(FinalPage, AResolutionWithoutItsUnitIsThatOfTheFile) {
    const Picture page = LoadPicture("job/page.fp");
    WritePage("job/page.fp", 4, 3,
              {{"job/ct_01.CT", 0.5, 1, "ct_01", false}, {"job/type.lw", 1, 1, "type", false}});
    EXPECT_EQ(LoadPicture("job/page.fp"), page);
}

TEST_F(FinalPage, GetsTheInksThatItsLineworkShows) {
    // Colour 1 is made of the four usual inks, colour 2 of a fifth one.
    std::vector<double> table(60);
    table[2] = table[3] = 255;
    std::ranges::copy(Pixels{0, 1, 0, 0, 10, 20, 30, 40, 254}, table.begin() + 20);
    std::ranges::copy(Pixels{0, 2, 0, 0, 254, 254, 254, 254, 50}, table.begin() + 40);
    SavePicture("wide.ct", Plain(40, 1, 10, photo));
    const auto load = [&](std::uint8_t colour, double pageWidth) { // of the right half
        WriteForeign("a.lw", {40, 1, 5, 10, 10}, COMPRESSION_IT8LW,
                     {STitHDR_CreateTag(TIFFTAG_IT8COLORTABLE, TIFF_BYTE, table)},
                     {0, 0, 1, 10, 0, 10, colour, 20, 0, 0});
        WritePage("other.fp", pageWidth, 0.1, {{"wide.ct", 0, 0}, {"a.lw", 0, 0}});
        return LoadPicture("other.fp");
    };
    EXPECT_EQ(At(load(1, 4), 9, 0), type);
    EXPECT_EQ(At(load(2, 2), 9, 0), type); // the right half lies beyond the page
    const Picture page = load(2, 4);
    EXPECT_EQ(At(page, 9, 0), (Pixels{10, 20, 30, 40, 254}));
    EXPECT_EQ(At(page, 19, 0), (Pixels{100, 110, 120, 130, 255}));
    EXPECT_EQ(At(page, 39, 0), (Pixels{254, 254, 254, 254, 50}));

    Picture grey{40, 1, 1, 10, 10};
    SavePicture("wide.ct", grey);
    {
        const ErrorLevel level;
        TitImage image;
        WritePage("other.fp", 4, 0.1, {{"wide.ct", 0, 0}, {"a.lw", 0, 0}});
        EXPECT_FALSE(STitFP_Open("other.fp", "", false, image));
    }
    EXPECT_EQ(Load("other.fp", ":o"), grey);
    EXPECT_EQ(At(Load("other.fp", ":l"), 39, 0), (Pixels{254, 254, 254, 254, 50}));
}

// At 60 lines per cm, on a picture of 20 x 20 pixels at 10.
TEST_F(FinalPage, ANewOneHoldsItsPictureAndItsLinework) {
    for (const auto& [width, height, pageWidth, pageHeight] : {std::tuple{240, 60, 40, 20},
                                                               {60, 185, 20, 31},
                                                               {120, 120, 20, 20},
                                                               {127, 127, 22, 22},
                                                               {125, 60, 20, 20}}) { // from rounding
        SavePicture("job/type.lw", Plain(width, height, 60, type), ":Z=N");
        ASSERT_TRUE(STitFP_CreateFP("job/new.fp", "job/ct_01.CT", "job/type.lw"));
        const Picture page = LoadPicture("job/new.fp");
        ASSERT_EQ(std::pair(page.width, page.height), std::pair(pageWidth, pageHeight)) << width;
        EXPECT_EQ(At(page, std::min(width / 6, pageWidth) - 1, std::min(height / 6, pageHeight) - 1), type)
            << width;
    }
}

} // namespace

#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "image/SImagBuf.h"
#include "image/SImgTag.h"
#include "image/ScaleImg.h"
#include "image/overviews/SMetaImg.h"
#include "image/overviews/Setiff.h"
#include "image/overviews/Stealth.h"
#include "support/Files.h"
#include "support/Pixels.h"
#include "support/SmallDisk.h"

#include <regex>
#include <set>

namespace fs = std::filesystem;
using enum SImageScanOrder;
using enum SImageAccess;

namespace {

Owned<SImage> Create(const std::string& name, const Picture& picture, SImageScanOrder order = TopBottom,
                     const char* options = "", SImageAccess access = Write) {
    SMetaImg_SetLineRes(picture.linesCMx, picture.linesCMy);
    return SMetaImg_Create(name, picture.width, picture.height, picture.channels, access, order, options);
}

void Save(const std::string& name, const Picture& picture, SImageScanOrder order = TopBottom) {
    auto image = Create(name, picture, order);
    WritePicture(*image, picture);
    SMetaImg_Close(image);
    EXPECT_EQ(SMetaImg_imgError, imgNone);
}

// Line by line in the order.
Picture Scaled(const Picture& fine, int width, int height, ScalQImgMethod method = ScalQImgMethod::Nearest,
               SImageScanOrder order = TopBottom) {
    Picture small{width, height, fine.channels};
    const bool columns = order == LeftRight || order == RightLeft;
    const auto length = [&](const Picture& of) { return columns ? of.height : of.width; };
    const auto lines = [&](const Picture& of) { return columns ? of.width : of.height; };
    const auto at = [&](auto& of, int line, int i, int c) -> auto& {
        if (order == TopBottom || order == RightLeft) line = lines(of) - 1 - line;
        return columns ? of.at(line, i, c) : of.at(i, line, c);
    };
    const auto scaler =
        ScaleImg_Create(length(fine), lines(fine), length(small), lines(small), fine.channels, method);
    const auto scan = SScan_Create(fine.channels, length(fine), false);
    for (int line = 0, made = 0; line < lines(fine); ++line) {
        for (int c = 0; c < fine.channels; ++c) {
            for (int i = 0; i < length(fine); ++i) scan->channels[c][i] = at(fine, line, i, c);
        }
        ScaleImg_PutScan(*scaler, *scan);
        for (; ScaleImg_DataReady(*scaler); ++made) {
            ScaleImg_GetScan(*scaler, *scan);
            for (int c = 0; c < fine.channels; ++c) {
                for (int i = 0; i < length(small); ++i) at(small, made, i, c) = scan->channels[c][i];
            }
        }
    }
    return small;
}

// Of the fine pixels that fall on one of the overview's, the first.
Picture Picked(const Picture& fine, int width, int height) {
    Picture small{width, height, fine.channels};
    for (int c = 0; c < fine.channels; ++c) {
        for (int y = fine.height; y-- > 0;) {
            for (int x = fine.width; x-- > 0;)
                small.at(x * width / fine.width, y * height / fine.height, c) = fine.at(x, y, c);
        }
    }
    return small;
}

std::set<std::string> Present(const char* directory = ".") {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(directory)) names.insert(entry.path().filename());
    return names;
}

} // namespace

TEST(MetaImage, KeepsOverviewAndThumbnailInEveryOrder) {
    const Picture fine = SomePicture(1100, 250, 2);
    for (const auto order : {TopBottom, BottomTop, LeftRight, RightLeft, Random, RandomVert, SuperRandom}) {
        SCOPED_TRACE(int(order));
        Save("a.qtf", fine, order);
        Save("a.qif", fine, order);
        const auto smaller = [&](const Picture& picture, int width, int height) {
            return order == Random || order >= RandomVert
                       ? Picked(picture, width, height)
                       : Scaled(picture, width, height, ScalQImgMethod::Nearest, order);
        };
        const Picture overview = LoadPicture("a.QIf");
        EXPECT_TRUE(LoadPicture("a.qif") == fine);
        EXPECT_TRUE(overview.bytes == smaller(fine, 367, 84).bytes);
        EXPECT_NEAR(overview.linesCMy, 120.0 * 84 / 250, 1e-6);
        EXPECT_TRUE(LoadPicture("a.PXf").bytes == smaller(overview, 92, 22).bytes);
        EXPECT_GT(fs::last_write_time("a.QIf"), fs::last_write_time("a.qif"));
        EXPECT_TRUE(LoadPicture("a.QIk").bytes == overview.bytes);
        EXPECT_TRUE(LoadPicture("a.PXk").bytes == LoadPicture("a.PXf").bytes);
    }
}

TEST(MetaImage, LeavesOutRowsOfATileFileInItsOverviews) {
    Picture fine = SomePicture(600, 240, 3);
    for (const SImageAccess access : {Write, Update}) {
        for (const auto order : {TopBottom, BottomTop}) {
            SavePicture("a.QIk", {300, 120, 3}); // an older one
            auto image = Create("a.qtf", fine, order, "", access);
            for (int line = 0; line < 240; ++line) {
                const int y = order == TopBottom ? 239 - line : line;
                if (line % 50 > 30 || line > 200) {
                    image->skipScan(*image);
                    std::fill_n(&fine.at(0, y, 0), 3 * 600, 255);
                } else {
                    image->writeScan(*image, ScanOf({3, Pixels(600, line)}));
                    std::fill_n(&fine.at(0, y, 0), 3 * 600, line);
                }
            }
            SMetaImg_Close(image);
            EXPECT_EQ(SMetaImg_imgError, imgNone);
            const Picture overview = Scaled(fine, 300, 120, ScalQImgMethod::Nearest, order);
            EXPECT_TRUE(LoadPicture("a.qtf").bytes == fine.bytes);
            EXPECT_TRUE(LoadPicture("a.QIk").bytes == overview.bytes);
            EXPECT_TRUE(LoadPicture("a.PXk").bytes ==
                        Scaled(overview, 76, 31, ScalQImgMethod::Nearest, order).bytes);
        }
    }
}

TEST(MetaImage, ShowsWhiteWhereNothingWasWritten) {
    for (const auto order : {TopBottom, Random, RandomVert}) {
        auto image = Create("a.qtf", {600, 240, 2}, order);
        if (order == TopBottom) {
            SMetaImg_SelectChannels(image, {1});
            for (int y = 240; y-- > 100;) image->writeScan(*image, ScanOf({Pixels(600, 5)}));
        } else {
            image->putScan(*image, 0, 200, 40, ScanOf({Pixels(40, 255), Pixels(40, 5)}));
        }
        SMetaImg_Close(image);
        const Picture overview = LoadPicture("a.QIk");
        EXPECT_EQ((Pixels{overview.at(0, 100, 0), overview.at(0, 100, 1), overview.at(0, 20, 1)}),
                  (Pixels{255, 5, 255}));
    }
}

TEST(MetaImage, FollowsItsFineImagesChannels) {
    auto image = Create("a.qtf", {600, 240, 3});
    const auto write = [&](const Pixels& pixel) {
        std::vector<Pixels> row;
        for (const int value : pixel) row.push_back(Pixels(600, value));
        for (int y = 0; y < 240; ++y) {
            image->writeScan(*image, ScanOf(row));
            EXPECT_EQ(SMetaImg_imgError, imgNone);
        }
    };
    write({50, 60, 70});
    SImage* fine = SMetaImg_FineImage(image);
    fine->addChannels(*fine, 2);
    SImage_SelectChannels(image, {4});
    EXPECT_EQ(fine->selectedChannels, ChannelSet{4});
    write({99});
    image->addChannels(*image, 1);
    write({120});
    SMetaImg_Close(image);
    EXPECT_EQ(SMetaImg_imgError, imgNone);
    const Picture got = LoadPicture("a.qtf"), overview = LoadPicture("a.QIk");
    for (const auto& [c, value] : {std::pair{0, 50}, {1, 60}, {2, 70}, {3, 255}, {4, 99}, {5, 120}}) {
        EXPECT_EQ(got.at(599, 0, c), value);
        if (c < 3) EXPECT_EQ(overview.at(0, 119, c), value);
    }
    EXPECT_EQ(overview.channels, 3);
}

TEST(MetaImage, TakesFilesForEachChannelOneAfterTheOther) {
    const Picture fine = SomePicture(600, 240, 4);
    for (const auto policy : {SMetaImgPolicy::Retouch, SMetaImgPolicy::Tiff}) {
        SMetaImg_SelectPolicy(policy);
        for (const std::string suffix : {".qif", ".qtf"}) {
            auto image = Create("a" + suffix, fine, TopBottom, "f");
            for (const std::size_t c : {0, 3, 2, 1}) {
                SMetaImg_SelectChannels(image, {c});
                for (int y = 240; y-- > 0;) {
                    image->writeScan(*image, ScanOf({Pixels(&fine.at(0, y, c), &fine.at(0, y, c) + 600)}));
                    EXPECT_EQ(SMetaImg_imgError, imgNone);
                }
            }
            SMetaImg_Close(image);
            EXPECT_EQ(SMetaImg_imgError, imgNone);
            const Picture overview = LoadPicture(policy == SMetaImgPolicy::Tiff ? "a.tif"
                                                 : suffix == ".qif"             ? "a.QIf"
                                                                                : "a.QIk");
            EXPECT_TRUE(overview.bytes == Scaled(fine, overview.width, overview.height).bytes) << suffix;
        }
    }
}

TEST(MetaImage, KeepsNoOverviewThatTheTemporaryDiskHadNoRoomFor) {
    const std::string temporary = std::getenv("TMP");
    if (!MountSmallDisk(temporary, "size=600k")) GTEST_SKIP() << "no disk can be mounted";
    setenv("DISABLE_MMAP", "1", 1);
    SImagBuf_maxPages = 0; // the channels are collected there
    SMetaImg_SelectPolicy(SMetaImgPolicy::Tiff);
    Picture fine = SomePicture(700, 600, 3);
    fine.linesCMx = fine.linesCMy = 30;
    const ErrorLevel level;
    int kept = 0, lost = 0;
    for (std::size_t taken = 128; taken < 448; taken += 16) {
        WriteFile(temporary + "/taken", std::string(taken * 1024, ' '));
        auto image = Create("a.qif", fine, TopBottom, "f");
        for (std::size_t c = 0; c < 3 && SMetaImg_imgError == imgNone; ++c) {
            SMetaImg_SelectChannels(image, {c});
            for (int y = 600; y-- > 0 && SMetaImg_imgError == imgNone;)
                image->writeScan(*image, ScanOf({Pixels(&fine.at(0, y, c), &fine.at(0, y, c) + 700)}));
        }
        SMetaImg_Close(image);
        const bool whole = SMetaImg_imgError == imgNone;
        ++(whole ? kept : lost);
        ASSERT_EQ(fs::exists("a.tif"), whole) << taken;
        if (!whole) continue;
        const Picture overview = LoadPicture("a.tif");
        EXPECT_TRUE(overview.bytes == Scaled(fine, overview.width, overview.height).bytes) << taken;
        fs::remove("a.tif");
    }
    EXPECT_TRUE(kept > 0 && lost > 0) << kept << " kept";
}

TEST(MetaImage, AveragesRunsIntoAThumbnail) {
    const Picture fine = SomePicture(300, 200, 1);
    auto image = Create("a.qtf", fine);
    EXPECT_TRUE(SImgTag_SaveString(image, "NOTE", "kept"));
    const auto runs = SScan_Create(1, 300, true);
    for (int y = 200; y-- > 0;) {
        SScan_Compress(ScanOf({Pixels(&fine.at(0, y, 0), &fine.at(0, y, 0) + 300)}), runs);
        image->writeScan(*image, runs);
    }
    SMetaImg_Close(image);
    EXPECT_TRUE(LoadPicture("a.PXk").bytes == Scaled(fine, 100, 67, ScalQImgMethod::Smooth).bytes);

    image = SMetaImg_Open("a.qtf", true, Read, TopBottom);
    EXPECT_EQ(SMetaImg_FineImage(image), image.get());
    EXPECT_EQ(SMetaImg_OverviewImage(image), nullptr);
    std::string note;
    EXPECT_TRUE(SImgTag_LoadString(image, "NOTE", note) && note == "kept");
}

TEST(MetaImage, FollowsChangesOfSomeChannelsAndRows) {
    Picture fine = SomePicture(600, 240, 3);
    Save("a.qif", fine, Random);
    auto image = SMetaImg_Open("a.qif", true, Update, Random);
    SMetaImg_SelectChannels(image, {2});
    for (int y = 50; y < 150; ++y) {
        image->putScan(*image, 101, y, 300, ScanOf({Pixels(300, y)}));
        std::fill_n(&fine.at(101, y, 2), 300, y);
    }
    image->putScan(*image, 500, 0, 300, ScanOf({Pixels(300, 0)})); // outside
    SMetaImg_Close(image);
    EXPECT_TRUE(LoadPicture("a.qif") == fine);
    EXPECT_TRUE(LoadPicture("a.QIf").bytes == Picked(fine, 300, 120).bytes);
    EXPECT_TRUE(LoadPicture("a.PXf").bytes == Picked(Picked(fine, 300, 120), 76, 31).bytes);

    Save("a.qif", fine);
    image = SMetaImg_Open("a.qif", true, Update, TopBottom);
    for (int y = 239; y >= 20; --y) {
        y % 50 < 30 ? image->skipScan(*image) : image->writeScan(*image, ScanOf({3, Pixels(600, y)}));
        if (y % 50 >= 30) std::fill_n(&fine.at(0, y, 0), 3 * 600, y);
    }
    SMetaImg_Close(image);
    EXPECT_TRUE(LoadPicture("a.QIf").bytes == Scaled(fine, 300, 120).bytes);

    SavePicture("a.QIf", {300, 121, 3});
    image = SMetaImg_Open("a.qif", true, Update, Random);
    EXPECT_EQ(SMetaImg_OverviewImage(image), nullptr);
    EXPECT_EQ(SMetaImg_imgError, imgNone);
}

TEST(MetaImage, FitsItsChannelsToTheOverviewsFormat) {
    SMetaImg_SelectPolicy(SMetaImgPolicy::Tiff);
    const Picture fine = SomePicture(400, 200, 2), small = Scaled(fine, 94, 47);
    Save("a.qif", fine);
    const Picture overview = LoadPicture("a.tif");
    ASSERT_EQ(std::tuple(overview.width, overview.height, overview.channels), std::tuple(94, 47, 3));
    for (int i = 0; i < 94 * 47; ++i) {
        ASSERT_EQ(overview.at(i % 94, i / 94, 1), small.at(i % 94, i / 94, 1));
        ASSERT_EQ(overview.at(i % 94, i / 94, 2), 255);
    }

    Save("columns.qif", fine, LeftRight); // which TIFF doesn't take
    EXPECT_EQ(Present(), (std::set<std::string>{"a.qif", "a.tif", "columns.qif"}));
}

TEST(MetaImage, ShowsInksAsTheyWouldPrint) {
    SavePicture("a.qif", {600, 240, 4});
    SavePicture("a.QIf", {300, 120, 3});
    auto image = SMetaImg_Open("a.qif", true, Update, Random);
    image->putScan(*image, 0, 0, 3, ScanOf({{0, 0, 255}, {255, 0, 255}, {255, 0, 255}, {255, 0, 100}}));
    SMetaImg_Close(image);
    const Picture overview = LoadPicture("a.QIf");
    for (int c = 0; c < 3; ++c) {
        EXPECT_EQ(overview.at(0, 0, c), c == 0 ? 0 : 255); // cyan
        EXPECT_NEAR(overview.at(1, 0, c), 100, 1);         // some black
    }
}

TEST(MetaImage, WritesItsOverviewAsPostScript) {
    SMetaImg_SelectPolicy(SMetaImgPolicy::Eps);
    Picture fine = SomePicture(400, 200, 3);
    fine.linesCMx = fine.linesCMy = 288 / 2.54;
    Save("a.qif", fine);
    ASSERT_EQ(std::system("gs -q -dSAFER -dEPSCrop -dUseFastColor -r72 -sDEVICE=ppmraw -o a.ppm a.eps"), 0);
    EXPECT_TRUE(LoadPicture("a.ppm").bytes == Scaled(fine, 100, 50).bytes);

    auto image = Create("b.eps", fine); // it would be its own overview
    EXPECT_EQ(SMetaImg_OverviewImage(image), nullptr);
}

TEST(MetaImage, NeverReplacesItsPicture) {
    SMetaImg_SelectPolicy(SMetaImgPolicy::Tiff);
    int deep = 0; // overviews that by rounding want one of their own
    for (int side = 21; side < 200; side += 2) {
        Picture fine = SomePicture(side, side, 1);
        fine.linesCMx = fine.linesCMy = 144 / 2.54;
        auto image = Create("x.tif", fine);
        SImage* overview = SMetaImg_OverviewImage(image);
        ASSERT_TRUE(overview);
        EXPECT_EQ(SMetaImg_OverviewImage(overview), nullptr);
        if (SMetaImgOverview wanted; !SMetaImg_DefaultPolicyProc(overview, wanted) || ++deep > 2) {
            SImage_Discard(image);
            continue;
        }
        WritePicture(*image, fine);
        SMetaImg_Close(image);
        EXPECT_EQ(LoadPicture("x.tif").bytes, fine.bytes);
    }
    EXPECT_GT(deep, 0);
}

TEST(MetaImage, ReplacesAnOlderOverviewButNoOtherPicture) {
    const Picture other = SomePicture(300, 200, 1);
    for (const auto policy : {SMetaImgPolicy::Tiff, SMetaImgPolicy::MarkedTiff}) {
        SMetaImg_SelectPolicy(policy);
        SavePicture("x.tif", other);
        Save("x.qif", SomePicture(400, 200, 1));
        EXPECT_TRUE(LoadPicture("x.tif").bytes == other.bytes);

        Save("y.qif", SomePicture(400, 200, 1));
        Save("y.qif", SomePicture(1200, 200, 1));
        EXPECT_EQ(LoadPicture("y.tif").width, 283);
    }

    for (const auto& [policy, name] :
         {std::pair{SMetaImgPolicy::Tiff, "z.tif"}, {SMetaImgPolicy::Eps, "z.eps"}}) {
        SMetaImg_SelectPolicy(policy);
        SavePicture(name, other);
        const std::string own = ReadFile(name), unreadable = "%!PS-Adobe-3.0 EPSF-3.0\n%%Creator: somebody";
        for (const std::string& picture : {own, unreadable}) {
            WriteFile(name, picture);
            Save("z.qif", SomePicture(400, 200, 1));
            EXPECT_TRUE(ReadFile(name) == picture);
        }
        WriteFile(name, ""); // as a power cut leaves it
        Save("z.qif", SomePicture(400, 200, 1));
        const std::string older = ReadFile(name);
        EXPECT_NE(older, "");
        Save("z.qif", SomePicture(1200, 200, 1));
        EXPECT_GT(fs::file_size(name), older.size());
    }
}

TEST(MetaImage, SharesItsInksWithAnotherPictureButNotWithItsOverview) {
    SMetaImg_SelectPolicy(SMetaImgPolicy::Tiff);
    const Picture picture = SomePicture(400, 200, 4);
    for (const std::string name : {"a.tif", "c.ct"}) {
        Save(name, picture);
        const std::string inks = name.substr(0, 1) + ".QKt";
        WriteFile(inks, "");
        SMetaImg_Remove(name, "");
        EXPECT_FALSE(fs::exists(inks)) << name;
    }
    SavePicture("b.tif", picture);
    Save("b.ct", picture);
    WriteFile("b.QKt", "");
    SMetaImg_Remove("b.ct", "");
    EXPECT_TRUE(fs::exists("b.QKt"));
}

TEST(MetaImage, MarksAndWrapsItsOverview) {
    SMetaImg_SelectPolicy(SMetaImgPolicy::WrappedTiff);
    setenv("MOVRL", EPS_TEMPLATES, 1);
    const std::string base = "a) quit (\\$TITLE\n";
    Picture fine = SomePicture(800, 400, 3);
    fine.linesCMx = fine.linesCMy = 160;
    Save(base + ".qif", fine);

    const Picture overview = LoadPicture(base + ".tif"), plain = Scaled(fine, 142, 71);
    ASSERT_EQ(overview.bytes.size(), plain.bytes.size());
    for (std::size_t i = 0; i < plain.bytes.size(); ++i)
        ASSERT_EQ(overview.bytes[i] >> 3, plain.bytes[i] >> 3);
    std::vector<std::uint8_t> pixels;
    for (int i = 0; i < 142 * 71 * 3; ++i)
        pixels.push_back(overview.at(i / 3 % 142, 70 - i / 3 / 142, i % 3));
    ste_InitDecodePath();
    std::optional<std::string> path;
    for (int calls = 0; calls < 200 && !path; ++calls) path = ste_DecodePath(pixels);
    EXPECT_EQ(path, fs::absolute(base + ".qif").string());

    fs::rename(base + ".lay.eps", "a.eps");
    const std::string eps = ReadFile("a.eps");
    const auto field = [&](int at) { return LoadNumber<std::uint32_t>(&eps[at], ByteOrder::LittleEndian); };
    EXPECT_EQ(eps.substr(0, 4) + eps.substr(28, 6), "\xC5\xD0\xD3\xC6\xFF\xFF%!PS");
    EXPECT_EQ(field(4) + field(8), field(20));
    EXPECT_TRUE(eps.substr(field(20), field(24)) == ReadFile(base + ".tif"));
    EXPECT_NE(eps.find("BoundingBox: 0 0 141.7322835 70.8661417\n"), npos);
    EXPECT_TRUE(
        std::regex_search(eps.substr(30, field(8)), std::regex(R"(: \d\d-\d\d-\d{4} / [ 12]\d:\d\d?\n)")));
    ASSERT_EQ(std::system("gs -q -dSAFER -dBATCH -dNOPAUSE -sDEVICE=nullpage a.eps >printed"), 0);
    EXPECT_EQ(ReadFile("printed"), "a) quit (\\$TITLE.qif");

    fs::rename(base + ".tif", "b.tif");
    Setiff_Encapsulate("b.tif", "x" + std::string(200, ')'), 10, 10, 1, 1);
    EXPECT_EQ(std::system("gs -q -dSAFER -dBATCH -dNOPAUSE -sDEVICE=nullpage b.lay.eps >printed"), 0);

    fs::remove("b.lay.eps");
    setenv("MOVRL", "nowhere", 1);
    Setiff_Encapsulate("b.tif", "b", 10, 10, 1, 1);
    EXPECT_FALSE(fs::exists("b.lay.eps"));
}

TEST(MetaImage, GoesOnWithoutItsFineImage) {
    const Picture fine = SomePicture(600, 240, 1);
    auto image = Create("a.qif", fine);
    auto cut = SMetaImg_CutFineImageOut(image);
    SImage_Discard(cut);
    WritePicture(*image, fine);
    SImageLUT lut{};
    image->setLUT(*image, 1, 1, lut);
    EXPECT_EQ(SMetaImg_imgError, 9);
    EXPECT_FALSE(SImgTag_SaveString(image, "NOTE", "lost"));
    SMetaImg_Close(image);
    EXPECT_EQ(Present(), (std::set<std::string>{"a.PXf", "a.QIf"}));
    EXPECT_TRUE(LoadPicture("a.QIf").bytes == Scaled(fine, 300, 120).bytes);
}

TEST(MetaImage, LeavesNoOverviewOfALostPicture) {
    if (!MountSmallDisk("disk", "size=600k")) GTEST_SKIP() << "no disk can be mounted";
    const ErrorLevel level;
    auto image = Create("disk/a.tif", {2000, 1000, 1});
    ASSERT_TRUE(SMetaImg_OverviewImage(image));
    for (int y = 0; y < 1000; ++y) image->writeScan(*image, ScanOf({Pixels(2000, y % 256)}));
    SMetaImg_Close(image);
    EXPECT_EQ(SMetaImg_imgError, imgWriteFailed);
    EXPECT_EQ(Present("disk"), std::set<std::string>{});
}

TEST(MetaImage, NamesNoPictureThatWasGivenUp) {
    SMetaImg_SelectPolicy(SMetaImgPolicy::Dtp);
    Picture fine = SomePicture(900, 560, 1); // 126 pages, and its overview 112
    fine.linesCMx = fine.linesCMy = 30;
    const ErrorLevel level;
    for (const int pages : {116, 156, 180, 196, 400}) {
        for (const auto order : {TopBottom, Random}) {
            SCOPED_TRACE(std::to_string(pages) + " pages, order " + std::to_string(int(order)));
            const std::string disk = "disk" + std::to_string(pages) + (order == Random ? "r" : "s");
            if (!MountSmallDisk(disk, ("size=" + std::to_string(pages * 4096)).c_str()))
                GTEST_SKIP() << "no disk can be mounted";
            auto image = Create(disk + "/a.qif", fine, order);
            ASSERT_TRUE(SMetaImg_OverviewImage(image));
            int y = 560;
            while (y > 0 && SMetaImg_imgError == imgNone) {
                --y;
                const auto row = ScanOf({Pixels(&fine.at(0, y, 0), &fine.at(0, y, 0) + 900)});
                order == Random ? image->putScan(*image, 0, y, 900, row) : image->writeScan(*image, row);
            }
            EXPECT_EQ(y > 0, pages < 200);
            SMetaImg_Close(image);
            EXPECT_EQ(SMetaImg_imgError, y > 0 ? imgWriteFailed : imgNone);
            EXPECT_EQ(fs::exists(disk + "/a.qif"), y == 0);
        }
    }
    auto image = Create("early.qif", fine);
    image->writeScan(*image, ScanOf({Pixels(900, 1)}));
    SMetaImg_Close(image);
    EXPECT_TRUE(fs::exists("early.qif") && fs::exists("early.QIf"));
}

TEST(MetaImage, LooksUpTheSizeToShow) {
    Save("a.qif", SomePicture(1000, 400, 1));
    SavePicture("other.qtf", {750, 300, 1});
    struct Case {
        std::string alternative;
        bool noFine;
        int diagonal;
        std::string wanted;
    };
    const Case cases[] = {{"", false, 90, "a.PXf"},           {"", false, 143, "a.QIf"},
                          {"", false, 1000, "a.qif"},         {"", true, 800, "a.QIf"},
                          {"", false, 5000, "a.qif"},         {"other.qtf", false, 800, "other.qtf"},
                          {"other.qtf", false, 1000, "a.qif"}};
    for (const Case& one : cases) {
        const auto image = SMetaImg_Lookup("a.qif", one.alternative, one.noFine, one.diagonal);
        EXPECT_EQ(SMetaImg_imgError, imgNone);
        EXPECT_EQ(image->name, one.wanted) << one.diagonal;
        EXPECT_DOUBLE_EQ(image->vertRes / image->linesCMy, 400 / 120.0);
    }
    const ErrorLevel level;
    EXPECT_FALSE(SMetaImg_Lookup("b.qif", "a.qif", false, 100));
    EXPECT_EQ(SMetaImg_imgError, imgOpenFailed);
}

#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "formats/common/FormatInput.h"
#include "formats/common/LineworkFile.h"
#include "image/SISOpt.h"
#include "image/SImageNames.h"
#include "image/SIqifOptions.h"
#include "image/linework/SCNT.h"
#include "image/overviews/SFImage.h"
#include "support/Files.h"
#include "support/Pixels.h"
#include "support/Programs.h"

#include <clocale>
#include <csignal>
#include <cstdlib>
#include <filesystem>

namespace fs = std::filesystem;
using enum SImageScanOrder;
using enum SImageFormatCode;

namespace {

Owned<SImage> Open(std::string_view name, SImageScanOrder order = TopBottom) {
    return SImage_Open(name, true, SImageAccess::Read, order);
}

Owned<SImage> Create(std::string_view name, std::string_view options = "") {
    return SImage_Create(name, 4, 2, 2, SImageAccess::Write, TopBottom, options);
}

// A file that holds the name of another image.
const SImageFormat pointer{.reads = SImage_allOrders, .open = [](SImage& image, std::string_view) {
                               auto inner = Open(ReadFile(image.name), image.sequence);
                               if (inner) SImage_StandFor(image, std::move(inner));
                               return bool(image.inner);
                           }};

} // namespace

TEST(SIqifOptions, AreFlagsAndClauses) {
    EXPECT_TRUE(SIqif_SearchOpt("ab:c", 'b'));
    EXPECT_FALSE(SIqif_SearchOpt("aB:b", 'b'));
    const std::pair<std::string_view, std::string_view> cases[] = {{"ab", ""},
                                                                   {"ab:C=2:L:N='x:y'", "C(2)L()N(x:y)"},
                                                                   {"::c12:Q=\"\":Z", "c(2)Q()Z()"},
                                                                   {":A='x:B", "A(x:B)"},
                                                                   {":A:1:B", "A()"}};
    for (auto [options, wanted] : cases) {
        std::string got;
        char letter;
        for (std::string_view value; SIqif_GetClause(options, letter, value);)
            got += letter + ("(" + std::string(value) + ")");
        EXPECT_EQ(got, wanted);
    }
}

TEST(SImage, RecognisesFormatsByName) {
    const std::pair<const char*, SImageFormatCode> cases[] = {
        {"a.CT", TitCT},       {"a.yct", TitCT},        {"a.Yct", Yade},          {"a.Sct", SciCT},
        {"a.lw", TitLW},       {"a.lh", SciExtendedLW}, {"a.RC7", NgsCT},         {"a.Rp", NgsPC},
        {"a.EB2", NgsLW},      {"d/scan-rc1", NgsCT},   {"a.epsf", Eps},          {"a.C", Eps},
        {"page.eps.1", Eps},   {"a.PS2", Ps},           {"a.QIt", Qif},           {"a.qilf", QhfX},
        {"a.PXu", Pixmap},     {"a.QHu", QhfR},         {"null.dev", NullDevice}, {"a pipe.dev", Pipe},
        {"pipe.dev.qif", Qif}, {"other.dev", None},     {".qif", None},           {"d.qif/a", None}};
    for (const auto& [name, code] : cases) EXPECT_EQ(SImage_FormatOfName(name), code) << name;

    SImageFormatEntry related;
    for (const auto& [suffix, other] :
         {std::pair{".Slw", ".Sct"}, {".xlw", ".xct"}, {".k5v", ".qlf"}, {".tif", ""}}) {
        SImage_GetRelatedFormat(suffix, related);
        EXPECT_EQ(related.suffix, other);
    }
}

TEST(SImage, TriesFormatsOnOtherNamesAndConvertsOptions) {
    SImage_SetCreator("me");
    Create("a.qtf", "50 60:C=1:Z");
    fs::rename("a.qtf", "a.dat");
    const auto image = Open("a.dat");
    EXPECT_EQ(image->creator, "me");
    std::string options;
    SImage_ConvertSpecialOpts(image, "b.tif", options);
    EXPECT_EQ(options, "50.000000 60.000000 bl");
    SImage_ConvertSpecialOpts(image, "b.k5v", options);
    EXPECT_EQ(options, "50.000000 60.000000 :C=1:Z");
}

TEST(SImage, RefusesBeforeAnyFileIsMade) {
    const struct {
        const char* name;
        int width, channels;
        SImageAccess access;
        SImageScanOrder order;
        int error;
    } cases[] = {{"a.qtf", 0, 1, SImageAccess::Write, TopBottom, imgWrongSize},
                 {"a.qtf", 1, 129, SImageAccess::Write, TopBottom, imgWrongChannels},
                 {"a.qtf", 1, 1, SImageAccess::Read, TopBottom, imgWrongAccess},
                 {"a.xyz", 1, 1, SImageAccess::Write, TopBottom, imgUnknownFormat},
                 {"display.dev", 1, 1, SImageAccess::Write, TopBottom, imgNoDriver},
                 {"a.ppm", 1, 3, SImageAccess::Write, LeftRight, imgDriverFailed},
                 {"a.qgf", 1, 1, SImageAccess::Write, TopBottom, imgDriverFailed},
                 {"none/a.qif", 1, 1, SImageAccess::Write, TopBottom, imgCreateFailed}};
    const ErrorLevel level;
    for (const auto& [name, width, channels, access, order, error] : cases) {
        EXPECT_FALSE(SImage_Create(name, width, 1, channels, access, order, ""));
        EXPECT_EQ(SImage_imgError, error) << name;
    }
    EXPECT_TRUE(fs::is_empty("."));
}

TEST(SImage, GivesNewFilesTheirNamesAtTheClose) {
    WriteFile("a.qtf", "older");
    auto first = Create("a.qtf"), second = Create("a.qtf");
    EXPECT_FALSE(fs::exists("a.qtf"));
    first->writeScan(*first, ScanOf({{1, 1, 1, 1}}));
    second->writeScan(*second, ScanOf({{2, 2, 2, 2}}));
    SImage_Close(first);
    EXPECT_EQ(LoadPicture("a.qtf").at(0, 1, 0), 1);
    SImage_Close(second);
    EXPECT_EQ(LoadPicture("a.qtf").at(0, 1, 0), 2);
    EXPECT_EQ(fs::status("a.qtf").permissions(), fs::perms(0666));
    const auto direct = Create("b.qtf", "z");
    EXPECT_TRUE(fs::exists("b.qtf"));
}

// Nearly every program with windows chooses the user's language, and printf then writes "47,25".
TEST(SImage, KeepsItsResolutionInAGermanProgram) {
    ASSERT_EQ(std::system("localedef -i de_DE -f UTF-8 ./de_DE.UTF-8"), 0);
    setenv("LOCPATH", ".", 1);
    ASSERT_TRUE(std::setlocale(LC_ALL, "de_DE.UTF-8"));
    Picture picture = SomePicture(20, 16, 1);
    picture.linesCMx = 47.25;
    picture.linesCMy = 120.5;
    SavePicture("a.qif", picture);
    SCNT_Create("a.cnt", 20, 16, 1, picture.linesCMx, picture.linesCMy);
    const Picture loaded = LoadPicture("a.qif"), contours = LoadPicture("a.cnt");
    EXPECT_TRUE(loaded == picture);
    EXPECT_EQ(contours.linesCMx, 8 * 47.25); // as fine as the outlines are
    EXPECT_EQ(contours.linesCMy, 8 * 120.5);
}

TEST(SImage, RemovesTheNamedFileAndNoOther) {
    for (const std::string suffix : {"oct", "olw", "pre", "idx", "vct", "vlw", "eb1", "tif"}) {
        for (const char* separator : {"-", "."}) WriteFile("issue" + (separator + suffix), "");
        SImage_Remove("issue-" + suffix, "");
        EXPECT_FALSE(fs::exists("issue-" + suffix));
        EXPECT_TRUE(fs::exists("issue." + suffix));
    }
}

PROGRAM(IsEndedWhileItWritesAnImage) {
    fs::create_directory("out");
    const auto image = Create("out/a.qtf");
    if (!fs::is_empty("out")) std::raise(SIGTERM);
    image->writeScan(*image, ScanOf({{1, 1, 1, 1}}));
}

TEST(SImage, LeavesNoFileWhenTheProgramIsEnded) {
    Child("IsEndedWhileItWritesAnImage").status();
    EXPECT_TRUE(fs::is_empty("out"));
}

PROGRAM(OpensAnImage) {
    Open(std::getenv("IMAGE"));
}
PROGRAM(CreatesAnImage) {
    const auto image = SImage_Create(std::getenv("IMAGE"), 4, 1, 4, SImageAccess::Write, TopBottom, "");
    image->writeScan(*image, SScan_Create(4, 4, false));
}

TEST(SImage, SaysWhyAFileCantBeUsed) {
    for (const std::string suffix : {"tif", "qtf", "qlf", "oct", "sct"}) {
        for (const char* program : {"OpensAnImage", "CreatesAnImage"}) {
            Child child(program, {"IMAGE=nowhere/a." + suffix});
            EXPECT_EQ(child.status(), 2);
            EXPECT_NE(child.errors().find("No such file or directory"), npos) << program << suffix;
        }
    }
    fs::create_directory("folder.sct");
    EXPECT_NE(Child("OpensAnImage", {"IMAGE=folder.sct"}).errors().find("Is a directory"), npos);
    Child ngs("CreatesAnImage", {"IMAGE=nowhere/a.rc1"}); // the file's name is another
    EXPECT_NE(ngs.errors().find("No such file or directory"), npos);
    // What the driver itself refuses is raised there, too.
    EXPECT_NE(Child("CreatesAnImage", {"IMAGE=nowhere/a.mim"}).errors().find("can't be created"), npos);
}

TEST(SImage, GivesWhiteAndAnErrorForGoodAfterAFailedRead) {
    WriteFile("a.pgm", "P5 2 3 255 abc");
    auto image = Open("a.pgm");
    const ErrorLevel level;
    image->readScan(*image, SScan_Create(1, 1, false));
    EXPECT_EQ(SImage_imgError, imgScanTooShort);
    const auto scan = SScan_Create(1, 2, false);
    image->readScan(*image, scan);
    EXPECT_EQ(PixelsOf(scan), (Pixels{'a', 'b'}));
    image->readScan(*image, scan);
    EXPECT_EQ(PixelsOf(scan), (Pixels{255, 255}));
    image->getScan(*image, 0, 2, 2, scan);
    EXPECT_EQ(SImage_imgError, imgOpenFailed);
    SImage_Close(image);
    EXPECT_EQ(SImage_imgError, imgOpenFailed);
}

TEST(SImage, GuardsAgainstWhatFilesName) {
    SImage_RegisterDriver(".link", "Link", "", ' ', pointer);
    const Picture picture = SomePicture(5, 4, 3);
    SavePicture("0.qif", picture);
    for (int i = 1; i <= 8; ++i)
        WriteFile(std::to_string(i) + ".link", std::to_string(i - 1) + (i > 1 ? ".link" : ".qif"));
    const auto image = Open("7.link", LeftRight);
    EXPECT_EQ(ReadPicture(*image), picture);
    EXPECT_EQ(image->currentColumn, 5);
    EXPECT_TRUE(image->writeScan == SImage_NullWriteScan);

    WriteFile("self.link", "./self.link");
    WriteFile("command.link", "touch x pipe.dev");
    const ErrorLevel level;
    for (const char* name : {"8.link", "self.link", "command.link"}) {
        EXPECT_FALSE(Open(name));
        EXPECT_EQ(SImage_imgError, imgOpenFailed);
    }
    EXPECT_FALSE(fs::exists("x"));
}

TEST(SImage, ListsFormatsAndTakesMore) {
    const SImageFormatCode code = SImage_RegisterDriver(".link", "Link", "\\.link$", 'x', pointer);
    EXPECT_EQ(int(code), 58);
    testing::internal::CaptureStderr();
    for (const char* suffix : {".1", ".2", ".3", ".4", ".5", ".6"}) SImage_SetAlternativeSuffix(code, suffix);
    for (int i = 1; i < 70; ++i) EXPECT_NE(SImage_RegisterDriver(".more", "", "", ' ', pointer), None);
    EXPECT_EQ(SImage_RegisterDriver(".more", "", "", ' ', pointer), None);
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "\nFEHLER in Bildtreiber-Registrierung: Zu viele zus\xE4tzliche Suffixe\n"
              "\nFEHLER in Bildtreiber-Registrierung: Zu wenig Eintr\xE4ge reserviert\n");
    EXPECT_EQ(SImage_FormatOfName("a.5"), code);

    const auto has = [](EnumSet<SImageSelect> selector, const char* suffix) {
        return std::ranges::count(SImage_GetListOfSelectedSupportedFormats(selector), suffix,
                                  &SImageFormatEntry::suffix) == 1;
    };
    EXPECT_EQ(SImage_GetListOfSupportedFormats().size(), 53u);
    EXPECT_TRUE(
        std::ranges::is_sorted(SImage_GetListOfSupportedFormats(), {}, &SImageFormatEntry::description));
    EXPECT_TRUE(has({SImageSelect::Readable}, ".qgf") && has({SImageSelect::Readable}, ".link"));
    EXPECT_FALSE(has({SImageSelect::Writable}, ".qgf") || has({SImageSelect::PlainFiles}, ".hct"));
    EXPECT_TRUE(has({SImageSelect::Writable, SImageSelect::Contone}, ".qtf") &&
                has({SImageSelect::Indexed}, ".dev"));
    EXPECT_FALSE(has({SImageSelect::Indexed}, ".qtf") || has({SImageSelect::NoDevices}, ".dev"));
    EXPECT_TRUE(fs::is_empty("."));
}

TEST(SImage, KnowsTheLimitsOfFormats) {
    SImage_SetFormatLimitsCB(SImage_RegisterDriver(".link", "", "", ' ', pointer),
                             [](std::int32_t& width, std::int32_t&, const SImageDriver&) { width = 7; });
    const std::tuple<const char*, int, int, int> cases[] = {{"a.pxm", 1000, 1000, imgNone},
                                                            {"a.pre", 8636, 11890, imgNone},
                                                            {"a.tf", 1024, 1024, imgNone},
                                                            {"a.link", 7, INT32_MAX, imgNone},
                                                            {"a.xyz", -1, -1, imgUnknownFormat}};
    const ErrorLevel level;
    for (const auto& wanted : cases) {
        std::int32_t width = -1, height = -1;
        const char* name = std::get<0>(wanted);
        SImage_GetLimits(name, width, height);
        EXPECT_EQ(std::tuple(name, width, height, int{SImage_imgError}), wanted);
    }
}

TEST(SImage, TellsADriverOfAnNThatStandsAlone) {
    static bool told;
    SImageFormat format = pointer;
    format.withoutPage = [] { told = true; };
    SImage_RegisterDriver(".link", "", "", ' ', format);
    WriteFile("a.link", "null.dev");
    for (const auto& [options, alone] : {std::pair{"n", true},
                                         {"a n:C=1", true},
                                         {":n", true},
                                         {"an", false},
                                         {"no n", false},
                                         {"", false}}) {
        told = false;
        SISOpt_SetSpecialOpt(options);
        Open("a.link");
        EXPECT_EQ(told, alone) << options;
    }
}

TEST(SImage, ListsFewerFormatsForTheRip) {
    setenv("Vaziz", "RIP", 1);
    EXPECT_EQ(SImage_GetListOfSupportedFormats().size(), 14u);
}

TEST(SInull, SwallowsAllAndIsOneWhitePixel) {
    SavePicture("null.dev", SomePicture(50, 40, 5));
    EXPECT_EQ(LoadPicture("null.dev"), (Picture{1, 1, 1, 120, 120, {255}}));
    EXPECT_TRUE(fs::is_empty("."));
}

TEST(FormatInput, GivesZerosAfterAShortRead) {
    std::string bytes(200000, 0);
    for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = char(i % 251);
    WriteFile("a", bytes);
    FormatInput input;
    ASSERT_TRUE(input.Open("a"));
    std::size_t at = 0;
    for (const std::size_t count : {3, 5000, 1, 70000, 900, 4096}) {
        std::string got(count, 0);
        EXPECT_TRUE(input.Read(got) && got == bytes.substr(at, count));
        EXPECT_EQ(input.Byte(), bytes[at + count]);
        input.Seek(std::int64_t(at += count / 2));
    }
    input.Skip(input.left() - 1);
    EXPECT_EQ(input.Number<std::uint16_t>(ByteOrder::BigEndian), 0);
    input.Seek(1);
    EXPECT_FALSE(input.ok() || input.Byte() != 0);
}

TEST(LineworkFile, StoresNewColoursIntoNoOtherFile) {
    for (const std::string name : {"a.qlf", "a.lw"}) {
        for (const char* options : {"", "z"}) { // takes the older file's place, or changes its contents
            SavePicture(name, SomePicture(5, 4, 4, 3));
            auto source = SImage_Open(name, false, SImageAccess::Read, TopBottom);
            source->setLUT(*source, 1, 4, {{{9, 9, 9, 9}}});
            SavePicture(name, SomePicture(50, 40, 4, 20), options);
            const std::string newer = ReadFile(name);
            SImage_Close(source);
            EXPECT_EQ(SImage_imgError, imgNone);
            EXPECT_TRUE(ReadFile(name) == newer) << name << options;
        }
    }
}

TEST(LineworkFile, TellsAtTheCloseOfColoursThatWereLost) {
    Pixels low, high;
    for (int x = 0; x < 300; ++x) {
        low.push_back(x % 256);
        high.push_back(x / 256);
    }
    const auto scan = ScanOf({low, high, low, high});
    for (const auto& [name, options, file] : {std::tuple{"a.qlf", "", "a.qlf"},
                                              {"a.lw", "", "a.lw"},
                                              {"a.slw", "", "a.slw"},
                                              {"a.qtf", ":L", "a.qtf"},
                                              {"b.slw", "f", "bC.slw"}}) {
        auto image = SFImage_Create(name, 300, 1, 4, SImageAccess::Write, TopBottom, options);
        {
            const ErrorLevel level; // some raise it for the row
            image->writeScan(*image, scan);
        }
        SImage_Close(image);
        EXPECT_EQ(SImage_imgError, imgTooManyColours) << name;
        EXPECT_EQ(LoadPicture(file).at(150, 0, 0), 150) << name;
    }

    auto image = SImage_Create("a.slw", 2, 1, 1, SImageAccess::Write, TopBottom, "");
    image->setLUT(*image, 256, 1, {});
    image->writeScan(*image, ScanOf({{254, 255}})); // only the first one has a place in the file
    SImage_Close(image);
    EXPECT_EQ(SImage_imgError, imgTooManyColours);
}

TEST(LineworkFile, CollectsColoursUntilItsTableIsFull) {
    struct File : LineworkFile {
        bool Write(SImage& image, const SImageSpan&, const SScan& scan) override {
            ForEachIndexRun(image, scan, 3, [&](std::uint8_t index, std::size_t length) {
                written.insert(written.end(), {index, int(length)});
            });
            return true;
        }
        Pixels written;
    };
    SImage_RegisterDriver(".few", "", "", ' ',
                          {.writes = {TopBottom}, .create = [](SImage& image, std::string_view) {
                               SImage_Attach<File>(image).Begin(image, 1, 3, 254);
                               return true;
                           }});
    const auto image = SImage_Create("a.few", 9, 1, 1, SImageAccess::Write, TopBottom, "");
    image->writeScan(*image, ScanOf({{7, 7, 7, 7, 255, 254, 8, 9, 7}}));
    EXPECT_TRUE(SImage_imgError == imgTooManyColours && image->lutOverflow);
    const File& file = SImage_FileOf<File>(*image);
    EXPECT_EQ(file.written, (Pixels{1, 3, 1, 1, 0, 2, 2, 1, 0, 1, 1, 1}));
    EXPECT_EQ((Pixels{int(file.colours), file.lut[0][0], file.lut[1][0], file.lut[2][0]}),
              (Pixels{3, 254, 7, 8}));
}

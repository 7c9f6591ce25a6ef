#include "formats/drivers/devices/SIpipe.h"

#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "formats/Tools.h"
#include "image/SISOpt.h"
#include "image/SImageNames.h"
#include "ipc/SPipes.h"
#include "support/Files.h"
#include "support/Programs.h"

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace std::string_literals;
using enum SImageScanOrder;
using Bytes = std::vector<std::uint8_t>;

namespace {

const std::string oddNames[] = {
    "a b", "it's \"x\"",           "two\nlines", "a%s%f%o", "$(touch x)`touch x`;touch x",
    "-n",  "a Feltrick b pipe.dev"};

// The error of reading all of it.
int ErrorOf(const std::string& name) {
    const ErrorLevel level;
    auto image = SImage_Open(name, true, SImageAccess::Read, TopBottom);
    for (int y = 0; image && y < image->vertRes; ++y) image->skipScan(*image);
    SImage_Close(image);
    return SImage_imgError;
}

} // namespace

INSTANTIATE_TEST_SUITE_P(
    Pnm, Contract,
    testing::Values(DriverCase{.name = "a.ppm", .keepsResolution = false},
                    DriverCase{.name = "a.pnm", .channels = 4, .keepsResolution = false},
                    DriverCase{.name = "a.pbm", .channels = 1, .colours = -1, .keepsResolution = false}));

TEST(SIpipe, SpeaksPnm) {
    const std::pair<std::string, Bytes> cases[] = {
        {"P1 # a note\n2 2 10\n00", {255, 255, 0, 255}},
        {"P2 2 1 4 1 4", {64, 255}},
        {"P4\n2 1\n\x40", {255, 0}},
        {"P5\n2 1\n65535\n\x80\x00\x00\x00"s, {128, 0}},
        {"P6\n2 1\n255\n\n23456", {10, '4', '2', '5', '3', '6'}},
        {"P7\nWIDTH 1\nHEIGHT 1\nDEPTH 2\nMAXVAL 255\nTUPLTYPE A_B\nENDHDR\nab", {'a', 'b'}}};
    for (const auto& [file, bytes] : cases) {
        WriteFile("a.pnm", file);
        EXPECT_EQ(LoadPicture("a.pnm").bytes, bytes) << file;
    }
    SavePicture("a.pbm", {9, 1, 1, 1, 1, {0, 255, 255, 255, 255, 255, 255, 127, 0}});
    EXPECT_EQ(ReadFile("a.pbm"), "P4\n9 1\n\x81\x80");

    const Picture picture = SomePicture(300, 200, 4);
    SavePicture("pamflip -tb > b.pnm pipe.dev", picture);
    EXPECT_EQ(LoadPicture("pamflip -tb ./b.pnm pipe.dev"), picture);
}

TEST(SIpipe, FailsWithItsCommand) {
    SavePicture("a.ppm", SomePicture(300, 200, 3));
    EXPECT_EQ(ErrorOf("cat a.ppm pipe.dev"), imgNone);
    for (const char* name : {"cat a.ppm; exit 1 pipe.dev", "head -c 9000 a.ppm pipe.dev", "true pipe.dev"})
        EXPECT_EQ(ErrorOf(name), imgOpenFailed) << name;
    auto image = SImage_Open("cat a.ppm; sleep 100 pipe.dev", true, SImageAccess::Read, TopBottom);
    SImage_Close(image);
    EXPECT_EQ(SImage_imgError, imgNone);

    const ErrorLevel level;
    for (const char* name : {"cat > /dev/null; exit 1 pipe.dev", "true pipe.dev"}) {
        image = SImage_Create(name, 1000, 1000, 3, SImageAccess::Write, TopBottom, "");
        SImage_Close(image);
        EXPECT_EQ(SImage_imgError, imgWriteFailed) << name;
    }
    EXPECT_FALSE(SImage_OpenStored("touch x; cat a.ppm pipe.dev", true, SImageAccess::Read, TopBottom));
    EXPECT_FALSE(SImage_Create("touch x pipe.dev", 1, 1, 2, SImageAccess::Write, TopBottom, ""));
    EXPECT_FALSE(fs::exists("x"));
}

TEST(SIpipe, ServesTheWindowAndOneGivenPipe) {
    UseStandIns();
    const Picture picture = SomePicture(30, 20, 3);
    SavePicture("window.dev", picture);
    EXPECT_EQ(LoadPicture(std::getenv("TMP") + "/window.pnm"s), picture);
    SIpipe_OverridePipe(SPipes_BPipeOpen("cat > given.ppm", FileAccessMode::Write));
    SavePicture("pipe.dev", picture);
    SavePicture("own.ppm", picture);
    EXPECT_EQ(ReadFile("given.ppm"), ReadFile("own.ppm"));
}

PROGRAM(CopiesAnImageFromItsInputToItsOutput) {
    dup2(open("in.ppm", O_RDONLY), STDIN_FILENO);
    SavePicture("pipe.dev", LoadPicture("pipe.dev"));
}

TEST(SIpipe, ServesTheProgramsOwnStreams) {
    SavePicture("in.ppm", SomePicture(300, 200, 3));
    Child child("CopiesAnImageFromItsInputToItsOutput");
    EXPECT_EQ(child.status(), 0);
    EXPECT_TRUE(child.output() == ReadFile("in.ppm"));
}

PROGRAM(WritesAnImageThatNobodyReads) {
    dup2(open("unread", O_WRONLY), STDOUT_FILENO);
    SavePicture("pipe.dev", SomePicture(300, 200, 3));
}

TEST(SIpipe, IsEndedInOrderWhileNobodyReads) {
    mkfifo("unread", 0666);
    const int unread = open("unread", O_RDONLY | O_NONBLOCK);
    Child child("WritesAnImageThatNobodyReads");
    for (int waiting = 0; waiting < 60000; usleep(10000)) ioctl(unread, FIONREAD, &waiting);
    kill(child.pid(), SIGTERM);
    EXPECT_EQ(child.status(), 0) << child.errors();
}

TEST(SIextern, GivesConvertersTheNamesAsTheyAre) {
    WriteFile("imgExtern.cfg",
              ".old:Older:\\.gz$:none:none %s:none:none %s\n"
              ".gz:{1,3-4}:Packed\\: gzip:\\.gz$:gunzip:gunzip < :gzip:gzip > %s # a note\n"
              ".dq:Quoted:\\.dq$:cat:cat \"%s\":cat:printf '[%%]' >/dev/null; echo %f %o> log; cat > '%s'\n"
              ".bad:Failing:\\.bad$:cat:cat %s:cat:head -c 9 > %s; exit 1\n"
              ".no:Without commands:\\.no$\n"
              ".gone:Missing:\\.gone$:nowhere:touch x:nowhere:touch x");
    const Picture picture = SomePicture(30, 20, 3);
    for (const std::string& name : oddNames) {
        for (const char* suffix : {".gz", ".dq"}) {
            SavePicture(name + suffix, picture, ":Q=80:R='$(touch x)'");
            EXPECT_TRUE(fs::exists(name + suffix));
            EXPECT_EQ(LoadPicture(name + suffix), picture);
        }
    }
    EXPECT_EQ(ReadFile("log"), "304.800000 -Q 80 -R $(touch x)\n");

    const ErrorLevel level;
    SImage_Create("a.bad", 30, 20, 3, SImageAccess::Write, TopBottom, "");
    EXPECT_EQ(SImage_imgError, imgWriteFailed);
    EXPECT_FALSE(fs::exists("a.bad"));
    EXPECT_EQ(ErrorOf("a.gone"), imgOpenFailed);
    EXPECT_EQ(ErrorOf("a.no"), imgUnknownFormat);
    SImageCaps caps;
    SImage_InquireCapabilities("a.gz", SImageAccess::Write, "", 1, caps);
    EXPECT_EQ(caps.channelCounts, (ChannelSet{0, 2, 3}));
    EXPECT_EQ(std::ranges::count(SImage_GetListOfSupportedFormats(), "Packed: gzip",
                                 &SImageFormatEntry::description),
              1);
    EXPECT_FALSE(fs::exists("x"));
}

PROGRAM(IsEndedWhileAConverterWrites) {
    const Picture picture = SomePicture(30, 20, 3);
    SavePicture("whole.cat", picture);
    const auto image = SImage_Create("cut.cat", 30, 20, 3, SImageAccess::Write, TopBottom, "");
    while (!fs::exists("cut.cat")) usleep(1000);
    std::raise(SIGTERM);
    image->writeScan(*image, nullptr); // serves the signal
}

TEST(SIextern, LeavesNoCutFileWhenTheProgramIsEnded) {
    WriteFile("imgExtern.cfg", ".cat:Plain:\\.cat$:cat:cat %s:cat:cat > %s");
    Child("IsEndedWhileAConverterWrites").status();
    EXPECT_TRUE(fs::exists("whole.cat"));
    EXPECT_FALSE(fs::exists("cut.cat"));
}

TEST(SIextern, ReadsOnTheHostThatHasTheFile) {
    UseStandIns();
    setenv("HOSTS", "hosts", 1);
    fs::create_directories("hosts/srv");
    const Picture picture = SomePicture(30, 20, 3);
    SavePicture("a.ppm", picture);
    SISOpt_SetSpecialOpt("-v; touch x");
    for (const std::string& name : oddNames) {
        fs::copy_file("a.ppm", "hosts/srv/" + name + ".hct");
        EXPECT_EQ(LoadPicture("/nfs/srv/" + name + ".hct"), picture);
    }
    EXPECT_EQ(ErrorOf("/nfs/a;touch x;/a.hct"), imgOpenFailed);
    EXPECT_FALSE(fs::exists("x"));
}

TEST(SImage, MeasuresPagesByOutsideTools) {
    UseStandIns();
    const auto measure = [](const std::string& name) {
        std::int32_t width, height, channels;
        double linesX, linesY, widthCM, heightCM;
        const bool known =
            SImage_GetResolution(name, width, height, channels, linesX, linesY, widthCM, heightCM);
        EXPECT_NEAR(widthCM * linesX, width, 0.5);
        return known ? std::tuple(width, height, channels) : std::tuple(0, 0, int(SImage_imgError));
    };
    for (const std::string& name : oddNames) {
        WriteFile(name + ".eps", "%!PS\n%%BoundingBox: 0 0 595 842\n");
        EXPECT_EQ(measure(name + ".eps"), std::tuple(2519, 3564, 4)) << name;
    }
    SavePicture("a.1.qif", SomePicture(5, 4, 2));
    EXPECT_EQ(measure("a.1.qif"), std::tuple(5, 4, 2));
    WriteFile("a.pdf", "%PDF\n/MediaBox [-72 0 0 144]");
    EXPECT_EQ(measure("a.pdf"), std::tuple(305, 610, 2));
    WriteFile("thin.ps", "%!PS\n%%BoundingBox: 5 0 5 842\n");
    EXPECT_EQ(measure("thin.ps"), std::tuple(0, 0, int{imgNoSize}));

    for (const std::string& name :
         {"-%s $(touch x).ps"s, "-%s $(touch x).pdf"s}) { // without a box it is rendered
        WriteFile(name, "%!PS\n<< /PageSize [90 45] >> setpagedevice showpage\n");
        EXPECT_EQ(std::get<0>(measure(name)), 381) << name;
    }
    WriteFile("bad.pdf", "nonsense");
    for (const char* name : {"bad.pdf", "none.eps", "none.qif"})
        EXPECT_EQ(measure(name), std::tuple(0, 0, int{imgOpenFailed}));
    EXPECT_TRUE(fs::is_empty(std::getenv("TMP")));
    EXPECT_FALSE(fs::exists("x"));
}

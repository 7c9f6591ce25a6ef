#include "server/board/TarvDebugImage.h"

#include "base/files/DirAcces.h"
#include "image/SScan.h"
#include "image/storage/STileFil.h"

#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <set>
#include <sys/resource.h>

namespace fs = std::filesystem;

namespace {

constexpr std::size_t pixels = 5;

fs::path directory() {
    return DirAcces_IncludeSpecialPath(SpecialPath::Temporary, "fotravo.debug");
}

std::set<std::string> files() {
    std::set<std::string> names;
    if (fs::exists(directory()))
        for (const auto& entry : fs::directory_iterator(directory())) names.insert(entry.path().filename());
    return names;
}

ImageParameters parameters(std::uint32_t beams, std::uint32_t lines) {
    ImageParameters result;
    result.pixelX = pixels;
    result.pixelY = lines;
    result.beamCount = beams;
    result.qgfName = "job%d";
    return result;
}

// Lane k of rotation r holds 16 * r + k + 1 everywhere, in the lanes that are named.
std::vector<std::byte> rotation(int r, const char* lanes = "01234567") {
    std::vector<std::byte> buffer(pixels * TarvNumBeams);
    for (const char* lane = lanes; *lane; ++lane)
        for (std::size_t x = 0; x < pixels; ++x)
            buffer[x * TarvNumBeams + static_cast<std::size_t>(*lane - '0')] =
                static_cast<std::byte>(16 * r + *lane - '0' + 1);
    return buffer;
}

// From the top line on, what was engraved: 0 is white.
std::vector<int> lines(const char* name) {
    const auto file = STileFil_Open((directory() / name).string(), {});
    if (!file) return {};
    STileFilParams params;
    STileFil_GetParams(file, params);
    EXPECT_EQ(params.width, static_cast<int>(pixels));
    const auto scan = SScan_Create(1, pixels, false);
    std::vector<int> result;
    for (std::int32_t y = params.height; y-- > 0;) {
        STileFil_GetHScan(*file, 0, y, pixels, scan);
        for (std::size_t x = 1; x < pixels; ++x) EXPECT_EQ(scan->channels[0][x], scan->channels[0][0]);
        result.push_back(255 - scan->channels[0][0]);
    }
    return result;
}

using Lines = std::vector<int>;

} // namespace

TEST(TarvDebugImage, ShowsTheTracksOfAllBeams) {
    ImageParameters image = parameters(4, 16);
    image.beamMapping[2] = -1;
    auto set = TarvDebugImage_Create(image);
    std::string name;
    TarvDebugImage_GetFilename(set, name);
    EXPECT_EQ(name, directory() / "job%d_1.qtf");
    TarvDebugImage_SetCurrentAdvancePos(set, 100);
    testing::internal::CaptureStderr();
    TarvDebugImage_WriteBuffer(set, rotation(0, "013"));
    TarvDebugImage_WriteSkip(set, 134); // from 110: 2.4 rotations
    TarvDebugImage_WriteBuffer(set, rotation(3, "01236"));
    TarvDebugImage_WriteBuffer(set, rotation(4, "013")); // behind the last line
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "Revolution 3: Engraving data of unused beam 2 not empty!!!\n"
              "Revolution 3: Engraving data of unused beam 6 not empty!!!\n");
    EXPECT_EQ(files().count("job%d_1.qtf"), 0u); // not before it is whole
    TarvDebugImage_Close(set, false);
    EXPECT_EQ(files(), std::set<std::string>{"job%d_1.qtf"});
    EXPECT_EQ(lines("job%d_1.qtf"), (Lines{1, 2, 0, 4, 0, 0, 0, 0, 0, 0, 0, 0, 49, 50, 0, 52}));
}

TEST(TarvDebugImage, HasAnImageForEachHeadOrBeam) {
    ImageParameters image = parameters(4, 4);
    image.twinHeadMode = true;
    image.interleave = 3;
    image.areaIndex = 1;
    image.repeatIndex = 2;
    auto set = TarvDebugImage_Create(image);
    for (int r = 0; r < 3; ++r) TarvDebugImage_WriteBuffer(set, rotation(r, "0123"));
    TarvDebugImage_Close(set, false);
    EXPECT_EQ(lines("job%d_2-repeat3-head0.qtf"), (Lines{1, 0, 17, 2, 33, 18, 0, 34, 0, 0, 0, 0}));
    EXPECT_EQ(lines("job%d_2-repeat3-head1.qtf"), (Lines{3, 0, 19, 4, 35, 20, 0, 36, 0, 0, 0, 0}));

    image = parameters(2, 2);
    image.separateFiles = true;
    image.beamMapping[1] = 5;
    set = TarvDebugImage_Create(image);
    for (int r = 0; r < 2; ++r) TarvDebugImage_WriteBuffer(set, rotation(r, "05"));
    TarvDebugImage_Close(set, false);
    EXPECT_EQ(lines("job%d_1-beam0.qtf"), (Lines{1, 17}));
    EXPECT_EQ(lines("job%d_1-beam5.qtf"), (Lines{6, 22}));
}

TEST(TarvDebugImage, CostsOnlyTheImagesWhenItFails) {
    auto set = TarvDebugImage_Create(parameters(0, 4));
    EXPECT_FALSE(set);
    TarvDebugImage_WriteBuffer(set, rotation(0));
    TarvDebugImage_WriteSkip(set, 1);
    TarvDebugImage_Close(set, false);
    EXPECT_FALSE(fs::exists(directory()));

    set = TarvDebugImage_Create(parameters(8, 8)); // a stopped engraving leaves none
    TarvDebugImage_WriteBuffer(set, rotation(0));
    TarvDebugImage_Close(set, true);
    EXPECT_EQ(files(), std::set<std::string>{});

    set = TarvDebugImage_Create(parameters(8, 8));
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full{0, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    TarvDebugImage_WriteBuffer(set, rotation(0));
    TarvDebugImage_Close(set, false);
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(files(), std::set<std::string>{});

    DirAcces_PutEnvVar("TMP", "/nowhere");
    testing::internal::CaptureStderr();
    EXPECT_FALSE(TarvDebugImage_Create(parameters(1, 1)));
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "Cannot create debug image: /nowhere/job%d_1.qtf (SImage.imgError = 7)\n");
}

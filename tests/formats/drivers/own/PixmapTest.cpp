#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "formats/own/SPIXMAP.h"
#include "support/Files.h"
#include "support/Pixels.h"

#include <filesystem>

using namespace std::string_literals;

INSTANTIATE_TEST_SUITE_P(Pixmap, Contract,
                         testing::Values(DriverCase{.name = "a.pxm",
                                                    .keepsResolution = false,
                                                    .without = {Trial::Wide, Trial::CutFiles}}));

TEST(SPIXMAP, ReadsShortFilesAlongItsPathAndRefusesOthers) {
    std::filesystem::create_directory("icons");
    setenv("ICONS", "none:icons", 1);
    WriteFile("icons/a.pxm", "(e\1\0\0\0\2\0\2\0\2\0abcde"s);
    EXPECT_EQ(LoadPicture("a.pxm").bytes,
              (std::vector<std::uint8_t>{'a', 'b', 'c', 'd', 'e', 255, 255, 255}));

    const std::pair<std::string, int> cases[] = {{"(e\1\0"s, pxmNoHeader},
                                                 {"(f\1\0\0\0\2\0\2\0\2\0"s, pxmNoPixmap},
                                                 {"(e\2\0\0\0\2\0\2\0\2\0"s, pxmVersion},
                                                 {"(e\1\0\0\0\xB0\4\2\0\2\0"s, pxmTooLarge},
                                                 {"(e\1\0\0\0\2\0\2\0\x81\0"s, pxmTooLarge},
                                                 {"(e\1\0\1\0\2\0\2\0\2\0"s, pxmReserved}};
    const ErrorLevel level;
    std::int32_t width, height, channels;
    for (const auto& [bytes, error] : cases) {
        WriteFile("b.pxm", bytes);
        EXPECT_FALSE(SPIXMAP_Open("b.pxm", true, width, height, channels));
        EXPECT_EQ(SPIXMAP_pxmError, error);
    }
    EXPECT_FALSE(SPIXMAP_Open("c.pxm", true, width, height, channels));
    EXPECT_EQ(SPIXMAP_pxmError, pxmNotFound);
}

TEST(SPIXMAP, ReducesLargePictures) {
    const Picture picture = SomePicture(2500, 800, 2);
    SavePicture("a.pxm", picture);
    const Picture icon = LoadPicture("a.pxm");
    ASSERT_EQ(std::pair(icon.width, icon.height), std::pair(834, 267));
    for (int x = 0; x < 833; ++x)
        ASSERT_EQ(icon.at(x, 100, 1), picture.at(3 * x, 302, 1)); // it came from the top
}

TEST(SPIXMAP, MovesThreeChannelsAtOnce) {
    auto icon = SPIXMAP_Create("a.pxm", 3, 2, 2);
    SPIXMAP_PutScan3(*icon, 1, 1, "abc"s, "def"s, "ghi"s);
    std::string first = "....", second = first, third = first;
    SPIXMAP_GetScan3(*icon, 0, 1, first, second, third);
    EXPECT_EQ(first + second + third, "\377ab.\377de.....");
    SPIXMAP_Close(icon);
    EXPECT_EQ(ReadFile("a.pxm").substr(18), "\377ab\377de");

    const ErrorLevel level;
    SPIXMAP_PutScan3(*SPIXMAP_Create("b.pxm", 1001, 2, 3), 0, 0, first, second, third);
    EXPECT_EQ(SPIXMAP_pxmError, pxmFailed);
}

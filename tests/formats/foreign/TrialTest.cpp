#include "formats/ByHand.h"

#include "support/Files.h"

#include <chrono>
#include <random>

TEST(TrialOfFormats, RefusesRandomBytesQuickly) {
    std::mt19937 random(5);
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 100; ++i) {
        std::string bytes(std::size_t{1} << i % 21, 0);
        for (char& byte : bytes) byte = char(random());
        WriteFile("a.unknown", bytes);
        const ErrorLevel level;
        EXPECT_FALSE(SImage_Open("a.unknown", true, SImageAccess::Read, SImageScanOrder::TopBottom)) << i;
        EXPECT_EQ(SImage_imgError, imgUnknownFormat) << i;
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
}

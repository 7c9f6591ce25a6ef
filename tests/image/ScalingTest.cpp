#include "image/ScaleImg.h"

#include "base/messages/Messages.h"
#include "support/Pixels.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

constexpr auto smooth = ScalQImgMethod::Smooth, nearest = ScalQImgMethod::Nearest;

using Rows = std::vector<Pixels>;

// The first channel of a scaled image; its rows come from the top down.
Rows Scaled(const Rows& source, std::int32_t width, std::int32_t height, ScalQImgMethod method) {
    auto scaler = ScaleImg_Create(static_cast<std::int32_t>(source[0].size()),
                                  static_cast<std::int32_t>(source.size()), width, height, 1, method);
    auto target = SScan_Create(1, static_cast<std::size_t>(width), false);
    Rows result;
    for (const Pixels& row : source) {
        ScaleImg_PutScan(*scaler, *ScanOf({row}));
        while (ScaleImg_DataReady(*scaler)) {
            ScaleImg_GetScan(*scaler, *target);
            result.push_back(PixelsOf(target));
        }
        EXPECT_EQ(ScaleImg_scimError, ScaleImgError::None);
    }
    return result;
}

Pixels ScaledRow(const Pixels& row, std::int32_t width, ScalQImgMethod method) {
    return Scaled({row, row}, width, 2, method).at(1);
}
Pixels ScaledColumn(const Pixels& column, std::int32_t height, ScalQImgMethod method) {
    Rows rows;
    for (const int pixel : column) rows.push_back({pixel, pixel});
    Pixels result;
    for (const Pixels& row : Scaled(rows, 2, height, method)) result.push_back(row[0]);
    return result;
}

} // namespace

TEST(Scaling, BothDirectionsByHand) {
    const struct {
        Pixels source, expected;
        ScalQImgMethod method;
    } cases[] = {
        {{10, 20, 30, 40}, {15, 35}, smooth},
        {{0, 30, 60}, {10, 55}, smooth}, // weights of 8, 4 and 2, 10 twelfths
        {{0, 128}, {1, 65, 128}, smooth},
        {{1, 2, 3}, {1, 2, 3}, smooth},
        {{7}, {7, 7, 7, 7}, smooth},
        {{1, 2}, {1, 1, 2, 2}, nearest},
        {{1, 2, 3, 4}, {2, 4}, nearest},
        {{1, 2, 3}, {1, 2, 3}, nearest},
        {{7}, {7, 7, 7, 7}, nearest},
    };
    for (const auto& [source, expected, method] : cases) {
        const auto size = static_cast<std::int32_t>(expected.size());
        EXPECT_EQ(ScaledRow(source, size, method), expected);
        EXPECT_EQ(ScaledColumn(source, size, method), expected);
    }
}

// A ramp stays one, through as many stages as it takes, and has as many rows as it should.
TEST(Scaling, KeepsShadesAtAnyFactor) {
    for (const auto& [from, to] : {std::pair{3101, 100},
                                   {3100, 100},
                                   {101, 100},
                                   {100, 101},
                                   {2000, 3},
                                   {997, 2},
                                   {10, 2000},
                                   {2, 2000},
                                   {33, 1057},
                                   {640, 641}}) {
        SCOPED_TRACE(std::to_string(from) + " to " + std::to_string(to));
        Pixels ramp, plain;
        for (int i = 0; i < from; ++i) {
            ramp.push_back(i * 255 / (from - 1));
            plain.push_back(255);
        }
        EXPECT_EQ(ScaledColumn(plain, to, smooth), Pixels(static_cast<std::size_t>(to), 255));
        const Pixels down = ScaledColumn(ramp, to, smooth);
        ASSERT_EQ(down.size(), static_cast<std::size_t>(to));
        EXPECT_EQ(ScaledRow(ramp, to, smooth), down);
        for (int i = 0; i < to; ++i) {
            const double expected = to < from ? 255 * (i + 0.5) / to : 255.0 * i / (to - 1);
            ASSERT_NEAR(down[static_cast<std::size_t>(i)], expected, 255.0 / from + 3) << i;
        }
    }
}

// Runs give the same pixels, and are as long as they can be.
TEST(Scaling, RowsInRuns) {
    std::mt19937 random(5);
    for (const std::int32_t width : {1, 7, 300, 1000, 5000}) {
        auto plain = ScanOf({RandomPixels(random, 1000), RandomPixels(random, 1000)});
        auto runs = SScan_Create(2, 1000, true), scaledRuns = SScan_Create(2, 5000, true);
        const auto unread = SScan_Create(2, 1000, true);
        SScan_Compress(plain, runs);
        auto scaled = SScan_Create(2, 5000, false), expanded = SScan_Create(2, 5000, false);
        const std::int32_t target = std::max(width, 2);
        auto a = ScaleImg_Create(1000, 4, target, 2, 2, nearest),
             b = ScaleImg_Create(1000, 4, target, 2, 2, nearest);
        for (int row = 0; row < 4; ++row) {
            ScaleImg_PutScan(*a, *plain);
            ScaleImg_PutScan(*b, ScaleImg_DontCare(*b) ? *unread : *runs);
            ASSERT_EQ(ScaleImg_DataReady(*b), row % 2 == 1);
            if (row % 2 == 0) continue;
            ScaleImg_GetScan(*a, *scaled);
            ScaleImg_GetScan(*b, *scaledRuns);
            EXPECT_EQ(scaledRuns->length, static_cast<std::size_t>(target));
            SScan_Uncompress(scaledRuns, expanded);
            EXPECT_EQ(PixelsOf(expanded, 0), PixelsOf(scaled, 0));
            EXPECT_EQ(PixelsOf(expanded, 1), PixelsOf(scaled, 1));
            auto best = SScan_Create(2, 5000, true);
            SScan_Compress(scaled, best);
            EXPECT_EQ(RunsOf(scaledRuns), RunsOf(best));
        }
    }
}

TEST(Scaling, TellsWhichRowsMatter) {
    auto scaler = ScaleImg_Create(1000, 1000, 10, 10, 1, nearest);
    auto unread = ScanOf({Pixels(1000, 1)});
    Pixels used;
    for (int row = 0; row < 1000; ++row) {
        if (!ScaleImg_DontCare(*scaler)) used.push_back(row);
        ScaleImg_PutScan(*scaler, *unread);
        if (ScaleImg_DataReady(*scaler)) ScaleImg_GetScan(*scaler, *unread);
    }
    EXPECT_EQ(used, (Pixels{99, 199, 299, 399, 499, 599, 699, 799, 899, 999}));
    ScaleImg_PutScan(*scaler, *unread); // more rows than there are
    EXPECT_FALSE(ScaleImg_DataReady(*scaler));
}

TEST(Scaling, Errors) {
    const ErrorLevel level;
    const auto create = [](std::int32_t sw, std::int32_t sh, std::int32_t tw, std::int32_t th, std::int32_t n,
                           ScalQImgMethod method) {
        const bool made = bool(ScalQImg_Create(sw, sh, tw, th, n, method));
        EXPECT_EQ(made, ScalQImg_scimError == ScalQImgError::None);
        return ScalQImg_scimError;
    };
    EXPECT_EQ(create(100, 100, 2, 2, 1, smooth), ScalQImgError::WrongFactor);
    EXPECT_EQ(create(100, 100, 2, 2, 1, nearest), ScalQImgError::None);
    EXPECT_EQ(create(2, 2, 2, 65, 1, smooth), ScalQImgError::WrongFactor);
    EXPECT_EQ(create(2, 2, 2, 64, 1, smooth), ScalQImgError::None);
    EXPECT_EQ(create(20, 20, 1, 20, 1, nearest), ScalQImgError::WrongSize);
    EXPECT_EQ(create(0, 20, 20, 20, 1, smooth), ScalQImgError::WrongSize);
    EXPECT_EQ(create(20, 20, 20, 20, 0, smooth), ScalQImgError::NoChannels);
    EXPECT_FALSE(ScaleImg_Create(2000, 20, 1, 20, 1, smooth)); // by a later stage
    EXPECT_EQ(ScaleImg_scimError, ScaleImgError::Other);

    auto scaler = ScaleImg_Create(4, 4, 4, 4, 2, smooth);
    auto row = SScan_Create(2, 4, false), runs = SScan_Create(2, 4, true);
    ScaleImg_GetScan(*scaler, *row);
    EXPECT_EQ(ScaleImg_scimError, ScaleImgError::NoRow);
    ScaleImg_PutScan(*scaler, *row);
    EXPECT_EQ(ScaleImg_scimError, ScaleImgError::None);
    ScaleImg_PutScan(*scaler, *row);
    EXPECT_EQ(ScaleImg_scimError, ScaleImgError::RowPending);
    ScaleImg_GetScan(*scaler,
                     *SScan_Create(1, 4, false)); // the row is lost, so that nobody waits for its end
    EXPECT_EQ(ScaleImg_scimError, ScaleImgError::Other);
    EXPECT_FALSE(ScaleImg_DataReady(*scaler));
    for (const auto& [channels, length] : {std::pair{1, 4}, {2, 3}}) {
        ScaleImg_PutScan(*scaler, *SScan_Create(channels, static_cast<std::size_t>(length), false));
        EXPECT_EQ(ScalQImg_scimError, ScalQImgError::RowTooSmall);
    }
    SScan_Compress(row, runs);
    ScaleImg_PutScan(*scaler, *runs);
    EXPECT_EQ(ScalQImg_scimError, ScalQImgError::RunsNotNearest);
    scaler = ScaleImg_Create(4, 4, 4, 4, 2, nearest);
    ScaleImg_PutScan(*scaler, *runs);
    ScaleImg_GetScan(*scaler, *row);
    EXPECT_EQ(ScalQImg_scimError, ScalQImgError::NoRoomForRuns);
}

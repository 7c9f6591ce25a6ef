#include "raster/VScale.h"

#include "raster/VPutFilt.h"

#include <gtest/gtest.h>

namespace {

Owned<SScan> Row(std::int32_t channels, std::size_t width, int value) {
    Owned<SScan> row = SScan_Create(channels, width, false);
    for (std::int32_t channel = 0; channel < channels; ++channel)
        std::memset(row->channels[channel], value + channel, width);
    return row;
}

TEST(VPutFilt, DeliversWhatWasPutAndNoMore) {
    const Owned<VFilter> queue = VPutFilt_Create(4, 3, 2);
    ASSERT_TRUE(VBasis_Allocate(queue));
    Owned<SScan> row;
    EXPECT_FALSE(VBasis_GetScan(*queue, row));
    EXPECT_FALSE(VPutFilt_PutScan(*queue, *Row(1, 4, 0)));
    EXPECT_FALSE(VPutFilt_PutScan(*queue, *Row(2, 3, 0)));
    for (const int value : {10, 20, 30}) EXPECT_TRUE(VPutFilt_PutScan(*queue, *Row(2, 4, value)));
    EXPECT_FALSE(VPutFilt_PutScan(*queue, *Row(2, 4, 40)));
    EXPECT_TRUE(VBasis_ScansAvailable(*queue, 3));
    for (const int value : {10, 20, 30}) {
        ASSERT_TRUE(VBasis_GetScan(*queue, row));
        EXPECT_EQ(row->channels[1][3], value + 1);
    }
    EXPECT_FALSE(VBasis_GetScan(*queue, row));
}

TEST(VScale, HasAllRowsAfterTheLastOneOfItsInput) {
    for (const bool quick : {false, true}) {
        for (const std::int32_t size : {2, 7, 10, 33, 400}) {
            Owned<VFilter> input = VPutFilt_Create(10, 10, 2);
            VFilter& queue = *input;
            const Owned<VFilter> scaler = VScale_Create(std::move(input), quick, size, size);
            ASSERT_TRUE(VBasis_Allocate(scaler));
            EXPECT_FALSE(VBasis_ScansAvailable(*scaler, 1));
            for (int y = 0; y < 10; ++y) VPutFilt_PutScan(queue, *Row(2, 10, y < 5 ? 50 : 200));
            ASSERT_TRUE(VBasis_ScansAvailable(*scaler, size)) << size;
            std::vector<int> column;
            for (Owned<SScan> row; VBasis_GetScan(*scaler, row);)
                column.push_back(row->channels[1][size - 1]);
            ASSERT_EQ(std::ssize(column), size);
            EXPECT_NEAR(column.front(), 51, 1);
            EXPECT_NEAR(column.back(), 201, 1);
        }
    }
}

TEST(VScale, RefusesWhatItCannotScale) {
    EXPECT_FALSE(VBasis_Allocate(VScale_Create(nullptr, true, 5, 5)));
    Owned<VFilter> scaler = VScale_Create(VPutFilt_Create(5, 5, 1), false, 1, 1);
    EXPECT_FALSE(VBasis_Allocate(scaler));
    EXPECT_FALSE(VBasis_ScansAvailable(*scaler, 1));
    VBasis_Dispose(scaler);
}

} // namespace

#include "image/storage/SCompress.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

namespace {

std::string ErrorOf(const SCompressEngine* engine) {
    std::string text;
    SCompress_GetError(engine, text);
    return text;
}

std::vector<std::uint8_t> Noise(std::size_t size) {
    std::mt19937 random(5);
    std::vector<std::uint8_t> bytes(size);
    for (auto& byte : bytes) byte = static_cast<std::uint8_t>(random());
    return bytes;
}

} // namespace

TEST(SCompress, EveryLevelGivesTheBytesBack) {
    auto compressor = SCompress_CreateZLib(SCompressDirection::Compress);
    auto decompressor = SCompress_CreateZLib(SCompressDirection::Decompress);
    std::size_t written = 0, smallest = 0, fastest = 0;
    // From 9 to 0 and back the method changes: the level has to follow each time.
    for (const std::int32_t level : {-1, 9, 0, 12, 1, 6, -5}) {
        SCompress_SetCompLevel(compressor, level);
        for (const auto& source : {Noise(0), Noise(1), Noise(4000), std::vector<std::uint8_t>(100000, 7)}) {
            std::vector<std::uint8_t> packed(SCompress_MinCompBufferSize(compressor, source.size()));
            ASSERT_TRUE(SCompress_Compress(compressor, source, packed, written)) << ErrorOf(compressor);
            if (level == 0) fastest = written;
            if (level == 12) smallest = written;
            packed.resize(written);
            std::vector<std::uint8_t> back(source.size() + 1);
            ASSERT_TRUE(SCompress_Decompress(decompressor, packed, back, written));
            back.resize(written);
            EXPECT_EQ(back, source);
        }
    }
    EXPECT_GT(fastest, 100000u);
    EXPECT_LT(smallest, 1000u);
}

TEST(SCompress, SaysWhatFitsAndWhatFails) {
    auto compressor = SCompress_CreateZLib(SCompressDirection::Compress);
    auto decompressor = SCompress_CreateZLib(SCompressDirection::Decompress);
    EXPECT_EQ(SCompress_MinCompBufferSize(compressor, 500), 513u);
    EXPECT_EQ(SCompress_MinCompBufferSize(decompressor, 500), 0u);

    const auto source = Noise(500);
    std::vector<std::uint8_t> packed(513), little(100);
    std::size_t written = 77;
    EXPECT_FALSE(SCompress_Compress(compressor, source, little, written));
    EXPECT_EQ(ErrorOf(compressor), "libz: destination buffer too small");
    EXPECT_FALSE(SCompress_Compress(decompressor, source, packed, written));
    EXPECT_FALSE(SCompress_Decompress(compressor, source, packed, written));
    EXPECT_FALSE(SCompress_Decompress(decompressor, source, packed, written));
    EXPECT_EQ(ErrorOf(decompressor), "libz: data error");
    EXPECT_EQ(written, 77u);

    // A full target and a source that ends early succeed with what there is.
    ASSERT_TRUE(SCompress_Compress(compressor, source, packed, written));
    const std::size_t size = written;
    ASSERT_TRUE(SCompress_Decompress(decompressor, BytesIn(packed.data(), size), little, written));
    EXPECT_EQ(written, 100u);
    std::vector<std::uint8_t> back(500);
    ASSERT_TRUE(SCompress_Decompress(decompressor, BytesIn(packed.data(), size / 2), back, written));
    EXPECT_LT(written, 500u);

    packed[size / 2] ^= 1; // noise is stored as it is, so that only the checksum tells
    EXPECT_FALSE(SCompress_Decompress(decompressor, BytesIn(packed.data(), size), back, written));
    EXPECT_EQ(ErrorOf(decompressor), "libz: data error");
}

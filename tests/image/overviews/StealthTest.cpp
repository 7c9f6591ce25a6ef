#include "image/overviews/Stealth.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes Noise(std::size_t count) {
    Bytes bytes(count);
    std::ranges::generate(bytes, std::mt19937(1));
    return bytes;
}

// In portions, as they come from a file.
std::optional<std::string> Find(const Bytes& pixels) {
    ste_InitDecodePath();
    Bytes waiting;
    for (std::size_t at = 0; at < pixels.size(); ++at) {
        waiting.push_back(pixels[at]);
        if (at % 13 != 0) continue;
        if (auto path = ste_DecodePath(waiting)) return path;
    }
    return std::nullopt;
}

} // namespace

TEST(Stealth, WritesPacketsAsOthersReadThem) {
    const std::string digits = "123456789";
    EXPECT_EQ(ste_GenerateCRC(Bytes(digits.begin(), digits.end())), 0xBB3D); // the published check value

    Bytes pixels(4, 0x08);
    ste_EncodeData(Bytes{0xB4}, pixels.data(), 1);
    EXPECT_EQ(pixels, (Bytes{0x08, 0x09, 0x0B, 0x0E}));

    Bytes line(1001, 0x83), data(21);
    ste_EncodeScanline(*ste_Create("/a/b.ct", line.size(), 1), line.data());
    EXPECT_EQ(line[0], 0x83);
    ste_DecodeData(data, &line[1], 1, false);
    EXPECT_EQ(Bytes(&data[0], &data[12]), (Bytes{'Q', 'F', 0, 0, 7, '/', 'a', '/', 'b', '.', 'c', 't'}));
    EXPECT_TRUE(ste_CheckCRC({&data[0], 12}, data[12] + 256 * data[13]));
    EXPECT_EQ(Bytes(&data[14], &data[19]), (Bytes{'Q', 'F', 0, 1, 0}));

    EXPECT_FALSE(ste_Create("/a", 55, 100));
    EXPECT_FALSE(ste_Create(std::string(15, 'a'), 56, 1));
    EXPECT_FALSE(ste_Create(std::string(1009, 'a'), 1000, 1000));
}

TEST(Stealth, FindsThePathInAnyPartOfThePixels) {
    for (const std::size_t length : {0, 14, 18, 1008}) {
        for (const std::size_t width : {56, 57, 113, 1002}) {
            std::string path;
            while (path.size() < length) path += char('a' + path.size() % 23);
            const std::size_t height = 30000 / width;
            Bytes pixels = Noise(width * height);
            const auto encoder = ste_Create(path, width, height);
            for (std::size_t y = 0; y < height; ++y) ste_EncodeScanline(*encoder, &pixels[y * width]);
            pixels.erase(pixels.begin(), pixels.begin() + 70); // the first packets are missed
            EXPECT_EQ(Find(pixels), path) << length << " in " << width;

            Bytes interleaved = Noise(pixels.size() * 3);
            for (std::size_t i = 0; i < pixels.size(); ++i) interleaved[3 * i + 1] = pixels[i];
            EXPECT_EQ(Find(ste_GetComplement(interleaved)), path) << length << " in " << width;
        }
    }
    Bytes pixels = Noise(1000);
    EXPECT_EQ(ste_EncodePath("/one/file", &pixels[2]), &pixels[2 + (14 + 9) * 16]);
    EXPECT_EQ(Find(pixels), "/one/file");
}

TEST(Stealth, IgnoresHighNumbersAndGivesUp) {
    Bytes packet{'Q', 'F', 0, 255, 1, 'x'}, pixels(10200, 0x80);
    const std::uint16_t crc = ste_GenerateCRC(packet);
    packet.insert(packet.end(), {std::uint8_t(crc), std::uint8_t(crc >> 8)});
    ste_EncodeData(packet, pixels.data(), 1);
    EXPECT_EQ(Find(pixels), std::nullopt);
    ste_EncodePath("/late", pixels.data());
    EXPECT_EQ(ste_DecodePath(pixels), std::nullopt);
    EXPECT_TRUE(pixels.empty());
}

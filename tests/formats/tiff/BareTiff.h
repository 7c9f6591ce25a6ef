// TIFF files as libtiff itself writes and reads them: the other side of every exchange.
#pragma once

#include "support/Files.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <random>
#include <string>
#include <tiffio.h>
#include <vector>

using Bytes = std::vector<std::uint8_t>;

struct BareTiff {
    std::uint32_t width = 301, height = 67;
    std::uint16_t samples = 1, bits = 8;
    std::uint16_t photometric = PHOTOMETRIC_MINISBLACK;
    std::uint16_t compression = COMPRESSION_NONE;
    std::uint16_t planar = PLANARCONFIG_CONTIG;
    std::uint32_t rowsPerStrip = 8;
    const char* mode = "wl";
    std::function<void(TIFF*)> more = nullptr;

    std::size_t planes() const { return planar == PLANARCONFIG_SEPARATE ? samples : 1; }
    std::size_t rowSize() const { return (width * samples / planes() * bits + 7) / 8; }

    // The rows from the top, plane after plane.
    void Write(const std::string& name, Bytes data) const {
        TIFF* tiff = TIFFOpen(name.c_str(), mode);
        ASSERT_TRUE(tiff);
        TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
        TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, samples);
        TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, bits);
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, photometric);
        TIFFSetField(tiff, TIFFTAG_COMPRESSION, compression);
        TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, planar);
        if (rowsPerStrip != 0) TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, rowsPerStrip);
        if (more) more(tiff);
        for (std::uint32_t i = 0; i < planes() * height; ++i) {
            ASSERT_EQ(TIFFWriteScanline(tiff, &data[i * rowSize()], i % height,
                                        static_cast<std::uint16_t>(i / height)),
                      1);
        }
        TIFFClose(tiff);
    }
};

// Strip by strip, so that the stated lengths count.
inline Bytes ReadBareTiff(const std::string& name) {
    TIFF* tiff = TIFFOpen(name.c_str(), "rc");
    if (!tiff) return {};
    Bytes data, strip(static_cast<std::size_t>(TIFFStripSize(tiff)));
    for (std::uint32_t i = 0; i < TIFFNumberOfStrips(tiff); ++i) {
        const tmsize_t size = TIFFReadEncodedStrip(tiff, i, strip.data(), -1);
        data.insert(data.end(), strip.begin(), strip.begin() + std::max<tmsize_t>(size, 0));
    }
    TIFFClose(tiff);
    return data;
}

// Noise and runs by turns, so that codes of all widths and strings of many lengths come up.
inline Bytes MixedBytes(std::size_t count, unsigned seed = 1) {
    std::mt19937 random(seed);
    Bytes bytes;
    while (bytes.size() < count) {
        bytes.insert(bytes.end(), random() % 200 == 0 ? random() % 700 : 1,
                     static_cast<std::uint8_t>(random()));
    }
    bytes.resize(count);
    return bytes;
}

inline Bytes Inverted(Bytes bytes) {
    for (std::uint8_t& byte : bytes) byte ^= 255;
    return bytes;
}

inline Bytes BytesOfFile(const std::string& name) {
    const std::string text = ReadFile(name);
    return Bytes(text.begin(), text.end());
}

inline void WriteBytes(const std::string& name, const Bytes& bytes) {
    WriteFile(name, std::string(bytes.begin(), bytes.end()));
}

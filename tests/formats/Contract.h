// What every driver must do. A driver joins from its own test file:
//
//     INSTANTIATE_TEST_SUITE_P(SciLW, Contract, testing::Values(DriverCase{.name = "a.Slw", .colours = 30}));
//
// The contract asks the capabilities and tries what they promise. It can't see a mistake that reader and
// writer share: that takes bytes made by hand or by an outside tool.
#pragma once

#include "base/EnumSet.h"
#include "image/SImage.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>
#include <ostream>
#include <string>
#include <vector>

// Row 0 is the bottom row.
struct Picture {
    int width = 0, height = 0, channels = 0;
    double linesCMx = 120, linesCMy = 120;
    std::vector<std::uint8_t> bytes = std::vector<std::uint8_t>(std::size_t(width) * height * channels);

    std::uint8_t& at(int x, int y, int channel) {
        return bytes[(std::size_t(y) * channels + channel) * width + x];
    }
    const std::uint8_t& at(int x, int y, int channel) const {
        return const_cast<Picture*>(this)->at(x, y, channel);
    }
    bool operator==(const Picture& other) const { // some formats keep the resolution as a text
        return width == other.width && channels == other.channels && bytes == other.bytes &&
               std::abs(linesCMx - other.linesCMx) + std::abs(linesCMy - other.linesCMy) < 1e-9;
    }
};

// Runs of all lengths, of any bytes or of so many colours without 0 and 255; -1: of 0 and 255 only.
Picture SomePicture(int width, int height, int channels, int colours = 0);

// In the order that the image was opened or created with. Both fail the test on an error.
Picture ReadPicture(SImage& image);
void WritePicture(SImage& image, const Picture& picture);

// Whole files, from the top.
Picture LoadPicture(const std::string& name);
void SavePicture(const std::string& name, const Picture& picture, const std::string& options = "");

enum class Trial : std::uint8_t {
    Wide,          // 70001 pixels: right, or refused by the create
    CutFiles,      // an error, or the right picture
    ChangedBytes,  // anything but a crash
    FullDisk,      // an error, and no file
    TemporaryName, // nothing has the final name before the close
    EarlyClose,    // an image whose last lines weren't written can be read
    FewChannels,   // a scan with fewer channels than the image gets the first
    Indices,       // of an indexed format: numbers and a table, in both directions
};

struct DriverCase {
    std::string name;      // what is read back is the created record's name
    std::string options{}; // of the create
    int channels = 3;
    int colours = 0;             // as for SomePicture
    bool keepsResolution = true; // within 1 %
    int tolerance = 0;           // of each byte
    // For a format that is only read: makes the file, and its companions beside it.
    void (*make)(const std::string& name, const Picture& picture) = nullptr;
    EnumSet<Trial> without{}; // what the format contradicts
    int grid = 1;             // widths and heights are multiples of it

    // For images that aren't reached through SImage_Create and SImage_Open.
    decltype(&SImage_Create) create = SImage_Create;
    decltype(&SImage_Open) open = SImage_Open;
};
inline void PrintTo(const DriverCase& driver, std::ostream* out) {
    *out << driver.name << driver.options << "," << driver.channels;
}

class Contract : public testing::TestWithParam<DriverCase> {};

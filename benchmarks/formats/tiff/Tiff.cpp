#include "Bench.h"

#include "formats/tiff/SLzwComp.h"
#include "image/SImage.h"
#include "image/SScan.h"

#include <cstdio>
#include <fcntl.h>
#include <random>
#include <string>
#include <tiffio.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::int32_t width = 8000, height = 500;
constexpr std::size_t rowSize = 4 * width;
constexpr std::int32_t rowsPerStrip = 16;

// CMYK like a photograph's: ramps with a little noise.
std::vector<std::uint8_t> Photograph() {
    std::vector<std::uint8_t> bytes(rowSize * height);
    std::mt19937 random(1);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        bytes[i] = static_cast<std::uint8_t>(i % rowSize / 128 + i / rowSize / 4 + i % 4 * 50 + random() % 4);
    }
    return bytes;
}

struct FileInMemory {
    explicit FileInMemory(const char* suffix) : name("/dev/shm/bench-" + std::to_string(getpid()) + suffix) {}
    ~FileInMemory() { std::remove(name.c_str()); }
    std::string name;
};

void Split(const std::uint8_t* row, SScan* scan) {
    SScan_DecomposeInterleaved({row, rowSize}, 4, width, {0, 1, 2, 3}, false, scan);
}

void Save(const std::string& name, const char* options) {
    const auto pixels = Photograph();
    const auto scan = SScan_Create(4, width, false);
    const auto image =
        SImage_Create(name, width, height, 4, SImageAccess::Write, SImageScanOrder::TopBottom, options);
    for (std::size_t y = 0; y < height; ++y) {
        Split(&pixels[y * rowSize], scan);
        image->writeScan(*image, scan);
    }
}

void ReadImage(const std::string& name, SScan* scan) {
    const auto image = SImage_Open(name, true, SImageAccess::Read, SImageScanOrder::TopBottom);
    for (std::int32_t y = 0; y < height; ++y) image->readScan(*image, scan);
    Require(SImage_imgError == imgNone, "cannot read the image");
}

void ReadBare(const std::string& name, FunctionRef<void(const std::uint8_t* row)> take) {
    std::vector<std::uint8_t> row(rowSize);
    TIFF* tiff = TIFFOpen(name.c_str(), "rm"); // unmapped, as the layer reads: that is the faster way
    for (std::uint32_t y = 0; y < height; ++y) {
        Require(TIFFReadScanline(tiff, row.data(), y, 0) == 1, "libtiff cannot read");
        take(row.data());
    }
    TIFFClose(tiff);
}

void CompareReading(const char* options) {
    const FileInMemory file(".tif");
    Save(file.name, options);
    const auto scan = SScan_Create(4, width, false);
    Compare([&] { ReadImage(file.name, scan); },
            [&] { ReadBare(file.name, [&](const std::uint8_t* row) { Split(row, scan); }); });
}

const Row plain("TIFF: plain CMYK rows through the image object", "TIFFReadScanline and splitting", 1.1,
                [] { CompareReading(""); });
const Row packed("TIFF: LZW CMYK rows through the image object", "TIFFReadScanline and splitting", 1.1,
                 [] { CompareReading("l"); });

bool EndsStrip(std::size_t y) {
    return (y + 1) % rowsPerStrip == 0 || y + 1 == height;
}

// Answers where the strips begin.
std::vector<std::int64_t> Encode(const std::string& name, const std::vector<std::uint8_t>& pixels) {
    std::vector<std::int64_t> starts;
    const auto encoder = SLzwComp_ELzwOpenFile(name);
    for (std::size_t y = 0; y < height; ++y) {
        if (y % rowsPerStrip == 0) {
            starts.push_back(SLzwComp_ByteCount(*encoder));
            SLzwComp_ELzwSetupCompress(*encoder);
        }
        Require(SLzwComp_ELzwPutData(*encoder, {&pixels[y * rowSize], rowSize}, EndsStrip(y)),
                "cannot encode");
    }
    return starts;
}

void EncodeBare(const std::string& name, std::vector<std::uint8_t>& pixels) {
    TIFF* tiff = TIFFOpen(name.c_str(), "w");
    for (const auto& [tag, value] : {std::pair{TIFFTAG_IMAGEWIDTH, width},
                                     {TIFFTAG_IMAGELENGTH, height},
                                     {TIFFTAG_BITSPERSAMPLE, 8},
                                     {TIFFTAG_SAMPLESPERPIXEL, 4},
                                     {TIFFTAG_ROWSPERSTRIP, rowsPerStrip},
                                     {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_SEPARATED},
                                     {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
                                     {TIFFTAG_COMPRESSION, COMPRESSION_LZW}}) {
        TIFFSetField(tiff, static_cast<std::uint32_t>(tag), value);
    }
    for (std::uint32_t y = 0; y < height; ++y)
        Require(TIFFWriteScanline(tiff, &pixels[y * rowSize], y, 0) == 1, "libtiff cannot write");
    TIFFClose(tiff);
}

const Row encoding("TIFF: the own LZW encoder", "libtiff's", 1.0, [] {
    const FileInMemory own(".lzw"), bare(".tif");
    auto pixels = Photograph();
    Compare([&] { Encode(own.name, pixels); }, [&] { EncodeBare(bare.name, pixels); });
});

const Row decoding("TIFF: the own LZW decoder", "libtiff's", 1.0, [] {
    const FileInMemory own(".lzw"), bare(".tif");
    auto pixels = Photograph();
    const auto starts = Encode(own.name, pixels);
    EncodeBare(bare.name, pixels);
    std::vector<std::uint8_t> row(rowSize);
    Compare(
        [&] {
            const FileIO_Guard file(FileIO_Open(own.name, FileAccessMode::Read));
            const auto decoder = SLzwComp_DLzwUseFile(file);
            for (std::size_t y = 0; y < height; ++y) {
                if (y % rowsPerStrip == 0) {
                    FileIO_Seek64(file, starts[y / rowsPerStrip], SeekOrigin::Start);
                    SLzwComp_DLzwSetupDecompress(*decoder);
                }
                Require(SLzwComp_DLzwGetData(*decoder, row, EndsStrip(y)), "cannot decode");
            }
        },
        [&] { ReadBare(bare.name, [](const std::uint8_t* bytes) { Keep(*bytes); }); });
    Require(std::equal(row.rbegin(), row.rend(), pixels.rbegin()), "decodes something else");
});

const Row contone("TIFF/IT: CMYK contone rows through the image object", "read and splitting", 1.2, [] {
    const FileInMemory file(".ct");
    Save(file.name, ":Z=N");
    const auto scan = SScan_Create(4, width, false);
    std::vector<std::uint8_t> row(rowSize);
    Compare([&] { ReadImage(file.name, scan); },
            [&] {
                const int descriptor = open(file.name.c_str(), O_RDONLY);
                for (std::int32_t y = 0; y < height; ++y) {
                    Require(read(descriptor, row.data(), rowSize) == rowSize, "cannot read");
                    Split(row.data(), scan);
                }
                close(descriptor);
            });
});

} // namespace

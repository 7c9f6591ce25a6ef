// The record of an open TIFF file, for the sources of STIFFr.
#pragma once

#include "formats/tiff/SLzwComp.h"
#include "formats/tiff/STIFFr.h"
#include "formats/tiff/TiffCommon.h"

#include <vector>

// Every type from SBYTE on counts as that one.
struct STIFFrTag {
    std::uint16_t tag = 0;
    std::uint16_t type = 0;
    std::uint32_t count = 0;
    std::vector<std::uint8_t> bytes; // as the file holds them
};

// A file that is being written: the only one, or that of a channel.
struct STIFFrOutput {
    FileIO file, histogramFile; // none for a channel that is left out
    std::vector<STIFFrTag> tags;
    std::int64_t dataStart = 0;
    Owned<SLzwEncoder> encoder;
    std::int64_t stripStart = 0; // the encoder's count there
    std::int32_t shift = 0;
    std::array<std::uint32_t, 256> histogram = {};
};

struct STIFFr {
    std::string name;
    bool created = false;
    STIFFrOptions options;
    ByteOrder order = ByteOrder::BigEndian;
    std::size_t width = 0, height = 0, channels = 1;
    std::size_t bytesPerLine = 0; // of one plane or file
    std::size_t rowsPerStrip = 0;
    bool inverted = false; // 0 is white
    double ldfAngle = 0;
    std::size_t nextLine = 0;         // of compressed data, counted from the top
    std::vector<std::uint8_t> stored; // a line as the file holds it

    // Of an opened file.
    FileIO file;
    std::int64_t size = 0;
    std::vector<STIFFrTag> tags;
    const STIFFrTag* stripOffsets = nullptr;
    const STIFFrTag* stripByteCounts = nullptr;
    std::size_t planes = 1;
    bool predictor = false;
    bool lowBitFirst = false;
    std::vector<std::array<std::uint8_t, 3>> palette;
    std::vector<Owned<SLzwDecoder>> decoders;
    std::array<std::int64_t, 4> stripStarts = {}; // the decoders' counts there
    std::vector<std::uint8_t> packed;             // a PackBits strip
    std::size_t packedStrip = npos, packedAt = 0;

    // Of a created one.
    std::vector<STIFFrOutput> outputs;
    bool perChannel = false;
    bool dither = false, rotatedDither = false;
    bool failed = false;
    std::vector<std::uint8_t> gathered; // one channel of the caller's line

    std::size_t strips() const { return (height + rowsPerStrip - 1) / rowsPerStrip; } // of a plane
    bool endsStrip(std::size_t line) const { return (line + 1) % rowsPerStrip == 0 || line + 1 == height; }
    bool random() const { return !created && !options.lzw && !options.packBits; }
};

// The numbers of the messages.
enum class STIFFrMessage : std::uint8_t {
    ByteOrderMark = 1,
    NotOpened = 2,
    Compression = 3,
    PlanarConfiguration = 4,
    SamplesPerPixel = 5,
    BitsCount = 7,
    BitsPerSample = 8,
    NoLength = 9,
    NoStripOffsets = 10,
    Impossible = 12,
    NotCreated = 13,
    NotReadable = 14,
    NotWritable = 15,
    NotEightBits = 16,
    BilevelChannels = 17,
    StripTooLarge = 18,
    NoWidth = 19,
    NoByteCounts = 20,
    NotCMYK = 21,
    NoPlanes = 22,
    StripLength = 23,
    OutOfSequence = 24,
    BilevelLZW = 25,
    Predictor = 26,
    TagValues = 28,
    CompressedPalette = 29,
    Tiled = 30,
    Photometric = 31,
    Damaged = 32,
    Outside = 33,
    TooLarge = 34
};
inline constexpr std::size_t STIFFr_largestPackedStrip = 120000;

// These three answer FALSE, for the caller to pass on, but the last when the pixels lie inside.
bool STIFFr_Fail(const STIFFr& file, STIFFrMessage message, STIFFrError error);
bool STIFFr_OutOfSequence(const STIFFr& file, std::size_t line);
bool STIFFr_Inside(const STIFFr& file, std::int64_t x, std::int64_t y, std::int64_t count, std::size_t bytes,
                   STIFFrError error);

std::uint32_t STIFFr_Number(const STIFFr& file, const STIFFrTag& tag, std::size_t index); // 0: it has none
void STIFFr_FinishOutputs(STIFFr& file);

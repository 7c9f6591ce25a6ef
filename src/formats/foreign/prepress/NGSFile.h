// What the files of NGS systems have in common: names, the header, and lines of pixels. Nothing is raised.
#pragma once

#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"

#include <array>
#include <string>

struct SScan;

inline constexpr std::int32_t NGS_largestSide = 1 << 24; // sizes are stored as short reals

struct NGSImage {
    std::int32_t width = 0, height = 0;
    double resX = 120, resY = 120; // lines per cm
};

// ---- Names ----------------------------------------------------------------------------------------------

// 8 characters, the suffix and a letter for the longer side: "/jobs/picture.tif" may become
// "/jobs/picture-RCL".
struct NGSName {
    std::string shortName, fullName;
};
NGSName SNGSct_CreateName(std::string_view name, std::string_view suffix, std::int32_t width,
                          std::int32_t height);

void SNGSct_LowShift(std::string& name); // "/Jobs/PICTURE-RCL" becomes "/Jobs/picture.rcl"

// Where the file of a name is looked for, in this order. Images turn the "-" of a suffix into a ".".
std::array<std::string, 3> NGS_Spellings(std::string_view name);

// ---- The header -----------------------------------------------------------------------------------------

std::uint32_t SNGSct_GetCard32(BytesIn buffer, std::size_t position);
void SNGSct_PutCard32(BytesOut buffer, std::size_t position, std::uint32_t value);

enum class NGSField : std::uint16_t { // by their offsets
    Magic = 0,
    Version = 4,
    HeaderLength = 8,
    Name = 12,
    Creator = 40,
    NameAgain = 56,
    SizeCheck = 76,
    Date = 80,
    DateAgain = 84,
    Pixels = 88, // reals from here on
    Lines = 92,
    Length = 96, // millimetres
    Breadth = 100,
    PixelResolution = 104, // per millimetre
    LineResolution = 108,
    StoredPixels = 112,
    StoredLines = 116,
    PixelDepth = 120, // integers again
    Orientation = 124,
    Channels = 128,
    Letters = 132,
    Value0 = 160,
    Value100 = 164,
    LineTableOffset = 172,
    LineTableSize = 176,
    ColourTableMarker = 212,
    ColourTableOffset = 216,
    ColourTableSize = 220,
    Colours = 224,
    DataKind = 256,
    DataOffset = 260,
    DataSize = 264
};

struct NGSKind {
    std::string_view suffix, creator;
    std::string_view letters; // one for each channel
    std::uint32_t pixelDepth;
    std::uint8_t value0, value100;
    std::uint32_t dataKind;
    bool preview = false; // it has orientations, and no padding in its smallest size
};

struct NGSHeader {
    std::uint32_t Number(NGSField field) const;
    float Real(NGSField field) const;
    std::int32_t Count(NGSField field) const; // a real; 0 when it is none, or too large
    void SetNumber(NGSField field, std::uint32_t value);
    void SetReal(NGSField field, double value);

    std::array<std::uint8_t, 1024> bytes = {};
};

// Finds the file, and the header in its first bytes. Only what all kinds have is tested.
bool NGS_Open(FormatInput& input, std::string_view name, NGSHeader& header, NGSImage& image);
NGSHeader NGS_NewHeader(const NGSKind& kind, std::string_view shortName, const NGSImage& image);

void SNGSct_DumpHeader(std::string_view name, const NGSHeader& header); // as debug output
bool SNGSct_BigFile(const FormatInput& input);                          // it is more than a header

// ---- Files ----------------------------------------------------------------------------------------------

// Written under its own name, and removed unless it is kept.
class NGSNewFile : public FormatOutput {
public:
    ~NGSNewFile();
    bool Begin(const std::string& name, const NGSImage& image); // FALSE for sizes that no header holds, too
    bool Keep();

private:
    std::string name_;
};

// The lines of a picture or a preview, one at a time, as they are stored. Row 0 is the bottom row.
class NGSRaster {
public:
    static constexpr std::uint32_t dataKind = 30010;

    bool Open(std::string_view name, const NGSKind& kind, NGSHeader& header, NGSImage& image);
    // Lines are padded to a multiple of so many pixels. The name becomes that of the file.
    bool Create(std::string& name, const NGSKind& kind, const NGSImage& image, std::int32_t multiple);
    bool Close(); // a new file stays if as many lines were put as it has

    bool Fits(const SScan& scan, std::size_t channels) const;
    bool Get(std::int32_t row, SScan& scan); // into the line; of the scan only the counts are set
    bool Put(std::int32_t row);

    std::size_t width() const { return width_; }
    std::uint8_t* line() { return line_.data(); }

private:
    std::int64_t PositionOf(std::int32_t row) const;

    FormatInput input_;
    NGSNewFile output_;
    bool writing_ = false, bottomFirst_ = false;
    std::size_t width_ = 0;
    std::int32_t height_ = 0;
    std::int64_t dataOffset_ = 0, lineSize_ = 0, linesPut_ = 0;
    std::vector<std::uint8_t> line_;
};

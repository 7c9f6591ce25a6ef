// What all TIFF/IT files (ISO 12639) share: the header, directories of tags, and the options of their
// drivers.
#pragma once

#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "formats/tiff/TiffCommon.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

inline constexpr std::int32_t STitHDR_mostChannels = 16;
inline constexpr std::int32_t STitHDR_largestContone = 140000, STitHDR_largestLinework = 960000; // of a side

// ---- Tags ------------------------------------------------------------------------------------------

struct TitTag {
    std::uint16_t tag = 0;
    std::uint16_t type = 0; // those behind RATIONAL have no values, and are never written
    std::uint32_t count = 0;
    std::vector<double> values{}; // bytes, letters and integers, too
    std::int64_t dataPos = -1;    // where they were read or last written
};
using TitTagList = std::vector<TitTag>;

TitTag STitHDR_CreateTag(std::uint16_t tag, std::uint16_t type, std::vector<double> values);
void STitHDR_AddTag(TitTagList& tags, TitTag tag); // in the order of numbers; replaces
void STitHDR_AddShortOrLongTag(TitTagList& tags, std::uint16_t tag, std::uint16_t type, double value);
void STitHDR_AddASCIITag(TitTagList& tags, std::uint16_t tag, std::string_view text);

const TitTag* STitHDR_SearchTag(const TitTagList& tags, std::uint16_t tag); // none without values
TitTag* STitHDR_SearchTag(TitTagList& tags, std::uint16_t tag);
std::string STitHDR_TagAssign(const TitTag* tag);                                      // its text
double STitHDR_Value(const TitTagList& tags, std::uint16_t tag, double otherwise = 0); // the first
std::int32_t STitHDR_Integer(const TitTagList& tags, std::uint16_t tag,
                             std::int32_t otherwise = 0); // or the nearest

enum class TitVariant : std::uint8_t { Unknown, CTPixels, CTLines, CTChannels, BP, MP, LW, HC, BL, FP };
TitVariant STitHDR_RecognizeTIFFitVariant(const TitTagList& tags);
bool STitHDR_IsOfKind(const TitTagList& tags, TitVariant variant); // any CT stands for all three

// ---- Directories -----------------------------------------------------------------------------------

struct TitReader {
    FormatInput input;
    ByteOrder order = ByteOrder::LittleEndian;
    std::vector<std::int64_t> directories; // that were reached
    bool damaged = false; // the chain of directories, or a tag that names or places a component
};

// None of these raises an error. Each leaves the input where the next goes on.
bool STitHDR_ReadHeader(TitReader& file);
bool STitHDR_ReadTags(TitReader& file, bool dump, TitTagList& tags); // the dump goes to standard output
bool STitHDR_NextIFD(TitReader& file); // FALSE at the end, and where the chain is broken or leads back

// The start of a file with these directories. The strips of an image follow: their offsets, which the caller
// gives from there, are moved.
std::vector<std::uint8_t> STitHDR_WriteTags(ByteOrder order, TitTagList& tags);
std::vector<std::uint8_t> STitHDR_WriteIFDs(ByteOrder order, std::vector<TitTagList>& directories);
bool STitHDR_UpdateTag(FormatOutput& file, ByteOrder order, const TitTag& tag); // its values, in their place

// ---- Images ----------------------------------------------------------------------------------------

struct TitImage {
    std::int32_t width = 0, height = 0, channels = 0;
    double xRes = 0, yRes = 0; // lines per cm
    std::int32_t orientation = 1;
};
TitImage STitHDR_ImageOf(const TitTagList& tags);                   // zeros for what is missing
bool STitHDR_Fits(const TitImage& image, std::int32_t largestSide); // and has all that an image needs

// The file's values for no ink and for all of it.
struct TitDotRange {
    double low = 0, high = 255;
    bool plain() const { return low == 255 && high == 0; } // as scans have them
    double Lightness(int value) const {
        return 255 - (value - low) * 255 / (high - low);
    } // may leave 0 to 255
};
TitDotRange STitHDR_DotRange(const TitTagList& tags);

struct TitOpenOptions {
    std::string fpName{}; // of the final page that may place the image; else it is named like the file
    bool dump = false;
    bool noFP = false;
    bool byLines = false; // where each line has a strip, they may lie anywhere
};

// The first steps of opening a file of this kind. Raises in the module's section:
// 1 the directory can't be read, 3 it has no strips, 4 it is another variant, 6 its strips don't follow each
// other, as the modules take for granted. A bad header raises nothing.
bool STitHDR_OpenImage(TitReader& file, std::string_view name, const TitOpenOptions& options,
                       TitVariant variant, std::string_view section, TitTagList& tags);
bool STitHDR_HasLineStrips(const TitTagList& tags);
std::nullptr_t STitHDR_Fail(std::string_view section, std::uint32_t code, std::string_view name); // raises

enum class TitInterleave : std::uint8_t { Pixels, Lines, Channels };

// Lines are padded to 2 to the power of it.
inline bool STitHDR_IsPaddingCode(std::int32_t code) {
    return (code >= 0 && code <= 2) || code == 9 || code == 10;
}

struct TitCoding {
    ByteOrder order = ByteOrder::LittleEndian;
    std::string colours = "CMYK"; // a letter for each channel
    std::int32_t padding = 1;     // of CT lines: 1, 2, 4, 512 or 1024 bytes
    TitInterleave interleave = TitInterleave::Pixels;
};

// The tags that all variants have, for one strip whose length isn't known yet.
TitTagList STitHDR_ImageTags(const TitImage& image, std::string_view colours, std::uint16_t compression);
void STitHDR_AddMake(TitTagList& tags);
bool STitHDR_CloseStrip(FormatOutput& file, ByteOrder order,
                        TitTagList& tags); // it ends where the file stands

// Clauses, in either case: C=letters, I=L or C (interleave), O=orientation, P=code of the padding, S=Y (a
// file for each channel), X=B (big-endian), Z=N (no overview).
struct TitOptions : TitCoding {
    std::int32_t orientation = 1; // negative: only the tag says so
    bool separate = false;
    bool overview = true;
};
TitOptions STitHDR_ParseSpecialOption(std::string_view options);

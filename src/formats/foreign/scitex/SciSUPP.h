// The records of 256 bytes that Scitex files begin with. Their numbers are texts of a fixed width.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

using SciRecord = std::array<std::uint8_t, 256>;

// ---- Fields. They must lie in the record; writers step over them ----------------------------------------

// Only letters, as capitals, and digits; then blanks.
void SciSUPP_PutString(SciRecord& record, std::size_t& pos, std::size_t width, std::string_view text);
void SciSUPP_PutZero(SciRecord& record, std::size_t& pos, std::size_t count);
void SciSUPP_PutByte(SciRecord& record, std::size_t& pos, std::uint8_t value);
void SciSUPP_PutCard(SciRecord& record, std::size_t& pos, std::size_t width, bool negative,
                     std::uint32_t value);                                         // its last digits
void SciSUPP_PutInt(SciRecord& record, std::size_t& pos, std::int32_t value);      // "-00005"
void SciSUPP_PutLongInt(SciRecord& record, std::size_t& pos, std::uint32_t value); // "+00000002048"
bool SciSUPP_PutReal(SciRecord& record, std::size_t& pos, double value); // "+.25400000E+03", if it fits

// A number without a sign is 0.
std::string SciSUPP_GetString(const SciRecord& record, std::size_t pos, std::size_t count);
std::uint8_t SciSUPP_GetByte(const SciRecord& record, std::size_t pos);
std::uint32_t SciSUPP_GetCard(const SciRecord& record, std::size_t pos, std::size_t width,
                              std::int32_t& sign);
std::int32_t SciSUPP_GetInt(const SciRecord& record, std::size_t pos);
std::uint32_t SciSUPP_GetLongInt(const SciRecord& record, std::size_t pos);
double SciSUPP_GetReal(const SciRecord& record, std::size_t pos);

// ---- The file control record ----------------------------------------------------------------------------

enum class SciFileType : std::uint8_t { Page = 0, CT = 1, LW = 2, Bitmap = 3, Other = 4 };

struct SciFCR {
    std::string name; // 20 characters are written, 16 read
    SciFileType type = SciFileType::Other;
    std::uint32_t length = 0;
    std::uint8_t flag = 0;
};
void SciSUPP_CreateFCR(SciRecord& record, std::string_view name, SciFileType type, std::uint32_t length);
SciFCR SciSUPP_DecodeFCR(const SciRecord& record);

// ---- Parameter blocks. None is made for a resolution that gives no size ---------------------------------

inline constexpr std::string_view SciSUPP_colourLetters = "CMYK0123456789AB"; // by the bits of a mask

struct SciImage {
    std::int32_t width = 0, height = 0, channels = 0;
    double resX = 120, resY = 120; // lines per cm
    std::string colourNames{};     // a letter for each separation
};

bool SciSUPP_CreateParamBlockCT2(SciRecord& record, const SciImage& image);
bool SciSUPP_CreateParamBlockLW2(SciRecord& record, const SciImage& image, std::uint8_t colours);
SciImage SciSUPP_DecodeParamBlockCT2(const SciRecord& record, std::uint8_t& byte56);
SciImage SciSUPP_DecodeParamBlockLW2(const SciRecord& record, std::uint8_t& colours, std::uint8_t& byte57);

// The first form: four inks at most, and one resolution. No ink stands for all.
struct SciInks {
    bool cyan = false, magenta = false, yellow = false, black = false;
};
bool SciSUPP_CreateParamBlock(SciRecord& record, std::int32_t width, std::int32_t height, SciInks inks,
                              double resolution);
bool SciSUPP_CreateParamBlockLW(SciRecord& record, std::int32_t width, std::int32_t height,
                                std::uint8_t colours, double resolution);

struct SciParamBlock {      // as it is stored, in either form
    std::uint8_t units = 0; // 0: millimetres
    std::uint8_t separations = 0;
    std::uint16_t mask = 0;
    double heightUnits = 0, widthUnits = 0;
    std::uint32_t height = 0, width = 0;
    std::uint8_t byte56 = 0, byte57 = 0; // of linework, the first is the number of colours
};
SciParamBlock SciSUPP_DecodeParamBlock(const SciRecord& record);
inline SciParamBlock SciSUPP_DecodeParamBlockLW(const SciRecord& record) {
    return SciSUPP_DecodeParamBlock(record);
}

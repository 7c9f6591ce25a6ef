#include "formats/foreign/scitex/SciSUPP.h"

#include "base/Bytes.h"
#include "base/Text.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr std::size_t intWidth = 6, longWidth = 12, typeAt = 80;
constexpr std::array<std::string_view, 5> typeLetters{"PG", "CT", "LW", "BM", "TX"};

void PutDigit(SciRecord& record, std::size_t& pos, int digit) {
    SciSUPP_PutByte(record, pos, static_cast<std::uint8_t>('0' + digit));
}

bool IsSign(std::uint8_t byte) {
    return byte == '+' || byte == '-';
}

double Resolution(std::uint32_t pixels, double size, std::uint8_t units) {
    return size == 0 ? 120 : pixels * 10.0 / (units == 0 ? size : size * 25.4);
}

} // namespace

// ---- Fields ---------------------------------------------------------------------------------------------

void SciSUPP_PutString(SciRecord& record, std::size_t& pos, std::size_t width, std::string_view text) {
    const std::size_t end = pos + width;
    for (const char c : UpToNul(text).substr(0, width)) {
        if (c < 128 && (StringOp_IsAlpha(c) || StringOp_IsDecimalNum(c)))
            SciSUPP_PutByte(record, pos, static_cast<std::uint8_t>(StringOp_Upper(c)));
    }
    while (pos < end) SciSUPP_PutByte(record, pos, ' ');
}

void SciSUPP_PutZero(SciRecord& record, std::size_t& pos, std::size_t count) {
    for (; count > 0; --count) SciSUPP_PutByte(record, pos, 0);
}

void SciSUPP_PutByte(SciRecord& record, std::size_t& pos, std::uint8_t value) {
    record.at(pos++) = value;
}

void SciSUPP_PutCard(SciRecord& record, std::size_t& pos, std::size_t width, bool negative,
                     std::uint32_t value) {
    record.at(pos) = negative ? '-' : '+';
    for (std::size_t i = width; i-- > 1; value /= 10)
        record.at(pos + i) = static_cast<std::uint8_t>('0' + value % 10);
    pos += width;
}

void SciSUPP_PutInt(SciRecord& record, std::size_t& pos, std::int32_t value) {
    SciSUPP_PutCard(record, pos, intWidth, value < 0,
                    static_cast<std::uint32_t>(std::abs(std::int64_t{value})));
}

void SciSUPP_PutLongInt(SciRecord& record, std::size_t& pos, std::uint32_t value) {
    SciSUPP_PutCard(record, pos, longWidth, false, value);
}

bool SciSUPP_PutReal(SciRecord& record, std::size_t& pos, double value) {
    if (!std::isfinite(value)) return false;
    constexpr double rounding = 5e-9;
    double mantissa = std::abs(value);
    int exponent = 0;
    for (; mantissa >= 1; ++exponent) mantissa /= 10;
    for (; mantissa != 0 && mantissa < 0.1; --exponent) mantissa *= 10;
    mantissa += rounding;
    if (mantissa >= 1) {
        mantissa = 0.1 + rounding;
        ++exponent;
    }
    if (std::abs(exponent) > 99) return false;

    SciSUPP_PutByte(record, pos, value < 0 ? '-' : '+');
    SciSUPP_PutByte(record, pos, '.');
    for (int i = 0; i < 8; ++i) {
        double digit = 0;
        mantissa = std::modf(mantissa * 10, &digit);
        PutDigit(record, pos, static_cast<int>(digit));
    }
    SciSUPP_PutByte(record, pos, 'E');
    SciSUPP_PutCard(record, pos, 3, exponent < 0, static_cast<std::uint32_t>(std::abs(exponent)));
    return true;
}

std::string SciSUPP_GetString(const SciRecord& record, std::size_t pos, std::size_t count) {
    const std::string text(record.begin(), record.end());
    return std::string(UpToNul(std::string_view(text).substr(pos, count)));
}

std::uint8_t SciSUPP_GetByte(const SciRecord& record, std::size_t pos) {
    return record.at(pos);
}

std::uint32_t SciSUPP_GetCard(const SciRecord& record, std::size_t pos, std::size_t width,
                              std::int32_t& sign) {
    sign = record.at(pos) == '-' ? -1 : 1;
    std::uint32_t value = 0;
    for (std::size_t i = 1; i < width && IsSign(record[pos]); ++i)
        value = value * 10 + record.at(pos + i) - '0';
    return value;
}

std::int32_t SciSUPP_GetInt(const SciRecord& record, std::size_t pos) {
    std::int32_t sign = 1;
    const auto value = static_cast<std::int32_t>(SciSUPP_GetCard(record, pos, intWidth, sign));
    return sign * value;
}

std::uint32_t SciSUPP_GetLongInt(const SciRecord& record, std::size_t pos) {
    std::int32_t sign = 1;
    return SciSUPP_GetCard(record, pos, longWidth, sign);
}

double SciSUPP_GetReal(const SciRecord& record, std::size_t pos) {
    if (!IsSign(record.at(pos))) return 0;
    const auto digit = [&](std::size_t i) { return record.at(pos + i) - '0'; };
    double value = 0;
    for (std::size_t i = 9; i >= 2; --i) value = (value + digit(i)) / 10;
    const double factor = record.at(pos + 11) == '-' ? 0.1 : 10;
    for (int times = std::min(10 * digit(12) + digit(13), 99); times > 0; --times) value *= factor;
    return record[pos] == '-' ? -value : value;
}

// ---- Records --------------------------------------------------------------------------------------------

void SciSUPP_CreateFCR(SciRecord& record, std::string_view name, SciFileType type, std::uint32_t length) {
    std::size_t pos = 0;
    SciSUPP_PutString(record, pos, 20, name);
    SciSUPP_PutZero(record, pos, typeAt - pos);
    SciSUPP_PutString(record, pos, 2, typeLetters.at(static_cast<std::size_t>(type)));
    if (length != 0) SciSUPP_PutLongInt(record, pos, length);
    SciSUPP_PutZero(record, pos, record.size() - pos);
}

SciFCR SciSUPP_DecodeFCR(const SciRecord& record) {
    const std::string letters = SciSUPP_GetString(record, typeAt, 2);
    const auto known = std::find(typeLetters.begin(), typeLetters.end() - 1, letters);
    return {SciSUPP_GetString(record, 0, 16),
            letters == "LV" ? SciFileType::LW : static_cast<SciFileType>(known - typeLetters.begin()),
            SciSUPP_GetLongInt(record, typeAt + 2), record[106]};
}

bool SciSUPP_CreateParamBlockCT2(SciRecord& record, const SciImage& image) {
    return SciSUPP_CreateParamBlockLW2(record, image, 0);
}

bool SciSUPP_CreateParamBlockLW2(SciRecord& record, const SciImage& image, std::uint8_t colours) {
    std::uint16_t mask = 0;
    for (const char letter : image.colourNames) {
        const std::size_t bit = SciSUPP_colourLetters.find(StringOp_Upper(letter));
        if (bit != npos) mask |= static_cast<std::uint16_t>(1u << bit);
    }
    record = {0, static_cast<std::uint8_t>(image.channels)};
    StoreNumber(&record[2], mask, ByteOrder::BigEndian);
    std::size_t pos = 4;
    if (!SciSUPP_PutReal(record, pos, image.height / image.resY * 10) ||
        !SciSUPP_PutReal(record, pos, image.width / image.resX * 10)) {
        return false;
    }
    SciSUPP_PutLongInt(record, pos, static_cast<std::uint32_t>(image.height));
    SciSUPP_PutLongInt(record, pos, static_cast<std::uint32_t>(image.width));
    SciSUPP_PutByte(record, pos, colours);
    return true;
}

SciImage SciSUPP_DecodeParamBlockCT2(const SciRecord& record, std::uint8_t& byte56) {
    std::uint8_t byte57 = 0;
    return SciSUPP_DecodeParamBlockLW2(record, byte56, byte57);
}

SciImage SciSUPP_DecodeParamBlockLW2(const SciRecord& record, std::uint8_t& colours, std::uint8_t& byte57) {
    const SciParamBlock block = SciSUPP_DecodeParamBlock(record);
    SciImage image{static_cast<std::int32_t>(block.width), static_cast<std::int32_t>(block.height),
                   block.separations, Resolution(block.width, block.widthUnits, block.units),
                   Resolution(block.height, block.heightUnits, block.units)};
    for (std::size_t bit = 0; bit < SciSUPP_colourLetters.size(); ++bit) {
        if (block.mask >> bit & 1) image.colourNames += SciSUPP_colourLetters[bit];
    }
    colours = block.byte56;
    byte57 = block.byte57;
    return image;
}

bool SciSUPP_CreateParamBlock(SciRecord& record, std::int32_t width, std::int32_t height, SciInks inks,
                              double resolution) {
    std::string names = std::string(inks.cyan ? "C" : "") + (inks.magenta ? "M" : "") +
                        (inks.yellow ? "Y" : "") + (inks.black ? "K" : "");
    if (names.empty()) names = SciSUPP_colourLetters.substr(0, 4);
    return SciSUPP_CreateParamBlockCT2(
        record, {width, height, static_cast<std::int32_t>(names.size()), resolution, resolution, names});
}

bool SciSUPP_CreateParamBlockLW(SciRecord& record, std::int32_t width, std::int32_t height,
                                std::uint8_t colours, double resolution) {
    return SciSUPP_CreateParamBlockLW2(record, {width, height, 4, resolution, resolution, "CMYK"}, colours);
}

SciParamBlock SciSUPP_DecodeParamBlock(const SciRecord& record) {
    return {.units = record[0],
            .separations = record[1],
            .mask = LoadNumber<std::uint16_t>(&record[2], ByteOrder::BigEndian),
            .heightUnits = SciSUPP_GetReal(record, 4),
            .widthUnits = SciSUPP_GetReal(record, 18),
            .height = SciSUPP_GetLongInt(record, 32),
            .width = SciSUPP_GetLongInt(record, 44),
            .byte56 = record[56],
            .byte57 = record[57]};
}

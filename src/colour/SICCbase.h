// What an ICC profile says about itself: its header, its description and a display's white. Nothing here
// converts colours, and nothing is raised.
#pragma once

#include "base/Bytes.h"
#include "base/Text.h"
#include "base/files/BFileIO.h"

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string_view>
#include <variant>

enum SICCbaseError : std::uint8_t { iccNone = 0, iccNoProfile = 1, iccNotOpened = 2 };
extern std::uint8_t SICCbase_error;
void SICCbase_Error(std::uint8_t code, std::string_view text); // explains the error that follows

// Between Color1 and Color15 lie the other numbers of colours.
enum class SICCbaseColorSpace : std::uint8_t {
    Gray = 0,
    RGB = 1,
    Lab = 2,
    CMYK = 3,
    XYZ = 4,
    Color1 = 5,
    Color5 = 9,
    Color15 = 19,
    Unknown = 20
};
enum class SICCbaseClass : std::uint8_t {
    Input = 0,
    Display = 1,
    Output = 2,
    Link = 3,
    ColorSpace = 4,
    Abstract = 5,
    NamedColor = 6,
    Unknown = 7
};
enum class SICCbaseIntent : std::uint8_t {
    Perceptual = 0,
    RelativeColorimetric = 1,
    Saturation = 2,
    AbsoluteColorimetric = 3,
    BlackCompensation = 4, // from here on not those of the standard
    GamutCompression = 5,
    RelativeCompression = 6,
    AbsoluteCompression = 7,
    AbsolutePerceptual = 8,
    AbsoluteLightenerCompression = 9,
    PerceptualCompression = 10,
    RelativeLightness = 11
};

struct SICCbaseProfileInfo {
    SICCbaseColorSpace colorSpace = SICCbaseColorSpace::Unknown;
    SICCbaseColorSpace connectionSpace = SICCbaseColorSpace::Unknown;
    SICCbaseClass profileClass = SICCbaseClass::Unknown;
    SICCbaseIntent intent = SICCbaseIntent::Perceptual;
    std::uint32_t colorSpaceSignature = 0, connectionSpaceSignature = 0;
    std::int64_t created = -1; // seconds since 1970; -1: unknown
};
struct SICCbaseDisplayInfo : SICCbaseProfileInfo {
    double luminance = 0;   // 0: the profile doesn't tell
    double temperature = 0; // of its white, in kelvin
};

bool SICCbase_GetProfileInfo(std::string_view path, SICCbaseProfileInfo& info);
bool SICCbase_GetDisplayProfileInfo(std::string_view path, SICCbaseDisplayInfo& info);
bool SICCbase_GetProfileName(std::string_view path, TextOut name); // FALSE: none, or it doesn't fit

// ---- The steps of those -------------------------------------------------------------------------------

struct SICCbaseHeader { // what is used of it; signatures have their first letter in the highest byte
    std::uint32_t profileClass = 0, colorSpace = 0, connectionSpace = 0, intent = 0;
    std::array<std::uint16_t, 6> created{}; // from the year to the second, UTC
};
bool SICCbase_ReadHeader(BFileIO file, SICCbaseHeader& header); // of either byte order
void SICCbase_ConvertHeader(const SICCbaseHeader& header, SICCbaseProfileInfo& info);

// The readers below follow the process's byte order.
void SICCbase_SetByteOrder(ByteOrder order);
void SICCbase_ResetByteOrder();
void SICCbase_SwapByteOrder(BytesOut field);

struct SICCbaseTag {
    std::uint32_t offset = 0, size = 0;
};
using SICCbaseTagTable = std::map<std::uint32_t, SICCbaseTag>; // by signature
std::optional<SICCbaseTagTable> SICCbase_ReadTagTable(BFileIO file);
bool SICCbase_ReadS15Fixed16Number(BFileIO file, double& value);

double SICCbase_CalcColorTemperature(double x, double y, double z); // of X, Y and Z

// ---- Names and numbers --------------------------------------------------------------------------------

SICCbaseColorSpace SICCbase_SignatureToColorSpace(std::uint32_t signature);
std::uint32_t SICCbase_ColorSpaceToSignature(SICCbaseColorSpace space); // 0: it has none
SICCbaseClass SICCbase_SignatureToProfileClass(std::uint32_t signature);
void SICCbase_ColorSpaceToString(SICCbaseColorSpace space, bool localized, TextOut name);
SICCbaseColorSpace SICCbase_StringToColorSpace(std::string_view name);
bool SICCbase_IsConnectionSpace(SICCbaseColorSpace space);
bool SICCbase_IsSpotColorSpace(SICCbaseColorSpace space);

std::string_view SICCbase_IntentToString(SICCbaseIntent intent);
bool SICCbase_IsStandardIntent(SICCbaseIntent intent);
std::int32_t SICCbase_IntentToCLIntent(SICCbaseIntent intent); // as the colour library numbers them
SICCbaseIntent SICCbase_CLIntentToIntent(std::int32_t number);

// Device links are made by that library, which also knows what their options mean.
enum class SICCbaseLinkType : std::uint8_t { StandardICC = 0, LinkICC = 1, InkControl = 2, InkSaving = 3 };
std::string_view SICCbase_LinkTypeToString(SICCbaseLinkType type);
SICCbaseLinkType SICCbase_StringToLinkType(std::string_view name);

struct SICCbaseLinkOptions {
    struct OfLink {
        std::array<bool, 5> flags{};
        double value = 95;
    };
    struct OfInks {
        std::array<double, 3> values{70, 5, 50};
    };
    std::array<double, 6> values{100, 100, 100, 100, -1, 100};
    SICCbaseLinkType type = SICCbaseLinkType::StandardICC;
    std::variant<std::monostate, OfLink, OfInks> ofType{};
};
void SICCbase_InitLinkOptRec(SICCbaseLinkOptions& options, SICCbaseLinkType type);

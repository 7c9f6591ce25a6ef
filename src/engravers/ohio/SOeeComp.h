// OEE files, the images of Ohio engravers: one channel of bytes, 0 for white, in revolutions of the cylinder.
// Each revolution is compressed on its own and found through a table behind the header.
//
// Nothing is raised but by the operations on headers; the reasons of a failure are left for the caller.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "base/files/FileIO.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

// ---- The header ------------------------------------------------------------------------------------

inline constexpr std::int32_t SOeeComp_identification = -709351;
inline constexpr std::int32_t SOeeComp_headerSize = 512;

struct SOeeHeader {
    struct Identification {
        std::int32_t systemIdField = 0, imageIdField = 0;
    };
    struct {
        std::int32_t fileIdentification = SOeeComp_identification;
        std::int32_t versionOfHeader = 1, lengthOfHeader = SOeeComp_headerSize, creationDate = 0;
        std::int32_t imageEncodingType = 40001, imageOrientation = 1;
        std::int32_t creationProcessOrDevice = 0, creationSystemIdentification = 0;
        std::int32_t height = 0; // pixels of a revolution
        std::int32_t width = 0;  // revolutions
        std::int32_t depth = 8;
        double mmPerPixelHorizontally = 0; // along the axis
        double mmPerPixelVertically = 0;
        double maxDensity = 0, minDensity = 0;
        Text<80> parentImageName;
        std::int32_t parentOffsetX = 0, parentOffsetY = 0, rescreened = 0, densityMapped = 0;
        Text<80> densityMapName;
        Identification imageIdentificationNumber = {3, 3};
        Identification parentIdentificationNumber, densityMapIdentificationNumber,
            referenceIdentificationNumber;
        std::int32_t referenceX = 0, referenceY = 0;
        Identification iconIdentificationNumber;
        std::int32_t packedDataSize = 0; // with the table
        std::int32_t startOfImageData = 0, tagSpace = 0;
    } oee;
    struct {
        double horizOffs = 0, vertOffs = 0;
        std::int32_t orientation = 1;
    } publ;
    std::array<std::uint8_t, 202> reserved = {};
    std::uint16_t checkSum = 0;
};

bool SOeeComp_ReadHeader(FileIO file, SOeeHeader& header);
bool SOeeComp_WriteHeader(FileIO file, const SOeeHeader& header);
std::uint16_t SOeeComp_CreateCheckSum(const SOeeHeader& header);
void SOeeComp_DumpHeader(const SOeeHeader& header, bool afterReading); // when debugging

// ---- Revolutions -----------------------------------------------------------------------------------

using SOeeBytes = std::span<const std::uint8_t>;

// A row of an image as a revolution, or back: complemented, the last pixel first. They must not overlap.
void SOeeComp_TurnRow(SOeeBytes source, std::uint8_t* dest);

constexpr std::size_t SOeeComp_RoomFor(std::size_t pixels) { // of any revolution, compressed
    return 2 * pixels + 1;
}
std::size_t SOeeComp_CompressRev(SOeeBytes source, std::uint8_t* dest); // answers the size

// Whole segments, until there are at least so many pixels. Answers the bytes taken; 0 when either side ends.
std::size_t SOeeComp_DecompressRev(SOeeBytes source, std::size_t count, std::span<std::uint8_t> dest);

// ---- Files -----------------------------------------------------------------------------------------

struct SOeeComp;
void Free(SOeeComp* file) noexcept; // doesn't complete a new one

Owned<SOeeComp> SOeeComp_CreateCompressed(std::string_view name, std::int32_t height, std::int32_t width,
                                          double mmPerPixelHorizontally, double mmPerPixelVertically);
// 0, or -1 from the first failure on. It may be that of earlier revolutions, which waited in a buffer.
int SOeeComp_CompressAndWriteRev(SOeeComp& file, const std::uint8_t* pixels);
int SOeeComp_WriteRev(SOeeComp& file, SOeeBytes compressed);

Owned<SOeeComp> SOeeComp_LoadCompressed(std::string_view name);
const SOeeHeader& SOeeComp_HeaderOf(const SOeeComp& file);
// The pixels from `start` up to, but without, `end`. Reads no byte of another revolution.
bool SOeeComp_DecompressRevClip(SOeeComp& file, std::int32_t revolution, std::uint8_t* dest,
                                std::size_t start, std::size_t end);

// FALSE when a new file has lost anything. Revolutions that were never written are empty.
bool SOeeComp_CloseCompressed(Owned<SOeeComp>& file);

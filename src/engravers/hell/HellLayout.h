// How a Hell shuttle disk is laid out. It has no file system:
//
//     sector 0    the system vector (APV)
//     then        a directory area that nobody uses; the job vector (JV), a sector for each job; the element
//                 block vector (EBV), four entries in a sector
//     clusters    the elements' data, each behind the last; they are free again only when all are
//
// The records here are the disk's own bytes.
#pragma once

#include "base/Text.h"
#include "engravers/hell/HellDevice.h"

#include <optional>
#include <vector>

namespace hell {

// The least significant byte first. It keeps the low bits of what is too large.
template <std::unsigned_integral T> class Stored {
public:
    Stored(std::uint64_t value = 0) { StoreNumber(bytes_, static_cast<T>(value), ByteOrder::LittleEndian); }
    operator T() const { return LoadNumber<T>(bytes_, ByteOrder::LittleEndian); }

private:
    std::uint8_t bytes_[sizeof(T)];
};
using Word = Stored<std::uint16_t>;
using DoubleWord = Stored<std::uint32_t>;
template <std::size_t N> using Bytes = std::array<std::uint8_t, N>;

using JobName = Text<20>;
using ElementName = Text<10>;
inline constexpr std::string_view deletedName = "\xFF"; // such an entry is never used again
inline bool InUse(std::string_view name) {
    return !name.empty() && !name.starts_with(deletedName);
}

struct Date {
    Word day, month, year;
};

// As a new disk has it, but for its sizes.
struct SystemVector {
    Word jobCount, elementCount;
    Word firstJobSector, firstElementSector, firstDataCluster;
    Word allocatedClusters; // where the next element begins
    Word freedClusters, dataClusters;
    Bytes<6> reserved16 = {};
    Word sectorsPerCluster = 32, clustersPerCylinder, cylinders;
    Word reservedWord = 1;
    Text<10> label;
    Word valueA;
    Bytes<202> reserved42 = {};
    Text<20> textB;
    Word valueC;
    Bytes<200> reserved266 = {};
    Word word466 = 0x2529, word468 = 0xADCA, word470 = 0xE994;
    Word directoryStart = 5, directoryCount = 2;
    Word word476 = 0x4333;
    Word geometryCode = 278;
    Text<4> text480 = "DN::";
    Text<10> text484 = "llllllllll";
    Text<4> text494 = "::DN";
    Word word498 = 0x4843, word500 = 0x4333, word502 = 0x3032;
    Text<6> text504 = "CC-DAT";
    Word word510 = 0x007A;
};
static_assert(sizeof(SystemVector) == sectorSize && offsetof(SystemVector, word466) == 466);

// Disks of another shuttle system, whose cylinders are just what the system vector says.
inline constexpr std::string_view foreignLabel = "FOREIGNDSK";

// With orientation 1 the fields of A and B, and the two trailers of the job's elements, stand for each other.
struct JobEntry {
    JobName name; // empty: the slot is free
    Word slot;
    Word size1, size2; // mm
    Word resolution;   // pixels per cm
    Date created;
    Word valueD;
    Word elementCount, firstElement;
    Word valueE;
    Bytes<10> reserved42 = {};
    Word blockHeight, blocksB, blocksA;
    Word reserved58, reserved60;
    Word pixelsA, pixelsB;
    Bytes<6> reserved66 = {};
    Word orientation;
    Text<2> code;
    Bytes<436> reserved76 = {};
};
static_assert(sizeof(JobEntry) == sectorSize && offsetof(JobEntry, orientation) == 72);

inline constexpr std::uint16_t lineworkType = 2, scanType = 9;
inline constexpr std::uint16_t contourSubtype = 3, plainSubtype = 5;
inline constexpr std::uint16_t fourBytePixels = 61440;

struct ElementEntry {
    ElementName name; // empty: never used
    Word sequence, index;
    Word previous, next; // in the job's chain; 0 ends it, although it can be the first
    Word type, blockHeight, subtype;
    Word startCluster; // of the data clusters
    Word clusterCount;
    Word sizeAcross, sizeAlong; // mm
    Word lineCount, pixelsPerLine, pixelFormat;
    Bytes<4> reserved38 = {};
    Word otherTrailer, trailer; // pixels behind each block of lines
    Bytes<14> reserved46 = {};
    Word contourStart; // clusters behind the element's first
    Word contourHigh, contourLow;
    Date created;
    Bytes<8> reserved72 = {};
    std::array<Word, 2> valueF, valueG;
    Word unitsPerPixel, reserved90;
    DoubleWord lastSector; // the end marker's, in the element
    Word resolution;
    Bytes<30> reserved98 = {};
};
static_assert(sizeof(ElementEntry) == 128 && offsetof(ElementEntry, lastSector) == 92);

// Linework begins with this sector. Lines are a word of their runs plus 1, then a word for each run.
struct LineDirectory {
    struct Change {
        DoubleWord firstLine;
        Word sectors;
    };
    Word initialSectors; // of a line; they only grow
    Word one;
    Word count;
    std::array<Change, 84> changes;
    Word unused;
};
static_assert(sizeof(LineDirectory) == sectorSize);
using ColourTable = Bytes<1024>;
inline constexpr std::int64_t colourTableSector = 1, firstLineSector = 4;

inline constexpr Bytes<sectorSize> endMarker = {0, 0x40};
inline constexpr std::int64_t contourRecordSize = 16;

constexpr std::int64_t Covering(std::int64_t amount, std::int64_t unit) {
    return (amount + unit - 1) / unit;
}

// Null when nothing would fit on it. The size is in KiB.
std::optional<SystemVector> NewSystemVector(std::int32_t size, std::string_view label, std::uint16_t jobCount,
                                            std::uint16_t elementCount);
bool IsUsable(const SystemVector& disk); // all below needs that

std::int64_t FirstSector(const SystemVector& disk, const ElementEntry& element);
std::int64_t ContourRecords(const ElementEntry& element);

std::size_t PixelSize(const ElementEntry& scan);
std::int64_t LineSectors(const ElementEntry& scan);
// The sector of each line: none lies across the end of a cylinder.
std::vector<std::int64_t> PlaceLines(const SystemVector& disk, const JobEntry& job, const ElementEntry& scan);
std::int64_t SectorsOfNewScan(const SystemVector& disk, const ElementEntry& scan); // with the end marker

struct TextLinePlace {
    std::int64_t sector, sectors; // in the element
};
TextLinePlace PlaceTextLine(const LineDirectory& directory, std::uint32_t line);

} // namespace hell

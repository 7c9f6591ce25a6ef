// Operations on the pixels of scans.
//
// They work on the channels that both scans have, and where source and target may be one scan they say so.
// Every channel that is written leaves the target's uniChannels. Failures are raised in section "ScanOps" and
// left in ScanOps_error; nothing is changed then.
#pragma once

#include "base/Bytes.h"
#include "image/SScan.h"

#include <cstddef>
#include <cstdint>
#include <span>

void ScanOps_Body();

enum class ScanOpsError : std::uint8_t {
    None = 0,
    NoMask = 1,
    DifferentLengths = 2,
    OnlyOneHasRuns = 3,
    OutsideSource = 4,
    OutsideTarget = 5,
    NoSuchChannel = 6,
    NullScan = 7,
    IllegalRange = 8,
    DifferentDepths = 9
};
extern ScanOpsError ScanOps_error;

// One byte for each channel that the operation visits.
using ChannelValues = std::span<const std::uint8_t>;

// Everybody's scratch buffer: use it, and be done with it before calling anything else.
extern std::uint8_t* ScanOps_tmpBuffer;
extern std::size_t ScanOps_tmpBufferSize;
void ScanOps_SetNeededTmpBufferSize(std::size_t size); // loses what it held

// One white and one black channel of 262144 bytes; never write into them. A longer row needs a buffer of its
// own.
inline constexpr std::size_t ScanOps_plainSize = 262144;
extern const std::uint8_t* ScanOps_whiteBuffer;
extern const std::uint8_t* ScanOps_blackBuffer;
Owned<SScan> ScanOps_WhiteScan();
Owned<SScan> ScanOps_BlackScan();

// Whole scans; source and target may be one.
void ScanOps_Assign(const SScan* source, SScan* target);
void ScanOps_Mirror(const SScan* source, SScan* target);
void ScanOps_MirrorOrCopy(const SScan* source, const ChannelSet& mirrored, SScan* target);
void ScanOps_Invert(SScan* scan);
void ScanOps_InvertAndMirror(SScan* scan);
void ScanOps_FastShrink(const SScan* source, SScan* target, std::size_t factor);  // every nth pixel
void ScanOps_FastEnlarge(const SScan* source, SScan* target, std::size_t factor); // every pixel n times
void ScanOps_Expand1to8(BytesIn bits, BytesOut pixels); // as many as there is room for
void ScanOps_BlackAndWhiteExport(SScan* scan);          // 254 becomes 255, and 1 becomes 0

// A span of pixels. Merge cuts it at the end of the buffers, moves runs into runs and bits into bits.
void ScanOps_Merge(const SScan* source, SScan* target, std::int64_t sourceX, std::int64_t targetX,
                   std::int64_t count);
void ScanOps_TranspMerge(const SScan* source, SScan* target, std::int64_t sourceX, std::int64_t targetX,
                         std::int64_t count, ChannelValues transparency); // 255 leaves the target
void ScanOps_CutMerge(const SScan* source, SScan* target, std::int64_t sourceX, std::int64_t targetX,
                      std::int64_t count, ChannelValues weight, ChannelValues high, ChannelValues low);
void ScanOps_CopyScanPart(const SScan* source, SScan* target, std::int32_t channels, std::int64_t sourceX,
                          std::int64_t targetX, std::int64_t count); // the spans of one scan may overlap
void ScanOps_FillScanPart(SScan* scan, std::int32_t channels, std::int64_t x, std::int64_t count,
                          ChannelValues values);
void ScanOps_AppendRun(SScan* scan, std::size_t length, ChannelValues values);

// Masks.
void ScanOps_SeparationIntoMask(const SScan* scan, SScan* maskScan, ChannelValues high, ChannelValues low);
void ScanOps_MergeMask(const std::uint8_t* a, const std::uint8_t* b, std::size_t count, std::uint8_t* result);

// Tests.
bool ScanOps_IsWhite(const SScan* scan, std::int32_t channel, std::uint8_t threshold);
std::int64_t ScanOps_First0Bit(const SScan* scan, std::int32_t channel, bool fromStart); // -1: all are white

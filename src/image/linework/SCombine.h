// Lays linework over a contone image of lower resolution, line by line from the top:
//
//     for each contone line:
//         while (!SCombine_DataReady(*combiner)) read the next linework line into workLine,
//                                                SCombine_PutScan(combiner, *workLine);
//         read the contone line, SCombine_GetScan(combiner, line);
//
// A contone pixel on an edge of the linework is mixed by coverage. With enlargement, and for linework that
// is a little too low, some lines more are asked for than the linework has. Lines have no runs.
//
// Failures are left in SCombine_error; most are raised in section "SCombine", 100 higher.
#pragma once

#include "base/EnumSet.h"
#include "base/Owned.h"
#include "image/SImage.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

struct SScan;
struct ShrScan;

void SCombine_Body();

enum class SCombineError : std::uint8_t {
    None = 0,
    NotReady = 1, // not raised
    LineworkTooSmall = 2,
    WindowTooLarge = 3,
    LinePending = 4,
    NoHRScan = 5, // not raised
    TransparencyWithHR = 6,
    EnlargementWithHR = 8,
    NullCombiner = 9
};
extern SCombineError SCombine_error;

enum class SCombineFlag : std::uint8_t {
    BackgroundTransparent = 0, // colours that equal colour 0
    WhiteTransparent = 1,      // 255, channel by channel
    Enlarge = 2,               // nearly white colours spread into their surroundings
    HighResolution = 3,        // see SCombine_GetHRScanRef
    KeepFourthChannel = 4,     // it isn't mixed at edges
    KeepContone = 5            // with HighResolution: the contone line stays as it is
};
using SCombineFlags = EnumSet<SCombineFlag>;

struct SCombineParams {
    std::int32_t lwWidth = 0;
    std::int32_t lwHeight = 0;
    std::int32_t ctResolution = 0; // lines per cm
    std::int32_t ctWidth = 0;
    std::int32_t ctHeight = 0;
    std::int32_t outChannels = 0;
    std::size_t colourCount = 0;
    std::size_t tableChannels = 0;
    SCombineFlags flags = {};
    std::uint16_t channelMask = 0; // channels that aren't mixed at edges
};

struct SCombine;
void Free(SCombine* combiner) noexcept;

// Null on failure. The work line belongs to the combiner.
Owned<SCombine> SCombine_Create(const SCombineParams& params, const SImageLUT& colours, SScan*& workLine);
// Enlarges the colours near this one (per cent of ink, below 5); none when the first value is negative.
Owned<SCombine> SCombine_CreateEnl(const SCombineParams& params, const SImageLUT& colours,
                                   std::span<const double> enlargementColour, SScan*& workLine);
void SCombine_Destroy(Owned<SCombine>& combiner);

// Is the linework resampled? Else it is cut or padded by what it has more than a whole multiple.
bool SCombine_Scales(const SCombine& combiner, std::int32_t& dx, std::int32_t& dy);

void SCombine_SetTransparency(SCombine& combiner, std::int32_t transparency); // 0 to 255
void SCombine_SetAAClip(SCombine& combiner, std::int32_t percent);            // a curve for channel 3's edges
void SCombine_SetAAClipGrada(SCombine& combiner, std::span<const std::uint32_t> table); // for all channels
void SCombine_SetAANumClip(SCombine& combiner, std::int32_t percent); // little coverage is none, much is all
void SCombine_DefineEnlargements(SCombine& combiner, std::string_view text); // 1/100 mm for each channel

void SCombine_PutScan(SCombine* combiner, SScan& lwLine); // may change it
bool SCombine_DataReady(SCombine& combiner);
void SCombine_GetScan(SCombine* combiner, SScan& ctLine);
// The exact shapes of the line just combined, in the combiner's own scan; once for each line, else null.
ShrScan* SCombine_GetHRScanRef(SCombine* combiner);

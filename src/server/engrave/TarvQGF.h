// The engraving data of one pass over an area: each QGF line becomes the bytes that one beam engraves in one
// rotation. Levels, repeats around and along the cylinder, helix compensation and the lines that other beams
// engrave again happen here.
//
// A reader is made for each pass and only moves on. For each rotation: SkipPending, then ReadScan for the
// reading beams in order, then ReadRepeatedScan for the others. "Laser off" is what a beam's levels turn into
// 0.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "board/TarvInterface.h"
#include "server/ruz/FLNTF.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

struct FVmessage;
struct InputStream;
struct SScan;

struct TarvQGF;
void Free(TarvQGF* qgf) noexcept;

// Data come from outside: lines, sizes, repeats, advance and resolution must be positive and fit together.
// With a copy name, what is read can be opened once more as that file.
Owned<TarvQGF> TarvQGF_Open(Owned<InputStream> stream, std::string_view copyName, Owned<FVmessage>& message);
Owned<TarvQGF> TarvQGF_OpenFile(std::string_view name, bool mirrored, Owned<FVmessage>& message);
void TarvQGF_Close(Owned<TarvQGF>& qgf); // the data connection of a job stays open

// Data.
bool TarvQGF_IsBilevel(const TarvQGF* qgf);
bool TarvQGF_IsInverse(const TarvQGF* qgf);
std::int32_t TarvQGF_AxialPixel(const TarvQGF* qgf);         // tracks, with repeats and shear
std::int32_t TarvQGF_CircumferencePixel(const TarvQGF* qgf); // bytes of a line, with repeats
double TarvQGF_AxialAdvance(const TarvQGF* qgf);             // micrometres for each track
double TarvQGF_AxialPosition(const TarvQGF* qgf);
double TarvQGF_CircumferencePosition(const TarvQGF* qgf);
double TarvQGF_FocusOffset(const TarvQGF* qgf);
double TarvQGF_LaserIntensityFactor(const TarvQGF* qgf);
void TarvQGF_GetResolution(const TarvQGF* qgf, double& axial, double& circumference); // lines per cm
void TarvQGF_GetName(const TarvQGF* qgf, TextOut name);

// Settings, before the first line.
void TarvQGF_SetInverse(TarvQGF* qgf, bool notInverse); // the job's flag; greyscale data turn it round
void TarvQGF_SetLUT(TarvQGF* qgf, std::size_t beam, const FLNTFLut& lut); // levels are limited to 0..255
bool TarvQGF_SetShear(TarvQGF* qgf, std::int32_t lines, bool randomize, Owned<FVmessage>& message);

struct TarvTrackRepeat {
    std::int32_t trackRepeat = 0;
    std::int32_t repeatIndex = 0;
    std::int32_t beamCount = 0;
    std::int32_t readingBeams = 0;
    std::array<double, TarvNumBeams> positions = {};         // micrometres from the first beam
    std::array<std::int32_t, TarvNumBeams> beamMapping = {}; // slots, for messages
};
bool TarvQGF_SetTrackRepeat(TarvQGF* qgf, const TarvTrackRepeat& repeat, Owned<FVmessage>& message);
std::int32_t TarvQGF_RepeatDelay(const TarvQGF* qgf); // tracks until the last beam has engraved a line again

// Lines. Behind the data they are laser off.
bool TarvQGF_ReadScan(TarvQGF* qgf, std::size_t beam, SScan* scan, Owned<FVmessage>& message);
bool TarvQGF_ReadRepeatedScan(TarvQGF* qgf, std::size_t beam, SScan* scan, Owned<FVmessage>& message);

// Lines from here on that are laser off for every beam, without taking them; FALSE when there are none.
bool TarvQGF_SkipPending(TarvQGF* qgf, std::int32_t& count);
bool TarvQGF_SkipScans(TarvQGF* qgf, std::int32_t count, Owned<FVmessage>& message);

bool TarvQGF_IsLaserOff(const TarvQGF* qgf, std::uint8_t value, std::size_t beam);
std::uint8_t TarvQGF_LaserOffColor(const TarvQGF* qgf); // 0 or 255

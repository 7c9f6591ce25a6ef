// QLF files: linework of up to 256 colours of up to 16 channels, in runs, with a directory of its lines.
//
// Line 0 is the bottom line. Lines are written from the top down and read in any order. Failures are raised
// in section "SQLF" and left in SQLF_qlfError.
#pragma once

#include "base/Owned.h"
#include "image/ChannelSet.h"
#include "image/SHypCol.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

enum class SQLFError : std::uint8_t {
    None = 0,
    CannotAccess = 1, // open, create or write
    WrongMagic = 2,
    WrongVersion = 3,
    Inconsistent = 4, // also: more than the format can hold
    NoSuchColour = 5,
    LinesMissing = 6
};
extern SQLFError SQLF_qlfError;

inline constexpr std::int32_t SQLF_mostLines = 4095999;
inline constexpr std::int32_t SQLF_mostChannels = 16;
inline constexpr std::size_t SQLF_mostRuns = 65535; // of a line
inline constexpr std::int32_t SQLF_largestWidth = 255 * SQLF_mostRuns;

struct SQLFRun { // as files store it
    std::uint8_t index;
    std::uint8_t length; // 1 to 255
    bool operator==(const SQLFRun&) const = default;
};

struct SQLFInfo {
    std::int32_t width = 0;
    std::int32_t lines = 0;
    std::size_t colours = 0;
    std::size_t channels = 0;
};

struct SQLF;
void Free(SQLF* file) noexcept; // closes it, and tells of no failure

// A line that was never written repeats the one above it. Other faults of the directory are raised, but the
// file opens.
Owned<SQLF> SQLF_Open(std::string_view name, SQLFInfo& info);
Owned<SQLF> SQLF_Create(std::string_view name, std::int32_t width, std::int32_t lines, std::int32_t channels);
// Also stores the changed colours of a file that was only opened, unless another has taken its place.
void SQLF_Close(Owned<SQLF>& file);

void SQLF_GetLineRes(const SQLF& file, double& x, double& y); // lines per cm
void SQLF_PutLineRes(SQLF& file, double x, double y);
void SQLF_MatchColor(const SQLF& file, std::size_t index, SHypColPixel& colour);
void SQLF_DefineColor(SQLF& file, std::size_t index, const SHypColPixel& colour);

std::size_t SQLF_GetRunCount(const SQLF& file, std::int32_t y);
std::size_t SQLF_GetMaxRuns(const SQLF& file);
// They add up to the width and last until the next read; none when the line is damaged.
std::span<const SQLFRun> SQLF_GetRuns(SQLF& file, std::int32_t y);
// take(run, from) for what the runs have of a span, with positions counted from its start.
template <class Take>
void SQLF_ForEachRun(std::span<const SQLFRun> runs, std::int32_t x, std::int32_t count, Take take) {
    std::int32_t end = -x;
    for (const SQLFRun& run : runs) {
        const std::int32_t from = std::max(end, 0);
        if (from >= count) return;
        end += run.length;
        if (end <= from) continue;
        take(SQLFRun{run.index, static_cast<std::uint8_t>(std::min(end, count) - from)},
             static_cast<std::size_t>(from));
    }
}
// All channels of each pixel side by side.
void SQLF_GetScan(SQLF& file, std::int32_t x, std::int32_t y, std::int32_t count,
                  std::span<std::uint8_t> pixels);
// One array for each channel of the set; for an empty set one of indices.
void SQLF_GetScans(SQLF& file, std::int32_t x, std::int32_t y, std::int32_t count, const ChannelSet& set,
                   std::span<std::uint8_t* const> arrays);

void SQLF_PutRuns(SQLF& file, std::span<const SQLFRun> runs); // the next line

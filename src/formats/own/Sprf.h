// Images one below the other, read from the top as one image of one channel.
//
// Each member has a place of some length. One that is shorter is followed by the next at once; one that is
// longer overlaps the next, and the darker pixel wins. The first member gives the width.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

struct SScan;

struct SprfEntry {
    std::string name;
    double length = 0; // mm from its top to the next one's
};
inline constexpr std::size_t Sprf_mostMembers = 32;

struct Sprf;
void Free(Sprf* stack) noexcept;

// Members with several channels give this one. On failure null; a member that is to blame is named for the
// error that the caller raises.
Owned<Sprf> Sprf_Open(std::int32_t channel, std::span<const SprfEntry> list, std::int32_t& width,
                      std::int32_t& height, double& linesCMx, double& linesCMy);
void Sprf_Close(Owned<Sprf>& stack);

std::int32_t Sprf_HoriRes(const Sprf* stack);
std::int32_t Sprf_VertRes(const Sprf* stack);

// FALSE behind the last row, and from where a member is damaged or gone.
bool Sprf_ReadScan(Sprf* stack, SScan* scan); // into its first channel
bool Sprf_SkipScan(Sprf* stack);
bool Sprf_Damaged(const Sprf* stack); // which of the two it was

// Computes a black channel from cyan, magenta and yellow, by the site's table "sprnBLCK.SET" or a gradation.
//
// 255 is no ink. The table is looked for along YOLTENV, once for the whole process; a missing one is raised,
// and black is then the strongest ink itself.
#pragma once

#include "base/Owned.h"
#include "colour/SGrads.h"

#include <cstdint>

struct SScan;

struct SKey;
void Free(SKey* generator) noexcept;

Owned<SKey> SKey_Create();
void SKey_Destroy(Owned<SKey>& generator);

// From the first three channels of a line into one of the other line's, when it has the room.
void SKey_Key(SKey* generator, const SScan& input, SScan& output, std::int32_t channel);

// In place of the table; x and y are amounts of ink. Null: the table again.
enum class SKeyGradation : bool { Standard = false, Neutral = true }; // Standard: close to the table
Owned<SGrads> SKey_GetGradation(SKeyGradation kind);
void SKey_PutGradation(SKey* generator, const SGrads* gradation);
std::uint8_t SKey_Sample(SGrads* gradation, std::int32_t cyan, std::int32_t magenta, std::int32_t yellow,
                         std::int32_t& least); // at the least of the three

// Scales values down to a coarse range with noise in place of the steps that this would show.
//
// The noise is the same for every new ditherer.
#pragma once

#include "base/Owned.h"

#include <cstdint>

struct SNoisDit;
void Free(SNoisDit* ditherer) noexcept;

// From 0 to inMax, to 0 to outMax.
enum class SNoisDitNoise : bool { Symmetric = false, Positive = true };
Owned<SNoisDit> SNoisDit_Create(std::int32_t inMax, std::int32_t outMax, SNoisDitNoise noise);
std::int32_t SNoisDit_ScaleAndDither(SNoisDit& ditherer, std::int32_t value);

// The same with an average that is exact: rounded up as often as the fraction says.
Owned<SNoisDit> SNoisDit_CreateExact(std::int32_t inMax, std::int32_t outMax);
std::uint32_t SNoisDit_ScaleAndDitherExact(SNoisDit& ditherer, std::uint32_t value);

void SNoisDit_Destroy(Owned<SNoisDit>& ditherer);

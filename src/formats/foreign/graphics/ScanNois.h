// Adds noise to continuous-tone scans. The values are drawn once, from the program's generator, and repeat.
#pragma once

#include "base/Owned.h"
#include "image/SScan.h"

struct ScanNois;
void Free(ScanNois* noise) noexcept;

enum class ScanNoisKind : bool { Uniform = false, Gaussian = true };

// The amplitude is the width of the noise, or six deviations, in percent of the bytes' range.
Owned<ScanNois> ScanNois_Create(ScanNoisKind kind, double amplitude);
void ScanNois_Destroy(Owned<ScanNois>& noise);

void ScanNois_AddNoise(ScanNois* noise, SScan* scan,
                       const ChannelSet& channels); // 1-bit scans stay as they are

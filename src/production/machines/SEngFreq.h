// May an MDC laser engrave a cylinder at 70 kHz, or must it take 35? That depends on the screen, on the speed
// of the drum, and on the power that the darkest area asks for. The limits stand in Laserstar-Frequency.cfg,
// which is read once. Nothing is raised.
#pragma once

#include "base/FunctionRef.h"
#include "engravers/mdc/SMDClay.h"
#include "raster/VBasis.h"
#include "screening/engraver/SMstScr.h"

void SEngFreq_Init();

// The layout at exactly this size, in one channel; 0 is the full tone.
using SEngFreqInput = FunctionRef<Owned<VFilter>(std::int32_t width, std::int32_t height)>;

// For a page in centimetres. A gradation or a layout that can't be read gives 35 kHz, the safe side.
SMDClayFrequency SEngFreq_GetLaserFrequency(bool seamless, SEngFreqInput createInput, double width,
                                            double height, const SMstScrScreen& screen,
                                            const SMDClayParams& params);

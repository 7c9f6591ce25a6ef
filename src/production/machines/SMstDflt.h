// The site's elongations of master screens, by engraving frequency and ruling. They stand in
// Laserstar-Elongation.cfg, which is read once. Nothing is raised; with DEBUG a faulty table is reported.
#pragma once

#include "engravers/mdc/SMDClay.h"
#include "screening/engraver/SMstScr.h"

void SMstDflt_Init();

// Between two rulings, and below the first, on their straight line. FALSE, and 0, above the last one.
bool SMstDflt_GetElongation(SMDClayFrequency frequency, double& elongation, const SMstScrScreen& screen);

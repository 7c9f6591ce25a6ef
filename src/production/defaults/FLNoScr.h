// Continuous tone: data that are engraved without a screen.
#pragma once

#include "containers/tables/SIdPool.h"

#include <string>

struct FLNoScrDescriptor {
    double resolutionX = 200; // lines per centimetre
    double resolutionY = 200;
    std::string gradation; // may be empty
};

bool FLNoScr_EqualDescriptions(const FLNoScrDescriptor& a, const FLNoScrDescriptor& b);
void FLNoScr_Parse(FLNoScrDescriptor& descriptor);
void FLNoScr_Generate(SIdPoolId key, const FLNoScrDescriptor& descriptor);

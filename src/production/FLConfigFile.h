// All that reziz.cfg holds, for the module's own sources.
#pragma once

#include "containers/text/SDataIOFields.h"
#include "production/FLConfig.h"

struct FLConfigFile {
    std::int32_t version = 0;
    FLConfigSettings settings;
    std::array<FLBeamShift, FLConfig_maxBeams> beamShifts{}; // first those of one beam
    FLOrderTableDef orderTable{{{{FLOrderColumn::Name, true}, {FLOrderColumn::Description, false}}}, 2};
    bool opaqueWhiteModeRead = false; // the old form of that key counts no more
};
inline constexpr std::int32_t FLConfig_version = 73;

void FLConfig_Fields(SDataIOFields& fields, FLConfigFile& file);

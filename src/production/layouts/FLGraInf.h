// What a print layout knows beyond its page: how each channel is engraved, and how the one-up is repeated.
//
// Failures are thrown in section "FLGraInf" (FLExcept).
#pragma once

#include "production/defaults/FLScreen.h"
#include "production/layouts/FLAddInfValues.h"
#include "production/layouts/SOutline2.h"
#include "production/machines/FLEngCls.h"

#include <optional>
#include <vector>

struct LDpages;

inline constexpr std::uint32_t FLGraInf_maxChannels = 128;

struct FLGraInfChannel : FLEngravingPositions {
    FLEngClassRef engineClass;
    FLScreen screen = FLScreen_Create(true); // has the name of the separation
    SOutline2Parameter outline;
};

struct FLGraInfRepeatValues {
    Text<128> oneup;
    std::int32_t copiesX = 1, copiesY = 1;
    double scaleX = 1, scaleY = 1;
    double shiftX = 0, shiftY = 0;
    double distanceX = 0, distanceY = 0;
    double leftMargin = 0, rightMargin = 0, topMargin = 0, bottomMargin = 0;
    std::int32_t autoModeX = 0, autoModeY = 0;
    bool autoCalcCopiesX = true, autoCalcCopiesY = true;
    bool manualEdit = false;
    bool operator==(const FLGraInfRepeatValues&) const = default;
};

struct FLGraInf {
    std::vector<FLGraInfChannel> channels;
    std::optional<FLGraInfRepeatValues> repeatValues;
};

// With the default class of the one-up version, and its default screen: the customer's, or the built-in one.
FLGraInf FLGraInf_Create(const LDpages& page, FLPrintingMethod method, FLOneupVersion version);
FLGraInfChannel FLGraInf_CreateChannel(const LDpages& page, std::uint32_t index, FLPrintingMethod method,
                                       FLOneupVersion version, bool customerScreen);
void FLGraInf_PageModified(FLGraInf& info, const LDpages& page); // takes its channels and their names

// A channel that it doesn't have is thrown: null then, and nothing is set.
FLGraInfChannel* FLGraInf_GetChannelRef(FLGraInf& info, std::uint32_t channel);
const FLGraInfChannel* FLGraInf_GetChannelRef(const FLGraInf& info, std::uint32_t channel);
void FLGraInf_SetScreen(FLGraInf& info, std::uint32_t channel, FLScreen screen);
void FLGraInf_SetEngineClassID(FLGraInf& info, std::uint32_t channel,
                               const FLEngClassRef& id); // and its screen type

bool FLGraInf_GradationUsed(const FLGraInf& info, std::string_view name);
void FLGraInf_SetResolution(FLGraInf& info); // always throws

// Reading fits each channel to the site's engine classes.
void FLGraInf_Parse2(FLGraInf& info);
void FLGraInf_Generate2(SIdPoolId key, const FLGraInf& info);

// A part's own screens, for those channels of the page in which it isn't engraved with the layout's.
#pragma once

#include "production/defaults/FLScreen.h"
#include "production/layouts/FLGraSep.h"

#include <map>
#include <optional>
#include <span>

struct FLAddInf;
struct LDpages;

struct FLPartAddn {
    std::uint32_t pageChannels = 0; // screens from there on don't count
    std::map<std::uint32_t, FLScreen> screens;
};

constexpr bool FLPartAddn_IsLegalChannel(std::uint32_t channel) {
    return channel < 128;
}

FLPartAddn FLPartAddn_Create(const LDpages& page);
FLPartAddn* FLPartAddn_Of(LDparts& part); // its add-on, or null
const FLPartAddn* FLPartAddn_Of(const LDparts& part);

bool FLPartAddn_HasScreen(const FLPartAddn* addon);
bool FLPartAddn_EqualScreens(const FLPartAddn& a, const FLPartAddn& b);
bool FLPartAddn_GradationUsed(const FLPartAddn& addon, std::string_view name);

const FLScreen* FLPartAddn_GetScreenRef(const FLPartAddn& addon, std::uint32_t channel);
void FLPartAddn_SetScreen(FLPartAddn& addon, std::uint32_t channel, std::optional<FLScreen> screen);

// For each new channel the old one whose screen moves there.
void FLPartAddn_SetPageChannels(FLPartAddn& addon, std::span<const std::uint32_t> map);

// The layout's screen for a channel that the part feeds; on a cylinder that of the separation in which it
// lies. TRUE for a halftone screen, as only those can be varied.
bool FLPartAddn_GetDefaultScreen(const LDparts& part, std::uint32_t channel, const FLAddInf* info,
                                 const std::optional<FLGraSep>& separation, const FLScreen*& screen,
                                 SHlfScrSetDescriptor& descriptor);
void FLPartAddn_SetAllDefaultScreens(FLPartAddn& addon, const LDparts& part, const FLAddInf* info);

// Its screens take from the layout's what must agree in one pass: the resolution, and whether it is 3D.
void FLPartAddn_AdoptAllScreens(FLPartAddn& addon, const LDparts& part, const FLAddInf* info,
                                const std::optional<FLGraSep>& separation);

void FLPartAddn_Parse(FLPartAddn& addon);
void FLPartAddn_Generate(SIdPoolId key, const FLPartAddn& addon);

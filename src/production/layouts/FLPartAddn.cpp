#include "production/layouts/FLPartAddn.h"

#include "containers/text/SDataIOFields.h"
#include "image/Smuxchan.h"
#include "production/layouts/FLDpages.h"

#include <algorithm>

namespace {

auto ScreensInUse(const FLPartAddn& addon) {
    return std::pair(addon.screens.begin(), addon.screens.lower_bound(addon.pageChannels));
}

void Adopt(FLScreen& screen, const SHlfScrSetDescriptor& layouts) {
    SHlfScrSetDescriptor own;
    if (!FLScreen_GetHalftoneSetValues(screen, own)) return;
    own.resolution = layouts.resolution;
    own.seamless = SHlfScrSeamless::No;
    if (own.engrave3D != layouts.engrave3D) {
        own.dontRaster = layouts.dontRaster;
        own.threshold = layouts.threshold;
        own.engrave3D = layouts.engrave3D;
        own.description3D = layouts.description3D;
    }
    FLScreen_SetHalftoneSetValues(screen, own);
}

void ReadScreen(FLPartAddn& addon) {
    std::int32_t channel = -1;
    std::optional<FLScreen> screen;
    SDataIO_ReadSub([&](SIdPoolId field) {
        if (!FLScreen_KnownID(field))
            return SDataIO_ReadField(field, [&](SDataIOFields& io) { io("CHANNEL", channel); });
        if (!screen) screen = FLScreen_Create(true);
        FLScreen_Parse(*screen, field);
    });
    if (screen) FLPartAddn_SetScreen(addon, static_cast<std::uint32_t>(channel), std::move(screen));
}

void Fields(SDataIOFields& io, FLPartAddn& addon) {
    if (auto count = static_cast<std::int32_t>(addon.pageChannels); io("PAGECHANNELS", count))
        addon.pageChannels = static_cast<std::uint32_t>(std::clamp(count, 0, 128));
    if (io.reads("SCREEN")) ReadScreen(addon);
    if (!io.writing()) return;
    for (auto [entry, end] = ScreensInUse(addon); entry != end; ++entry) {
        io("SCREEN", [&own = *entry](SDataIOFields& inner) {
            inner("CHANNEL", std::uint32_t{own.first});
            FLScreen_Generate(own.second, false);
        });
    }
}

} // namespace

FLPartAddn FLPartAddn_Create(const LDpages& page) {
    return {FLDpages_ChannelCount(page), {}};
}

FLPartAddn* FLPartAddn_Of(LDparts& part) {
    return std::any_cast<FLPartAddn>(&part.addon);
}

const FLPartAddn* FLPartAddn_Of(const LDparts& part) {
    return std::any_cast<FLPartAddn>(&part.addon);
}

bool FLPartAddn_HasScreen(const FLPartAddn* addon) {
    return addon && !addon->screens.empty() && addon->screens.begin()->first < addon->pageChannels;
}

bool FLPartAddn_EqualScreens(const FLPartAddn& a, const FLPartAddn& b) {
    const auto [aFirst, aEnd] = ScreensInUse(a);
    const auto [bFirst, bEnd] = ScreensInUse(b);
    return a.pageChannels == b.pageChannels &&
           std::equal(aFirst, aEnd, bFirst, bEnd, [](const auto& x, const auto& y) {
               return x.first == y.first && FLScreen_EqualScreens(x.second, y.second);
           });
}

bool FLPartAddn_GradationUsed(const FLPartAddn& addon, std::string_view name) {
    const auto [first, end] = ScreensInUse(addon);
    return std::any_of(first, end,
                       [&](const auto& entry) { return FLScreen_GradationUsed(entry.second, name); });
}

const FLScreen* FLPartAddn_GetScreenRef(const FLPartAddn& addon, std::uint32_t channel) {
    const auto found = addon.screens.find(channel);
    return found == addon.screens.end() ? nullptr : &found->second;
}

void FLPartAddn_SetScreen(FLPartAddn& addon, std::uint32_t channel, std::optional<FLScreen> screen) {
    if (!screen) {
        addon.screens.erase(channel);
    } else if (FLPartAddn_IsLegalChannel(channel)) {
        addon.screens[channel] = std::move(*screen);
    }
}

void FLPartAddn_SetPageChannels(FLPartAddn& addon, std::span<const std::uint32_t> map) {
    std::map<std::uint32_t, FLScreen> old = std::exchange(addon.screens, {});
    addon.pageChannels = static_cast<std::uint32_t>(std::min<std::size_t>(map.size(), 128));
    for (std::uint32_t i = 0; i < addon.pageChannels; ++i)
        if (auto moved = old.extract(map[i])) addon.screens[i] = std::move(moved.mapped());
}

bool FLPartAddn_GetDefaultScreen(const LDparts& part, std::uint32_t channel, const FLAddInf* info,
                                 const std::optional<FLGraSep>& separation, const FLScreen*& screen,
                                 SHlfScrSetDescriptor& descriptor) {
    screen = nullptr;
    if (!info || !FLPartAddn_IsLegalChannel(channel)) return false;
    const std::uint32_t source = part.channelMap[channel];
    if (!FLPartAddn_IsLegalChannel(source) && source != Smuxchan_key) return false;
    screen = FLAddInf_IsPrintLayout(info) ? FLAddInf_GetScreenRef(info, channel)
                                          : FLAddInf_GetSeparationScreenRef(info, separation);
    return screen && FLScreen_GetHalftoneSetValues(*screen, descriptor);
}

void FLPartAddn_SetAllDefaultScreens(FLPartAddn& addon, const LDparts& part, const FLAddInf* info) {
    for (std::uint32_t channel = 0; channel < addon.pageChannels; ++channel) {
        addon.screens.erase(channel);
        const FLScreen* layouts = nullptr;
        if (SHlfScrSetDescriptor set; FLPartAddn_GetDefaultScreen(part, channel, info, {}, layouts, set))
            Adopt(addon.screens[channel] = *layouts, set);
    }
}

void FLPartAddn_AdoptAllScreens(FLPartAddn& addon, const LDparts& part, const FLAddInf* info,
                                const std::optional<FLGraSep>& separation) {
    addon.pageChannels = FLAddInf_IsPrintLayout(info) ? FLAddInf_NumberOfChannels(info) : 1;
    addon.screens.erase(addon.screens.lower_bound(addon.pageChannels), addon.screens.end());
    for (std::uint32_t channel = 0; channel < addon.pageChannels; ++channel) {
        const FLScreen* layouts = nullptr;
        SHlfScrSetDescriptor set;
        if (!FLPartAddn_GetDefaultScreen(part, channel, info, separation, layouts, set)) {
            addon.screens.erase(channel);
            continue;
        }
        FLScreen& own = addon.screens.try_emplace(channel, *layouts).first->second;
        FLScreen_SetName(own, layouts->name);
        Adopt(own, set);
    }
}

void FLPartAddn_Parse(FLPartAddn& addon) {
    SDataIO_Parse(addon = {}, Fields);
}

void FLPartAddn_Generate(SIdPoolId key, const FLPartAddn& addon) {
    SDataIO_Generate(key, addon, Fields);
}

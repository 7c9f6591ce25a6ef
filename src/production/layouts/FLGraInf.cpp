#include "production/layouts/FLGraInf.h"

#include "base/texts/SPrintf.h"
#include "containers/text/SDataIOFields.h"
#include "production/FLDirs.h"
#include "production/FLExcept.h"
#include "production/FLInfosO.h"
#include "production/layouts/FLDpages.h"

#include <algorithm>

namespace {

void Throw(std::string_view text) {
    FLExcept_Throw("FLGraInf", 2, text);
}

double LinesMechanical(const LDpages& page, FLOneupVersion version) {
    if (version != FLOneupVersion::Both) return FLDpages_GetResolution(page).y;
    std::string order;
    FLPrintLayoutNumber number;
    return FLDirs_SplitPrintLayoutName(page.fileName, order, number) ? FLInfosO_LinesCMMechanical(order)
                                                                     : 200;
}

std::string_view NameFor(const SColSepaChannel& separation) {
    return separation.kind == SColSepaKind::Black ? "Black" : separation.name.view();
}

bool IsNamedAfter(const FLGraInfChannel& channel, const SColSepaChannel& separation) {
    const auto& own = channel.screen.name; // which may be cut
    return own == NameFor(separation).substr(0, own.capacity) ||
           own == separation.name.view().substr(0, own.capacity);
}

void RepeatFields(SDataIOFields& io, FLGraInfRepeatValues& values) {
    io("ONEUP", values.oneup);
    io("COPIESX", values.copiesX);
    io("COPIESY", values.copiesY);
    io("SCALEX", values.scaleX);
    io("SCALEY", values.scaleY);
    io("SHIFTX", values.shiftX);
    io("SHIFTY", values.shiftY);
    io("DISTANCEX", values.distanceX);
    io("DISTANCEY", values.distanceY);
    io("TOPMARGIN", values.topMargin);
    io("BOTTOMMARGIN", values.bottomMargin);
    io("LEFTMARGIN", values.leftMargin);
    io("RIGHTMARGIN", values.rightMargin);
    io("AUTOMODEX", values.autoModeX);
    io("AUTOMODEY", values.autoModeY);
    io("AUTOCALCCOPIESX", values.autoCalcCopiesX);
    io("AUTOCALCCOPIESY", values.autoCalcCopiesY);
    io("MANUALEDIT", values.manualEdit);
}

void SeparationFields(SDataIOFields& io, FLGraInfChannel& channel) {
    io("ENGINECLASSID", channel.engineClass, FLEngCls_ParseEngineClassID, FLEngCls_GenerateEngineClassID);
    FLScreen_Fields(io, channel.screen);
    FLAddInf_PositionFields(io, channel);
    io("OUTLINE", channel.outline, SOutline2_Parse, SOutline2_Generate);
}

void ReadSeparation(FLGraInfChannel& channel) {
    SDataIO_Parse(channel, SeparationFields);
    if (!FLEngCls_Known(channel.engineClass)) return;
    if (FLEngCls_DefaultConfiguration()) {
        channel.engineClass.reset();
        channel.engravingShift = channel.passPosition = FLAddInf_notSet;
        FLScreen_SetScreenType(channel.screen, FLScreenType::Halftone);
    } else {
        FLScreen_SetScreenType(channel.screen, FLEngCls_GetScreenType(channel.engineClass));
    }
    if (FLEngCls_GetOneupVersion(channel.engineClass) != FLOneupVersion::HighResolution) channel.outline = {};
}

// The short form, which is all that sites with nothing but our own laser need: only the set.
bool HasShortForm(const FLGraInfChannel& channel) {
    return FLEngCls_DefaultConfiguration() && !FLAddInf_IsSet(channel.engravingShift) &&
           !FLAddInf_IsSet(channel.passPosition) && SOutline2_IsNull(channel.outline) &&
           channel.screen.type == FLScreenType::Halftone && !channel.screen.halftone.empty();
}

void ReadShortForm(FLGraInfChannel& channel) {
    channel.screen.type = FLScreenType::Halftone;
    SHlfScr_Parse(channel.screen.halftone);
    channel.screen.name = channel.screen.halftone.descriptor.name;
}

void Fields(SDataIOFields& io, FLGraInf& info) {
    if (io.writing()) {
        for (FLGraInfChannel& channel : info.channels) {
            if (HasShortForm(channel)) {
                FLScreen_Generate(channel.screen, true);
            } else {
                io("SEPARATION", channel, SeparationFields);
            }
        }
    } else if (const bool shortForm = io.reads("CHANNEL"); shortForm || io.reads("SEPARATION")) {
        if (info.channels.size() >= FLGraInf_maxChannels) return SDataIO_ParseError("too many channels");
        (shortForm ? ReadShortForm : ReadSeparation)(info.channels.emplace_back());
    }
    io.each("REPEATVALUES", info.repeatValues, RepeatFields);
}

} // namespace

FLGraInf FLGraInf_Create(const LDpages& page, FLPrintingMethod method, FLOneupVersion version) {
    FLGraInf info;
    for (std::uint32_t i = 0; i < FLDpages_ChannelCount(page); ++i)
        info.channels.push_back(FLGraInf_CreateChannel(page, i, method, version, true));
    return info;
}

FLGraInfChannel FLGraInf_CreateChannel(const LDpages& page, std::uint32_t index, FLPrintingMethod method,
                                       FLOneupVersion version, bool customerScreen) {
    FLScreen_Body();
    FLGraInfChannel channel;
    if (!FLEngCls_DefaultConfiguration()) channel.engineClass = FLEngCls_DefaultClassIDByVersion(version);
    const FLScreenResolution resolution = FLDpages_GetResolution(page);
    channel.screen.pageValues = {.channelCount = FLDpages_ChannelCount(page),
                                 .channelIndex = index,
                                 .resolution = {resolution.y, resolution.x},
                                 .linesMechanical = LinesMechanical(page, version),
                                 .printingMethod = method,
                                 .oneupVersion = FLEngCls_GetOneupVersion(channel.engineClass)};
    channel.screen.type = FLEngCls_GetScreenType(channel.engineClass);
    FLScreen_SetDefaultScreen(channel.screen, customerScreen, false);
    if (index < page.separations.size()) FLScreen_SetName(channel.screen, NameFor(page.separations[index]));
    return channel;
}

void FLGraInf_PageModified(FLGraInf& info, const LDpages& page) {
    const std::uint32_t count = FLDpages_ChannelCount(page);
    for (auto i = static_cast<std::uint32_t>(info.channels.size()); i < count; ++i)
        info.channels.push_back(FLGraInf_CreateChannel(page, i, FLPrintingMethod::Unknown,
                                                       FLOneupVersion::HighResolution, false));
    const std::span separations = std::span(page.separations).first(count);
    const auto isGone = [&](const FLGraInfChannel& channel) {
        return std::ranges::none_of(separations, [&](const SColSepaChannel& separation) {
            return IsNamedAfter(channel, separation);
        });
    };
    while (info.channels.size() > count) {
        const auto gone = std::ranges::find_if(info.channels.rbegin(), info.channels.rend(), isGone);
        // When no name is gone, colours share one. Then the first goes that isn't in its place, or the last.
        info.channels.erase(gone != info.channels.rend()
                                ? gone.base() - 1
                                : std::ranges::mismatch(info.channels, separations, IsNamedAfter).in1);
    }
    for (std::uint32_t i = 0; i < count; ++i)
        FLScreen_SetName(info.channels[i].screen, NameFor(separations[i]));
}

const FLGraInfChannel* FLGraInf_GetChannelRef(const FLGraInf& info, std::uint32_t channel) {
    if (channel < info.channels.size()) return &info.channels[channel];
    Throw(SPrintf_Format(channel < FLGraInf_maxChannels ? "FLGraInf.GetChannelRef: Invalid channel: %d"
                                                        : "FLGraInf.GetChannelRef: Wrong channel number: %d",
                         std::uint64_t{channel} + 1));
    return nullptr;
}

FLGraInfChannel* FLGraInf_GetChannelRef(FLGraInf& info, std::uint32_t channel) {
    return const_cast<FLGraInfChannel*>(FLGraInf_GetChannelRef(std::as_const(info), channel));
}

void FLGraInf_SetScreen(FLGraInf& info, std::uint32_t channel, FLScreen screen) {
    FLScreen_SetInPrintLayout(screen, true);
    if (FLGraInfChannel* found = FLGraInf_GetChannelRef(info, channel)) found->screen = std::move(screen);
}

void FLGraInf_SetEngineClassID(FLGraInf& info, std::uint32_t channel, const FLEngClassRef& id) {
    FLGraInfChannel* found = FLGraInf_GetChannelRef(info, channel);
    if (!found) return;
    found->engineClass = id;
    if (!FLEngCls_Known(id)) return;
    FLScreen_SetScreenType(found->screen, FLEngCls_GetScreenType(id));
    if (found->screen.pageValues) found->screen.pageValues->oneupVersion = FLEngCls_GetOneupVersion(id);
}

bool FLGraInf_GradationUsed(const FLGraInf& info, std::string_view name) {
    return std::ranges::any_of(info.channels, [&](const FLGraInfChannel& channel) {
        return FLScreen_GradationUsed(channel.screen, name);
    });
}

void FLGraInf_SetResolution(FLGraInf&) {
    Throw("FLGraInf.SetResolution: Not Implemented");
}

void FLGraInf_Parse2(FLGraInf& info) {
    SDataIO_Parse(info = {}, Fields);
}

void FLGraInf_Generate2(SIdPoolId key, const FLGraInf& info) {
    SDataIO_Generate(key, info, Fields);
}

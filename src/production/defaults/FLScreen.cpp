#include "production/defaults/FLScreen.h"

#include "base/files/OutIn.h"
#include "containers/text/SDataIOFields.h"
#include "production/defaults/FLDefaultParts.h"
#include "production/defaults/FLMstScr.h"
#include "production/machines/FLEngCls.h"

#include <algorithm>

namespace {

using enum FLScreenType;

const SHlfScrSetDescriptor* SetOf(const FLScreen& screen) {
    if (screen.type != Halftone) return nullptr;
    return screen.halftone.empty() ? &*SHlfScr_defaultSetDescriptor : &screen.halftone.descriptor;
}

bool AnyRange(const SHlfScr& set, FunctionRef<bool(const SHlfScrDescriptor&)> test) {
    return std::ranges::any_of(set.ranges, test, &SHlfScrRange::descriptor) ||
           (set.remaining && test(set.remaining->descriptor));
}

FLNoScrDescriptor DefaultNoScreen(const std::optional<FLScreenPageValues>& page) {
    if (!page) return {};
    if (page->oneupVersion == FLOneupVersion::Normal)
        return {page->linesMechanical, page->linesMechanical, ""};
    return {page->resolution.x, page->resolution.y, ""};
}

SHlfScr DefaultSet(const std::optional<FLScreenPageValues>& page, bool fromCustomerDefaults) {
    if (page && fromCustomerDefaults) {
        FLDefaultScreenGroup group =
            FLDefault_LoadScreens({Halftone, page->channelCount, page->printingMethod});
        if (page->channelIndex < group.screens.size()) {
            SHlfScr& set = group.screens[page->channelIndex].halftone;
            if (SHlfScrSetDescriptor descriptor = set.descriptor; descriptor.dontRaster) {
                descriptor.resolution = {page->resolution.x, page->resolution.y};
                SHlfScr_SetRasterSetValues(set, descriptor);
            }
            return std::move(set);
        }
    }
    SHlfScrSetDescriptor descriptor = *SHlfScr_defaultSetDescriptor;
    if (page) descriptor.resolution = {page->resolution.x, page->resolution.y};
    return SHlfScr_NewRasterSet(descriptor, *SHlfScr_defaultDescriptor);
}

SScreen DefaultMaster(bool fromCustomerDefaults) {
    std::optional<SScreen> master;
    if (fromCustomerDefaults)
        master = FLDefault_LoadScreens({Master, 1, FLPrintingMethod::Gravure}).screens[0].master;
    return master.value_or(FLMstScr_NewDefaultRaster());
}

void TakeEngraverScreen(FLScreen& screen, const SScreen& read) {
    if (const auto* plain = std::get_if<SNoScrScreen>(&read.record))
        FLScreen_SetNoScreen(screen, {plain->resolutionX, plain->resolutionY, read.render.gradation.str()});
    else if (std::holds_alternative<SMstScrScreen>(read.record))
        FLScreen_SetMasterScreen(screen, read);
}

void GenerateRecord(const FLScreen& screen, std::string_view keyOfSet) {
    if (screen.type == Halftone) SHlfScr_Generate(SIdPool_EnterId(keyOfSet), screen.halftone);
    if (screen.type == Master && screen.master) SScreen_Generate(SIdPool_EnterId("SCREEN"), *screen.master);
    if (screen.type == None && screen.noScreen)
        FLNoScr_Generate(SIdPool_EnterId("NOSCREEN"), *screen.noScreen);
}

} // namespace

void FLScreen_Body() {
    static constinit bool done = false;
    if (done || SDataIO_IsParsing()) return;
    done = true;
    FLScreen_InitSettings();
}

void FLScreen_InitSettings() {
    const FLConfigSettings& settings = FLDefault_Settings();
    SHlfScr_SetRezizMode(true);
    SHlfScr_SetIgnore3DGradation(true);
    SHlfScr_SetUseDotgainGradation(settings.dotGainGradation);
    SHlfScr_SetCorrectOpaqueWhiteMode(static_cast<SHlfScrOpaqueWhiteMode>(settings.correctOpaqueWhiteMode));
    SHlfScr_KeepUnused(!FLDefault_SettingsAreSound());
    SHlfGen_SetMaxSize(static_cast<std::uint32_t>(std::max(settings.maxSupercellSize, 0)));
    SHlfGen_SetAnglePrecision(settings.screenAnglePrecision);
    SHlfGen_SetFrequencyPrecision(settings.screenFrequencyPrecision);
    SHlfGen_SetIrregRasterMode(static_cast<SHlfGenIrregMode>(settings.irregularScreenMode));
    if (double shifts[FLConfig_maxBeams];
        FLConfig_GetBeamShift(4, shifts) || FLConfig_GetBeamShift(8, shifts))
        SHlfGen_SetIrregDisturbStrength(4);
    if (settings.direct3DIsDefault && settings.engrave3D)
        SHlfScr_defaultSetDescriptor->dontRaster = SHlfScr_defaultSetDescriptor->engrave3D = true;

    // Only now: those switches decide what is kept of the screens in reziz.conf, which loading may save.
    FLEngCls_Init();
    const FLDefaultGradation gradation = FLDefault_LoadGradation();
    SHlfScr_SetDefaultGradation(gradation.file, gradation.dotGainFile);
    FLDefault_Reload(true);
}

FLScreen FLScreen_Create(bool inPrintLayout) {
    return {.inPrintLayout = inPrintLayout};
}

void FLScreen_SetName(FLScreen& screen, std::string_view name) {
    screen.name.set(name);
    if (!screen.halftone.empty()) SHlfScr_SetRasterSetName(screen.halftone, screen.name);
}

void FLScreen_SetInPrintLayout(FLScreen& screen, bool inPrintLayout) {
    if (std::exchange(screen.inPrintLayout, inPrintLayout) != inPrintLayout) screen.pageValues.reset();
}

void FLScreen_SetHalftoneScreen(FLScreen& screen, SHlfScr set) {
    screen.type = Halftone;
    screen.halftone = std::move(set);
}

void FLScreen_SetMasterScreen(FLScreen& screen, const SScreen& master) {
    screen.type = Master;
    screen.master = master;
}

void FLScreen_SetNoScreen(FLScreen& screen, const FLNoScrDescriptor& descriptor) {
    screen.type = None;
    screen.noScreen = descriptor;
}

void FLScreen_SetScreenType(FLScreen& screen, FLScreenType type) {
    if (std::exchange(screen.type, type) != type)
        FLScreen_SetDefaultScreen(screen, screen.inPrintLayout, false);
}

void FLScreen_SetDefaultScreen(FLScreen& screen, bool fromCustomerDefaults, bool replace) {
    FLScreen_Body();
    if (screen.type == None && (replace || !screen.noScreen))
        screen.noScreen = DefaultNoScreen(screen.pageValues);
    if (screen.type == Halftone && (replace || screen.halftone.empty()))
        screen.halftone = DefaultSet(screen.pageValues, fromCustomerDefaults);
    if (screen.type == Master && (replace || !screen.master))
        screen.master = DefaultMaster(fromCustomerDefaults);
}

void FLScreen_SetHalftoneSetValues(FLScreen& screen, const SHlfScrSetDescriptor& descriptor) {
    if (screen.type == Halftone) SHlfScr_SetRasterSetValues(screen.halftone, descriptor);
}

std::int32_t FLScreen_SetHalftoneValues(FLScreen& screen, std::int32_t first, std::int32_t last,
                                        const SHlfScrDescriptor& descriptor) {
    return screen.type == Halftone ? SHlfScr_SetRasterRange(screen.halftone, first, last, descriptor) : -1;
}

void FLScreen_SetRenderValues(FLScreen& screen, const SScreenRenderParams& params) {
    if (screen.type == Master && screen.master) screen.master->render = params;
}

void FLScreen_SetMasterScreenValues(FLScreen& screen, const SMstScrScreen& record) {
    if (screen.type == Master && screen.master) screen.master->record = record;
}

void FLScreen_SetNoScreenValues(FLScreen& screen, const FLNoScrDescriptor& descriptor) {
    if (screen.type == None) screen.noScreen = descriptor;
}

void FLScreen_SetResolution(FLScreen& screen, FLScreenResolution resolution, double outputResolution) {
    if (SHlfScrSetDescriptor descriptor; FLScreen_GetHalftoneSetValues(screen, descriptor)) {
        const double factor = outputResolution / resolution.x + 0.5;
        descriptor.resolution = {resolution.x, resolution.y};
        descriptor.outputResFactor = std::abs(factor) < 1e9 ? static_cast<std::int32_t>(factor) : 1;
        SHlfScr_SetRasterSetValues(screen.halftone, descriptor);
    } else if (screen.type == None) {
        screen.noScreen = {resolution.x, resolution.y, screen.noScreen ? screen.noScreen->gradation : ""};
    } else {
        OutIn_WriteStringLn(FileIO_stderr,
                            "ERROR: FLScreen.SetResolution() not implemented for master screen");
    }
}

bool FLScreen_GetHalftoneSetValues(const FLScreen& screen, SHlfScrSetDescriptor& descriptor) {
    const SHlfScrSetDescriptor* set = SetOf(screen);
    descriptor = set ? *set : *SHlfScr_defaultSetDescriptor;
    return set != nullptr;
}

std::int32_t FLScreen_ScreenCount(const FLScreen& screen) {
    return screen.type == Halftone ? SHlfScr_GetRasterCount(screen.halftone) : 1;
}

bool FLScreen_IsScreening(const FLScreen& screen) {
    if (const auto* set = SetOf(screen)) return !set->dontRaster;
    if (screen.type != Master || !screen.master) return false;
    const auto* record = std::get_if<SMstScrScreen>(&screen.master->record);
    return record && record->screenType != 0;
}

bool FLScreen_SeamlessScreen(const FLScreen& screen) {
    const auto* set = SetOf(screen);
    return set ? set->seamless != SHlfScrSeamless::No : screen.type == Master;
}

std::int32_t FLScreen_LayerCount(const FLScreen& screen) {
    const auto* set = SetOf(screen);
    return set ? set->layer.count : 0;
}

double FLScreen_AreaExpand(const FLScreen& screen) {
    const auto* set = SetOf(screen);
    return set && set->engrave3D && !set->dontRaster ? set->description3D.dot.tableauRadius / 10000 : 0;
}

FLEngraveKindSet FLScreen_EngraveKindSet(const FLScreen& screen) {
    using enum FLEngraveKind;
    FLEngraveKindSet kinds{Kind3D};
    const auto* set = SetOf(screen);
    if (!set) {
        if (screen.type == None ? screen.noScreen && !screen.noScreen->gradation.empty()
                                : screen.master && !screen.master->render.gradation.empty())
            kinds.add(Kind3DGradation);
    } else if (set->engrave3D) {
        if (!set->description3D.gradation.empty()) kinds.add(Kind3DGradation);
        if (!set->dontRaster) kinds.add(Kind3DScreen);
        if (set->description3D.mask.type != SHlfScrMaskType::None) kinds.add(Kind3DMasterScreen);
    } else {
        const bool outlines = AnyRange(screen.halftone, [](const SHlfScrDescriptor& range) {
            return FLScreen_HlfDescToOperation(range) == FLScreenOperation::GreyValue;
        });
        kinds = outlines ? FLEngraveKindSet{Kind3D, Kind3DOutline} : FLEngraveKindSet{Kind2D};
        if (set->layer.count > 1) kinds.add(LayeredScreen);
    }
    return kinds;
}

bool FLScreen_GradationUsed(const FLScreen& screen, std::string_view name) {
    if (name.empty()) return false;
    if (screen.type == Master) return screen.master && screen.master->render.gradation == name;
    const auto* set = SetOf(screen);
    if (!set) return screen.noScreen && screen.noScreen->gradation == name;
    const SHlfScr3DDescription& relief = set->description3D;
    if (set->engrave3D &&
        (relief.gradation == name || (!set->dontRaster && relief.dot.ctUndercutGradation == name)))
        return true;
    return AnyRange(screen.halftone, [&](const SHlfScrDescriptor& range) {
        return range.gradation == name || range.dotgainGradation == name || range.keptDotgain == name;
    });
}

bool FLScreen_EqualScreens(const FLScreen& a, const FLScreen& b) {
    const auto equal = [](const auto& x, const auto& y, auto test) {
        return x && y ? test(*x, *y) : !x && !y;
    };
    if (a.type != b.type || a.name != b.name) return false;
    if (a.type == Halftone) return SHlfScr_EqualRasterSets(a.halftone, b.halftone);
    return a.type == None ? equal(a.noScreen, b.noScreen, FLNoScr_EqualDescriptions)
                          : equal(a.master, b.master, SScreen_Equal);
}

FLScreenOperation FLScreen_HlfDescToOperation(const SHlfScrDescriptor& descriptor) {
    if (!descriptor.dontRaster) return FLScreenOperation::Screen;
    if (descriptor.greyValue >= 0) return FLScreenOperation::GreyValue;
    return descriptor.threshold == 0 ? FLScreenOperation::ThresholdZero : FLScreenOperation::Threshold;
}

bool FLScreen_QueryResolution(const FLScreen& screen, bool divideUnscreened, FLSeamlessDivisor divisors,
                              FLScreenResolution& resolution, FLScreenResolution& outputResolution,
                              double width, double height) {
    resolution = outputResolution = {};
    double factor = 1;
    if (const auto* set = SetOf(screen)) {
        std::int32_t divisor = 1;
        if (FLScreen_SeamlessScreen(screen) || (set->dontRaster && divideUnscreened))
            divisor = std::max(set->engrave3D ? divisors.divisor8Bit : divisors.divisor1Bit, 1);
        FLScreenResolution found; // a set's x runs around the cylinder, along the page's height
        if (!SHlfScr_QueryResolution(screen.halftone, static_cast<std::uint32_t>(divisor), found.y, found.x,
                                     height))
            return false;
        resolution = found;
        factor = set->outputResFactor;
    } else if (screen.type == None) {
        const FLNoScrDescriptor plain = screen.noScreen.value_or(FLNoScrDescriptor{});
        resolution = {plain.resolutionX, plain.resolutionY};
    } else {
        if (width <= 0 || height <= 0) return false;
        std::int32_t columns = 0, rows = 0;
        SScreen_GetInputSize(screen.master ? &*screen.master : nullptr, columns, rows, width, height);
        resolution = {columns / width, rows / height};
    }
    outputResolution = {resolution.x * factor, resolution.y * factor};
    return true;
}

void FLScreen_GetResolutionEnable(const SHlfScr& set, bool& first, bool& second, bool& third) {
    first = second = true;
    third = false;
    if (set.descriptor.dontRaster) return;
    for (std::int32_t i = 0; i < SHlfScr_GetRasterCount(set); ++i) {
        const SHlfScrRange& range = *SHlfScr_GetRasterByIndex(set, i);
        if (range.descriptor.dontRaster) continue;
        if (range.descriptor.isFileRaster) {
            first = false;
            second = second && range.first > 229; // a file only for the highlights
        } else if (SHlfGen_HasWholeVectors(range.descriptor.rasterForm)) {
            third = true;
        }
    }
    third = third && second;
}

void FLScreen_Fields(SDataIOFields& io, FLScreen& screen) {
    if (io("NAME", screen.name)) FLScreen_SetName(screen, screen.name);
    if (io.writing()) return GenerateRecord(screen, "HALFTONESCREEN");
    if (io("HALFTONESCREEN", screen.halftone, SHlfScr_Parse, SHlfScr_Generate)) screen.type = Halftone;
    if (io.each("NOSCREEN", screen.noScreen, FLNoScr_Parse, FLNoScr_Generate)) screen.type = None;
    if (io.each("MASTERSCREEN", screen.master, FLMstScr_Parse, SScreen_Generate)) screen.type = Master;
    if (SScreen read; io("SCREEN", read, SScreen_Parse, SScreen_Generate)) TakeEngraverScreen(screen, read);
}

bool FLScreen_KnownID(SIdPoolId field) {
    constexpr std::string_view keys[] = {"NAME", "HALFTONESCREEN", "NOSCREEN", "MASTERSCREEN", "SCREEN"};
    return std::ranges::find(keys, SIdPool_GetId(field)) != std::end(keys);
}

void FLScreen_Parse(FLScreen& screen, SIdPoolId field) {
    SDataIO_ReadField(field, [&](SDataIOFields& io) { FLScreen_Fields(io, screen); });
}

void FLScreen_Generate(const FLScreen& screen, bool asChannel) {
    if (asChannel) return GenerateRecord(screen, screen.inPrintLayout ? "CHANNEL" : "RASTER");
    SDataIO_WriteStr(SIdPool_EnterId("NAME"), screen.name);
    GenerateRecord(screen, "HALFTONESCREEN");
}

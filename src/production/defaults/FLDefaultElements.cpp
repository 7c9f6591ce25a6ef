// Elements, their values and their lists, whichever store they are in.

#include "production/defaults/FLDefaultParts.h"

#include "base/Near.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"

#include <algorithm>

namespace {

using enum FLDefaultClass;

constexpr double tolerance = 1e-7;

// The English name first; the German ones in Latin-1.
constexpr std::string_view colourNames[][3] = {
    {"Red", "rot"},     {"Green", "gr\374n", "gruen"}, {"Blue", "blau"}, {"Cyan"}, {"Magenta"},
    {"Yellow", "gelb"}, {"White", "wei\337", "weiss"}, {"Black"}};

SEngCtrl DefaultControl(SEngCtrlEngineType type) {
    SEngCtrl control;
    SEngCtrl_SetEngineType(control, type, type == SEngCtrlEngineType::MDCLaser);
    if (auto* laser = std::get_if<SMDClayParams>(&control.params)) laser->seamless = true;
    return control;
}

decltype(FLDefaultElement::values) DefaultValues(FLDefaultClass elementClass) {
    const FLDefaultElementInfo info = FLDefault_SetDefaultElementInfo();
    switch (elementClass) {
    case CylinderValues:
        return FLDefaultCylValues{};
    case MaxDistortion:
        return FLDefaultMaxDistortion{};
    case Gradation:
        return FLDefaultGradation{};
    case ScreenGroup:
        return FLDefault_SetDefaultScreenGroup(info);
    case GravureParameters:
        return FLEngraveParams{};
    case Screen:
        return FLDefault_SetDefaultScreen(info);
    case ScreenAngle:
        return FLDefault_SetDefaultScreenAngle(info);
    case MasterScreen:
        return FLDefault_SetDefaultScreen({FLScreenType::Master, info.channels, FLPrintingMethod::Gravure});
    case MDCLaserControl:
        return DefaultControl(SEngCtrlEngineType::MDCLaser);
    case MDCrtiControl:
        return DefaultControl(SEngCtrlEngineType::MDCrti);
    case AlignmentLines:
        return FLDefaultAlignColor::Black;
    case GreyLevelRanges:
        return FLDefaultGreyLevels{};
    case BatchJobParameters:
        return FLDefaultBatchParams{};
    case LaserPowerGradation:
        return FLDefaultLaserGradation{};
    case LayeredEngravingParameters:
        return FLDefaultLayerParams{};
    }
    return {};
}

bool Same(const FLDefaultCylValues& a, const FLDefaultCylValues& b) {
    using V = FLDefaultCylValues;
    return Agree(a, b, tolerance, &V::width, &V::height, &V::linesX, &V::linesY);
}
bool Same(const FLDefaultMaxDistortion& a, const FLDefaultMaxDistortion& b) {
    return Near(a.width, b.width, tolerance) && Near(a.height, b.height, tolerance);
}
bool Same(const FLDefaultGradation& a, const FLDefaultGradation& b) {
    return a.file == b.file && a.dotGainFile == b.dotGainFile;
}
bool Same(const FLDefaultScreenGroup& a, const FLDefaultScreenGroup& b) {
    return std::ranges::equal(a.screens, b.screens, FLScreen_EqualScreens);
}
bool Same(const FLEngraveParams& a, const FLEngraveParams& b) {
    using V = FLEngraveParams;
    return Agree(a, b, tolerance, &V::RotationSpeed, &V::LaserIntensity, &V::LaserLampCurrent, &V::BeamWidth,
                 &V::NotInverse, &V::CheckVacuum, &V::DoBalance, &V::WeekendMode, &V::AdvanceMode,
                 &V::ReturnMode, &V::MultiChannel);
}
bool Same(const FLDefaultScreen& a, const FLDefaultScreen& b) {
    return FLScreen_EqualScreens(a.screen, b.screen);
}
bool Same(const FLDefaultAngleGroup& a, const FLDefaultAngleGroup& b) {
    return std::equal(a.angles.begin(), a.angles.begin() + std::min(a.info.channels, FLDefault_maxChannels),
                      b.angles.begin(), [](double x, double y) { return Near(x, y, tolerance); });
}
bool Same(const SEngCtrl& a, const SEngCtrl& b) {
    return SEngCtrl_Equal(a, b);
}
bool Same(FLDefaultAlignColor a, FLDefaultAlignColor b) {
    return a == b;
}
bool Same(const FLDefaultGreyLevels& a, const FLDefaultGreyLevels& b) {
    return a.ranges == b.ranges;
}
bool Same(const FLDefaultBatchParams& a, const FLDefaultBatchParams& b) {
    using V = FLDefaultBatchParams;
    return Agree(a, b, tolerance, &V::placement, &V::maxDistortionY, &V::laserIntensity, &V::focusOffset);
}
bool Same(const FLDefaultLaserGradation& a, const FLDefaultLaserGradation& b) {
    return a.file == b.file;
}
bool Same(const FLDefaultLayerParams& a, const FLDefaultLayerParams& b) {
    return a.reverseLayers == b.reverseLayers;
}

bool IsFor(const FLDefaultElement& element, const FLDefaultElementInfo& info) {
    return FLDefault_EqualInfos(element.elementClass, FLDefault_GetElementInfo(element), info);
}

template <class Test> FLDefaultElement* First(FLDefaultList& list, Test test) {
    const auto found = std::ranges::find_if(list, test);
    return found == list.end() ? nullptr : &*found;
}

// Names need not be unique, so each of our elements answers for one loaded element only: for its like, if it
// has one, else for a namesake.
void MergeList(FLDefaultList& current, FLDefaultList& removed, FLDefaultList& loaded) {
    std::vector<FLDefaultElement*> unpaired;
    for (FLDefaultList* list : {&current, &removed})
        for (FLDefaultElement& element : *list) unpaired.push_back(&element);
    const auto takePartner = [&](const FLDefaultElement& theirs, bool alike) -> FLDefaultElement* {
        const auto found = std::ranges::find_if(unpaired, [&](const FLDefaultElement* ours) {
            return ours->elementClass == theirs.elementClass &&
                   (alike ? !FLDefault_Different(*ours, theirs) : ours->name == theirs.name);
        });
        if (found == unpaired.end()) return nullptr;
        FLDefaultElement* partner = *found;
        unpaired.erase(found);
        return partner;
    };
    loaded.remove_if([&](const FLDefaultElement& theirs) {
        FLDefaultElement* ours = takePartner(theirs, true);
        if (ours && !ours->changed) ours->values = theirs.values; // not all values count for being alike
        return ours != nullptr;
    });
    for (FLDefaultElement& theirs : loaded) {
        FLDefaultElement* ours = takePartner(theirs, false);
        if (!ours)
            FLDefault_SortedInsert(current, std::move(theirs));
        else if (!ours->changed)
            *ours = std::move(theirs);
    }
}

bool TakeSign(std::string_view& text, char sign) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    if (!text.starts_with(sign)) return false;
    text.remove_prefix(1);
    return true;
}

} // namespace

bool FLDefault_OnlyOneEntryPossible(FLDefaultClass elementClass) {
    constexpr EnumSet<FLDefaultClass, std::uint16_t> several{CylinderValues, ScreenGroup,  Screen,
                                                             ScreenAngle,    MasterScreen, GreyLevelRanges};
    return !several.has(elementClass);
}

FLDefaultElement FLDefault_CreateElement(std::string_view name, FLDefaultClass elementClass) {
    const FLDefaultAccess access(FLDefaultAccess::Edit);
    FLDefaultElement element{.elementClass = elementClass, .values = DefaultValues(elementClass)};
    element.name.set(name);
    return element;
}

bool FLDefault_Different(const FLDefaultElement& a, const FLDefaultElement& b) {
    const auto sameAsB = [&]<class Values>(const Values& values) {
        const Values* other = std::get_if<Values>(&b.values);
        return other && Same(values, *other);
    };
    return a.isStandard != b.isStandard || a.name != b.name || !IsFor(a, FLDefault_GetElementInfo(b)) ||
           !std::visit(sameAsB, a.values);
}

FLDefaultElementInfo FLDefault_SetDefaultElementInfo() {
    return {.method = FLDefault_Settings().defaultPrintingMethod};
}

FLDefaultElementInfo FLDefault_GetElementInfo(const FLDefaultElement& element) {
    if (const auto* group = std::get_if<FLDefaultScreenGroup>(&element.values)) return group->info;
    if (const auto* angles = std::get_if<FLDefaultAngleGroup>(&element.values)) return angles->info;
    if (const auto* one = std::get_if<FLDefaultScreen>(&element.values))
        return {.screenType = one->screen.type, .method = one->method};
    return FLDefault_SetDefaultElementInfo();
}

bool FLDefault_EqualInfos(FLDefaultClass elementClass, const FLDefaultElementInfo& a,
                          const FLDefaultElementInfo& b) {
    if (elementClass == ScreenGroup || elementClass == ScreenAngle) return a == b;
    if (elementClass == Screen || elementClass == MasterScreen)
        return a.screenType == b.screenType && a.method == b.method;
    return true;
}

FLDefaultElement& FLDefault_SortedInsert(FLDefaultList& list, FLDefaultElement element) {
    const auto smaller = std::ranges::find_if(
        list, [&](const FLDefaultElement& other) { return other.name.view() < element.name.view(); });
    return *list.insert(smaller, std::move(element));
}

void FLDefault_SetFirstStandard(FLDefaultList& list, const FLDefaultElementInfo& info) {
    if (FLDefaultElement* first =
            First(list, [&](const FLDefaultElement& element) { return IsFor(element, info); }))
        first->isStandard = true;
}

void FLDefault_UnsetStandard(FLDefaultList& list, const FLDefaultElementInfo& info) {
    for (FLDefaultElement& element : list)
        if (IsFor(element, info)) element.isStandard = false;
}

void FLDefault_Unselect(FLDefaultList& list) {
    for (FLDefaultElement& element : list) element.selected = false;
}

FLDefaultElement* FLDefault_SearchName(FLDefaultList& list, std::string_view name) {
    return First(list, [&](const FLDefaultElement& element) { return element.name == name; });
}

FLDefaultElement* FLDefault_SearchStandard(FLDefaultList& list, const FLDefaultElementInfo& info) {
    return First(list,
                 [&](const FLDefaultElement& element) { return element.isStandard && IsFor(element, info); });
}

FLDefaultElement* FLDefault_Selected(FLDefaultList& list) {
    return First(list, &FLDefaultElement::selected);
}

void FLDefault_MergeChanges(FLDefaultLists& current, FLDefaultLists loaded) {
    for (std::size_t i = 0; i < FLDefault_classCount; ++i) {
        if (current.modified.has(static_cast<FLDefaultClass>(i)))
            MergeList(current.lists[i], current.removed, loaded.lists[i]);
        else
            current.lists[i] = std::move(loaded.lists[i]);
    }
}

// ---- Values --------------------------------------------------------------------------------------

void FLDefault_SwapCylValues(FLDefaultCylValues& values) {
    std::swap(values.width, values.height);
    std::swap(values.linesX, values.linesY);
}

std::string_view FLDefault_AlignColorToString(FLDefaultAlignColor colour) {
    return colourNames[static_cast<std::size_t>(std::min(colour, FLDefaultAlignColor::Black))][0];
}

FLDefaultAlignColor FLDefault_StringToAlignColor(std::string_view text) {
    for (std::size_t i = 0; i < std::size(colourNames); ++i) {
        for (const std::string_view name : colourNames[i]) {
            if (!name.empty() && std::ranges::equal(text, name, {}, StringOp_Lower, StringOp_Lower))
                return static_cast<FLDefaultAlignColor>(i);
        }
    }
    return FLDefaultAlignColor::Black;
}

void FLDefault_InsertGreyRange(FLDefaultGreyRangeList& list, FLDefaultGreyRange range) {
    auto next =
        std::ranges::find_if(list, [&](FLDefaultGreyRange other) { return other.from >= range.from; });
    if (next != list.begin() && next[-1].to >= range.from) {
        const FLDefaultGreyRange whole = next[-1];
        next[-1].to = static_cast<std::uint8_t>(range.from - 1);
        if (whole.to > range.to) next = list.insert(next, whole);
    }
    next = list.erase(
        next, std::find_if(next, list.end(), [&](FLDefaultGreyRange other) { return other.to > range.to; }));
    if (next != list.end()) next->from = static_cast<std::uint8_t>(range.to + 1);
    list.insert(next, range);
}

FLDefaultGreyRangeList FLDefault_StringToRangeList(std::string_view text) {
    FLDefaultGreyRangeList list;
    while (true) {
        std::string_view item = StringOp_NextToken(text, ',');
        std::int32_t from = 0;
        if (!BConvert_StrToInt(item, from)) return list;
        std::int32_t to = from;
        if (TakeSign(item, '-') && !BConvert_StrToInt(item, to)) return list;
        std::uint32_t value = 0;
        if (TakeSign(item, ':')) BConvert_StrToCard(item, value);
        FLDefault_InsertGreyRange(list, {static_cast<std::uint8_t>(from), static_cast<std::uint8_t>(to),
                                         static_cast<std::uint8_t>(value <= 9 ? value : 0)});
    }
}

std::string FLDefault_RangeListToString(const FLDefaultGreyRangeList& list) {
    std::string text;
    for (const FLDefaultGreyRange& range : list) {
        text += (text.empty() ? "" : ",") + std::to_string(range.from);
        if (range.to != range.from) text += "-" + std::to_string(range.to);
        text += ":" + std::to_string(range.value);
    }
    return text;
}

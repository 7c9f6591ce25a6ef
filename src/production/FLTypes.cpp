#include "production/FLTypes.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

namespace {

constexpr std::string_view kindNames[] = {
    "2D", "3D", "3D+Gradation", "3Dscreen", "3Dmasterscreen", "3Doutline", "layeredScreen"};
constexpr std::string_view fileTypes[] = {"unknownFile", "dataFile", "controlFile", "fastAdvanceFile"};
constexpr std::string_view infoSeparator = ":  ";
constexpr std::string_view engineSuffix = ".fedf";
constexpr std::string_view defaultEngine = "laser1.fedf";

bool Near(double a, double b) {
    return std::abs(a - b) < 1e-6;
}

std::int64_t floorDivide(std::int64_t a, std::int64_t b) { // b is positive
    return a / b - (a % b < 0);
}

std::string Upper(std::string_view text) {
    std::string result(UpToNul(text));
    StringOp_UpShift(result);
    return result;
}

template <std::size_t N, class Enum> std::string_view NameOf(const std::string_view (&names)[N], Enum value) {
    const auto index = static_cast<std::size_t>(value);
    return names[index < N ? index : 0];
}

// A long list is freed without recursion.
template <class Record> void FreeList(Record* list) noexcept {
    while (list) {
        Record* next = list->next.release();
        FreeRecord(list);
        list = next;
    }
}

template <class Record> std::size_t Count(const Record* list) {
    std::size_t result = 0;
    for (; list; list = list->next) ++result;
    return result;
}

// Builds a list from its front to its end.
class ItemAppender {
public:
    FLItem& add(std::string_view name, std::string_view info) {
        *end_ = FLTypes_CreateItem(name, info);
        FLItem& item = **end_;
        end_ = &item.next;
        return item;
    }
    FLItemlist take() { return std::move(list_); }

private:
    FLItemlist list_;
    FLItemlist* end_ = &list_;
};

FLItemlist EngineItem(std::string_view file) {
    const std::string_view name = file.substr(0, file.size() - engineSuffix.size());
    FLItemlist item = FLTypes_CreateItem(name, name);
    item->enabled = false;
    return item;
}

} // namespace

bool FLTypes_FindEngraveKind(std::string_view name, FLEngraveKind& kind) {
    const auto* found = std::find(std::begin(kindNames), std::end(kindNames), UpToNul(name));
    if (found == std::end(kindNames)) return false;
    kind = static_cast<FLEngraveKind>(found - kindNames);
    return true;
}

void FLTypes_StringToEngraveKindSet(std::string_view text, FLEngraveKindSet& kinds) {
    FLEngraveKindSet result;
    text = UpToNul(text);
    while (!text.empty())
        if (FLEngraveKind kind; FLTypes_FindEngraveKind(StringOp_NextToken(text, ','), kind))
            result.add(kind);
    kinds = result;
}

void FLTypes_EngraveKindSetToString(FLEngraveKindSet kinds, TextOut text) {
    std::string result;
    for (std::size_t i = 0; i < std::size(kindNames); ++i) {
        if (!kinds.has(static_cast<FLEngraveKind>(i))) continue;
        if (!result.empty()) result += ',';
        result += kindNames[i];
    }
    text.set(result);
}

void FLTypes_InitBrushParams(FLBrushParams& params) {
    params = {};
}

bool FLTypes_EqualBrushParams(const FLBrushParams& a, const FLBrushParams& b) {
    return a.brushMode == b.brushMode &&
           (a.brushMode == FLBrushMode::Off || a.slowBrushing == b.slowBrushing);
}

void FLTypes_InitLayerParams(FLLayerParams& params) {
    params = FLLayerParams();
}

bool FLTypes_EqualLayerParams(const FLLayerParams& a, const FLLayerParams& b) {
    if (a.layerCount != b.layerCount || a.firstLayer != b.firstLayer || a.lastLayer != b.lastLayer ||
        a.interruptAfter != b.interruptAfter || a.extraPassInterval != b.extraPassInterval ||
        !Near(a.focusAdjust, b.focusAdjust) || a.alternateDirection != b.alternateDirection ||
        a.cleanExhauster != b.cleanExhauster || a.reverseLayers != b.reverseLayers ||
        a.returnFocusOnInterrupt != b.returnFocusOnInterrupt)
        return false;
    if (a.extraPassInterval > 0 && (a.extraPassBrushMode != b.extraPassBrushMode ||
                                    !(std::abs(a.extraPassFocusOffset - b.extraPassFocusOffset) <= 1e-6)))
        return false;
    const std::int32_t layers = std::clamp(a.layerCount, 0, FLTypes_maxLayers);
    return std::equal(a.layers, a.layers + layers, b.layers, FLTypes_EqualLayers);
}

void FLTypes_InitLayer(FLLayer& layer) {
    layer = {};
}

bool FLTypes_EqualLayers(const FLLayer& a, const FLLayer& b) {
    return a.brushMode == b.brushMode;
}

std::int32_t FLTypes_EffectiveLayerCount(const FLLayerParams& params) {
    const std::int64_t first = params.firstLayer, last = params.lastLayer,
                       interval = params.extraPassInterval;
    std::int64_t passes = 0;
    if (first <= 1 && last == params.layerCount) {
        passes = last + (interval > 0 ? last / interval : 0);
    } else {
        passes = last - first + 1;
        if (first <= last && interval > 0)
            passes += floorDivide(last, interval) - floorDivide(first - 1, interval);
    }
    return static_cast<std::int32_t>(
        std::clamp<std::int64_t>(passes, 0, std::numeric_limits<std::int32_t>::max()));
}

FLPrintingMethodSet FLTypes_AllPrintingMethods() {
    return {FLPrintingMethod::Unknown, FLPrintingMethod::Reziz, FLPrintingMethod::Gravure,
            FLPrintingMethod::Embossing};
}

FLPrintingMethod FLTypes_FirstPrintingMethod(FLPrintingMethodSet methods) {
    for (const auto method :
         {FLPrintingMethod::Reziz, FLPrintingMethod::Gravure, FLPrintingMethod::Embossing})
        if (methods.has(method)) return method;
    return FLPrintingMethod::Unknown;
}

FLImportMode FLTypes_StringToImportMode(std::string_view text) {
    const std::string mode = Upper(text);
    if (mode == "TAVERLIND" || mode == "TOPS") return FLImportMode::Taverlind;
    return mode == "TAVERLIND-2" ? FLImportMode::Taverlind2 : FLImportMode::None;
}

void FLTypes_ImportModeToString(FLImportMode mode, TextOut text) {
    text.set(NameOf({"", "Taverlind", "Taverlind-2"}, mode));
}

bool FLTypes_StringToImportSource(std::string_view text, FLImportSource& source) {
    const std::string name = Upper(text);
    source = name == "IFS" ? FLImportSource::IFS : name == "SAP" ? FLImportSource::SAP : FLImportSource::None;
    return source != FLImportSource::None;
}

void FLTypes_ImportSourceToString(FLImportSource source, TextOut text) {
    text.set(NameOf({"", "IFS", "SAP"}, source));
}

FLProofExportMode FLTypes_StringToProofExportMode(std::string_view text) {
    return Upper(text) == "GMG" ? FLProofExportMode::GMG : FLProofExportMode::None;
}

void FLTypes_ProofExportModeToString(FLProofExportMode mode, TextOut text) {
    text.set(NameOf({"", "GMG"}, mode));
}

FLMISExportMode FLTypes_StringToMISExportMode(std::string_view text) {
    return Upper(text) == "GODX" ? FLMISExportMode::GodX : FLMISExportMode::None;
}

void FLTypes_MISExportModeToString(FLMISExportMode mode, TextOut text) {
    text.set(NameOf({"", "GodX"}, mode));
}

void Free(FLNameEntry* list) noexcept {
    FreeList(list);
}

FLNamelist FLTypes_NNew() {
    return MakeOwned<FLNameEntry>();
}

void FLTypes_NDispose(FLNamelist& entry) {
    entry = nullptr;
}

std::size_t FLTypes_CountEntries(const FLNameEntry* list) {
    return Count(list);
}

void FLTypes_DestroyNamelist(FLNamelist& list) {
    list = nullptr;
}

void FLTypes_DestroyNamelistAndAddInfo(FLNamelist& list, void (*disposer)(void*& addInfo)) {
    for (FLNameEntry* entry = list; entry; entry = entry->next) disposer(entry->addInfo);
    list = nullptr;
}

void Free(FLItem* list) noexcept {
    FreeList(list);
}

FLItemlist FLTypes_CreateItem(std::string_view name, std::string_view info) {
    auto item = MakeOwned<FLItem>();
    item->name.set(name);
    item->info.set(info);
    return item;
}

FLItemlist FLTypes_CopyNameToItemList(const FLNameEntry* list) {
    ItemAppender items;
    for (; list; list = list->next) {
        std::string info = list->description.str();
        if (!info.empty()) {
            StringOp_LStrip(info);
            info += infoSeparator;
        }
        items.add(list->name, info.append(list->name));
    }
    return items.take();
}

FLItemlist FLTypes_CopyItemlist(const FLItem* list) {
    ItemAppender items;
    for (; list; list = list->next) items.add(list->name, list->info).enabled = list->enabled;
    return items.take();
}

std::size_t FLTypes_CountItems(const FLItem* list) {
    return Count(list);
}

void FLTypes_DestroyItemlist(FLItemlist& list) {
    list = nullptr;
}

FLItem* FLTypes_GetFirstEnabledItem(FLItem* list) {
    while (list && !list->enabled) list = list->next;
    return list;
}

FLItem* FLTypes_GetNthItem(FLItem* list, std::size_t n) {
    while (list && n-- > 0) list = list->next;
    return list;
}

FLItem* FLTypes_SearchItem(FLItem* list, std::string_view name) {
    while (list && list->name != UpToNul(name)) list = list->next;
    return list;
}

void FLTypes_SplitItemInfo(std::string_view info, TextOut description, TextOut name) {
    const std::string whole(UpToNul(info)); // either result may be the operand
    const std::size_t place = whole.find(infoSeparator);
    description.set(std::string_view(whole).substr(0, place));
    name.set(place == npos ? "" : std::string_view(whole).substr(place + infoSeparator.size()));
}

FLItemlist FLTypes_CreateEnginelist() {
    FLItemlist list;
    ErrorLevel level; // a site without engine files is no failure
    const std::string customer = DirAcces_GetSpecialPath(SpecialPath::Customer);
    Owned<DirType> directory = DirAcces_OpenDir(customer);
    if (!directory) return list;
    for (SmallDirEntry entry; DirAcces_GetSmallDirEntry(directory, entry);) {
        if (entry.kind != FileKind::Regular || !SFilMisc_HasRightSuffix(entry.name, engineSuffix)) continue;
        FLItemlist item = EngineItem(entry.name);
        item->next = std::move(list);
        list = std::move(item);
    }
    DirAcces_CloseDir(directory);
    if (!list) {
        const std::string source = DirAcces_IncludePath(
            DirAcces_IncludeSpecialPath(SpecialPath::Installation, "env"), defaultEngine);
        if (DirAcces_CopyFile(source, DirAcces_IncludePath(customer, defaultEngine)))
            list = EngineItem(defaultEngine);
    }
    return list;
}

void Free(FLFile* list) noexcept {
    FreeList(list);
}

FLFilelist FLTypes_CreateFile(std::string_view path, std::string_view text1, std::string_view text2,
                              FLFileType type) {
    auto file = MakeOwned<FLFile>();
    file->type = type;
    file->path.set(path);
    file->texts[0].set(text1);
    file->texts[1].set(text2);
    return file;
}

FLFile* FLTypes_SearchFile(FLFile* list, std::string_view path) {
    while (list && list->path != UpToNul(path)) list = list->next;
    return list;
}

void FLTypes_DestroyFilelist(FLFilelist& list) {
    list = nullptr;
}

void FLTypes_FileTypeToString(FLFileType type, TextOut text) {
    text.set(NameOf(fileTypes, type));
}

bool FLTypes_StringToFileType(std::string_view text, FLFileType& type) {
    const auto* found = std::find(std::begin(fileTypes), std::end(fileTypes), UpToNul(text));
    const bool known = found != std::end(fileTypes);
    type = known ? static_cast<FLFileType>(found - fileTypes) : FLFileType::Unknown;
    return known;
}

void FLTypes_SetDefaultImageInfo(FLImageInfo& info) {
    info = {};
}

bool FLTypes_EqualImageInfos(const FLImageInfo& a, const FLImageInfo& b) {
    return a.kind == b.kind && a.flag == b.flag && a.value1 == b.value1 && a.width == b.width &&
           a.height == b.height && std::abs(a.horizontalResolution - b.horizontalResolution) < 0.0001 &&
           std::abs(a.verticalResolution - b.verticalResolution) < 0.0001;
}

bool FLTypes_EqualImageSizes(const FLImageInfo& a, const FLImageInfo& b) {
    return a.kind == b.kind && a.value1 == b.value1 &&
           std::abs(a.width / a.horizontalResolution - b.width / b.horizontalResolution) <= 0.1 &&
           std::abs(a.height / a.verticalResolution - b.height / b.verticalResolution) <= 0.1;
}

void FLTypes_SetDefaultOutputInfo(FLOutputInfo& info) {
    info = {};
}

void FLTypes_InitOrderParams(FLOrderParams& params) {
    params = {};
}

bool FLTypes_EqualOrderParams(const FLOrderParams& a, const FLOrderParams& b) {
    return a.orderName == b.orderName && a.orderNumber == b.orderNumber && a.orderInfo == b.orderInfo &&
           a.customer == b.customer && a.dessin == b.dessin && a.operatorName == b.operatorName &&
           a.remarks == b.remarks && a.oneupVersion == b.oneupVersion &&
           a.printingMethod == b.printingMethod && Near(a.linesMechanical, b.linesMechanical);
}

void FLTypes_InitPrnLayoutParams(FLPrnLayoutParams& params) {
    params = {};
    SColSepa_Default(params.gravureColors, params.separations);
}

bool FLTypes_EqualPrnLayoutParams(const FLPrnLayoutParams& a, const FLPrnLayoutParams& b) {
    return Near(a.gravureWidth, b.gravureWidth) && Near(a.gravureHeight, b.gravureHeight) &&
           Near(a.gravureLinesX, b.gravureLinesX) && Near(a.gravureLinesY, b.gravureLinesY) &&
           a.gravureColors == b.gravureColors &&
           SColSepa_Equal(a.separations, b.separations, a.gravureColors) && a.texts[0] == b.texts[0] &&
           a.texts[1] == b.texts[1];
}

void FLTypes_InitCylLayoutParams(FLCylLayoutParams& params) {
    params = {};
}

bool FLTypes_EqualCylLayoutParams(const FLCylLayoutParams& a, const FLCylLayoutParams& b) {
    return std::equal(std::begin(a.values), std::end(a.values), b.values, Near);
}

void FLTypes_InitRipParams(FLRipParams& params, std::uint8_t kind) {
    const bool first = kind == 1;
    params = {.resolution = first ? 200.0 : 1000.0, .flags = {first, first}};
}

void FLTypes_InitSeamlessDivisor(FLSeamlessDivisor& divisor) {
    divisor = {};
}

void FLTypes_InitFileAttributes(FLFileAttributes& attributes) {
    attributes = {};
}

bool FLTypes_EqualFileAttributes(const FLFileAttributes& a, const FLFileAttributes& b, bool compareSecond) {
    return a.values[0] == b.values[0] && (!compareSecond || a.values[1] == b.values[1]) &&
           a.values[2] == b.values[2];
}

std::array<std::uint8_t, 3> FLTypes_InkPixel(std::uint8_t pixel, std::uint8_t hue) {
    const auto p = static_cast<std::uint8_t>(pixel < 128 ? 192 + pixel / 2 : 255);
    const auto s = static_cast<std::uint8_t>(pixel < 128 ? 0 : pixel / 2 - 64);
    const auto m = static_cast<std::uint8_t>(112 + pixel / 4);
    switch (hue) {
    case 1:
        return {p, s, s};
    case 2:
        return {p, m, s};
    case 3:
        return {p, p, s};
    case 4:
        return {s, p, s};
    case 5:
        return {s, p, p};
    case 6:
        return {s, m, p};
    case 7:
        return {s, s, p};
    case 8:
        return {m, s, p};
    case 9:
        return {p, s, p};
    default:
        return {128, 128, 128};
    }
}

void FLTypes_AssertUniqueColorNames(std::span<SColSepaChannel> channels) {
    std::set<std::string> taken;
    for (const SColSepaChannel& channel : channels) taken.insert(channel.name.str());
    std::map<std::string, int> counts;
    for (SColSepaChannel& channel : channels) {
        const std::string shared = channel.name.str();
        int& count = counts[shared];
        if (++count == 1) continue;
        const auto numbered = [&] {
            const std::string number = " #" + std::to_string(count);
            // A name without room for its number would stay a duplicate.
            return shared.substr(0, channel.name.capacity - number.size()) + number;
        };
        while (!taken.insert(numbered()).second) ++count;
        channel.name.set(numbered());
        if (channel.kind > SColSepaKind::Black) continue;
        for (double& part : channel.cmyk) part = 0;
        channel.cmyk[static_cast<std::size_t>(channel.kind)] = 100;
        channel.cmykDefined = true;
        channel.kind = SColSepaKind::Spot;
    }
}

bool FLTypes_EnableInverted3DWithGradation() {
    static constinit std::optional<bool> enabled;
    if (!enabled) enabled = DirAcces_CheckFlag("REZIZ_INVERTED_3D_WITH_GRADATION");
    return *enabled;
}

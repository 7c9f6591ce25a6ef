#include "production/FLInfosO.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "containers/text/FollowedFile.h"
#include "image/storage/SQIF.h"
#include "image/storage/SQIFinfo.h"
#include "production/FLDirs.h"
#include "production/FLRsrc.h"
#include "production/machines/FLEngCls.h"

#include <algorithm>
#include <map>

constinit FLInfosOError FLInfosO_error = FLInfosOError::None;

namespace {

using enum FLInfosOError;

constexpr std::size_t longestList = 16384; // others read no more
constexpr std::size_t longestKey = 128;

struct Summary {
    Text<128> description;
    FLOneupVersion oneupVersion = FLEngCls_PossibleOneupVersions();
    bool automaticOrder = false;
    double linesMechanical = 100;
    std::vector<FLOneup> oneups;
};
constinit Lasting<std::map<std::string, FollowedFile<Summary>, std::less<>>> cache;

std::string InfoKey(std::string_view oneup) {
    return ("NUTZENINFO_" + std::string(oneup)).substr(0, longestKey);
}

void Append(std::vector<FLOneup>& oneups, std::string_view name, std::string_view description) {
    auto oneup = std::ranges::find(oneups, name, &FLOneup::name);
    if (oneup == oneups.end()) oneup = oneups.insert(oneup, {.name = std::string(name)});
    oneup->info.set(description);
}

void Delete(std::vector<FLOneup>& oneups, std::string_view name) {
    std::erase_if(oneups, [&](const FLOneup& oneup) { return oneup.name == name; });
}

std::string DescriptionOf(const std::vector<FLOneup>& oneups, std::string_view name) {
    const auto oneup = std::ranges::find(oneups, name, &FLOneup::name);
    return oneup == oneups.end() ? "" : oneup->info.str();
}

Owned<SQIF> Open(const std::string& path, SQIFAccess access) {
    std::int32_t width = 0, height = 0, channels = 0;
    return SQIF_OpenBuffered(path, width, height, channels, access);
}

bool LoadText(SQIF* file, std::string_view key, TextOut text) {
    if (!SQIFinfo_LoadString(file, key, text)) return false;
    if (text.view() == "  ") text.set("");
    return true;
}

void ReadOptionalItems(SQIF* file, FLOrderInfo& info) {
    if (std::int32_t n = 0; SQIFinfo_LoadInteger(file, "ONEUPVERSION", n)) {
        const auto version = static_cast<FLOneupVersion>(n >= 0 && n <= 2 ? n : 0);
        if (FLEngCls_OneupVersionValid(version)) info.params.oneupVersion = version;
    }
    if (std::int32_t n = 0; SQIFinfo_LoadInteger(file, "PRINTINGMETHOD", n))
        info.params.printingMethod = static_cast<FLPrintingMethod>(n >= 0 && n <= 3 ? n : 0);
    SQIFinfo_LoadReal(file, "LINESMECHANICAL", info.params.linesMechanical);
    LoadText(file, "REMARKS", info.params.remarks);
    std::string automatic;
    SQIFinfo_LoadString(file, "ISAUTOMATICORDER", automatic);
    info.automaticOrder = StringOp_CompareStrIgnoreCase(automatic, "true") == 0;
}

FLInfosOError Read(FLOrderInfo& info, const std::string& order) {
    const Owned<SQIF> file = order.empty() ? nullptr : Open(FLDirs_OrderInfoPath(order), SQIFAccess::Read);
    if (!file) return NotOpened;
    info = FLInfosO_Create();
    FLOrderParams& params = info.params;
    FLPrnLayoutParams& layout = info.prnLayoutDefaults;
    params.orderName.set(order);
    std::string names;
    const bool complete =
        LoadText(file, "ORDERNR", params.orderNumber) && LoadText(file, "ORDERINFO", params.orderInfo) &&
        LoadText(file, "CUSTOMER", params.customer) && LoadText(file, "DESSIN", params.dessin) &&
        LoadText(file, "OPERATOR", params.operatorName) &&
        SQIFinfo_LoadReal(file, "GRAVUREWIDTH", layout.gravureWidth) &&
        SQIFinfo_LoadReal(file, "GRAVUREHEIGHT", layout.gravureHeight) &&
        SQIFinfo_LoadReal(file, "GRAVURELINESX", layout.gravureLinesX) &&
        SQIFinfo_LoadReal(file, "GRAVURELINESY", layout.gravureLinesY) &&
        SQIFinfo_LoadInteger(file, "GRAVURECOLORS", layout.gravureColors) && LoadText(file, "NUTZEN", names);
    ReadOptionalItems(file, info);
    for (std::string_view rest = names; !rest.empty();) {
        const std::string_view name = StringOp_NextWord(rest);
        if (name.empty()) continue;
        std::string description;
        SQIFinfo_LoadString(file, InfoKey(name), description);
        Append(info.oneups, name, description);
    }
    SColSepa_Load(FLDirs_DefaultColorSemantics(order), layout.gravureColors, layout.separations);
    return complete && SColSepa_error == sepNone ? None : Incomplete;
}

void WriteItems(SQIF* file, const FLOrderInfo& info, std::string_view names) {
    const FLOrderParams& params = info.params;
    const FLPrnLayoutParams& layout = info.prnLayoutDefaults;
    const auto saveUnlessEmpty = [&](std::string_view key, std::string_view text) {
        text.empty() ? SQIFinfo_RemoveId(file, key) : SQIFinfo_SaveString(file, key, text);
    };
    saveUnlessEmpty("ISAUTOMATICORDER", info.automaticOrder ? "true" : "");
    SQIFinfo_SaveString(file, "ORDERNR", params.orderNumber);
    SQIFinfo_SaveString(file, "ORDERINFO", params.orderInfo);
    SQIFinfo_SaveString(file, "CUSTOMER", params.customer);
    SQIFinfo_SaveString(file, "DESSIN", params.dessin);
    SQIFinfo_SaveString(file, "OPERATOR", params.operatorName);
    saveUnlessEmpty("REMARKS", params.remarks);
    SQIFinfo_SaveInteger(file, "ONEUPVERSION", static_cast<std::int32_t>(params.oneupVersion));
    SQIFinfo_SaveInteger(file, "PRINTINGMETHOD", static_cast<std::int32_t>(params.printingMethod));
    SQIFinfo_SaveReal(file, "LINESMECHANICAL", params.linesMechanical);
    SQIFinfo_SaveReal(file, "GRAVUREWIDTH", layout.gravureWidth);
    SQIFinfo_SaveReal(file, "GRAVUREHEIGHT", layout.gravureHeight);
    SQIFinfo_SaveReal(file, "GRAVURELINESX", layout.gravureLinesX);
    SQIFinfo_SaveReal(file, "GRAVURELINESY", layout.gravureLinesY);
    SQIFinfo_SaveInteger(file, "GRAVURECOLORS", layout.gravureColors);
    SQIFinfo_SaveString(file, "NUTZEN", names);
    for (const FLOneup& oneup : info.oneups) SQIFinfo_SaveString(file, InfoKey(oneup.name), oneup.info);
}

FLInfosOError Write(FLOrderInfo& info, const std::string& order, std::string_view removedOneup) {
    std::string names;
    for (const FLOneup& oneup : info.oneups) {
        if (oneup.name.find('"') != npos) return NotSaved; // it would come back as two
        names += '"' + oneup.name + "\" ";
    }
    if (order.empty() || names.size() > longestList) return NotSaved;

    const std::string path = FLDirs_OrderInfoPath(order);
    Owned<SQIF> file = Open(path, SQIFAccess::Update);
    if (!file && SQIF_qifError == SQIFError::NotFound) {
        file = SQIF_Create(path, 32, 32, 1);
        if (file) DirAcces_ChMod(path, 0666);
    }
    if (!file) return NotSaved;
    info.params.orderName.set(order);
    cache->erase(order); // the file is changed in place, maybe faster than its time tells

    ErrorLevel level;
    if (!removedOneup.empty()) SQIFinfo_RemoveId(file, InfoKey(removedOneup));
    WriteItems(file, info, names);
    SQIF_Close(file);
    if (level.Catch() || SQIF_qifError != SQIFError::None) return NotSaved;
    const FLPrnLayoutParams& layout = info.prnLayoutDefaults;
    SColSepa_Save(FLDirs_DefaultColorSemantics(order), layout.gravureColors, layout.separations);
    return SColSepa_error == sepNone ? None : NotSaved;
}

// The work gets a copy of the name, which may lie in the record that it fills.
bool Reserved(std::string_view order, FLRsrcAccess access,
              FunctionRef<FLInfosOError(const std::string&)> work) {
    const ErrorLevel level;
    const std::string resource = FLRsrc_OrderInfoRes(order, access);
    FLInfosO_error = NotReserved;
    if (!FLRsrc_ReserveExt(resource, 3)) return false;
    FLInfosO_error = work(std::string(order));
    FLRsrc_Release(resource);
    return FLInfosO_error == None;
}

bool ChangeOneups(std::string_view order, std::string_view removed,
                  FunctionRef<void(std::vector<FLOneup>&)> change) {
    return Reserved(order, FLRsrcAccess::Update, [&](const std::string& name) {
        FLOrderInfo info;
        if (const FLInfosOError error = Read(info, name); error != None) return error;
        change(info.oneups);
        return Write(info, name, removed);
    });
}

// Where all have the same one-up version, their files needn't be read for it.
bool OrdersDiffer() {
    return FLEngCls_OneupVersionValid(FLOneupVersion::Both);
}

const Summary& SummaryOf(std::string_view order) {
    FLInfosO_error = None;
    FollowedFile<Summary>& file = (*cache)[std::string(order)];
    const auto read = [&](Summary& fresh) {
        const std::optional<FLOrderInfo> info = FLInfosO_CreateAndLoad(order);
        if (!info) return FLInfosO_error != NotReserved;
        const FLOrderParams& params = info->params;
        fresh = {params.orderInfo, params.oneupVersion, info->automaticOrder, params.linesMechanical,
                 info->oneups};
        return true;
    };
    if (!order.empty()) file.Follow(FLDirs_OrderInfoPath(order), read);
    return file.content();
}

} // namespace

void FLInfosO_InitOrderParams(FLOrderParams& params) {
    FLTypes_InitOrderParams(params);
    params.oneupVersion = FLEngCls_PossibleOneupVersions();
}

FLOrderInfo FLInfosO_Create() {
    FLOrderInfo info;
    FLInfosO_InitOrderParams(info.params);
    FLTypes_InitPrnLayoutParams(info.prnLayoutDefaults);
    return info;
}

bool FLInfosO_Load(FLOrderInfo& info, std::string_view order) {
    return Reserved(order, FLRsrcAccess::Read, [&](const std::string& name) { return Read(info, name); });
}

bool FLInfosO_Save(FLOrderInfo& info, std::string_view order) {
    return Reserved(order, FLRsrcAccess::Update,
                    [&](const std::string& name) { return Write(info, name, ""); });
}

std::optional<FLOrderInfo> FLInfosO_CreateAndLoad(std::string_view order) {
    std::optional<FLOrderInfo> info(std::in_place);
    if (!FLInfosO_Load(*info, order)) info.reset();
    return info;
}

bool FLInfosO_GetFirstOneup(FLOrderInfo& info, std::string& name, TextOut description) {
    info.cursor = 0;
    return FLInfosO_GetNextOneup(info, name, description);
}

bool FLInfosO_GetNextOneup(FLOrderInfo& info, std::string& name, TextOut description) {
    name.clear();
    description.set("");
    if (info.cursor >= info.oneups.size()) return false;
    const FLOneup& oneup = info.oneups[info.cursor++];
    name = SFilMisc_SuffixOf(oneup.name).empty() ? oneup.name + ".qif" : oneup.name;
    description.set(oneup.info);
    return true;
}

void FLInfosO_AddOneup(FLOrderInfo& info, std::string_view name, std::string_view description) {
    FLOneup oneup{.name = std::string(name)};
    oneup.info.set(description);
    info.oneups.insert(info.oneups.begin(), std::move(oneup));
    if (info.cursor != npos) ++info.cursor;
}

bool FLInfosO_AppendOneup(std::string_view order, std::string_view name, std::string_view description) {
    return ChangeOneups(order, "", [&](std::vector<FLOneup>& oneups) { Append(oneups, name, description); });
}

bool FLInfosO_DeleteOneup(std::string_view order, std::string_view name) {
    std::string stem(name);
    SFilMisc_StripAnySuffix(stem);
    return ChangeOneups(order, name, [&](std::vector<FLOneup>& oneups) {
        Delete(oneups, name);
        Delete(oneups, stem);
    });
}

bool FLInfosO_ReplaceOneup(std::string_view order, std::string_view oldName, std::string_view newName) {
    return ChangeOneups(order, oldName, [&](std::vector<FLOneup>& oneups) {
        const std::string description = DescriptionOf(oneups, oldName);
        Delete(oneups, oldName);
        Append(oneups, newName, description);
    });
}

std::string FLInfosO_LoadOrderDesc(std::string_view order) {
    return SummaryOf(order).description.str();
}

std::string FLInfosO_GetOneupDesc(std::string_view order, std::string_view name) {
    return DescriptionOf(SummaryOf(order).oneups, name);
}

bool FLInfosO_HasOneups(std::string_view order) {
    return !SummaryOf(order).oneups.empty();
}

bool FLInfosO_AutomaticOrder(std::string_view order) {
    return SummaryOf(order).automaticOrder;
}

FLOneupVersion FLInfosO_OneupVersion(std::string_view order) {
    FLInfosO_error = None;
    return OrdersDiffer() ? SummaryOf(order).oneupVersion : FLEngCls_PossibleOneupVersions();
}

double FLInfosO_LinesCMMechanical(std::string_view order) {
    FLInfosO_error = None;
    return OrdersDiffer() ? 10 * SummaryOf(order).linesMechanical : 1000;
}

// The program's store: following the file, editing, and the questions that concern no screens.

#include "production/defaults/FLDefaultParts.h"

#include "base/messages/Messages.h"
#include "containers/text/SDataIO.h"
#include "production/machines/FLEngCls.h"

#include <algorithm>

namespace {

using enum FLDefaultClass;

struct Switches {
    FLConfigSettings settings;
    bool taken = false; // for the process's life
    bool sound = false;
};

constinit Lasting<Switches> switches;
constinit Lasting<FLDefaultLists> store;
constinit int openAccesses = 0;
constinit bool outdated = false; // for the accesses that are open

template <class Values>
bool LoadStandard(FLDefaultClass elementClass, Values& values, const Values& builtIn = {}) {
    const FLDefaultAccess access;
    const Values* standard = access.standard<Values>(elementClass);
    values = standard ? *standard : builtIn;
    return standard != nullptr;
}

// New screens get what has just become the standard.
void PassGradationsOn(const FLDefaultAccess& access) {
    if (const auto* gradation = access.standard<FLDefaultGradation>(Gradation);
        gradation && store->modified.has(Gradation))
        SHlfScr_SetDefaultGradation(gradation->file,
                                    FLDefault_Settings().dotGainGradation ? gradation->dotGainFile : "");
    const auto* laser = access.standard<FLDefaultLaserGradation>(LaserPowerGradation);
    if (laser && store->modified.has(LaserPowerGradation) && FLDefault_Settings().engrave3D)
        SHlfScr_SetDefaultLaserGradation(laser->file);
}

} // namespace

const FLConfigSettings& FLDefault_Settings() {
    if (!switches->taken) {
        FLConfig_LoadSettings(switches->settings);
        std::string error;
        switches->taken = !SDataIO_IsParsing(); // inside a parse reziz.cfg can't be loaded
        switches->sound = switches->taken && !FLConfig_GetLoadError(error);
    }
    return switches->settings;
}

bool FLDefault_SettingsAreSound() {
    FLDefault_Settings();
    return switches->sound;
}

FLDefaultAccess::FLDefaultAccess(Kind kind) {
    FLScreen_Body();
    if (openAccesses++ > 0) return;
    outdated = false;
    if (kind == Question && !SDataIO_IsParsing() && FLDefault_ConfigFileChanged(*store))
        outdated = !FLDefault_LoadConfigFile();
}

FLDefaultAccess::~FLDefaultAccess() {
    --openAccesses;
}

FLDefaultList& FLDefaultAccess::list(FLDefaultClass elementClass) const {
    static constinit Lasting<FLDefaultList> none;
    return outdated ? *none : (*store)[elementClass];
}

// ---- Loading and saving --------------------------------------------------------------------------

bool FLDefault_Reload(bool always) {
    const FLDefaultAccess access(FLDefaultAccess::Edit);
    return (always || FLDefault_ConfigFileChanged(*store)) && FLDefault_LoadConfigFile();
}

bool FLDefault_LoadConfigFile() {
    const FLDefaultAccess access(FLDefaultAccess::Edit);
    FLDefaultLists loaded;
    if (!FLDefault_Load(loaded)) return false;
    *store = std::move(loaded);
    FLDefault_AssertConfigEntries();
    return true;
}

void FLDefault_AssertConfigEntries() {
    const FLDefaultAccess access(FLDefaultAccess::Edit);
    const auto require = [](FLDefaultClass elementClass, bool needed) {
        if (!needed || FLDefault_ElementConfigured(elementClass)) return;
        Messages_GetMessage("FLCfgFE", 12);
        FLDefault_AddElement(elementClass, Messages_IsUndefMessage() ? "Standard" : Messages_message.str(),
                             false);
    };
    require(MasterScreen, FLEngCls_PossibleScreenTypes().has(FLScreenType::Master));
    require(MDCLaserControl, FLEngCls_EngineTypePossible(SEngCtrlEngineType::MDCLaser));
    require(MDCrtiControl, FLEngCls_EngineTypePossible(SEngCtrlEngineType::MDCrti));
    require(AlignmentLines, FLDefault_Settings().importMode == FLImportMode::Taverlind);
    if (FLDefault_SomethingModified() && FLDefault_Save()) FLDefault_Cleanup(false);
}

bool FLDefault_Save() {
    const FLDefaultAccess access(FLDefaultAccess::Edit);
    if (FLDefault_ConfigFileChanged(*store)) {
        FLDefaultLists loaded;
        if (!FLDefault_Load(loaded)) return false;
        FLDefault_MergeChanges(*store, std::move(loaded));
    }
    if (!FLDefault_MySave(*store)) return false;
    PassGradationsOn(access);
    return true;
}

void FLDefault_Cleanup(bool reload) {
    if (reload) {
        FLDefault_Reload(true);
        return;
    }
    store->modified = {};
    store->removed.clear();
    for (FLDefaultList& list : store->lists)
        for (FLDefaultElement& element : list) element.changed = element.selected = false;
}

// ---- Editing -------------------------------------------------------------------------------------

FLDefaultList* FLDefault_GetList(FLDefaultClass elementClass, bool reloadIfChanged) {
    const FLDefaultAccess access(reloadIfChanged ? FLDefaultAccess::Question : FLDefaultAccess::Edit);
    return outdated ? nullptr : &access.list(elementClass);
}

bool FLDefault_ElementConfigured(FLDefaultClass elementClass) {
    return !FLDefaultAccess(FLDefaultAccess::Edit).list(elementClass).empty();
}

FLDefaultElement& FLDefault_AddElement(FLDefaultClass elementClass, std::string_view name, bool selected) {
    const FLDefaultAccess access(FLDefaultAccess::Edit);
    FLDefaultList& list = (*store)[elementClass];
    FLDefaultElement element = FLDefault_CreateElement(name, elementClass);
    element.selected = selected;
    element.isStandard = !FLDefault_SearchStandard(list, FLDefault_GetElementInfo(element));
    store->modified.add(elementClass);
    return FLDefault_SortedInsert(list, std::move(element));
}

void FLDefault_RemoveElement(const FLDefaultElement& element) {
    FLDefaultList& list = (*store)[element.elementClass];
    const auto place =
        std::ranges::find_if(list, [&](const FLDefaultElement& other) { return &other == &element; });
    if (place == list.end()) return;
    store->removed.splice(store->removed.end(), list, place);
    store->modified.add(element.elementClass);
}

void FLDefault_UpdateElement(FLDefaultElement& element, const FLDefaultElementInfo& wanted) {
    const FLDefaultAccess access(FLDefaultAccess::Edit);
    const FLDefaultElementInfo old = FLDefault_GetElementInfo(element);
    const FLDefaultElementInfo info{wanted.screenType, std::min(wanted.channels, FLDefault_maxChannels),
                                    wanted.method};
    if (FLDefault_EqualInfos(element.elementClass, old, info)) return;
    FLDefaultList& list = (*store)[element.elementClass];
    if (element.isStandard) {
        FLDefault_UnsetStandard(list, info);
        FLDefault_SetFirstStandard(list, old);
    } else {
        element.isStandard = !FLDefault_SearchStandard(list, info);
    }
    if (auto* group = std::get_if<FLDefaultScreenGroup>(&element.values))
        FLDefault_UpdateScreenGroup(*group, info);
    if (auto* one = std::get_if<FLDefaultScreen>(&element.values)) *one = FLDefault_SetDefaultScreen(info);
    if (auto* angles = std::get_if<FLDefaultAngleGroup>(&element.values)) angles->info = info;
    element.changed = true;
    store->modified.add(element.elementClass);
}

void FLDefault_SetModified(FLDefaultClass elementClass, bool modified) {
    modified ? store->modified.add(elementClass) : store->modified.remove(elementClass);
}

bool FLDefault_ClassModified(FLDefaultClass elementClass) {
    return store->modified.has(elementClass);
}

bool FLDefault_SomethingModified() {
    return !store->modified.empty();
}

// ---- Questions -----------------------------------------------------------------------------------

void FLDefault_LoadEngraveParams(FLEngraveParams& params) {
    if (!LoadStandard(GravureParameters, params)) FLEngrPrm_Init(params);
}

void FLDefault_LoadLaserGradation(TextOut file) {
    FLDefaultLaserGradation gradation;
    LoadStandard(LaserPowerGradation, gradation);
    file.set(gradation.file);
}

FLDefaultGradation FLDefault_LoadGradation() {
    FLDefaultGradation gradation;
    if (LoadStandard(Gradation, gradation) && !FLDefault_Settings().dotGainGradation)
        gradation.dotGainFile.clear();
    return gradation;
}

SEngCtrl* FLDefault_LoadEngineCtrl(SEngCtrlEngineType type) {
    if (!FLEngCls_EngineCtrlSupported(type)) return nullptr;
    return FLDefaultAccess().standard<SEngCtrl>(type == SEngCtrlEngineType::MDCLaser ? MDCLaserControl
                                                                                     : MDCrtiControl);
}

bool FLDefault_LoadLayerParams(FLEngraveKindSet kinds, bool& reverseLayers) {
    FLDefaultLayerParams params;
    const bool found = LoadStandard(LayeredEngravingParameters, params);
    reverseLayers =
        params.reverseLayers && kinds.has(FLEngraveKind::Kind3D) && !kinds.has(FLEngraveKind::LayeredScreen);
    return found;
}

bool FLDefault_LoadCylValues(FLDefaultCylValues& values) {
    return LoadStandard(CylinderValues, values);
}

std::vector<FLDefaultNamed<FLDefaultCylValues>> FLDefault_LoadCylValuesList() {
    const FLDefaultAccess access;
    std::vector<FLDefaultNamed<FLDefaultCylValues>> list;
    for (const FLDefaultElement& element : access.list(CylinderValues))
        list.insert(list.begin(), {element.name.str(), std::get<FLDefaultCylValues>(element.values)});
    return list;
}

void FLDefault_LoadMaxDistortion(FLDefaultMaxDistortion& values) {
    LoadStandard(MaxDistortion, values);
}

bool FLDefault_LoadBatchParams(FLDefaultBatchParams& params) {
    return LoadStandard(BatchJobParameters, params);
}

bool FLDefault_LoadAlignmentColor(FLDefaultAlignColor& colour) {
    return LoadStandard(AlignmentLines, colour, FLDefaultAlignColor::Black);
}

FLDefaultGreyLevels FLDefault_LoadGreyRanges(std::string_view name) {
    const FLDefaultAccess access;
    const FLDefaultElement* element = FLDefault_SearchName(access.list(GreyLevelRanges), name);
    return element ? std::get<FLDefaultGreyLevels>(element->values) : FLDefaultGreyLevels{};
}

std::vector<std::string> FLDefault_LoadGreyRangesList() {
    const FLDefaultAccess access;
    std::vector<std::string> names;
    for (const FLDefaultElement& element : access.list(GreyLevelRanges))
        names.insert(element.isStandard ? names.begin() : names.end(), element.name.str());
    return names;
}

#include "production/machines/FLEngCls.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/texts/StringOp.h"
#include "containers/text/SDataIO.h"
#include "engravers/EngraverFiles.h"
#include "engravers/ohio/SExpOhio.h"
#include "production/FLConfig.h"
#include "production/FLDirs.h"
#include "production/defaults/FLDefault.h"

#include <algorithm>
#include <list>

constinit FLEngClsError FLEngCls_error = FLEngClsError::None;

namespace {

using Type = FLEngClassType;
using enum FLOneupVersion;

FLEngineClass ClassOf(const FLEngClassID& id) {
    FLEngineClass engineClass{.id = id};
    FLEngCls_SetDataDefaults(engineClass);
    FLEngCls_SetSpecialOpts(engineClass);
    return engineClass;
}

struct State {
    FLEngineClassList classes = {{.id = {Type::DrovenkaLaser, "DROVENKA"}, .isDefault = true}};
    std::list<FLEngineClass> madeUp;
    FLPrintingSideMirroring mirroring = FLPrintingSideMirroring::Standard;
    bool initialised = false;
    bool damaged = false;  // the site may have more classes
    bool standsIn = false; // the built-in class, for those that couldn't be read
};
constinit Lasting<State> state;

const FLEngineClassList& Classes() {
    FLEngCls_Init();
    return state->classes;
}

template <class List, class Test> const FLEngineClass* First(const List& list, Test test) {
    const auto found = std::ranges::find_if(list, test);
    return found == list.end() ? nullptr : &*found;
}

const FLEngineClass* FirstOfType(Type type) {
    return First(Classes(), [&](const FLEngineClass& c) { return c.id.type == type; });
}

const FLEngineClass* FirstFor(SEngCtrlEngineType engineType) {
    Type type{};
    return FLEngCls_ConvertEngineType(engineType, type) ? FirstOfType(type) : nullptr;
}

// Of several marked ones only the first counts.
const FLEngineClass* DefaultClass(FLOneupVersion version) {
    const FLEngineClass* marked = First(Classes(), &FLEngineClass::isDefault);
    if (version == Both || (marked && marked->oneupVersion == version)) return marked;
    return First(Classes(), [&](const FLEngineClass& c) { return c.oneupVersion == version; });
}

FLEngClassRef IdOf(const FLEngineClass* engineClass) {
    return engineClass && !state->standsIn ? FLEngClassRef(engineClass->id) : std::nullopt;
}

const FLEngineClass& ClassOrFallback(const FLEngClassRef& id) {
    struct Fallback {
        FLEngineClass engineClass{.rotation = FLRotation::Clockwise, .distortByAdaptingResolution = false};
    };
    static constinit Lasting<Fallback> fallback;
    const FLEngineClass* engineClass = FLEngCls_GetEngineClass(id);
    return engineClass ? *engineClass : fallback->engineClass;
}

} // namespace

bool FLEngCls_ConvertEngineType(SEngCtrlEngineType engineType, FLEngClassType& type) {
    constexpr Type byEngineType[] = {Type::MDCLaser, Type::MDCElectromechanical, Type::Pelgast, Type::MDCrti};
    const std::size_t index = static_cast<std::size_t>(engineType) - 1;
    if (index < std::size(byEngineType)) type = byEngineType[index];
    return index < std::size(byEngineType);
}

SEngCtrlEngineType FLEngCls_ClassToEngineType(FLEngClassType type) {
    if (type == Type::MDCLaser) return SEngCtrlEngineType::MDCLaser;
    return type == Type::MDCrti ? SEngCtrlEngineType::MDCrti : SEngCtrlEngineType::None;
}

bool FLEngCls_EngineCtrlSupported(SEngCtrlEngineType engineType) {
    return FLEngCtrl_Supported(engineType);
}

void FLEngCls_SetDataDefaults(FLEngineClass& c) {
    constexpr struct {
        FLOneupVersion version;
        FLScreenType screenType;
        FLRotation rotation;
        std::string_view format;
    } byType[] = {{HighResolution, FLScreenType::Halftone, FLRotation::Counterclockwise, ".qgf"},
                  {HighResolution, FLScreenType::Halftone, FLRotation::Clockwise, ".len"},
                  {Normal, FLScreenType::None, FLRotation::Clockwise, ".tif"},
                  {HighResolution, FLScreenType::Master, FLRotation::Clockwise, ".ldf"},
                  {Normal, FLScreenType::None, FLRotation::Clockwise, ".oct"},
                  {Normal, FLScreenType::None, FLRotation::None, ".tif"}};
    const Type type = c.id.type;
    const auto& defaults = byType[static_cast<std::size_t>(type)];
    c.oneupVersion = defaults.version;
    c.screenType = defaults.screenType;
    c.rotation = defaults.rotation;
    c.dataFormat.set(defaults.format);
    c.mirrorY = type == Type::DrovenkaLaser;
    c.dosFilenames = type == Type::MDCElectromechanical;
    c.controlFileRequired = FLEngCtrl_Supported(FLEngCls_ClassToEngineType(type));
    if (type == Type::DrovenkaLaser) c.distortByAdaptingResolution = true;
    if (type == Type::MDCrti) c.recycleEloNumber = true;
}

void FLEngCls_SetSpecialOpts(FLEngineClass& c) {
    if (c.id.type == Type::MDCElectromechanical) {
        if (c.specialOptions1Bit.empty()) c.specialOptions1Bit = "ziv";
        if (c.specialOptions8Bit.empty()) c.specialOptions8Bit = "ziv";
    } else if (c.id.type == Type::Pelgast && c.screenType != FLScreenType::None &&
               c.specialOptions1Bit.empty()) {
        c.specialOptions1Bit = "r";
    }
}

std::string FLEngCls_GetEngineClassInfo(const FLEngineClass& c) {
    return (c.description.empty() ? c.id.identifier : c.description).str();
}

const FLServer* FLEngCls_GetNthServerRef(const FLEngineClass* engineClass, std::size_t n) {
    return engineClass && n < engineClass->servers.size() ? &engineClass->servers[n] : nullptr;
}

const FLServer* FLEngCls_GetServerRef(const FLEngineClass* engineClass, std::string_view description) {
    if (!engineClass || description.empty()) return FLEngCls_GetNthServerRef(engineClass, 0);
    const auto found = std::ranges::find(engineClass->servers, description, FLServer_GetDesc);
    return found == engineClass->servers.end() ? nullptr : &*found;
}

const FLEngineClass* FLEngCls_GetNthEngineClass(const FLEngineClassList& list, std::size_t n) {
    return n < list.size() ? &list[n] : nullptr;
}

const FLEngineClass* FLEngCls_SearchForID(const FLEngineClassList& list, const FLEngClassRef& id) {
    return First(list, [&](const FLEngineClass& c) { return c.id == id; });
}

void FLEngCls_Init() {
    FLEngCls_error = FLEngClsError::None;
    if (state->initialised || SDataIO_IsParsing()) return;
    state->initialised = true;
    FLConfigSettings settings;
    FLConfig_LoadSettings(settings);
    state->mirroring = settings.printingSideMirroring;

    FLEngineClassList list;
    FLEngCls_LoadConfiguration(list, {});
    state->damaged = std::exchange(FLEngCls_error, FLEngClsError::None) == FLEngClsError::Damaged;
    state->standsIn = state->damaged && list.empty();
    if (!list.empty()) state->classes = std::move(list);
    bool marked = false;
    for (FLEngineClass& c : state->classes) c.isDefault = c.isDefault && !std::exchange(marked, true);
    if (!FLEngCls_DefaultConfiguration()) FLEngCls_RegisterDefaultEngineCtrl();
    if (FirstOfType(Type::MDCrti)) FLDirs_MkDir(FLEngCls_RtiExportDir());
}

void FLEngCls_RegisterDefaultEngineCtrl() {
    for (const SEngCtrlEngineType type : {SEngCtrlEngineType::MDCLaser, SEngCtrlEngineType::MDCrti})
        if (const SEngCtrl* control = FLDefault_LoadEngineCtrl(type))
            SEngCtrl_RegisterDefaultParams(*control);
}

FLEngineClassList FLEngCls_CreateEngineClassList(FLOneupVersion version) {
    const FLEngineClassList& classes = Classes();
    FLEngineClassList list(classes.rbegin(), classes.rend());
    for (FLEngineClass& c : list) {
        c.enabled = (version == Both || version == c.oneupVersion) &&
                    (c.parameterEditable || !FLEngCtrl_Supported(FLEngCls_ClassToEngineType(c.id.type)));
    }
    return list;
}

bool FLEngCls_DefaultConfiguration() {
    return Classes().size() == 1 && FLEngCls_DrovenkaLaserPossible() && !state->damaged;
}

bool FLEngCls_Known(const FLEngClassRef& id) {
    return FLEngCls_SearchForID(Classes(), id) || (!id && !state->damaged) || FLEngCls_DefaultConfiguration();
}

std::size_t FLEngCls_NumberOfEngineClasses() {
    return Classes().size();
}

FLOneupVersion FLEngCls_PossibleOneupVersions() {
    if (!DefaultClass(Normal)) return HighResolution;
    return DefaultClass(HighResolution) ? Both : Normal;
}

bool FLEngCls_OneupVersionValid(FLOneupVersion version) {
    const FLOneupVersion possible = FLEngCls_PossibleOneupVersions();
    return possible == Both || possible == version || state->damaged;
}

FLScreenTypeSet FLEngCls_PossibleScreenTypes() {
    FLScreenTypeSet types;
    for (const FLEngineClass& c : Classes()) types.add(c.screenType);
    return types;
}

bool FLEngCls_EngineTypePossible(SEngCtrlEngineType engineType) {
    return FirstFor(engineType) != nullptr;
}

bool FLEngCls_DrovenkaLaserPossible() {
    return FirstOfType(Type::DrovenkaLaser) != nullptr;
}

bool FLEngCls_DGImportPossible() {
    return DefaultClass(Normal) != nullptr;
}

std::string FLEngCls_RtiExportDir() {
    return DirAcces_IncludeSpecialPath(SpecialPath::Projects, "rti_export");
}

FLEngClassRef FLEngCls_DefaultClassIDByVersion(FLOneupVersion version) {
    return IdOf(DefaultClass(version));
}

FLEngClassRef FLEngCls_DefaultClassID() {
    return FLEngCls_DefaultClassIDByVersion(FLEngCls_PossibleOneupVersions());
}

FLEngClassRef FLEngCls_ClassIDForImport(std::string_view name, SIdPoolId importKind,
                                        SEngCtrlEngineType engineType) {
    if (!name.empty())
        return IdOf(First(Classes(), [&](const FLEngineClass& c) { return c.id.identifier == name; }));
    std::string kind = SIdPool_GetId(importKind);
    StringOp_UpShift(kind);
    const FLEngineClass* found =
        First(Classes(), [&](const FLEngineClass& c) { return c.defaultForImport == kind; });
    return IdOf(found ? found : FirstFor(engineType));
}

const FLEngineClass* FLEngCls_GetEngineClass(const FLEngClassRef& id) {
    if (const FLEngineClass* configured = FLEngCls_SearchForID(Classes(), id)) return configured;
    const FLEngineClass* other = id ? First(state->madeUp, [&](const FLEngineClass& c) { return c.id == id; })
                                    : DefaultClass(HighResolution);
    if (id && !other) other = &state->madeUp.emplace_back(ClassOf(*id));
    FLEngCls_error = id ? FLEngClsError::NotConfigured : FLEngClsError::NoReference;
    return other;
}

std::string FLEngCls_GetExportSpecialOpts(const FLEngClassRef& id, bool eightBit) {
    const FLEngineClass& c = ClassOrFallback(id);
    return (eightBit ? c.specialOptions8Bit : c.specialOptions1Bit).str();
}

std::string FLEngCls_GetExportOptions(const FLEngClassRef& id, bool eightBit) {
    const FLEngineClass* c = FLEngCls_GetEngineClass(id);
    if (!c) return "-a 1 -h -r 2 -m";
    std::string options = c->dataFormat.view() == ".qgf" ? "-a 1" : "-f " + c->dataFormat.str();
    if (const std::string special = FLEngCls_GetExportSpecialOpts(id, eightBit); !special.empty())
        options += " -s " + special;
    options += " -r " + std::to_string(static_cast<int>(c->rotation));
    if (c->mirrorY) options += " -m";
    if (c->screenType == FLScreenType::None) options += " -n";
    if (c->oneupVersion == HighResolution) options += " -h";
    return options;
}

std::string FLEngCls_GetExportFormat(const FLEngClassRef& id) {
    return ClassOrFallback(id).dataFormat.str();
}

FLRotation FLEngCls_GetExportRotation(const FLEngClassRef& id) {
    return ClassOrFallback(id).rotation;
}

bool FLEngCls_GetExportMirrorY(const FLEngClassRef& id) {
    return ClassOrFallback(id).mirrorY;
}

std::string FLEngCls_GetExportNamescheme(const FLEngClassRef& id) {
    return ClassOrFallback(id).dataNameScheme;
}

bool FLEngCls_ExportDosNames(const FLEngClassRef& id) {
    return ClassOrFallback(id).dosFilenames;
}

bool FLEngCls_ParameterEditable(const FLEngClassRef& id) {
    return ClassOrFallback(id).parameterEditable;
}

bool FLEngCls_ControlFileRequired(const FLEngClassRef& id) {
    return ClassOrFallback(id).controlFileRequired;
}

bool FLEngCls_DistortByAdaptingResolution(const FLEngClassRef& id) {
    return ClassOrFallback(id).distortByAdaptingResolution;
}

FLScreenType FLEngCls_GetScreenType(const FLEngClassRef& id) {
    return ClassOrFallback(id).screenType;
}

FLOneupVersion FLEngCls_GetOneupVersion(const FLEngClassRef& id) {
    return ClassOrFallback(id).oneupVersion;
}

bool FLEngCls_DirectConnection(const FLEngClassRef& id) {
    return ClassOrFallback(id).id.type == Type::DrovenkaLaser;
}

bool FLEngCls_SendCombinedEnabled(const FLEngClassRef& id) {
    return ClassOrFallback(id).sendCombinedEnabled;
}

FLSeamlessDivisor FLEngCls_GetSeamlessDivisor(const FLEngClassRef& id) {
    return ClassOrFallback(id).seamlessDivisor;
}

bool FLEngCls_SingleDataFile(const FLEngClassRef& id) {
    return ClassOrFallback(id).singleDataFile;
}

bool FLEngCls_RecycleEloNumber(const FLEngClassRef& id) {
    const FLEngineClass& c = ClassOrFallback(id);
    return c.id.type == Type::MDCrti && c.recycleEloNumber;
}

SEngCtrlEngineType FLEngCls_GetEngineType(const FLEngClassRef& id) {
    return FLEngCls_ClassToEngineType(ClassOrFallback(id).id.type);
}

bool FLEngCls_FileProofAtExport(const FLEngClassRef& id, FLFileProof& proof) {
    proof = ClassOrFallback(id).fileProof;
    return !proof.targetFolder.empty();
}

std::string FLEngCls_GetDataFilename(const FLEngClassRef& id, std::string_view cylinder,
                                     std::int32_t number) {
    const FLEngineClass& c = ClassOrFallback(id);
    return FLDirs_GravDataFileName(FLDirs_CylinderFullName(cylinder), c.dataFormat, number, c.dosFilenames,
                                   c.dataNameScheme);
}

std::string FLEngCls_GetFastAdvanceFilename(const FLEngClassRef& id, std::string_view name) {
    std::string stem(name);
    SFilMisc_StripAnySuffix(stem);
    switch (ClassOrFallback(id).id.type) {
    case Type::MDCLaser:
        return stem + ".lfs";
    case Type::MDCrti:
        return stem + ".fa";
    case Type::MDCElectromechanical:
        return stem + ".svs";
    default:
        return "";
    }
}

std::string FLEngCls_GetControlFilename(const FLEngClassRef& id, std::string_view dataFile) {
    const Type type = ClassOrFallback(id).id.type;
    if (type == Type::MDCLaser) return EngraverFiles_WithSuffix(dataFile, ".lay");
    return type == Type::MDCrti ? FLEngCtrl_LoadLocalEloFilename(dataFile) : "";
}

std::string FLEngCls_BuildControlFilename(const FLEngClassRef& id, std::string_view dataFile,
                                          const FLEngCtrlEloOwner& owner) {
    if (ClassOrFallback(id).id.type != Type::MDCrti) return FLEngCls_GetControlFilename(id, dataFile);
    const std::string directory = FLEngCls_RtiExportDir();
    const std::string name = owner.remote
                                 ? FLEngCtrl_LoadRemoteEloFilename(dataFile, owner.cylinderNumber, owner.kind)
                                 : FLEngCtrl_LoadLocalEloFilename(dataFile);
    return FLEngCtrl_RecyclableEloFilename(name, directory, owner) ? name : SExpOhio_GetFreeName(directory);
}

void FLEngCls_PrintingSideToMirroring(const FLEngClassRef& id, std::int32_t side, bool& first, bool& second) {
    const bool rotated = FLEngCls_GetExportRotation(id) != FLRotation::None;
    if (state->mirroring == FLPrintingSideMirroring::TaverlindVerpackung && id && id->type == Type::Pelgast) {
        first = side == 4;
        second = side == 1;
    } else {
        first = side == 2 || side == 4 || (side == 3 && !rotated);
        second = side == 3 && rotated;
    }
}

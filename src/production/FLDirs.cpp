#include "production/FLDirs.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "colour/SColSepa.h"
#include "image/overviews/SIsuffix.h"
#include "image/overviews/SMetaImg.h"
#include "production/FLTypes.h"

#include <algorithm>
#include <filesystem>
#include <vector>

namespace {

struct Tree {
    std::string root, orders, cylinders, batches;
};
constinit Lasting<Tree> tree;
constinit Lasting<std::vector<std::string>> workingDirectories;

Tree& TheTree() {
    FLDirs_Body();
    return *tree;
}

std::string DefaultRoot() {
    const std::string list = DirAcces_GetSpecialPath(SpecialPath::Projects);
    std::string_view rest = list, first;
    DirAcces_GetPath(rest, first);
    std::string root(first);
    if (root != "/") FLDirs_NukeTrailingSlash(root);
    return root;
}

std::string WithExtension(std::string name, std::string_view extension) {
    SFilMisc_RequireExtension(name, extension);
    return name;
}

std::string WithSuffix(std::string_view path, std::string_view suffix) {
    std::string name(path);
    SFilMisc_StripAnySuffix(name);
    return name.append(suffix);
}

bool Passes(bool (*check)(std::string_view, TextOut), std::string_view name) {
    std::string reason;
    return check(name, reason);
}

bool ChangeTo(std::string_view directory) {
    ErrorLevel level;
    std::string current = DirAcces_LogicalCurrentDir();
    DirAcces_ChDir(directory);
    if (DirAcces_dirError != dirNone) return false;
    workingDirectories->push_back(std::move(current));
    return true;
}

} // namespace

void FLDirs_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    Messages_Body();
    FLDirs_SetDataRoot("");
}

bool FLDirs_SetDataRoot(std::string_view given) {
    const std::string root = given.empty() ? DefaultRoot() : std::string(given);
    if (root == TheTree().root) return true;
    *tree = {root, DirAcces_IncludePath(root, "flexorders"), DirAcces_IncludePath(root, "flexcyls"),
             DirAcces_IncludePath(root, "flexbatch")};
    bool made = true;
    for (const std::string& directory :
         {tree->orders, tree->cylinders, tree->batches, FLDirs_GetDataDir(), FLDirs_GetGradaDir(),
          FLDirs_GetLaserGradaDir(), FLDirs_GetDataDir() + "/screens", FLDirs_GetScreenDir(),
          FLDirs_GetDotShapeDir(), FLDirs_GetEngineDir(""), FLDirs_GetSnapshotDir()})
        made = FLDirs_MkDir(directory) && made;
    return made;
}

std::string FLDirs_GetDataRoot() {
    return TheTree().root == DefaultRoot() ? "" : tree->root;
}

std::string FLDirs_GetOrderDir() {
    return TheTree().orders;
}

std::string FLDirs_GetCylinderDir() {
    return TheTree().cylinders;
}

std::string FLDirs_GetBatchDir() {
    return TheTree().batches;
}

std::string FLDirs_GetDataDir() {
    return DirAcces_IncludePath(TheTree().root, "flexdat");
}

std::string FLDirs_GetGradaDir() {
    return FLDirs_GetDataDir() + "/gradations";
}

std::string FLDirs_GetLaserGradaDir() {
    return FLDirs_GetGradaDir() + "/laser-intensity";
}

std::string FLDirs_GetScreenDir() {
    return FLDirs_GetDataDir() + "/screens/version1";
}

std::string FLDirs_GetDotShapeDir() {
    return FLDirs_GetDataDir() + "/dotshapes";
}

std::string FLDirs_GetSnapshotDir() {
    return FLDirs_GetDataDir() + "/snapshot";
}

std::string FLDirs_GetEngineDir(std::string_view name) {
    std::string stored(name);
    StringOp_EscapeShellMetaChars(stored);
    return DirAcces_IncludePath(FLDirs_GetDataDir() + "/engines", stored);
}

std::string FLDirs_GetHotfolderDir(std::string_view name) {
    return DirAcces_IncludePath(DirAcces_IncludePath(TheTree().root, "flexhotfolder"), name);
}

void FLDirs_ChangeOrderDir(std::string_view path) {
    TheTree().orders = path;
}

void FLDirs_ChangeCylinderDir(std::string_view path) {
    TheTree().cylinders = path;
}

void FLDirs_ChangeBatchDir(std::string_view path) {
    TheTree().batches = path;
}

std::string FLDirs_OrderPath(std::string_view order) {
    return DirAcces_IncludePath(TheTree().orders, order);
}

std::string FLDirs_PoolPath(std::string_view order) {
    return DirAcces_IncludePath(FLDirs_OrderPath(order), "pool");
}

std::string FLDirs_GravurePoolPath(std::string_view order) {
    return DirAcces_IncludePath(FLDirs_OrderPath(order), "gravurepool");
}

std::string FLDirs_PsPoolPath(std::string_view order) {
    return DirAcces_IncludePath(FLDirs_OrderPath(order), "pspool");
}

std::string FLDirs_OrderDataPath(std::string_view order) {
    return DirAcces_IncludePath(FLDirs_OrderPath(order), "data");
}

std::string FLDirs_OrderTmpPath(std::string_view order) {
    return DirAcces_IncludePath(FLDirs_OrderPath(order), "tmp");
}

std::string FLDirs_PrintLayoutPath(std::string_view order) {
    return FLDirs_OrderDataPath(order);
}

std::string FLDirs_OrderInfoPath(std::string_view order) {
    return FLDirs_OrderDataPath(order) + "/info.qif";
}

std::string FLDirs_DefaultColorSemantics(std::string_view order) {
    return WithExtension(DirAcces_IncludePath(FLDirs_OrderDataPath(order), order), ".qks");
}

std::string FLDirs_CylinderPath(std::string_view cylinder) {
    return DirAcces_IncludePath(TheTree().cylinders, cylinder);
}

std::string FLDirs_CylinderFullName(std::string_view cylinder) {
    return WithExtension(DirAcces_IncludePath(FLDirs_CylinderPath(cylinder), cylinder), ".ldl");
}

std::string FLDirs_CylinderLastSendStamp(std::string_view cylinder) {
    return DirAcces_IncludePath(FLDirs_CylinderPath(cylinder), ".lastSend.stamp");
}

std::string FLDirs_CylinderLastSyncStamp(std::string_view cylinder) {
    return DirAcces_IncludePath(FLDirs_CylinderPath(cylinder), ".lastSync.stamp");
}

std::string FLDirs_BatchPath(std::string_view batch) {
    return DirAcces_IncludePath(TheTree().batches, batch);
}

std::string FLDirs_BatchFullName(std::string_view batch) {
    return WithExtension(DirAcces_IncludePath(FLDirs_BatchPath(batch), batch), FLTypes_batchSuffix);
}

void FLDirs_ConvertToHRpath(std::string& path) {
    // The order, directories above it and those in its pool may be called so, too.
    const bool inOrders = FLDirs_IsOrderLocal(path);
    const std::size_t order = inOrders ? TheTree().orders.size() + 1 : 0;
    const std::size_t pool = inOrders || !path.starts_with('/') ? path.find("/pool/", path.find('/', order))
                                                                : path.rfind("/pool/");
    if (pool != npos) path.insert(pool + 1, "gravure");
}

void FLDirs_CompletePath(std::string& path, std::string_view base) {
    StringOp_LStrip(path);
    if (!path.empty() && !path.starts_with('/')) path = DirAcces_IncludePath(base, path);
}

void FLDirs_ClipPath(std::string& path, std::string_view base) {
    StringOp_LStrip(path);
    if (base.empty() || !DirAcces_PathStartsWith(path, base)) return;
    path.erase(0, base.size());
    if (path.starts_with('/')) path.erase(0, 1);
}

void FLDirs_CompletePrintlayoutPath(std::string& path) {
    FLDirs_CompletePath(path, TheTree().orders);
}

void FLDirs_ClipPrintlayoutPath(std::string& path) {
    FLDirs_ClipPath(path, TheTree().orders);
}

void FLDirs_CompleteOneupPath(std::string& path) {
    FLDirs_CompletePath(path, TheTree().orders);
}

void FLDirs_ClipOneupPath(std::string& path) {
    FLDirs_ClipPath(path, TheTree().orders);
}

bool FLDirs_PathStartsWith(std::string_view path, std::string_view prefix) {
    return path.starts_with(prefix);
}

bool FLDirs_IsOrderLocal(std::string_view path) {
    return FLDirs_PathStartsWith(path, TheTree().orders);
}

bool FLDirs_IsCylinderLocal(std::string_view path) {
    return FLDirs_PathStartsWith(path, TheTree().cylinders);
}

std::string FLDirs_OrderName(std::string_view path) {
    const std::string& orders = TheTree().orders;
    if (path.size() <= orders.size() || path.find(orders) == npos) return "";
    std::string directory, order, name;
    DirAcces_ExcludePath(path.substr(orders.size() + 1), directory, name);
    DirAcces_ExcludePath(directory, order, name);
    return name == "data" || name == "pool" || name == "gravurepool" ? order : "";
}

void FLDirs_NukeTrailingSlash(std::string& path) {
    if (path.ends_with('/')) path.pop_back();
}

bool FLDirs_MkDir(std::string_view path) {
    const ErrorLevel level;
    DirAcces_MkDir(path);
    if (DirAcces_dirError != dirNone && DirAcces_dirError != dirDirectoryExists) return false;
    DirAcces_ChMod(path, 0777); // fails where it is somebody else's
    return true;
}

void FLDirs_RmDir(std::string_view path) {
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
}

bool FLDirs_RemoveFile(std::string_view path) {
    return DirAcces_RemoveFile(path);
}

bool FLDirs_OnSameFilesystem(std::string_view a, std::string_view b) {
    return DirAcces_OnSameFilesystem(a, b);
}

SDateAriStamp FLDirs_LastModified(std::string_view path) {
    const ErrorLevel level;
    DirEntry entry;
    SDateAriStamp stamp;
    DirAcces_FileStatN(path, entry);
    if (DirAcces_dirError == dirNone) SDateAri_DateTimeToStamp(entry.date, entry.time, stamp);
    return stamp;
}

bool FLDirs_MkOrderDirs(std::string_view order) {
    return Passes(FLDirs_OrderNameOK, order) && FLDirs_MkDir(FLDirs_OrderPath(order)) &&
           FLDirs_MkDir(FLDirs_OrderDataPath(order)) && FLDirs_MkDir(FLDirs_OrderTmpPath(order)) &&
           FLDirs_MkDir(FLDirs_PoolPath(order)) && FLDirs_MkDir(FLDirs_GravurePoolPath(order));
}

bool FLDirs_MkCylinderDir(std::string_view cylinder) {
    return Passes(FLDirs_CylinderNameOK, cylinder) && FLDirs_MkDir(FLDirs_CylinderPath(cylinder));
}

bool FLDirs_MkBatchDir(std::string_view batch) {
    return Passes(FLDirs_BatchNameOK, batch) && FLDirs_MkDir(FLDirs_BatchPath(batch));
}

void FLDirs_RemoveOrder(std::string_view order) {
    if (Passes(FLDirs_OrderNameOK, order)) FLDirs_RmDir(FLDirs_OrderPath(order));
}

void FLDirs_RemoveCylinder(std::string_view cylinder) {
    if (Passes(FLDirs_CylinderNameOK, cylinder)) FLDirs_RmDir(FLDirs_CylinderPath(cylinder));
}

void FLDirs_RemoveBatch(std::string_view batch) {
    if (Passes(FLDirs_BatchNameOK, batch)) FLDirs_RmDir(FLDirs_BatchPath(batch));
}

void FLDirs_AssertPsPool(std::string_view order) {
    FLDirs_MkDir(FLDirs_PsPoolPath(order));
}

bool FLDirs_ChangeToOrder(std::string_view order) {
    return Passes(FLDirs_OrderNameOK, order) && ChangeTo(FLDirs_OrderPath(order));
}

bool FLDirs_ChangeToPrintLayoutPath(std::string_view order) {
    return Passes(FLDirs_OrderNameOK, order) && ChangeTo(FLDirs_PrintLayoutPath(order));
}

bool FLDirs_ChangeToCylinder(std::string_view cylinder) {
    return Passes(FLDirs_CylinderNameOK, cylinder) && ChangeTo(FLDirs_CylinderPath(cylinder));
}

void FLDirs_ReturnToCurrent() {
    if (workingDirectories->empty()) return;
    const ErrorLevel level;
    DirAcces_ChDir(workingDirectories->back());
    workingDirectories->pop_back();
}

void FLDirs_TouchStamp(std::string_view path) {
    const ErrorLevel level;
    if (DirAcces_TouchFile(path, true)) DirAcces_ChMod(path, 0666);
}

void FLDirs_TouchLastEngravingStamp(std::string_view file) {
    std::string directory, name;
    DirAcces_ExcludePath(file, directory, name);
    FLDirs_TouchStamp(DirAcces_IncludePath(directory, ".lastEngraving.stamp"));
}

bool FLDirs_LinkImage(std::string_view source, std::string_view destination, bool withQhf) {
    return FLDirs_ImageFileOp(source, destination, withQhf, DirAcces_LinkFile);
}

bool FLDirs_MoveImage(std::string_view source, std::string_view destination, bool withQhf) {
    const std::string shared = SMetaImg_SharedInks(source); // a copy goes along
    return FLDirs_ImageFileOp(source, destination, withQhf, [&](std::string_view from, std::string_view to) {
        const bool stays = from == shared || SMetaImg_IsLayouts(from, source);
        return stays ? DirAcces_CopyFile(from, to) : DirAcces_MoveFile(from, to);
    });
}

bool FLDirs_CopyImage(std::string_view source, std::string_view destination, bool withQhf) {
    return FLDirs_ImageFileOp(source, destination, withQhf, DirAcces_CopyFile);
}

bool FLDirs_RemoveImage(std::string_view image, bool withQhf) {
    return FLDirs_ImageFileOp(image, image, withQhf, [](std::string_view file, std::string_view) {
        return DirAcces_RemoveFile(file);
    });
}

bool FLDirs_ImageFileOp(std::string_view source, std::string_view destination, bool withQhf,
                        FunctionRef<bool(std::string_view, std::string_view)> operation) {
    const std::string own(SFilMisc_SuffixOf(source)), target = WithSuffix(destination, own);
    const bool arrives = DirAcces_Access(source, AccessMode::Exists) && !DirAcces_FilesEqual(source, target);
    const bool replaces = arrives && DirAcces_Access(target, AccessMode::Exists);

    std::vector<std::string> companions(withQhf ? 4 : 3);
    SIsuffix_OvwSuffix(own, false, companions[0]);
    SIsuffix_OvwSuffix(own, true, companions[1]);
    SIsuffix_QksSuffix(own, companions[2]);
    if (withQhf) SIsuffix_QhfSuffix(own, companions[3]);
    // Inks that another image uses, too, stay, and so does a link to them. Without an image none go along.
    const std::string inks(SFilMisc_SuffixOf(SColSepa_MakeQKSname(source)));
    const std::string shared = SMetaImg_SharedInks(source);
    if (shared.empty() || (arrives && !DirAcces_FilesEqual(shared, WithSuffix(destination, inks))))
        companions.push_back(inks);
    const std::string_view skipList = SIsuffix_SkipSuffix(own);
    if (!skipList.empty()) companions.emplace_back(skipList);
    std::erase(companions, own);
    if (SMetaImg_IsLayouts(WithSuffix(target, ".qks"), target)) std::erase(companions, ".qks");

    const ErrorLevel level;
    const auto carry = [&](const std::string& suffix) {
        const std::string file = WithSuffix(source, suffix);
        if (operation(file, WithSuffix(destination, suffix))) return true;
        return DirAcces_dirError == dirNotFound && !DirAcces_Access(file, AccessMode::Exists);
    };
    // Where no older image stands, what the new one lacks may be another's: "a.vct" shares those of "a.ct".
    // Only the list of skipped rows can't.
    const std::string othersInks = replaces ? SMetaImg_SharedInks(target) : "";
    const auto makeRoom = [&](const std::string& suffix) {
        const std::string older = WithSuffix(destination, suffix);
        const bool needed = (replaces && older != othersInks) || suffix == skipList ||
                            DirAcces_Access(WithSuffix(source, suffix), AccessMode::Exists);
        return !needed || DirAcces_RemoveFile(older);
    };
    return carry(own) && (!arrives || std::ranges::all_of(companions, makeRoom)) &&
           std::ranges::all_of(companions, carry);
}

std::string FLDirs_QhfName(std::string_view image) {
    std::string suffix;
    SIsuffix_QhfSuffix(SFilMisc_SuffixOf(image), suffix);
    return WithSuffix(image, suffix);
}

// An image with its companion files.
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/SRegExpr.h"
#include "colour/SColSepa.h"
#include "image/SImageParts.h"
#include "image/overviews/SFImage.h"
#include "image/overviews/SIsuffix.h"
#include "image/overviews/SMetaImgParts.h"

namespace {

void InksSuffix(std::string_view suffix, TextOut result) {
    result.set(SFilMisc_SuffixOf(SColSepa_MakeQKSname("image" + std::string(suffix))));
}

// Every image can have these.
constexpr void (*companionSuffixes[])(std::string_view suffix, TextOut result) = {
    SMetaImg_OvwSuffix, SMetaImg_ThumbnailSuffix, SIsuffix_QksSuffix,
    InksSuffix,         SIsuffix_InfSuffix,       SIsuffix_QofSuffix};

// The one more of some formats, which stays behind when the format changes.
std::string_view OwnCompanion(std::string_view suffix) {
    return SImage_TiffITct(suffix) ? ".vct" : SImage_TiffITlw(suffix) ? ".vlw" : SIsuffix_SkipSuffix(suffix);
}

// One name, however its directory is written? Two hard links of a file have two.
bool IsSameName(std::string_view a, std::string_view b) {
    std::string wholeA, wholeB;
    return DirAcces_RealPath(a, wholeA) && DirAcces_RealPath(b, wholeB) && wholeA == wholeB;
}

// Inks that another image uses, too, stay, and a copy goes along.
void OnAll(std::string_view name, std::string_view target, SMetaImgFileOp operation,
           std::string_view shared = "") {
    const bool replaces = !target.empty() && DirAcces_Access(target, AccessMode::Exists);
    const std::string others = replaces ? SMetaImg_SharedInks(target) : "";
    operation(name, target);
    const bool done = DirAcces_dirError == dirNone && SImage_RemoveSkipList(target);
    SMetaImg_imgError = done ? imgNone : imgNoDriver;
    if (!done) return;
    const bool moved = !DirAcces_Access(name, AccessMode::Exists);
    SMetaImg_FileOpOnAdditionalFiles(name, target, [&](std::string_view from, std::string_view to) {
        if (from == shared && DirAcces_FilesEqual(from, to)) return; // a link to them stays one
        // The older image's companions go: all when it is replaced, else those in the way of the new one's.
        const bool goes = (replaces && to != others) || DirAcces_Access(from, AccessMode::Exists);
        if (!target.empty() && goes && !IsSameName(from, to)) DirAcces_Remove(to);
        const bool stays = from == shared || (moved && SMetaImg_IsLayouts(from, name));
        stays ? DirAcces_Copy(from, to) : operation(from, to);
    });
}

Owned<SRegExpr> FineNames() {
    std::string pattern;
    for (const auto& entry : SFImage_GetListOfSelectedSupportedFormats({SImageSelect::OnlyQtfSuffix})) {
        if (entry.description == "AUTO" || entry.expression.empty()) continue;
        pattern.append(pattern.empty() ? "" : "|").append(entry.expression);
    }
    return pattern.empty() ? nullptr : SRegExpr_Create(pattern);
}

} // namespace

void SMetaImg_FileOpOnAdditionalFiles(std::string_view name, std::string_view target,
                                      SMetaImgFileOp operation) {
    const std::string_view suffix = SFilMisc_SuffixOf(name), targetSuffix = SFilMisc_SuffixOf(target);
    if (suffix.empty() || (!target.empty() && targetSuffix.empty())) return;

    const auto apply = [&](std::string_view ending, std::string_view targetEnding) {
        const std::string from = SMetaImg_WithSuffix(name, ending);
        const std::string to = target.empty() ? "" : SMetaImg_WithSuffix(target, targetEnding);
        // "a.vct" is no companion of itself, and none takes the place of the image.
        if (from == name || from == target || (!target.empty() && (to == target || to == name))) return;
        if (target.empty() ? SMetaImg_IsLayouts(from, name) : SMetaImg_IsLayouts(to, target)) return;
        const ErrorLevel level;
        operation(from, to);
    };
    for (const auto suffixOf : companionSuffixes) {
        std::string ending, targetEnding;
        suffixOf(suffix, ending);
        suffixOf(targetSuffix, targetEnding);
        apply(ending, targetEnding);
    }
    const std::string_view own = OwnCompanion(suffix);
    if (!own.empty() && (target.empty() || own == OwnCompanion(targetSuffix))) apply(own, own);
    if (suffix == ".raw" || suffix == ".csf")
        apply(std::string(suffix) + ".xml", std::string(targetSuffix) + ".xml");
}

std::string SMetaImg_SharedInks(std::string_view image) {
    const std::string path = SColSepa_MakeQKSname(image);
    if (!DirAcces_Access(path, AccessMode::Exists)) return "";
    std::string directory, own, inks, companions;
    DirAcces_ExcludePath(image, directory, own);
    DirAcces_ExcludePath(path, directory, inks);
    SIsuffix_GetAllSufficesRegExp(companions);
    const Owned<SRegExpr> companion = SRegExpr_Create(companions);
    const std::string stem = inks.substr(0, inks.rfind('.')); // tells most files apart at once
    const std::string overview = stem + std::string(SMetaImg_FileSuffix(SFilMisc_SuffixOf(own)));
    const auto isImage = [&](const std::string& other) {
        const SImageFormatCode format = SImage_FormatOfName(other);
        return !SRegExpr_Match(companion, other) && format != SImageFormatCode::None &&
               format != SImageFormatCode::NgsPC && // previews
               (other != overview || SMetaImg_IsPicture(DirAcces_IncludePath(directory, other)));
    };
    const ErrorLevel level;
    const Owned<DirType> entries = DirAcces_OpenDir(directory.empty() ? "." : directory);
    for (std::string other; DirAcces_GetDirEntryName(entries, other);)
        if (other.starts_with(stem) && other != own && SColSepa_MakeQKSname(other) == inks && isImage(other))
            return path;
    return "";
}

bool SMetaImg_IsLayouts(std::string_view companion, std::string_view image) {
    return SFilMisc_HasRightSuffix(image, ".ps") && SFilMisc_HasRightSuffix(companion, ".qks") &&
           DirAcces_Access(companion, AccessMode::Exists) &&
           DirAcces_Access(SMetaImg_WithSuffix(image, ".ldl"), AccessMode::Exists);
}

void SMetaImg_Remove(std::string_view name, std::string_view options) {
    const SMetaImgPassing passing;
    const std::string shared = SMetaImg_SharedInks(name);
    SMetaImg_FileOpOnAdditionalFiles(name, "", [&](std::string_view file, std::string_view) {
        if (file != shared) DirAcces_Remove(file);
    });
    SFImage_Remove(name, options);
}

void SMetaImg_Rename(std::string_view name, std::string_view newName) {
    OnAll(name, newName, DirAcces_Rename, SMetaImg_SharedInks(name));
}

void SMetaImg_Move(std::string_view name, std::string_view newName) {
    OnAll(name, newName, DirAcces_Move, SMetaImg_SharedInks(name));
}

void SMetaImg_Copy(std::string_view name, std::string_view newName) {
    OnAll(name, newName, DirAcces_Copy);
}

void SMetaImg_Link(std::string_view name, std::string_view newName) {
    OnAll(name, newName, DirAcces_Link);
}

void SMetaImg_ChMod(std::string_view name, std::uint32_t mode) {
    OnAll(name, "", [&](std::string_view file, std::string_view) { DirAcces_ChMod(file, mode); });
}

bool SMetaImg_IsFineSuffix(std::string_view name) {
    static constinit Lasting<Owned<SRegExpr>> names;
    if (!*names) *names = FineNames();
    return SRegExpr_Match(*names, name);
}

bool SMetaImg_Tiff(std::string_view suffix) {
    return suffix == ".tif";
}

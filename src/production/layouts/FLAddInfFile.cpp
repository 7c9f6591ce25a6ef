// The file ".fldl".
#include "production/layouts/FLAddInf.h"

#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"
#include "containers/text/FollowedFile.h"
#include "containers/text/SDataIOFields.h"
#include "engravers/EngraverFiles.h"
#include "production/defaults/FLDefault.h"
#include "production/layouts/FLDpages.h"

namespace {

using enum FLAddInfError;

constinit Lasting<std::map<std::string, FollowedFile<FLAddInfCacheEntry>>> heads; // by the file's name

void HeadFields(SDataIOFields& io, FLAddInf& info) {
    std::int32_t version = 1;
    io("VERSION", version);
    io("DESCRIPTION", info.description);
    if (io.when(!info.projectNumber.empty())) io("PROJECTNUMBER", info.projectNumber);
    io("PRINTINGMETHOD", info.printingMethod, FLTypes_printingMethods);
}

// With "convertPaths" they are clipped when it writes, and completed when it reads.
void Fields(SDataIOFields& io, FLAddInf& info, bool convertPaths) {
    HeadFields(io, info);
    io.one<FLCylInf>(
        "CYLINDERFILE", info.layout, [=](FLCylInf& cylinder) { FLCylInf_Parse2(cylinder, convertPaths); },
        [=](SIdPoolId key, const FLCylInf& cylinder) { FLCylInf_Generate2(key, cylinder, convertPaths); });
    io.one<FLGraInf>("GRAVUREFILE", info.layout, FLGraInf_Parse2, FLGraInf_Generate2);
    if (io.each("LDLPARTADDONS", info.partAddons, FLAddonTab_Parse, FLAddonTab_Generate))
        info.partAddons->layoutType = FLAddInf_LayoutType(&info);
}

bool ReadHead(const std::string& path, FLAddInfCacheEntry& entry) {
    if (SDataIO_IsParsing()) return false;
    FLAddInf info;
    std::string message;
    const auto fields = [&](SDataIOFields& io) {
        HeadFields(io, info);
        if (io.reads("CYLINDERFILE") || io.reads("GRAVUREFILE") || io.reads("LDLPARTADDONS"))
            SDataIO_ParseError("end of the head"); // the only way to stop a parse
    };
    SDataIO_LoadFields(path, fields, message);
    entry = {info.description.str(), info.projectNumber.str()};
    return true;
}

} // namespace

std::string FLAddInf_FileName(std::string_view ldlName) {
    return EngraverFiles_WithSuffix(ldlName, ".fldl");
}

bool FLAddInf_Save(std::string_view ldlName, const FLAddInf* info, bool clipPaths,
                   FunctionRef<bool()> savePage) {
    FLAddInf_error = None;
    if (!info) {
        FLAddInf_Error(NoRecord, "");
        return false;
    }
    FLScreen_Body();
    const std::string path = FLAddInf_FileName(ldlName);
    ErrorLevel level;
    FileReplacement replacement(path);
    bool written = false;
    if (replacement.file()) {
        SDataIO_StartGenerate(replacement.file(), 2);
        SDataIO_WriteFields([&](SDataIOFields& io) { Fields(io, const_cast<FLAddInf&>(*info), clipPaths); });
        written = SDataIO_FinishGenerateWithoutClose();
        FileIO_Sync(replacement.file()); // a file server tells of its full disk only now
        written = written && FileIO_ioError == ioNone && savePage();
    }
    if (replacement.Finish(written, FileSync::No)) {
        DirAcces_ChMod(path, 0666);
        return true;
    }
    level.End();
    FLAddInf_Error(NotWritten, path);
    return false;
}

bool FLAddInf_SaveChanges(std::string_view ldlName, const FLAddInf& info) {
    const ErrorLevel level;
    return !FLAddInf_IsDamaged(&info) && FLAddInf_Save(ldlName, &info, true);
}

std::optional<FLAddInf> FLAddInf_LoadByName(std::string_view ldlName, bool completePaths) {
    FLAddInf_error = None;
    const std::string path = FLAddInf_FileName(ldlName);
    if (SDataIO_IsParsing() || !DirAcces_Access(path, AccessMode::Read)) {
        FLAddInf_Error(NotOpened, path);
        return std::nullopt;
    }
    FLScreen_Body();
    FLDefault_Reload(false); // a screen of the wrong type takes a default, and there is only one lexer

    FLAddInf info;
    info.ldlName = ldlName;
    std::string message;
    const auto fields = [&](SDataIOFields& io) { Fields(io, info, completePaths); };
    info.damaged = !SDataIO_LoadFields(path, fields, message);
    return info;
}

FLAddInf* FLAddInf_Load(LDpages& page, bool completePaths) {
    std::optional<FLAddInf> loaded = FLAddInf_LoadByName(page.fileName, completePaths);
    if (!loaded) return nullptr;
    if (std::holds_alternative<std::monostate>(loaded->layout)) {
        FLAddInf_Error(WrongType, FLAddInf_FileName(page.fileName));
        return nullptr;
    }
    FLAddInf* info = FLDpages_SetAddInfo(page, std::move(*loaded));
    if (FLAddInf_IsCylinderLayout(info) || FLAddInf_NumberOfChannels(info) < FLDpages_ChannelCount(page))
        FLAddInf_PageModified(info, page);
    if (info->partAddons) FLAddonTab_SetPartAddons(*info->partAddons, page);
    return info;
}

const FLAddInfCacheEntry& FLAddInf_GetCacheEntry(std::string_view ldlName) {
    const std::string path = FLAddInf_FileName(ldlName);
    FollowedFile<FLAddInfCacheEntry>& head = (*heads)[path];
    head.Follow(path, [&](FLAddInfCacheEntry& fresh) { return ReadHead(path, fresh); });
    return head.content();
}

std::string FLAddInf_LoadDescription(std::string_view ldlName) {
    return FLAddInf_GetCacheEntry(ldlName).description;
}

std::string FLAddInf_LoadProjectNumber(std::string_view ldlName) {
    return FLAddInf_GetCacheEntry(ldlName).projectNumber;
}

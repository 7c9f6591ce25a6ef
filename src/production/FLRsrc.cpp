#include "production/FLRsrc.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/texts/StringOp.h"
#include "ipc/SRM.h"
#include "production/FLDirs.h"

namespace {

constexpr std::uint32_t interval = 250; // ms

bool Reserve(std::string_view resource, std::int64_t attempts) {
    for (std::int64_t made = 1; !SRM_Reserve(resource, SRMAtDeath::IsReleased); ++made) {
        if (SRM_error != rmNone || made == attempts) return false;
        Utility_Delay(interval);
    }
    return true;
}

std::string Job(std::string_view name, std::string_view kind) {
    return FLRsrc_BuildResource(std::string(name).append(kind), FLRsrcAccess::Update);
}

} // namespace

std::string FLRsrc_BuildResource(std::string_view key, FLRsrcAccess access) {
    key = StringOp_Stripped(key);
    if (key.empty()) return "";
    std::string name = "*:" + std::string(key);
    if (access == FLRsrcAccess::Update)
        SRM_UpdateResource(name);
    else
        SRM_ReadResource(name);
    return name;
}

std::string FLRsrc_OrderInfoRes(std::string_view order, FLRsrcAccess access) {
    return FLRsrc_BuildResource(FLDirs_OrderInfoPath(StringOp_Stripped(order)), access);
}

std::string FLRsrc_OrderRes(std::string_view order, FLRsrcAccess access) {
    return FLRsrc_OrderInfoRes(order, access);
}

std::string FLRsrc_PrintLayoutRes(std::string_view order, std::string_view layout, FLRsrcAccess access) {
    return FLRsrc_LDLRes(DirAcces_IncludePath(FLDirs_PrintLayoutPath(StringOp_Stripped(order)), layout),
                         access);
}

std::string FLRsrc_CylinderLayoutRes(std::string_view cylinder, FLRsrcAccess access) {
    return FLRsrc_LDLRes(FLDirs_CylinderFullName(cylinder), access);
}

std::string FLRsrc_CylinderRes(std::string_view cylinder, FLRsrcAccess access) {
    return FLRsrc_CylinderLayoutRes(cylinder, access);
}

std::string FLRsrc_LDLRes(std::string_view path, FLRsrcAccess access) {
    std::string key(path);
    SFilMisc_RequireExtension(key, ".ldl");
    return FLRsrc_BuildResource(key, access);
}

std::string FLRsrc_BatchJobRes(std::string_view batch, FLRsrcAccess access) {
    return FLRsrc_BuildResource(FLDirs_BatchFullName(batch), access);
}

std::string FLRsrc_ConfigFileRes(FLRsrcAccess access) {
    return FLRsrc_BuildResource(DirAcces_IncludeSpecialPath(SpecialPath::Customer, FLDirs_configFile),
                                access);
}

std::string FLRsrc_MacroJobRes(std::string_view order, std::string_view layout) {
    return FLRsrc_PrintLayoutRes(order, layout, FLRsrcAccess::Read);
}

std::string FLRsrc_InputJobRes(std::string_view order, std::string_view file) {
    std::string image = DirAcces_IncludePath(FLDirs_GravurePoolPath(order), file);
    SFilMisc_StripAnySuffix(image);
    return Job(image + ".q?f", "-InputJob-");
}

std::string FLRsrc_ExportJobRes(std::string_view name) {
    return Job(name, "-ExportJob-");
}

std::string FLRsrc_SyncJobRes(std::string_view name) {
    return Job(name, "-SyncJob-");
}

std::string FLRsrc_EngravingStartRes(std::string_view name) {
    return Job(name, "-EngravingStart-");
}

bool FLRsrc_Reserve(std::string_view resource) {
    return Reserve(resource, 1);
}

bool FLRsrc_ReserveExt(std::string_view resource, std::int32_t seconds) {
    return Reserve(resource, std::int64_t{seconds} * 1000 / interval);
}

void FLRsrc_Release(std::string_view resource) {
    SRM_Release(resource);
}

bool FLRsrc_InUse(std::string_view resource) {
    if (!FLRsrc_Reserve(resource)) return true;
    FLRsrc_Release(resource);
    return false;
}

// The shared things of the production, as names that the resource manager reserves for one program.
//
// Many may read, one may update. A name for reading is unique: keep it for the release. Without a resource
// manager a reservation fails at once; SRM raises that.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum class FLRsrcAccess : std::uint8_t { Read, Update };

std::string FLRsrc_BuildResource(std::string_view key, FLRsrcAccess access); // empty for an empty key
std::string FLRsrc_OrderInfoRes(std::string_view order, FLRsrcAccess access);
std::string FLRsrc_OrderRes(std::string_view order, FLRsrcAccess access);
std::string FLRsrc_PrintLayoutRes(std::string_view order, std::string_view layout, FLRsrcAccess access);
std::string FLRsrc_CylinderLayoutRes(std::string_view cylinder, FLRsrcAccess access);
std::string FLRsrc_CylinderRes(std::string_view cylinder, FLRsrcAccess access);
std::string FLRsrc_LDLRes(std::string_view path, FLRsrcAccess access);
std::string FLRsrc_BatchJobRes(std::string_view batch, FLRsrcAccess access);
std::string FLRsrc_ConfigFileRes(FLRsrcAccess access);

// Running jobs. A macro reads its print layout; of the others there is one at a time.
std::string FLRsrc_MacroJobRes(std::string_view order, std::string_view layout);
std::string FLRsrc_InputJobRes(std::string_view order, std::string_view file);
std::string FLRsrc_ExportJobRes(std::string_view name);
std::string FLRsrc_SyncJobRes(std::string_view name);
std::string FLRsrc_EngravingStartRes(std::string_view name);

bool FLRsrc_Reserve(std::string_view resource);                          // one attempt
bool FLRsrc_ReserveExt(std::string_view resource, std::int32_t seconds); // 0: until it is granted
void FLRsrc_Release(std::string_view resource);
bool FLRsrc_InUse(std::string_view resource); // by somebody else

// Reservations of named resources at the resource manager, which all processes of a machine share.
//
// A process that holds a pattern ("*" and "?") is never refused a name under it. The first request connects,
// and starts the manager where it doesn't run. Failures are raised in section "SRM" and left in SRM_error.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string>
#include <string_view>

void SRM_Body(); // from here on logs are reserved, too

enum SRMError : std::uint8_t { rmNone = 0, rmNoConnection = 1, rmFailed = 2 };
extern std::uint8_t SRM_error;

// What becomes of a reservation when its process dies without releasing it.
enum class SRMAtDeath : std::uint8_t { Stays, IsReleased };

// Nobody when the manager names none.
struct SRMHolder {
    std::string host;
    std::int32_t pid = -1;
};

bool SRM_Reserve(std::string_view pattern, SRMAtDeath atDeath);
bool SRM_ReserveVerbose(std::string_view pattern, SRMAtDeath atDeath, SRMHolder& holder);
void SRM_Use(std::string_view pattern, std::string_view host, SRMAtDeath atDeath); // beside its holder
void SRM_Release(std::string_view pattern); // once for each reservation
void SRM_ReleaseOnHost(std::string_view pattern, std::string_view host);
void SRM_Free(std::string_view pattern);       // everything that this process holds under it
bool SRM_QueryInUse(std::string_view pattern); // also by this process
bool SRM_QueryInUseVerbose(std::string_view pattern, SRMHolder& holder);

// Many readers, one writer: each reader reserves a name of its own, a writer the pattern of all of them.
void SRM_ReadResource(std::string& name);
void SRM_UpdateResource(std::string& name);

// The manager itself.
bool SRM_Connect();
void SRM_QLDemonStartup();
void SRM_StartDebugLog();
void SRM_StopDebugLog();
void SRM_DumpResourceDatabase(std::string_view file);

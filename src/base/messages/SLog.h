// Logs of dated lines that several processes may share. The file is open only while something is written,
// so that others can read, move or cut it at any time. What can't be written is lost without a word.
//
// Every operation accepts the null log and then does nothing.
#pragma once

#include "base/Owned.h"

#include <cstdint>
#include <string>
#include <string_view>

struct SLog;
void Free(SLog* log) noexcept; // writes what is still buffered

enum class SLogLock : std::uint8_t { None = 0, File = 1, ResourceManager = 2, Both = 3 };

inline constexpr SLog* SLog_Nil() {
    return nullptr;
}
std::string SLog_GetFullpath(std::string_view name); // in VUDOVUR, with ".log"
Owned<SLog> SLog_Use(std::string_view name);
Owned<SLog> SLog_UseFullpath(std::string_view path);
void SLog_Destroy(Owned<SLog>& log);

void SLog_IncludeSeconds(SLog* log);             // in the stamps of later lines
void SLog_SetLockMode(SLog* log, SLogLock mode); // Both, until it is set
void SLog_RefuseLinks(SLog* log);                // where everybody may plant one
void SLog_SetNextMarker(SLog* log, std::uint32_t category, std::uint32_t kind); // 1 to 4, 1 to 9
void SLog_ResetMarker(SLog* log);

void SLog_WriteRaw(SLog* log, std::string_view text);
void SLog_WriteDT(SLog* log, std::string_view text);          // with date and time in front
double SLog_GetLastLinePos(const SLog* log);                  // -1 before the first line
void SLog_BufferedWriteRaw(SLog* log, std::string_view text); // kept until the next write
void SLog_BufferedWriteDT(SLog* log, std::string_view text);
void SLog_FlushBuffer(SLog* log);

bool SLog_Search(SLog* log, std::string_view text);

// Replaces a line in its place, cut or filled up to its length: the one at the position if it contains the
// searched text, else the last one that does, else it becomes a new line.
void SLog_PatchupRaw(SLog* log, std::string_view search, std::string_view text, double position);
void SLog_PatchupDT(SLog* log, std::string_view search, std::string_view text, double position);

// Keep the newest lines only.
void SLog_TruncateByLines(SLog* log, std::int32_t count);
void SLog_TruncateBySize(SLog* log, double bytes);
void SLog_TruncateByDate(SLog* log, std::int32_t days);

// The resource manager's client installs itself here. Until it does, only the file is locked.
struct SLogReserver {
    // Asks once for the whole log, or for a reader's share; the reservation is what release takes.
    bool (*reserve)(std::string_view path, bool whole, std::string& reservation);
    void (*release)(std::string_view reservation);
};
void SLog_InstallReserver(const SLogReserver& reserver);

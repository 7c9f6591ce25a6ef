#include "formats/own/SQLFOps.h"

#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "containers/progress/SNotiDur.h"

#include <algorithm>
#include <vector>

namespace {

constexpr std::int32_t linesPerStep = 64;

bool CopyLines(SQLF& source, SQLF& target, std::int32_t lines, bool mirror) {
    const auto steps = static_cast<std::uint32_t>(lines / linesPerStep);
    SNotiDur_PrintUsedTime(true);
    if (steps > 0) SNotiDur_StartIteration(steps);
    std::vector<SQLFRun> runs;
    for (std::int32_t y = 0; y < lines; ++y) {
        Processe_ServeSignals();
        const std::span<const SQLFRun> line = SQLF_GetRuns(source, y);
        runs.assign(line.begin(), line.end());
        if (mirror) SQLFOps_Mirror(runs);
        if (SQLF_qlfError == SQLFError::None) SQLF_PutRuns(target, runs);
        if (SQLF_qlfError != SQLFError::None) {
            if (std::uint32_t(y / linesPerStep) < steps) SNotiDur_NotifyIteration(steps - 1); // ends it
            return false;
        }
        if ((y + 1) % linesPerStep == 0)
            SNotiDur_NotifyIteration(static_cast<std::uint32_t>(y / linesPerStep));
    }
    return true;
}

} // namespace

void SQLFOps_Mirror(std::span<SQLFRun> runs) {
    std::ranges::reverse(runs);
}

bool SQLFOps_CopyQLF(std::string_view sourceName, std::string_view targetName, bool mirror) {
    SQLFInfo info;
    const Owned<SQLF> source = SQLF_Open(sourceName, info);
    if (SQLF_qlfError != SQLFError::None) return false;
    if (DirAcces_Access(targetName, AccessMode::Exists) && DirAcces_FilesEqual(sourceName, targetName)) {
        SQLF_qlfError = SQLFError::CannotAccess;
        Messages_SupplyAdditionalInfo(targetName);
        Messages_Error("SQLF", static_cast<std::uint32_t>(SQLF_qlfError));
        return false;
    }
    FileReplacement_Detach(targetName);
    Owned<SQLF> target =
        SQLF_Create(targetName, info.width, info.lines, static_cast<std::int32_t>(info.channels));
    if (!target) return false;

    double x = 0, y = 0;
    SQLF_GetLineRes(*source, x, y);
    SQLF_PutLineRes(*target, x, y);
    for (std::size_t index = 0; index < info.colours; ++index) {
        SHypColPixel colour = {};
        SQLF_MatchColor(*source, index, colour);
        SQLF_DefineColor(*target, index, colour);
    }
    if (CopyLines(*source, *target, info.lines, mirror)) SQLF_Close(target);
    if (SQLF_qlfError == SQLFError::None) return true;
    target = nullptr;
    DirAcces_RemoveFile(targetName);
    return false;
}

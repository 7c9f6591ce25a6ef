#include "server/protocol/FVbase.h"

#include "base/texts/StringOp.h"

#include <array>

namespace {

constexpr std::array<std::string_view, 10> statusNames{
    "idle",         "preparing",   "running", "suspended",    "cancelling",
    "interrupting", "calibrating", "error",   "directAccess", "initializing"};

constexpr std::array<std::string_view, 3> driveNames{"ADVANCE", "FOCUS", "ROLLER"};

} // namespace

void FVbase_StatusToString(FVstatusCode status, TextOut name) {
    const auto code = static_cast<std::uint8_t>(status);
    name.set(code < statusNames.size() ? std::string(statusNames[code]) : "status-" + std::to_string(code));
}

void FVbase_InitEngravingStatus(FVengravingStatus& status) {
    status = {};
}

void FVbase_InitEngravingParams(FVengravingParams& params) {
    params = FVengravingParams();
    FLNTF_SetDefaultParams(params.job, 0.0);
}

bool FVbase_ParseDriveEnumSet(std::string_view text, FVdriveSet& drives) {
    drives = {};
    if (!text.starts_with('[') || !text.ends_with(']')) return false;
    text = text.substr(1, text.size() - 2);
    FVdriveSet named;
    while (!text.empty()) {
        const std::string_view name = StringOp_Stripped(StringOp_NextToken(text, ','));
        std::size_t drive = 0;
        while (drive < driveNames.size() && driveNames[drive] != name) ++drive;
        if (drive == driveNames.size()) return false;
        named.add(static_cast<FVdrive>(drive));
    }
    drives = named;
    return true;
}

// The focus on a crowned, barrel-shaped cylinder: it follows the surface while the head moves along the axis.
#include "server/TarvEngravingJob.h"

#include "server/protocol/FVconfiguration.h"

#include <cmath>

void TarvEngraving_UpdateCrowning(TarvEngraving& job, const FVengravingParams& area) {
    const double delta = area.job.CrowningRadiusDelta;
    const double height = std::fabs(delta);
    const double width = FLNTF_EngravingWidth(job.ruz) * 10000.0;
    if (height < 1.0 || std::fabs(width) < 1.0) {
        job.crowning = nullptr;
        if (height >= 1.0)
            TarvEngraving_LogMessage(FVmessageCategory::Error, 32,
                                     "Cannot consider crowning because of unknown engraving width.");
        return;
    }
    if (!job.crowning) {
        // The circle through a chord of the engraving's width with the crown's height above it.
        job.crowning = std::make_unique<TarvCrowning>();
        job.crowning->radius = (4 * height * height + width * width) / (8 * height);
        job.crowning->radiusMinusDelta = job.crowning->radius - height;
        job.crowning->hollow = delta < 0;
        job.crowning->advanceStepSize = FVconfiguration_AdvanceStepSize();
        job.crowning->focusStepSize = FVconfiguration_FocusStepSize();
    }
    FLNTFParams params;
    FLNTF_GetParams(job.ruz, params);
    job.crowning->centre = area.job.OffsetX + (params.MirrorX ? -width : width) / 2;
    job.crowning->currentOffset = TarvEngraving_CalcCrowningOffset(job.crowning.get(), area.advancePosition);
    job.crowning->baseFocusPosition = area.focusPosition;
}

double TarvEngraving_CalcCrowningOffset(const TarvCrowning* crowning, double advancePosition) {
    if (!crowning) return 0;
    const double fromCentre = advancePosition - crowning->centre;
    const double square = crowning->radius * crowning->radius - fromCentre * fromCentre;
    const double offset = square > 0 ? std::sqrt(square) - crowning->radiusMinusDelta : 0;
    if (offset <= 0) return 0; // beyond the engraving's width
    return crowning->hollow ? -offset : offset;
}

void TarvEngraving_ConsiderCrowning(TarvEngraving& job, const FVmachineStatus& status) {
    if (!job.crowning || status.box.focus.focusState != driveIdle) return;
    TarvCrowning& crowning = *job.crowning;
    const double offset =
        TarvEngraving_CalcCrowningOffset(&crowning, status.box.advance.currentPos * crowning.advanceStepSize);
    if (std::fabs(offset - crowning.currentOffset) < crowning.focusStepSize) return;
    if (TarvBox_FocusMoveAbsolute(job.box, DriveSpeed::Slow, crowning.baseFocusPosition - offset))
        crowning.currentOffset = offset;
    else
        TarvEngraving_LogBoxError(job);
}

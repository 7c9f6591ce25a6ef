// What the front-end's engraving log says of a job and its areas.

#include "server/protocol/FVmachine.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/process/Version.h"
#include "base/texts/SPrintf.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVparameter.h"
#include "server/protocol/FVrequest.h"

#include <array>
#include <cmath>

namespace {

constexpr std::string_view micrometres = "\xB5m"; // ISO 8859-1, as all texts on this connection
constexpr std::size_t longestLine = 255, longestName = 127;

bool SendLines(FVmachine* machine, Owned<FVparameter> lines, bool apart) {
    const Owned<FVrequest> request = FVrequest_Create("logMessages", FVmachine_peerName);
    FVrequest_AddParameter(request, "messages", std::move(lines));
    if (apart) {
        FVrequest_AddParameter(request, "headingEmptyLine", FVparameter_CreateBool(true));
        FVrequest_AddParameter(request, "trailingEmptyLine", FVparameter_CreateBool(true));
    }
    return FVmachine_SendRequest(machine, request, false);
}

std::string NameOf(std::string_view description) {
    std::string directory, name;
    DirAcces_ExcludePath(description, directory, name);
    SFilMisc_StripAnySuffix(name);
    return name.substr(0, longestName);
}

std::string HelixCompensation(FLHelixCompensationMode mode) {
    if (mode == FLHelixCompensationMode::Standard) return "standard";
    if (mode != FLHelixCompensationMode::Randomized) return "none";
    double fraction = 0;
    std::int32_t width = 0;
    FVconfiguration_GetRandomHelixCompensation(fraction, width);
    return SPrintf_Format("randomized (circumferenceFraction=%.f, strip width=%d)", fraction, width);
}

} // namespace

void FVmachine_AddStringParameter(FVparameter* lines, std::string_view label, std::string_view value) {
    const std::string line = std::string(label) + " = " + std::string(UpToNul(value));
    FVparameter_AddElement(lines, FVparameter_CreateString(std::string_view(line).substr(0, longestLine)));
}

void FVmachine_AddBoolParameter(FVparameter* lines, std::string_view label, bool value) {
    FVmachine_AddStringParameter(lines, label, value ? "on" : "off");
}

void FVmachine_AddIntParameter(FVparameter* lines, std::string_view label, std::int32_t value) {
    FVmachine_AddStringParameter(lines, label, std::to_string(value));
}

void FVmachine_AddRealParameter(FVparameter* lines, std::string_view label, std::string_view unit,
                                double value) {
    FVmachine_AddStringParameter(lines, label, SPrintf_Format("%.3f %s", value, unit));
}

void FVmachine_AddRealParameter2(FVparameter* lines, std::string_view label, std::string_view unit1,
                                 std::string_view unit2, double value1, double value2) {
    FVmachine_AddStringParameter(lines, label,
                                 SPrintf_Format("%.3f %s / %.3f %s", value1, unit1, value2, unit2));
}

void FVmachine_AddRealArrayParameter(FVparameter* lines, std::string_view label,
                                     std::span<const double> values, std::string_view unit) {
    std::string text;
    for (const double value : values) text += SPrintf_Format("%.3f ", value);
    FVmachine_AddStringParameter(lines, label, text.append(unit));
}

void FVmachine_LogEngravingStart(FVmachine* machine, TarvBox* box, const FLNTFParams& job,
                                 std::uint32_t areaCount, std::string_view mode) {
    const Owned<FVrequest> start = FVrequest_Create("logEngravingStart", FVmachine_peerName);
    FVrequest_AddParameter(start, "name", FVparameter_CreateString(NameOf(job.Description)));
    if (!FVmachine_SendRequest(machine, start, false)) return;

    Owned<FVparameter> lines = FVparameter_CreateDynamicArray(40);
    const auto addText = [&](std::string_view label, std::string_view text) {
        FVmachine_AddStringParameter(lines, label, text);
    };
    const auto addReal = [&](std::string_view label, double value, std::string_view unit) {
        FVmachine_AddRealParameter(lines, label, unit, value);
    };
    const auto addLength = [&](std::string_view label, double length) {
        addReal(label, length / 1000.0, "mm");
    };
    const auto addInt = [&](std::string_view label, std::int32_t value) {
        FVmachine_AddIntParameter(lines, label, value);
    };
    const auto addBool = [&](std::string_view label, bool value) {
        FVmachine_AddBoolParameter(lines, label, value);
    };

    addText("Description", job.Description);
    addText("Mode", mode);
    addReal("Rotation speed", job.RotationSpeed, "rpm");
    addReal("Laser intensity", job.LaserIntensity, "%");
    addReal("Laser lamp current", job.LaserLampCurrent, "A");
    addLength("Cylinder radius", job.CylinderRadius);
    addLength("Focus offset", job.FocusOffset);
    addLength("Axial offset", job.OffsetX);
    addLength("Circumferential offset", job.OffsetY);
    if (std::abs(job.CrowningRadiusDelta) > 1e-6) addLength("Crowning radius delta", job.CrowningRadiusDelta);

    addInt("Beam count", job.MultiChannel == 0 ? 1 : job.MultiChannel);
    addReal("Beam distance", FVconfiguration_BeamDistance(), micrometres);
    std::array<double, 8> shifts{};
    if (FVconfiguration_GetBeamShift(shifts))
        FVmachine_AddRealArrayParameter(lines, "Beam shift", shifts, micrometres);
    addReal("Beam width", job.BeamWidth, micrometres);

    std::string text;
    addInt("Track repeat", job.TrackRepeat);
    if (job.TrackRepeat > 1) {
        FLNTF_TrackRepeatModeToString(job.TrackRepeatMode, text);
        addText("Track repeat mode", text);
    }
    addInt("Shifted track repeat mode", job.ShiftedTrackRepeatMode);
    addText("Advance mode", job.AdvanceMode == FLAdvanceMode::Block ? "Block" : "Spiral/Helix");
    addText("Helix compensation", HelixCompensation(job.HelixCompensationMode));
    addInt("Area count", static_cast<std::int32_t>(areaCount));
    addInt("Layer count", job.layer.layerCount);
    addInt("Interrupt after track", job.InterruptAfterTrack);
    addReal("Axial scale factor", job.ScaleX, "");
    addBool("Balance cylinder", job.DoBalance);
    addBool("Check vacuum", job.CheckVacuum);
    addBool("Weekend mode", job.WeekendMode);
    addBool("Fast advance", !job.NoFastAdvance);
    addBool("QGF multi send", job.QGFMultiSend);
    addBool("Focus return", !job.NoFocusReturn);
    FLEngrPrm_ReturnModeToString(job.ReturnMode, text);
    addText("Axial return mode", text);

    TarvBox_GetFirmwareVersion(box, text);
    addText("TarvBox firmware version", text);
    addText("TarvBoxServer version", Version_GetVersionString());
    addText("Fotravo version", "<VERSION>"); // the front-end fills it in
    SendLines(machine, std::move(lines), false);
}

void FVmachine_LogAreaParameter(FVmachine* machine, std::int32_t axialPixel, std::int32_t interleave,
                                std::int32_t beamCount, bool twinHeadMode, const FVengravingParams& area,
                                const TarvEngraveParameters& board) {
    if (!FVmachine_IsConnected(machine)) return;
    const FLNTFParams& job = area.job;
    Owned<FVparameter> lines = FVparameter_CreateDynamicArray(24);
    const auto addReal = [&](std::string_view label, double value, std::string_view unit) {
        FVmachine_AddRealParameter(lines, label, unit, value);
    };
    const auto addInt = [&](std::string_view label, std::int32_t value) {
        FVmachine_AddIntParameter(lines, label, value);
    };
    const auto addBool = [&](std::string_view label, bool value) {
        FVmachine_AddBoolParameter(lines, label, value);
    };

    FVparameter_AddElement(
        lines, FVparameter_CreateString(area.repeatCount < 2
                                            ? SPrintf_Format("AREA %d:", area.areaIndex + 1)
                                            : SPrintf_Format("AREA %d (repeat %d/%d):", area.areaIndex + 1,
                                                             area.repeatIndex + 1, area.repeatCount)));
    addReal("Advance position", area.advancePosition / 1000.0, "mm");
    addReal("Circumferential position", area.circumferentialPosition / 1000.0, "mm");
    FVmachine_AddRealParameter2(lines, "Advance per revolution", "steps", micrometres,
                                board.advanceTicksPerRotation,
                                board.advanceTicksPerRotation * FVconfiguration_AdvanceStepSize());
    if (!board.spiral)
        addReal("Head settle time (block mode advance)", board.headSettleTime / 100000.0, "ms");
    FVmachine_AddStringParameter(lines, "Engraving direction",
                                 job.MirrorX ? "right ==> left" : "left ==> right");
    addReal("Focus position", area.focusPosition / 1000.0, "mm");
    addReal("Focus offset",
            (FVconfiguration_MaxFocusPos() - job.CylinderRadius - area.focusPosition) / 1000.0, "mm");
    addInt("Axial pixel", axialPixel);
    addInt("Circumference pixel", static_cast<std::int32_t>(board.numDrumPixels));
    addReal("Rotation speed", area.rotations, "rpm");
    if (interleave > 1) {
        addInt("Interleave", interleave);
        addInt("Beam count", beamCount);
    }
    addBool("Clean exhauster", area.cleanExhauster);
    addBool("Inverse", !job.NotInverse);
    addBool("Mirror image", area.mirrorImage);
    addBool("Bilevel", board.isBilevel);
    addBool("Twin head mode", twinHeadMode);
    if (job.TrackRepeatMode == FLTrackRepeatMode::TrackMultiChannel || twinHeadMode ||
        job.ShiftedTrackRepeatMode != 0) {
        addInt("Beam count", beamCount);
        addInt("Track repeat", job.TrackRepeat);
    }
    SendLines(machine, std::move(lines), true);
}

// Where an area lies on the cylinder, and how the beams share its lines out.
#include "server/engrave/TarvEngraveAreaParts.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "server/protocol/FVlog.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <string>

namespace {

constexpr double unitsPerCm = 10000; // micrometres
constexpr double nothing = 1e-8;
constexpr std::int64_t mostPixels =
    std::numeric_limits<std::int32_t>::max() / TarvNumBeams; // around the drum

Owned<FVmessage> Error(std::uint32_t number, std::string_view text) {
    return TarvEngraveArea_Message(FVmessageCategory::Error, number, text);
}

void Warn(std::uint32_t number, std::string_view text, double first, double second) {
    const auto warning = TarvEngraveArea_Message(FVmessageCategory::Warning, number, text);
    FVmessage_AddTextReal(warning, 3, first);
    FVmessage_AddTextReal(warning, 3, second);
    FVlog_LogMessage(FVlog_log, warning);
}

// Sizes come from the job: what is beyond all reason stays so, and is refused where it is used.
std::int64_t Rounded(double value) {
    constexpr double limit = 1e15;
    return std::isnan(value) ? -static_cast<std::int64_t>(limit)
                             : static_cast<std::int64_t>(std::clamp(value + 0.5, -limit, limit));
}

bool SharesTracks(const FLNTFParams& job) { // several beams engrave the same track one after the other
    return job.TrackRepeat > 1 && job.TrackRepeatMode == FLTrackRepeatMode::TrackMultiChannel;
}

std::int32_t BeamsOfHead(const FLNTFParams& wholeJob) {
    return std::max<std::int32_t>(wholeJob.MultiChannel, 1);
}

// Away from the origin for positive distances.
void MoveStart(TarvEngraveArea& area, double distance) {
    area.params.advancePosition += distance;
    area.params.advanceForerun -= distance;
}

// ---- Parameters ----------------------------------------------------------------------------------

void SetBeams(FLNTFParams& job, std::int32_t repeatIndex, std::int32_t repeatCount) {
    const bool twin = TarvQGFcache_TwinHeadMode(job);
    std::int32_t beams = BeamsOfHead(job), heads = twin ? 2 : 1;
    if (SharesTracks(job)) {
        if (const std::int32_t rest = job.TrackRepeat % (beams * heads);
            repeatIndex + 1 == repeatCount && rest) {
            beams = twin ? rest + rest % 2 : rest;
            heads = 1;
        }
        job.TrackRepeat = beams * heads;
    } else if (twin) {
        job.TrackRepeat = 2;
    }
    job.MultiChannel = static_cast<std::uint8_t>(std::min(beams * heads, 255));
    if (job.TrackRepeat < 2) job.TrackRepeatMode = FLTrackRepeatMode::Unknown;
}

// On the cylinder. Some senders state the width of the data, others what the scale makes of it.
double ScaledWidth(double width, const TarvQGF* qgf, double scale) {
    const double data = TarvQGF_AxialPixel(qgf) * TarvQGF_AxialAdvance(qgf);
    const bool isScaled = std::abs(width - data * scale) < std::abs(width - data);
    return isScaled ? width : width * scale;
}

void SetAreaEntry(FVengravingParams& params, const TarvQGF* qgf, const FLNTFHandle* ruz,
                  double& focusOffset) {
    FLNTFParams& job = params.job;
    const FLNTFAreaInfo info = FLNTF_GetArea(ruz, params.areaIndex + 1);
    FLNTFAreaParams entry;
    FLNTF_GetAreaParams(ruz, params.areaIndex + 1, entry);
    params.lutEntry = info.lutEntry;
    params.layerIndex = std::max(info.layerNumber, 0) - 1;
    params.mirrorImage = info.imageMirrorX;
    params.advancePosition = job.OffsetX + info.positionX;
    // The way back begins where the data end, in a mirrored job nearer to the origin.
    const double width = ScaledWidth(entry.width, qgf, job.ScaleX);
    if (entry.mirrorX && !job.MirrorX) params.advancePosition += width;
    if (!entry.mirrorX && job.MirrorX)
        params.advancePosition += info.imageMirrorX ? -width : entry.width; // the way there in older files
    params.circumferentialPosition = job.OffsetY + info.positionY;
    params.laserIntensity = entry.laserIntensFac * job.LaserIntensity;
    params.rotations = job.RotationSpeed + entry.rotationSpeedDelta;
    params.cleanExhauster = entry.cleanExhauster;
    params.brushMode = entry.brushMode;
    focusOffset = job.FocusOffset + entry.focusOffset;
    job.AreaInterruptMode = entry.interruptMode;
    job.NotInverse = job.NotInverse != entry.inverse;
    job.MirrorX = entry.mirrorX;
}

void SetQgfValues(FVengravingParams& params, const TarvQGF* qgf, double& focusOffset) {
    const FLNTFParams& job = params.job;
    const double position = TarvQGF_AxialPosition(qgf);
    params.advancePosition = job.OffsetX + (job.MirrorX ? -position : position);
    params.circumferentialPosition = TarvQGF_CircumferencePosition(qgf) + job.OffsetY;
    params.laserIntensity = TarvQGF_LaserIntensityFactor(qgf) * job.LaserIntensity;
    params.rotations = job.RotationSpeed;
    params.brushMode = job.brush.brushMode;
    focusOffset = TarvQGF_FocusOffset(qgf) + job.FocusOffset;
}

void SetParameters(TarvEngraveArea& area, const FLNTFHandle* ruz) {
    FVengravingParams& params = area.params;
    area.twinHeadMode = TarvQGFcache_TwinHeadMode(params.job);
    SetBeams(params.job, params.repeatIndex, params.repeatCount);
    double focusOffset = 0;
    if (FLNTF_HasAreaDirectory(ruz)) {
        SetAreaEntry(params, area.qgf, ruz, focusOffset);
    } else {
        SetQgfValues(params, area.qgf, focusOffset);
    }
    params.focusPosition = FVconfiguration_MaxFocusPos() - params.job.CylinderRadius - focusOffset;
}

// ---- Around the cylinder -------------------------------------------------------------------------

bool PlaceAround(TarvEngraveArea& area, Owned<FVmessage>& message) {
    const FLNTFParams& job = area.params.job;
    const double resolution = area.circumferenceResolution;
    const double circumference = job.CylinderRadius / unitsPerCm * 2 * std::numbers::pi;
    const std::int64_t width = TarvQGF_CircumferencePixel(area.qgf);
    const std::int64_t pixels = std::max(Rounded(circumference * resolution), width);

    const double position = TarvQGF_CircumferencePosition(area.qgf);
    std::int64_t window = position > nothing ? Rounded(position / unitsPerCm * resolution) : 0;
    const double offsetY = job.OffsetY / unitsPerCm + (job.OffsetY < 0 ? circumference : 0);
    std::int64_t offset = Rounded(offsetY * resolution);
    if (offset >= 1 && window >= 1) {
        if (window < offset) {
            offset = window + pixels - offset;
            window = 0;
        } else {
            window -= offset;
            offset = 0;
        }
    }
    if (offset < 0) offset += pixels;
    if (offset == pixels) offset = 0;
    if (pixels > mostPixels || window + width > pixels || offset < 0) {
        message = FVmessage_With(
            Error(FVmessage_noNumber, "The engraving data of area %s do not fit around the cylinder"),
            area.params.areaIndex + 1);
        return false;
    }
    area.circumferencePixel = static_cast<std::int32_t>(pixels);
    area.circumferenceOffset = static_cast<std::int32_t>(std::min(offset, mostPixels));

    const ErrorLevel level;
    area.scan = SScan_Create(1, static_cast<std::size_t>(pixels), false);
    if (area.scan) {
        std::fill_n(static_cast<std::uint8_t*>(area.scan->channels[0]), pixels, std::uint8_t{0});
        area.scanWindow = SScan_SubsectionFork(area.scan, {0}, static_cast<std::size_t>(window),
                                               static_cast<std::size_t>(width));
    }
    if (!area.scanWindow)
        message = Error(FVmessage_noNumber, "Not enough memory for a line of the engraving");
    return bool(area.scanWindow);
}

// ---- Beams ---------------------------------------------------------------------------------------

// Beams that lie several tracks apart engrave every track once when their number and that distance have no
// common divisor: with 3, 5 or 7 beams, always.
bool CalcInterleave(TarvEngraveArea& area, Owned<FVmessage>& message) {
    const double distance = FVconfiguration_BeamDistance(), advance = TarvQGF_AxialAdvance(area.qgf);
    std::int32_t& tracks = area.advanceTracksPerRotation;
    if (distance < nothing || tracks <= 1) return true;
    const double ratio = distance / advance;
    const std::int64_t interleave = Rounded(ratio);
    if (interleave < 2) {
        if (std::abs(distance - advance) > 0.01)
            Warn(10, "Advance (%s \xb5m) does not match beam distance (%s \xb5m)", advance, distance);
        return true;
    }
    if (tracks % 2 == 0) tracks += tracks == (area.twinHeadMode ? 4 : TarvNumBeams) ? -1 : 1;
    area.beamCount = area.twinHeadMode ? 2 * tracks : tracks;
    if (interleave >= tracks) {
        message =
            FVmessage_With(Error(4, "Beam count has to be bigger than multi beam interleave factor (Beam "
                                    "count = %s, Interleave factor = Beam distance/Advance = %s)"),
                           tracks, static_cast<std::int32_t>(std::min(interleave, mostPixels)));
        return false;
    }
    area.interleave = static_cast<std::int32_t>(interleave);
    if (std::abs(ratio - area.interleave) > 0.01)
        Warn(5, "Beam distance (%s \xb5m) is no whole multiple of the advance (%s \xb5m)", distance, advance);
    return true;
}

double BeamDistance(const TarvEngraveArea& area) {
    const double configured = FVconfiguration_BeamDistance();
    return configured > nothing ? configured : TarvQGF_AxialAdvance(area.qgf);
}

bool SetTrackRepeat(TarvEngraveArea& area, Owned<FVmessage>& message) {
    const FLNTFParams& job = area.params.job;
    TarvTrackRepeat repeat;
    repeat.trackRepeat = job.TrackRepeat;
    repeat.repeatIndex = area.params.repeatIndex;
    repeat.beamCount = area.beamCount;
    repeat.readingBeams = area.advanceTracksPerRotation;
    repeat.beamMapping = TarvEngraveArea_BeamMapping(area, false);
    const double distance = BeamDistance(area);
    const std::int32_t beamsOfHead = area.twinHeadMode ? area.beamCount / 2 : area.beamCount;
    for (std::int32_t beam = 0; beam < area.beamCount; ++beam)
        repeat.positions[static_cast<std::size_t>(beam)] =
            beam % beamsOfHead * distance +
            (beam < beamsOfHead ? 0 : FVconfiguration_ShiftedTrackRepeatOffset());
    return TarvQGF_SetTrackRepeat(area.qgf, repeat, message);
}

bool ShareLinesOut(TarvEngraveArea& area, Owned<FVmessage>& message) {
    const FLNTFParams& job = area.params.job;
    area.beamCount = std::max<std::int32_t>(job.MultiChannel, 1);
    if (area.beamCount > TarvNumBeams || (area.twinHeadMode && area.beamCount % 2 != 0)) {
        message =
            FVmessage_With(Error(FVmessage_noNumber, "%s beams cannot be used together"), area.beamCount);
        return false;
    }
    const bool shared = SharesTracks(job);
    area.advanceTracksPerRotation = shared ? 1 : area.twinHeadMode ? area.beamCount / 2 : area.beamCount;
    return CalcInterleave(area, message) && (!(shared || area.twinHeadMode) || SetTrackRepeat(area, message));
}

// ---- Along the cylinder --------------------------------------------------------------------------

// Backwards the second head comes first, and beams that share tracks run from the last to the first. Fewer
// beams in the last pass still have to meet the tracks of the others.
void PlaceFirstBeam(TarvEngraveArea& area, const FLNTFParams& wholeJob) {
    if (!area.params.job.MirrorX) return;
    if (area.twinHeadMode) {
        MoveStart(area, FVconfiguration_ShiftedTrackRepeatOffset());
    } else if (SharesTracks(wholeJob)) {
        MoveStart(area, (area.beamCount - BeamsOfHead(wholeJob)) * BeamDistance(area));
    }
}

// Every layer begins with another beam, so that differences between the beams do not add up.
std::int32_t LayerBeamOffset(const TarvEngraveArea& area) {
    constexpr std::string_view off = "FOTRAVO_NO_LAYER_BEAMOFFSET";
    if (area.params.job.layer.layerCount < 2 || area.advanceTracksPerRotation < 2 ||
        area.params.layerIndex < 0)
        return 0;
    if (!DirAcces_CheckFlag(off)) return area.params.layerIndex % area.advanceTracksPerRotation;
    FVlog_LogMessage(
        FVlog_log, FVmessage_With(TarvEngraveArea_Message(FVmessageCategory::Warning, 11,
                                                          "Beam offset after each layer is deactivated: %s"),
                                  DirAcces_IncludeSpecialPath(SpecialPath::Customer, off)));
    return 0;
}

bool PlaceAlong(TarvEngraveArea& area, const FLNTFHandle* ruz, const FLNTFParams& wholeJob,
                Owned<FVmessage>& message) {
    const FLNTFParams& job = area.params.job;
    const bool helix = job.AdvanceMode == FLAdvanceMode::Helix;
    const std::int32_t step = area.advanceTracksPerRotation;
    if (helix && job.HelixCompensationMode != FLHelixCompensationMode::None) {
        const bool random = job.HelixCompensationMode == FLHelixCompensationMode::Randomized;
        const std::int32_t shear = random ? step : step - 1;
        if (!TarvQGF_SetShear(area.qgf, job.MirrorX ? shear : -shear, random, message)) return false;
    }
    area.startOffset = LayerBeamOffset(area);
    if (helix && area.startOffset < step) area.startOffset += step; // the head gets up to speed

    const bool counted = job.EngravingMode == 1 && FLNTF_AreaCount(ruz) == 1;
    std::int64_t tracks = counted ? FLNTF_TracksToEngrave(ruz, 0) : TarvQGF_AxialPixel(area.qgf);
    tracks += area.startOffset + TarvQGF_RepeatDelay(area.qgf);
    if (const std::int64_t rest = tracks % step; rest > 0) {
        // Backwards the last line belongs to the last track, as the first one does on the way there.
        if (job.MirrorX) area.startOffset += static_cast<std::int32_t>(step - rest);
        tracks += step - rest;
    }
    constexpr std::int32_t additional = 16 * TarvNumBeams; // rotations of the ring of buffers
    if (tracks < 1 || tracks > std::numeric_limits<std::int32_t>::max() - additional) {
        message = FVmessage_With(Error(FVmessage_noNumber, "Area %s has an impossible number of tracks"),
                                 area.params.areaIndex + 1);
        return false;
    }
    area.axialPixel = static_cast<std::int32_t>(tracks);
    const double advance = TarvQGF_AxialAdvance(area.qgf);
    MoveStart(area, area.startOffset * (job.MirrorX ? advance : -advance));
    PlaceFirstBeam(area, wholeJob);
    return true;
}

bool SetEngraveParameters(TarvEngraveArea& area, Owned<FVmessage>& message) {
    const FLNTFParams& job = area.params.job;
    TarvEngraveParameters& parameters = area.engraveParameters;
    TarvBox_InitTarvEngraveParameters(parameters);
    parameters.numDrumPixels = static_cast<std::uint32_t>(area.circumferencePixel);
    parameters.isBilevel = TarvQGF_IsBilevel(area.qgf);
    parameters.spiral = job.AdvanceMode == FLAdvanceMode::Helix;
    if (!parameters.spiral)
        parameters.headSettleTime =
            static_cast<std::uint32_t>(FVconfiguration_BlockHeadSettleTime()) * 100000;

    const double ticks = TarvQGF_AxialAdvance(area.qgf) * job.ScaleX * area.advanceTracksPerRotation /
                         FVconfiguration_AdvanceStepSize();
    if (!(ticks > 0 && ticks < 1e9)) {
        message = FVmessage_With(Error(FVmessage_noNumber, "Area %s has an impossible advance"),
                                 area.params.areaIndex + 1);
        return false;
    }
    parameters.advanceTicksPerRotation = job.MirrorX ? -ticks : ticks;
    area.skipMinimum = static_cast<std::int32_t>(ticks) + 20;
    return true;
}

bool PlaceFocus(TarvEngraveArea& area, const FLNTFParams& wholeJob, Owned<FVmessage>& message) {
    FVengravingParams& params = area.params;
    const FLNTFParams& job = params.job;
    if (job.TrackRepeat >= 2 && params.repeatCount >= 2 && std::abs(job.FocusTracking) > nothing) {
        const double tracking = params.repeatIndex * job.FocusTracking;
        if (job.TrackRepeatMode == FLTrackRepeatMode::File) params.focusPosition += tracking;
        if (job.TrackRepeatMode == FLTrackRepeatMode::TrackMultiChannel)
            params.focusPosition +=
                BeamsOfHead(wholeJob) * tracking + area.beamCount * job.FocusTracking * 0.5;
    }
    if (params.focusPosition >= 0) return true;
    message =
        Error(3, "Negative focus positions are not possible. Maybe the cylinder (radius = %s mm) is too big "
                 "for the machine (distance focus zero position <-> cylinder axis = %s mm)");
    FVmessage_AddTextReal(message, 2, job.CylinderRadius / 1000);
    FVmessage_AddTextReal(message, 2, FVconfiguration_MaxFocusPos() / 1000);
    return false;
}

// ---- Levels --------------------------------------------------------------------------------------

FLNTFLut DefaultLUT(const TarvEngraveArea& area) {
    FLNTFLut lut;
    for (std::size_t v = 0; v < lut.size(); ++v) {
        const auto level = Rounded(static_cast<double>(v) * area.params.job.LaserIntensity / 100);
        lut[TarvQGF_IsInverse(area.qgf) ? 255 - v : v] =
            static_cast<std::int32_t>(std::clamp<std::int64_t>(level, 0, 255));
    }
    return lut;
}

bool SetLevels(TarvEngraveArea& area, const FLNTFHandle* ruz, Owned<FVmessage>& message) {
    const FLNTFParams& job = area.params.job;
    TarvQGF_SetInverse(area.qgf, job.NotInverse);
    const std::int32_t entry = area.params.lutEntry;
    FLNTFLut first, second;
    if (entry < 1) {
        first = DefaultLUT(area);
    } else if (!FLNTF_GetLutEntry(ruz, entry, first)) {
        message = FVmessage_With(Error(2, "Missing LUT entry in RUZ file (LUT index %s)"), entry);
        return false;
    }
    second = first;
    // The second head engraves the next layer, if there is one.
    if (entry >= 1 && job.ShiftedTrackRepeatMode == 3 && !FLNTF_GetLutEntry(ruz, entry + 1, second))
        second.fill(0);
    for (std::int32_t beam = 0; beam < area.beamCount; ++beam)
        TarvQGF_SetLUT(area.qgf, static_cast<std::size_t>(beam), beam < area.beamCount / 2 ? first : second);

    if (job.HelixCompensation != 0) {
        message = Error(8, "Received engraving data already contains helix compensation");
    } else if (job.BeamShiftCount != 0) {
        message = Error(9, "Received engraving data already contains beam shift compensation");
    }
    return !message;
}

// ---- Making an area ------------------------------------------------------------------------------

// On a helix the head has moved on when a line begins that does not begin at the drum's zero. Jobs that run
// forwards have always lain twice that far along the cylinder; the forms of one set must stay in register,
// and all areas and layers of a job with each other.
void TurnOnHelix(TarvEngraveArea& area, const FLNTFParams& wholeJob) {
    const double rotation = TarvEngraveArea_RotationAdvance(area);
    const double movedOn = rotation * area.circumferenceOffset / area.circumferencePixel;
    MoveStart(area, (wholeJob.MirrorX ? 0 : 2 * std::abs(movedOn)) - movedOn);
}

} // namespace

void Free(TarvEngraveArea* area) noexcept {
    FreeRecord(area);
}

Owned<TarvEngraveArea> TarvEngraveArea_Create(const FLNTFHandle* ruz, TarvQGFcache* cache,
                                              std::int32_t areaIndex, std::int32_t repeatIndex,
                                              std::int32_t repeatCount, Owned<FVmessage>& message) {
    Owned<TarvQGF> qgf = TarvQGFcache_OpenQGF(cache, areaIndex, message);
    if (!qgf) return nullptr;
    auto area = MakeOwned<TarvEngraveArea>();
    area->qgf = std::move(qgf);
    TarvQGF_GetResolution(area->qgf, area->axialResolution, area->circumferenceResolution);
    area->params.areaIndex = areaIndex;
    area->params.repeatIndex = repeatIndex;
    area->params.repeatCount = repeatCount;
    FLNTFParams job;
    FLNTF_GetParams(ruz, job);
    area->params.job = job;
    SetParameters(*area, ruz);
    if (!PlaceAround(*area, message) || !ShareLinesOut(*area, message) ||
        !PlaceAlong(*area, ruz, job, message) || !SetEngraveParameters(*area, message) ||
        !PlaceFocus(*area, job, message) || !SetLevels(*area, ruz, message))
        return nullptr;

    if (area->engraveParameters.spiral) TurnOnHelix(*area, job);
    area->currentPosition = area->params.advancePosition;
    return area;
}

void TarvEngraveArea_Destroy(Owned<TarvEngraveArea>& area) {
    area = nullptr;
}

// ---- Values --------------------------------------------------------------------------------------

bool TarvEngraveArea_ReverseBeamOrder(const FLNTFParams& job, bool forImage) {
    const bool backwards = job.MirrorX && !forImage;
    return backwards == SharesTracks(job);
}

TarvBeamMapping TarvEngraveArea_BeamMapping(const TarvEngraveArea& area, bool forImage) {
    TarvBeamMapping slots;
    slots.fill(-1);
    const bool reverse = TarvEngraveArea_ReverseBeamOrder(area.params.job, forImage);
    const std::int32_t beamsOfHead = area.twinHeadMode ? area.beamCount / 2 : area.beamCount;
    const std::int32_t last = area.twinHeadMode ? TarvNumBeams / 2 - 1 : beamsOfHead - 1;
    const bool secondHeadFirst = area.twinHeadMode && area.params.job.MirrorX && !forImage;
    for (std::int32_t beam = 0; beam < area.beamCount; ++beam) {
        const std::int32_t ofHead = beam % beamsOfHead;
        const bool secondHead = (beam >= beamsOfHead) != secondHeadFirst;
        slots[static_cast<std::size_t>(beam)] =
            (secondHead ? TarvNumBeams / 2 : 0) + (reverse ? last - ofHead : ofHead);
    }
    return slots;
}

std::int32_t TarvEngraveArea_AxialPixel(const TarvEngraveArea* area) {
    return area ? area->axialPixel : 0;
}

double TarvEngraveArea_AxialPosition(const TarvEngraveArea* area) {
    return area ? area->params.advancePosition : 0;
}

std::int32_t TarvEngraveArea_CircumferencePixel(const TarvEngraveArea* area) {
    return area ? area->circumferencePixel : 0;
}

std::int32_t TarvEngraveArea_BeamCount(const TarvEngraveArea* area) {
    return area ? area->beamCount : 1;
}

std::int32_t TarvEngraveArea_Interleave(const TarvEngraveArea* area) {
    return area ? area->interleave : 1;
}

std::int32_t TarvEngraveArea_AdvanceTracksPerRotation(const TarvEngraveArea* area) {
    return area ? area->advanceTracksPerRotation : 1;
}

bool TarvEngraveArea_TwinHeadMode(const TarvEngraveArea* area) {
    return area && area->twinHeadMode;
}

bool TarvEngraveArea_CleanExhauster(const TarvEngraveArea* area) {
    return area && area->params.cleanExhauster;
}

FLInterruptMode TarvEngraveArea_InterruptMode(const TarvEngraveArea* area) {
    return area ? area->params.job.AreaInterruptMode : FLInterruptMode::Off;
}

void TarvEngraveArea_GetParameter(const TarvEngraveArea* area, FVengravingParams& params) {
    if (area) {
        params = area->params;
    } else {
        FVbase_InitEngravingParams(params);
    }
}

void TarvEngraveArea_GetTarvEngraveParameter(const TarvEngraveArea* area, TarvEngraveParameters& parameters) {
    if (area) {
        parameters = area->engraveParameters;
    } else {
        TarvBox_InitTarvEngraveParameters(parameters);
    }
}

void TarvEngraveArea_GetImageParameter(const TarvEngraveArea* area, ImageParameters& parameters) {
    TarvBox_InitImageParameters(parameters);
    if (!area) return;
    const FLNTFParams& job = area->params.job;
    parameters.pixelX = static_cast<std::uint32_t>(area->circumferencePixel);
    parameters.pixelY = static_cast<std::uint32_t>(area->axialPixel);
    if (TarvEngraveArea_RepeatsTracks(*area))
        parameters.pixelY *= static_cast<std::uint32_t>(job.TrackRepeat);
    parameters.linesCMx = area->circumferenceResolution;
    parameters.linesCMy = job.ScaleX * area->axialResolution;
    parameters.advancePerRotation = TarvEngraveArea_RotationAdvance(*area);
    parameters.beamCount = static_cast<std::uint32_t>(area->beamCount);
    parameters.interleave = static_cast<std::uint32_t>(area->interleave);
    parameters.separateFiles = SharesTracks(job);
    parameters.reverseBeamOrder = TarvEngraveArea_ReverseBeamOrder(job, true);
    parameters.twinHeadMode = area->twinHeadMode;
    parameters.areaIndex = area->params.areaIndex;
    parameters.repeatIndex = area->params.repeatCount >= 2 ? area->params.repeatIndex : -1;
    std::ranges::copy(TarvEngraveArea_BeamMapping(*area, true), parameters.beamMapping);
    std::string directory, name;
    DirAcces_ExcludePath(job.Description, directory, name);
    SFilMisc_StripAnySuffix(name);
    parameters.qgfName.set(name);
}

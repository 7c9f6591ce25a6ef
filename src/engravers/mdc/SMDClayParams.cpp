#include "engravers/mdc/SMDClay.h"

#include "base/Near.h"
#include "base/Owned.h"
#include "containers/text/SDataIOFields.h"

namespace {

constexpr double tolerance = 1e-7;
constexpr double frequencies[] = {35, 70, 140};
constexpr std::string_view fiberTypes[] = {"conventional", "halfautotypical", "halfautotypical_plus",
                                           "superhalfautotypical"};
constexpr std::string_view cylinderTypes[] = {"shaftCylinder", "shaftlessCylinder", "sleeve"};
constexpr std::string_view cylinderCodes[] = {"ZL", "HL", "SL"};

constinit Lasting<SMDClayParams> defaults;

void ThresholdFields(SDataIOFields& io, SMDClayThresholdParams& t) {
    io("THRESHOLDMEASUREMENT", t.measurement);
    io("THRESHOLD1A", t.threshold1A);
    io("THRESHOLD1B", t.threshold1B);
    io("THRESHOLD2A", t.threshold2A);
    io("THRESHOLD2B", t.threshold2B);
    io("THRESHOLDSTART", t.start);
}

void CylinderFields(SDataIOFields& io, SMDClayCylinderParams& c) {
    io("AUTOMATIC", c.automatic);
    io("CYLTYPE", c.type, cylinderTypes);
    io("CYLFULLLENGTH", c.fullLength);
    io("CYLFACELENGTH", c.faceLength);
    io("OPERATIONLENGTH", c.operatingLength);
    io("PREUNLOADINGLENGTH", c.preUnloadingLength);
    io("GRIPPOSITIONDIAMETER", c.gripPositionDiameter);
    io("KEYWAY", c.keyway);
    io("STARTKEYWAYPOSITION", c.startKeywayPosition);
}

void Fields(SDataIOFields& io, SMDClayParams& p) {
    io("GRADATION", p.gradation);
    io("HORIOFFSET", p.horizontalOffset);
    io("VERTOFFSET", p.verticalOffset);
    io("MAGNIFICATION", p.magnification);
    if (double kHz = SMDClay_FrequencyToReal(p.frequency); io("FREQUENCY", kHz))
        p.frequency = SMDClay_RealToFrequency(kHz);
    io("FIBERTYPE", p.fiberType, fiberTypes);
    io("SEAMLESS", p.seamless);
    io("THRESHOLDPARAMS", p.thresholds, ThresholdFields);
    io("CYLINDERPARAMETER", p.cylinder, CylinderFields);
}

} // namespace

SMDClayParams SMDClay_GetDefaultParams() {
    return *defaults;
}

void SMDClay_RegisterDefaultParams(const SMDClayParams& params) {
    *defaults = params;
}

void SMDClay_GenerateParams(SIdPoolId key, const SMDClayParams& params) {
    SDataIO_Generate(key, params, Fields);
}

void SMDClay_ParseParams(SMDClayParams& params) {
    SDataIO_Parse(params, Fields);
}

bool SMDClay_EqualParams(const SMDClayParams& a, const SMDClayParams& b) {
    using P = SMDClayParams;
    return Agree(a, b, tolerance, &P::gradation, &P::horizontalOffset, &P::verticalOffset, &P::magnification,
                 &P::frequency, &P::fiberType, &P::seamless) &&
           SMDClay_EqualThresholdParams(a.thresholds, b.thresholds) &&
           SMDClay_EqualCylinderParams(a.cylinder, b.cylinder);
}

bool SMDClay_EqualThresholdParams(const SMDClayThresholdParams& a, const SMDClayThresholdParams& b) {
    using T = SMDClayThresholdParams;
    return Agree(a, b, tolerance, &T::measurement, &T::threshold1A, &T::threshold1B, &T::threshold2A,
                 &T::threshold2B, &T::start);
}

bool SMDClay_EqualCylinderParams(const SMDClayCylinderParams& a, const SMDClayCylinderParams& b) {
    using C = SMDClayCylinderParams;
    return Agree(a, b, tolerance, &C::automatic, &C::type, &C::fullLength, &C::faceLength,
                 &C::operatingLength, &C::preUnloadingLength, &C::gripPositionDiameter, &C::keyway,
                 &C::startKeywayPosition);
}

double SMDClay_FrequencyToReal(SMDClayFrequency frequency) {
    return frequency < SMDClayFrequency::None ? frequencies[static_cast<std::size_t>(frequency)] : 0.0;
}

SMDClayFrequency SMDClay_RealToFrequency(double kHz) {
    for (std::size_t i = 0; i < std::size(frequencies); ++i)
        if (Near(kHz, frequencies[i], tolerance)) return static_cast<SMDClayFrequency>(i);
    return SMDClayFrequency::None;
}

std::int32_t SMDClay_FiberTypeToInt(SMDClayFiberType type) {
    return static_cast<std::int32_t>(type) + 1;
}

SMDClayFiberType SMDClay_IntToFiberType(std::int32_t number) {
    return static_cast<SMDClayFiberType>(number >= 1 && number <= 4 ? number - 1 : 0);
}

std::string_view SMDClay_CylTypeToString(SMDClayCylType type) {
    return cylinderCodes[static_cast<std::size_t>(type)];
}

SMDClayCylType SMDClay_StringToCylType(std::string_view text) {
    for (std::size_t i = 0; i < std::size(cylinderCodes); ++i)
        if (text == cylinderCodes[i]) return static_cast<SMDClayCylType>(i);
    return SMDClayCylType::Shaft;
}

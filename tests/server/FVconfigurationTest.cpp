#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVbase.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrequest.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

namespace {

std::vector<std::string> logged;

// A whole configuration with some values replaced, or left out when they are empty.
void Configure(const std::map<std::string, std::string>& changes) {
    std::map<std::string, std::string> values{
        {"focusDistance", "R250000"},
        {"encoderLines", "i5000"},
        {"advanceStepSize", "R2"},
        {"focusStepSize", "R4"},
        {"advanceOriginOffset", "c7"},
        {"focusOriginOffset", "c8"},
        {"shiftedTrackRepeatOffset", "R9"},
        {"blockHeadSettleTime", "i10"},
        {"cleanExhausterTimeout", "i11"},
        {"minCleanExhausterTimeLag", "i12"},
        {"alwaysCleanExhauster", "Btrue"},
        {"advanceSignalPolarities", "c13"},
        {"focusSignalPolarities", "c14"},
        {"laserSystem", "c1"},
        {"multiBeamIntensityFacSingle1", "R1"},
        {"multiBeamIntensityFacSingle2", "R1"},
        {"multiBeamIntensityFacBoth1", "R1"},
        {"multiBeamIntensityFacBoth2", "R1"},
        {"beamDistance", "R15"},
        {"ftpLogin", "S4:user"},
        {"ftpPassword", "S6:secret"},
        {"randomHelixCompensation.circumferenceFraction", "R0.5"},
        {"randomHelixCompensation.stripWidth", "i16"},
    };
    int number = 20;
    for (const char* drive : {"advanceStepper.", "focusStepper."})
        for (const char* field :
             {"active_time", "max_inactive_time", "min_inactive_time", "inactive_time_delta", "max_steps",
              "max_steps_to_INI0", "max_steps_from_INI0"})
            values[std::string(drive) + field] = "c" + std::to_string(number++);
    for (const auto& [name, value] : changes) values[name] = value;

    std::string text = "setConfiguration";
    for (const auto& [name, value] : values)
        if (!value.empty()) text += " " + name + "=" + value;
    Owned<FVrequest> request;
    Owned<FVmessage> message;
    ASSERT_TRUE(FVrequest_Parse(text, "TarvBoxServer", request, message));
    FVconfiguration_SetValues(FVrequest_GetParameterTableRef(request));
}

class Configuration : public testing::Test {
protected:
    void SetUp() override {
        FVconfiguration_Body();
        FVlog_log = log_ = FVlog_Create();
        FVlog_SetMessageLoggedCB(log_, [](const FVmessage& message) {
            FVmessage_GetText(&message, false, logged.emplace_back());
        });
    }
    Owned<FVlog> log_;
};

TEST_F(Configuration, TakesAllValuesOfARequest) {
    EXPECT_FALSE(FVconfiguration_IsValid());
    EXPECT_EQ(FVconfiguration_MaxFocusPos(), 300000.0);
    EXPECT_EQ(FVconfiguration_EncoderLines(), 9000);
    FVstepperConfig stepper;
    FVconfiguration_GetFocusStepper(stepper);
    EXPECT_EQ(stepper.max_steps_to_INI0, 40000U);

    Configure(
        {{"beamShift", "A8 R0 R0 R0 R0 R0 R0 R0 R-0.5"}, {"ftpPassword", "S200:" + std::string(200, 'p')}});
    EXPECT_EQ(logged, std::vector<std::string>{});
    EXPECT_TRUE(FVconfiguration_IsValid());
    EXPECT_EQ(FVconfiguration_MaxFocusPos(), 250000.0);
    EXPECT_EQ(FVconfiguration_EncoderLines(), 5000);
    EXPECT_EQ(FVconfiguration_AdvanceStepSize(), 2.0);
    EXPECT_EQ(FVconfiguration_FocusStepSize(), 4.0);
    EXPECT_EQ(FVconfiguration_AdvanceOriginOffset(), 7U);
    EXPECT_EQ(FVconfiguration_FocusOriginOffset(), 8U);
    EXPECT_EQ(FVconfiguration_ShiftedTrackRepeatOffset(), 9.0);
    EXPECT_EQ(FVconfiguration_BlockHeadSettleTime(), 10);
    EXPECT_EQ(FVconfiguration_CleanExhausterTimeout(), 11);
    EXPECT_EQ(FVconfiguration_MinCleanExhausterTimeLag(), 12);
    EXPECT_TRUE(FVconfiguration_AlwaysCleanExhauster());
    EXPECT_EQ(FVconfiguration_AdvanceSignalPolarities(), 13U);
    EXPECT_EQ(FVconfiguration_FocusSignalPolarities(), 14U);
    EXPECT_EQ(FVconfiguration_LaserSystem(), 1U);
    EXPECT_EQ(FVconfiguration_BeamDistance(), 15.0);
    FVconfiguration_GetAdvanceStepper(stepper);
    EXPECT_EQ(stepper.active_time, 20U);
    EXPECT_EQ(stepper.max_steps_from_INI0, 26U);
    FVconfiguration_GetFocusStepper(stepper);
    EXPECT_EQ(stepper.active_time, 27U);
    EXPECT_EQ(stepper.max_steps_from_INI0, 33U);
    double fraction = 0;
    std::int32_t width = 0;
    FVconfiguration_GetRandomHelixCompensation(fraction, width);
    EXPECT_EQ(fraction, 0.5);
    EXPECT_EQ(width, 16);
    std::string login, password;
    FVconfiguration_GetFtpLogin(login, password);
    EXPECT_EQ(login, "user");
    EXPECT_EQ(password, std::string(127, 'p'));

    // The shifts are the one thing that may be missing; they then stay.
    Configure({});
    double shifts[10] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
    EXPECT_TRUE(FVconfiguration_GetBeamShift(shifts));
    EXPECT_EQ(shifts[7], -0.5);
    EXPECT_EQ(shifts[0] + shifts[8] + shifts[9], 0.0);
    EXPECT_FALSE(FVconfiguration_GetBeamShift(std::span(shifts).first(7)));
}

TEST_F(Configuration, SaysWhatIsWrongAndStaysAsValidAsItWas) {
    Configure({{"focusStepper.max_steps", ""}});
    EXPECT_FALSE(FVconfiguration_IsValid());
    Configure({{"encoderLines", "c5000"}});
    EXPECT_FALSE(FVconfiguration_IsValid());
    Configure({});
    Configure({{"ftpLogin", "c5000"}});
    EXPECT_TRUE(FVconfiguration_IsValid());
    const std::string prefix = "TarvBoxServer request setConfiguration: ";
    EXPECT_EQ(logged,
              (std::vector{prefix + "missing parameter focusStepper.max_steps",
                           prefix + "type mismatch for parameter encoderLines: expected int, found card",
                           prefix + "type mismatch for parameter ftpLogin: expected string, found card"}));
}

TEST_F(Configuration, LimitsTheIntensityFactors) {
    double single1 = 0, single2 = 0, both1 = 0, both2 = 0;
    EXPECT_FALSE(FVconfiguration_GetMultiBeamIntensityCompensation(single1, single2, both1, both2));
    Configure({{"multiBeamIntensityFacSingle1", "R1.5"},
               {"multiBeamIntensityFacSingle2", "R-0.2"},
               {"multiBeamIntensityFacBoth1", "R0.9"}});
    EXPECT_TRUE(FVconfiguration_GetMultiBeamIntensityCompensation(single1, single2, both1, both2));
    EXPECT_EQ(single1, 1.0);
    EXPECT_EQ(single2, 0.0);
    EXPECT_EQ(both1, 0.9);
    EXPECT_EQ(both2, 1.0);
}

TEST(Base, ReadsSetsOfDrives) {
    const FVdriveSet none, advance{FVdrive::Advance}, roller{FVdrive::Roller};
    const std::pair<std::string_view, FVdriveSet> good[] = {
        {"[ADVANCE,FOCUS]", {FVdrive::Advance, FVdrive::Focus}},
        {"[ ROLLER ]", roller},
        {"[]", none},
        {"[ADVANCE,]", advance},
        {"[ADVANCE,ADVANCE]", advance}};
    FVdriveSet drives;
    for (const auto& [text, expected] : good) {
        EXPECT_TRUE(FVbase_ParseDriveEnumSet(text, drives)) << text;
        EXPECT_EQ(drives, expected) << text;
    }
    for (const char* text : {"ADVANCE", "[advance]", "[ADVANCE,,FOCUS]", "[,FOCUS]", "[", "]", "", "[ ]"}) {
        EXPECT_FALSE(FVbase_ParseDriveEnumSet(text, drives)) << text;
        EXPECT_TRUE(drives.empty()) << text;
    }
}

TEST(Base, NamesStatusCodes) {
    std::string name;
    FVbase_StatusToString(FVstatusCode::DirectAccess, name);
    EXPECT_EQ(name, "directAccess");
    FVbase_StatusToString(FVstatusCode{12}, name);
    EXPECT_EQ(name, "status-12");
}

} // namespace

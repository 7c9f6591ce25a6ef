#include "base/process/Utility.h"

#include "std/base/libbase/Clock.h"
#include "std/base/libbase/Fds.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <ctime>

namespace {

void useZone(const char* zone) {
    setenv("TZ", zone, 1);
    tzset();
}

} // namespace

TEST(Utility, ConvertsSecondsAndDates) {
    useZone("XYZ-1"); // an hour east
    DateRec date;
    TimeRec time;
    Utility_LocalTime(0, date, time);
    EXPECT_EQ(date, (DateRec{1, 1, 1970, 4}));
    EXPECT_EQ(time, (TimeRec{1, 0, 0, 0}));
    Utility_GMTime(1798243200, date, time); // the eve of a new year
    EXPECT_EQ(date, (DateRec{26, 12, 2026, 6}));
    EXPECT_EQ(time, (TimeRec{0, 0, 0, 0}));

    EXPECT_EQ(Utility_MkTime({1, 1, 1970, 0}, {1, 0, 5, 700}), 5);
    EXPECT_EQ(Utility_MkTime({31, 2, 2026, 0}, {}), Utility_MkTime({3, 3, 2026, 0}, {}));
    EXPECT_EQ(Utility_TimeGM({1, 1, 2000, 0}, {12, 0, 0, 0}, 60), 946724400); // 11:00 UTC
    EXPECT_EQ(Utility_TimeGM({1, 1, 2000, 0}, {12, 0, 0, 0}, -60), 946731600);

    Utility_GetSysDateTime(date, time);
    EXPECT_NEAR(static_cast<double>(Utility_MkTime(date, time)), Utility_GetCurrentTimeMillis() / 1000, 2);
    EXPECT_LT(time.millisecond, 1000u);

    libbase::ClockTime clock;
    libbase::ftime(clock);
    EXPECT_EQ(clock.minutesWest, -60);
}

TEST(Utility, ComparesTimes) {
    EXPECT_EQ(Utility_TimeCmp({10, 0, 0, 500}, {10, 0, 1, 0}), -1);
    EXPECT_EQ(Utility_TimeCmp({10, 0, 1, 0}, {9, 59, 59, 999}), 1);
    EXPECT_EQ(Utility_DateCmp({31, 12, 2025, 3}, {1, 1, 2026, 4}), -1);
    EXPECT_EQ(Utility_DateCmp({1, 1, 2026, 4}, {1, 1, 2026, 0}), 0);
    EXPECT_EQ(Utility_Weight(0, 4294967295), -1);
}

TEST(Utility, WritesLocalizedTexts) {
    useZone("UTC");
    setenv("LC_ALL", "C", 1);
    std::string text;
    Utility_SecondsToLocalizedString(0, TimeText::DateAndTime, text);
    EXPECT_EQ(text, "Thu 01/01/70 00:00:00");
    Utility_SecondsToLocalizedString(0, TimeText{3}, text);
    EXPECT_EQ(text, "");
    Text<8> fits;
    Utility_SecondsToLocalizedStringExt(0, "C", "%H:%M:%S", fits); // eight and a NUL don't
    EXPECT_EQ(fits, "");
    Utility_SecondsToLocalizedStringExt(0, "no such locale", "%H:%M", fits);
    EXPECT_EQ(fits, "00:00");
}

TEST(Utility, DelaysUntilASignal) {
    const auto lasts = [](std::uint32_t milliseconds) {
        const double start = Utility_GetCurrentTimeMillis();
        Utility_Delay(milliseconds);
        return Utility_GetCurrentTimeMillis() - start;
    };
    EXPECT_LT(lasts(0), 20);
    EXPECT_GE(lasts(50), 49);

    struct sigaction action {};
    action.sa_handler = [](int) {};
    sigaction(SIGALRM, &action, nullptr);
    EXPECT_EQ(Utility_SetAlarm(100), 0u);
    EXPECT_GE(Utility_SetAlarm(1), 99u);
    EXPECT_LT(lasts(20'000), 5000);
}

TEST(Fds, HoldDescriptorsTimeoutsAndEvents) {
    Owned<FDS> set = AllocFDS(), copy = AllocFDS();
    FDZERO(*set);
    FDSET(0, *set);
    FDSET(1023, *set);
    FDSAssign(*set, *copy);
    FDCLR(0, *set);
    EXPECT_FALSE(FDISSET(0, *set));
    EXPECT_TRUE(FDISSET(1023, *set));
    EXPECT_TRUE(FDISSET(0, *copy));
    EXPECT_EQ(FDSSize(), 128u);
    EXPECT_DEATH(FDSET(1024, *set), "1024");
    FreeFDS(set);
    EXPECT_TRUE(FDSEqual(set, FDSNil()));

    EXPECT_TRUE(TOEqual(TOPoll(), TOPoll()));
    EXPECT_FALSE(TOEqual(TOBlock(), TOPoll()));
    std::uint16_t events = 0;
    PESET(5, events);
    PECLR(1, events);
    EXPECT_TRUE(PEISSET(6, events));
    EXPECT_FALSE(PEISSET(1, events));
}

#include "containers/numbers/SDateAri.h"

#include "base/messages/Messages.h"

#include <gtest/gtest.h>

TEST(SDateAri, CountsDaysFrom1900) {
    const struct {
        DateRec date;
        double days;
    } cases[] = {{{1, 1, 1900, 0}, 0},      {{29, 2, 1900, 0}, 59},
                 {{1, 3, 1900, 0}, 60},     {{1, 1, 1901, 0}, 366},
                 {{1, 1, 1905, 0}, 1827},   {{31, 12, 1999, 0}, 99 * 365 + 25 + 364},
                 {{29, 2, 2024, 0}, 45350}, {{31, 12, 2096, 0}, 71954}};
    for (const auto& c : cases) {
        SDateAriStamp stamp;
        SDateAri_DateTimeToStamp(c.date, {12, 30, 45, 250}, stamp);
        EXPECT_EQ(stamp.days, c.days) << c.date.year;
        EXPECT_EQ(stamp.seconds, 45045.25);
        DateRec date;
        TimeRec time;
        SDateAri_StampToDateTime(stamp, date, time);
        EXPECT_EQ(date, c.date);
        EXPECT_EQ(time, (TimeRec{12, 30, 45, 250}));
    }
}

TEST(SDateAri, CarriesBetweenSecondsAndDays) {
    const auto expect = [](const SDateAriStamp& stamp, double days, double seconds) {
        EXPECT_EQ(stamp.days, days);
        EXPECT_DOUBLE_EQ(stamp.seconds, seconds);
    };
    expect(SDateAri_StampAdd({1, 50000}, {2, 50000}), 4, 13600);
    expect(SDateAri_StampAdd({0, 43200}, {0, 43200}), 0, 86400);
    expect(SDateAri_StampSub({5, 100}, {2, 200}), 2, 86300);
    expect(SDateAri_StampSub({5, 100}, {2, 100.5}), 2, 86399.5);
    EXPECT_TRUE(SDateAri_StampGT({10, 5}, {10, 4}));
    EXPECT_FALSE(SDateAri_StampGT({9, 80000}, {10, 0}));
}

TEST(SDateAri, RaisesWhatIsNoDate) {
    ErrorLevel level;
    SDateAriStamp stamp{7, 0};
    DateRec date;
    TimeRec time;
    for (const DateRec& bad :
         {DateRec{0, 1, 2000, 0}, DateRec{1, 13, 2000, 0}, DateRec{1, 0, 2000, 0}, DateRec{1, 1, 1899, 0}}) {
        SDateAri_DateTimeToStamp(bad, {0, 0, 1, 0}, stamp);
        EXPECT_TRUE(SDateAri_stError);
    }
    EXPECT_TRUE(stamp.days == 7 && stamp.seconds == 1);
    SDateAri_StampToDateTime({73000, 0}, date, time);
    EXPECT_FALSE(SDateAri_stError);
    for (const SDateAriStamp& bad :
         {SDateAriStamp{73001, 0}, SDateAriStamp{1, 86400}, SDateAriStamp{-1, 0}}) {
        SDateAri_StampToDateTime(bad, date, time);
        EXPECT_TRUE(SDateAri_stError);
    }
    EXPECT_EQ(Messages_ErrorCount(true), 7u);
}

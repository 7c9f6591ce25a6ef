// Dates as numbers that can be compared, added and subtracted. Every fourth year is a leap year, 1900 and
// 2100 too: stored stamps count that way.
//
// Failures are raised in section "SDateAri": 0 an illegal date, 2 a stamp that is no date.
#pragma once

#include "base/process/Utility.h"

struct SDateAriStamp {
    double days = 0;    // since 1 January 1900
    double seconds = 0; // since midnight
};

extern bool SDateAri_stError; // the last operation failed

void SDateAri_DateTimeToStamp(const DateRec& date, const TimeRec& time, SDateAriStamp& stamp);
void SDateAri_StampToDateTime(const SDateAriStamp& stamp, DateRec& date, TimeRec& time); // not the weekday

// A sum of exactly one day keeps its 86400 seconds, and is no date then.
SDateAriStamp SDateAri_StampAdd(const SDateAriStamp& a, const SDateAriStamp& b);
SDateAriStamp SDateAri_StampSub(const SDateAriStamp& a, const SDateAriStamp& b);
bool SDateAri_StampGT(const SDateAriStamp& a, const SDateAriStamp& b);
bool SDateAri_StampEQ(const SDateAriStamp& a, const SDateAriStamp& b);

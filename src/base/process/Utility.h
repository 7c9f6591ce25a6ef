// Date, time and delays.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string_view>

void Utility_Body();

struct DateRec {
    std::uint32_t day = 0;
    std::uint32_t month = 0; // from 1
    std::uint32_t year = 0;
    std::uint32_t weekday = 0; // 0 is Sunday
    bool operator==(const DateRec&) const = default;
};

struct TimeRec {
    std::uint32_t hour = 0;
    std::uint32_t minute = 0;
    std::uint32_t second = 0;
    std::uint32_t millisecond = 0;
    bool operator==(const TimeRec&) const = default;
};

// A handled signal ends a delay early; a noted SIGTERM is acted on (base/process/Processe.h).
void Utility_Delay(std::uint32_t milliseconds);
std::uint32_t Utility_SetAlarm(std::uint32_t seconds);

void Utility_GetSysDateTime(DateRec& date, TimeRec& time);
void Utility_GetSysDateTimeUTC(DateRec& date, TimeRec& time);
void Utility_LocalTime(std::int64_t seconds, DateRec& date, TimeRec& time);
void Utility_GMTime(std::int64_t seconds, DateRec& date, TimeRec& time);
std::int64_t Utility_MkTime(const DateRec& date, const TimeRec& time); // -1 when there is no such time
std::int64_t Utility_TimeGM(const DateRec& date, const TimeRec& time, std::int32_t minutesEast);

int Utility_Weight(std::uint32_t a, std::uint32_t b); // -1, 0 or 1
int Utility_TimeCmp(const TimeRec& a, const TimeRec& b);
int Utility_DateCmp(const DateRec& a, const DateRec& b);

std::int64_t Utility_CurrentTimeMicros(); // since 1970
double Utility_GetCurrentTimeMillis();

enum class TimeText : std::uint8_t { Date = 0, Time = 1, DateAndTime = 2 };
void Utility_SecondsToLocalizedStringExt(std::int64_t seconds, std::string_view locale,
                                         std::string_view format,
                                         TextOut text); // empty when it doesn't fit
void Utility_SecondsToLocalizedString(std::int64_t seconds, TimeText kind, TextOut text);
void Utility_GetSysDateTimeLocalizedString(TimeText kind, TextOut text);

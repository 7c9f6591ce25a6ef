#include "base/process/Utility.h"

#include "base/process/Processe.h"
#include "std/base/libbase/Clock.h"

#include <algorithm>
#include <compare>
#include <ctime>
#include <locale.h>
#include <string>
#include <sys/time.h>
#include <tuple>
#include <unistd.h>

namespace {

constinit bool done = false;

void Fill(const tm& parts, DateRec& date, TimeRec& time) {
    const auto card = [](int part) { return static_cast<std::uint32_t>(part); };
    date = {card(parts.tm_mday), card(parts.tm_mon) + 1, card(parts.tm_year) + 1900, card(parts.tm_wday)};
    time = {card(parts.tm_hour), card(parts.tm_min), card(parts.tm_sec), 0};
}

tm PartsOf(const DateRec& date, const TimeRec& time) {
    tm parts{};
    parts.tm_mday = static_cast<int>(date.day);
    parts.tm_mon = static_cast<int>(date.month - 1);
    parts.tm_year = static_cast<int>(date.year - 1900);
    parts.tm_hour = static_cast<int>(time.hour);
    parts.tm_min = static_cast<int>(time.minute);
    parts.tm_sec = static_cast<int>(time.second);
    parts.tm_isdst = -1;
    return parts;
}

int Sign(std::strong_ordering order) {
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

std::int64_t Now() {
    return std::time(nullptr);
}

} // namespace

void Utility_Body() {
    if (done) return;
    done = true;
    Processe_Body();
}

void Utility_Delay(std::uint32_t milliseconds) {
    Processe_ServeSignals();
    libbase::nap(milliseconds);
    Processe_ServeSignals();
}

std::uint32_t Utility_SetAlarm(std::uint32_t seconds) {
    return alarm(seconds);
}

void Utility_GetSysDateTime(DateRec& date, TimeRec& time) {
    libbase::ClockTime clock;
    libbase::ftime(clock);
    Utility_LocalTime(clock.seconds, date, time);
    time.second %= 60; // a leap second
    time.millisecond = clock.milliseconds;
}

void Utility_GetSysDateTimeUTC(DateRec& date, TimeRec& time) {
    Utility_GMTime(Now(), date, time);
}

void Utility_LocalTime(std::int64_t seconds, DateRec& date, TimeRec& time) {
    const std::time_t clock = seconds;
    tm parts{};
    localtime_r(&clock, &parts);
    Fill(parts, date, time);
}

void Utility_GMTime(std::int64_t seconds, DateRec& date, TimeRec& time) {
    const std::time_t clock = seconds;
    tm parts{};
    gmtime_r(&clock, &parts);
    Fill(parts, date, time);
}

std::int64_t Utility_MkTime(const DateRec& date, const TimeRec& time) {
    tm parts = PartsOf(date, time);
    return std::mktime(&parts);
}

std::int64_t Utility_TimeGM(const DateRec& date, const TimeRec& time, std::int32_t minutesEast) {
    tm parts = PartsOf(date, time);
    parts.tm_min = static_cast<int>(time.minute - static_cast<std::uint32_t>(minutesEast));
    return timegm(&parts);
}

int Utility_Weight(std::uint32_t a, std::uint32_t b) {
    return Sign(a <=> b);
}

int Utility_TimeCmp(const TimeRec& a, const TimeRec& b) {
    return Sign(std::tie(a.hour, a.minute, a.second, a.millisecond) <=>
                std::tie(b.hour, b.minute, b.second, b.millisecond));
}

int Utility_DateCmp(const DateRec& a, const DateRec& b) {
    return Sign(std::tie(a.year, a.month, a.day) <=> std::tie(b.year, b.month, b.day));
}

std::int64_t Utility_CurrentTimeMicros() {
    timeval clock{};
    gettimeofday(&clock, nullptr);
    return std::int64_t{clock.tv_sec} * 1'000'000 + clock.tv_usec;
}

double Utility_GetCurrentTimeMillis() {
    return static_cast<double>(Utility_CurrentTimeMicros() / 1000);
}

void Utility_SecondsToLocalizedStringExt(std::int64_t seconds, std::string_view locale,
                                         std::string_view format, TextOut text) {
    const std::time_t clock = seconds;
    tm parts{};
    localtime_r(&clock, &parts);

    const std::string pattern(format);
    std::string result(std::min<std::size_t>(text.capacity(), 5120), '\0');
    const locale_t language = newlocale(LC_TIME_MASK, std::string(locale).c_str(), locale_t{});
    const std::size_t length =
        language ? strftime_l(result.data(), result.size(), pattern.c_str(), &parts, language)
                 : std::strftime(result.data(), result.size(), pattern.c_str(), &parts);
    if (language) freelocale(language);
    text.set(std::string_view(result).substr(0, length));
}

void Utility_SecondsToLocalizedString(std::int64_t seconds, TimeText kind, TextOut text) {
    const char* format = "";
    switch (kind) {
    case TimeText::Date:
        format = "%a %x";
        break;
    case TimeText::Time:
        format = "%X";
        break;
    case TimeText::DateAndTime:
        format = "%a %x %X";
        break;
    }
    Utility_SecondsToLocalizedStringExt(seconds, "", format, text);
}

void Utility_GetSysDateTimeLocalizedString(TimeText kind, TextOut text) {
    Utility_SecondsToLocalizedString(Now(), kind, text);
}

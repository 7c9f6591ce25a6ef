#include "containers/numbers/SDateAri.h"

#include "base/messages/Messages.h"

#include <array>
#include <cmath>

bool SDateAri_stError = false;

namespace {

constexpr double secondsPerDay = 86400, lastDay = 73000;

enum Failure : std::uint32_t { IllegalDate = 0, NoDate = 2 };

void Fail(Failure failure) {
    SDateAri_stError = true;
    Messages_Error("SDateAri", failure);
}

std::uint32_t MonthLength(std::uint32_t month, std::uint32_t year) {
    static constexpr std::array<std::uint32_t, 12> lengths{31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return lengths[month - 1] + (month == 2 && year % 4 == 0);
}

double DaysBefore(std::uint32_t year) {
    const std::uint32_t leapYears = (year - 1897) / 4;
    return 365.0 * (year - 1900) + leapYears;
}

SDateAriStamp Carried(double days, double seconds) {
    const bool outside = seconds > secondsPerDay || seconds < 0;
    const double carry = outside ? std::floor(seconds / secondsPerDay) : 0;
    return {carry + days, seconds - carry * secondsPerDay};
}

} // namespace

void SDateAri_DateTimeToStamp(const DateRec& date, const TimeRec& time, SDateAriStamp& stamp) {
    SDateAri_stError = false;
    stamp.seconds = time.hour * 3600.0 + time.minute * 60.0 + time.second + time.millisecond / 1000.0;
    if (date.year < 1900 || date.day == 0 || date.month < 1 || date.month > 12) return Fail(IllegalDate);
    stamp.days = DaysBefore(date.year) + date.day - 1;
    for (std::uint32_t month = 1; month < date.month; ++month) stamp.days += MonthLength(month, date.year);
}

void SDateAri_StampToDateTime(const SDateAriStamp& stamp, DateRec& date, TimeRec& time) {
    SDateAri_stError = false;
    const bool isDate =
        stamp.seconds >= 0 && stamp.seconds < secondsPerDay && stamp.days >= 0 && stamp.days <= lastDay;
    if (!isDate) return Fail(NoDate);

    const auto seconds = static_cast<std::uint32_t>(stamp.seconds);
    time.hour = seconds / 3600;
    time.minute = seconds / 60 % 60;
    time.second = seconds % 60;
    time.millisecond = static_cast<std::uint32_t>((stamp.seconds - seconds) * 1000);

    date.year = static_cast<std::uint32_t>(stamp.days / 365) + 1900;
    if (DaysBefore(date.year) > stamp.days) --date.year;
    date.day = static_cast<std::uint32_t>(stamp.days - DaysBefore(date.year)) + 1;
    for (date.month = 1; date.day > MonthLength(date.month, date.year); ++date.month)
        date.day -= MonthLength(date.month, date.year);
}

SDateAriStamp SDateAri_StampAdd(const SDateAriStamp& a, const SDateAriStamp& b) {
    SDateAri_stError = false;
    return Carried(a.days + b.days, a.seconds + b.seconds);
}

SDateAriStamp SDateAri_StampSub(const SDateAriStamp& a, const SDateAriStamp& b) {
    SDateAri_stError = false;
    return Carried(a.days - b.days, a.seconds - b.seconds);
}

bool SDateAri_StampGT(const SDateAriStamp& a, const SDateAriStamp& b) {
    SDateAri_stError = false;
    return a.days > b.days || (a.days == b.days && a.seconds > b.seconds);
}

bool SDateAri_StampEQ(const SDateAriStamp& a, const SDateAriStamp& b) {
    SDateAri_stError = false;
    return a.days == b.days && a.seconds == b.seconds;
}

#include "base/texts/SDateOI.h"

#include "base/files/OutIn.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <string>

bool SDateOI_done = true;

namespace {

constexpr std::string_view months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                       "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

bool Done(bool done) {
    return SDateOI_done = done;
}

enum class Behind { Separator, LineEnd, Other };

Behind ReadSeparator(FileIO file) {
    char c;
    FileIO_ReadChar(file, c);
    if (FileIO_ioError != ioNone) return Behind::Other;
    if (SDateOI_LegalSeparator(c)) return Behind::Separator;
    FileIO_UngetChar(file);
    return c == '\n' ? Behind::LineEnd : Behind::Other;
}

bool ReadNumber(FileIO file, std::uint32_t limit, std::uint32_t& number) {
    return OutIn_ReadCard(file, number) && number < limit;
}

bool ReadMonth(FileIO file, std::uint32_t& month) {
    char name[3];
    do {
        FileIO_ReadChar(file, name[0]);
    } while (name[0] == ' ' && FileIO_ioError == ioNone);
    if (StringOp_IsDecimalNum(name[0])) {
        FileIO_UngetChar(file);
        return ReadNumber(file, 13, month) && month > 0;
    }
    FileIO_ReadChar(file, name[1]);
    FileIO_ReadChar(file, name[2]);
    const char wanted[] = {StringOp_Upper(name[0]), StringOp_Lower(name[1]), StringOp_Lower(name[2])};
    const auto found = std::find(std::begin(months), std::end(months), std::string_view(wanted, 3));
    month = static_cast<std::uint32_t>(found - std::begin(months)) + 1;
    return month <= 12;
}

} // namespace

bool SDateOI_WriteDate(FileIO file, const DateRec& date) {
    std::string text;
    SDateOI_WriteDateTW(text, date);
    return Done(OutIn_WriteString(file, text));
}

void SDateOI_WriteDateTW(TextOut text, const DateRec& date) {
    const std::string_view month = date.month >= 1 && date.month <= 12 ? months[date.month - 1] : "???";
    text.append(SPrintf_Format("%2d-%s-%d", date.day, month, date.year));
    Done(true);
}

bool SDateOI_WriteTime(FileIO file, const TimeRec& time) {
    std::string text;
    SDateOI_WriteTimeTW(text, time);
    return Done(OutIn_WriteString(file, text));
}

void SDateOI_WriteTimeTW(TextOut text, const TimeRec& time) {
    text.append(SPrintf_Format("%2d:%02d:%02d", time.hour, time.minute, time.second));
    Done(true);
}

bool SDateOI_ReadDate(FileIO file, DateRec& date) {
    DateRec read = date;
    if (!ReadNumber(file, 32, read.day)) return Done(false);
    Behind behind = ReadSeparator(file);
    if (behind == Behind::Separator) {
        if (!ReadMonth(file, read.month)) return Done(false);
        behind = ReadSeparator(file);
        if (behind == Behind::Separator) {
            if (!ReadNumber(file, 2101, read.year)) return Done(false);
            if (read.year < 100) read.year += 1900;
            behind = Behind::LineEnd;
        }
    }
    if (behind == Behind::Other) return Done(false);
    date = read;
    return Done(true);
}

bool SDateOI_ReadTime(FileIO file, TimeRec& time) {
    time = {.hour = time.hour};
    TimeRec read;
    if (!ReadNumber(file, 24, read.hour)) return Done(false);
    Behind behind = ReadSeparator(file);
    if (behind == Behind::Separator) {
        if (!ReadNumber(file, 60, read.minute)) return Done(false);
        behind = ReadSeparator(file);
        if (behind == Behind::Separator) {
            if (!ReadNumber(file, 60, read.second)) return Done(false);
            behind = Behind::LineEnd;
        }
    }
    if (behind == Behind::Other) return Done(false);
    time = read;
    return Done(true);
}

bool SDateOI_LegalSeparator(char c) {
    const bool letter = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    return c >= ' ' && !letter && !StringOp_IsDecimalNum(c);
}

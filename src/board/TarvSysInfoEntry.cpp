#include "board/TarvSysInfoEntry.h"

#include <ctime>

TarvSysInfoEntry::TarvSysInfoEntry(const std::string& author, const std::string& value,
                                   const std::string& date) {
    setDate(date);
    setAuthor(author);
    setValue(value);
}

void TarvSysInfoEntry::setDate(const std::string& date) {
    if (date.empty()) {
        const std::time_t now = std::time(nullptr);
        std::tm local;
        char today[16];
        std::strftime(today, sizeof today, "%Y%m%d", localtime_r(&now, &local));
        date_.assign(today, 0, 8);
    } else {
        date_ = date.substr(0, 8);
    }
}

void TarvSysInfoEntry::setAuthor(const std::string& author) {
    author_ = author.substr(0, 3);
}

void TarvSysInfoEntry::setValue(const std::string& value) {
    value_ = value.substr(0, 46);
}

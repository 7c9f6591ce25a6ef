// One record of the board's system-information table: who set which value, and when.
#pragma once

#include <string>

class TarvSysInfoEntry {
public:
    // Longer texts are cut; an empty date is today.
    TarvSysInfoEntry(const std::string& author, const std::string& value, const std::string& date);

    void setDate(const std::string& date);     // YYYYMMDD
    void setAuthor(const std::string& author); // 3 characters
    void setValue(const std::string& value);   // 46 characters

    const std::string& date() const { return date_; }
    const std::string& author() const { return author_; }
    const std::string& value() const { return value_; }

private:
    std::string date_, author_, value_;
};

// The table of settings, between SrcFile's operations on it and those on its files.
#pragma once

#include "base/Owned.h"
#include "containers/settings/SrcFile.h"
#include "containers/tables/StrHash.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

// Both have an alternative for each type, in the order of SrcFileTypeKey; texts share the last one.
using SettingValue = std::variant<bool, std::uint8_t, std::uint32_t, std::int32_t, double, std::string>;
using SettingTarget =
    std::variant<bool*, std::uint8_t*, std::uint32_t*, std::int32_t*, double*, SrcFileText*>;
using SettingCheck = std::variant<std::monostate, SrcFileCheck<std::uint32_t>, SrcFileCheck<std::int32_t>,
                                  SrcFileCheck<double>, SrcFileCheck<std::string_view>>;

struct SrcFileVariable {
    SrcFileTypeKey type;
    SettingValue copy; // as last defined, loaded or merged: the program has changed what differs
    SettingTarget target{};
    bool defined = false; // the program has bound its variable
    std::uint8_t maximum = 255;
    std::string description{};
    SettingCheck check{};
    void* clientData = nullptr;
    SrcFileChange change = nullptr;
    void* changeArgument = nullptr;

    SettingValue value() const;
    void store(const SettingValue& value); // in the variable only
    void take(const SettingValue& value);  // from a file: in both, and tells the program
    void tellChange() const;
};
void Free(SrcFileVariable* setting) noexcept;

bool SameType(SrcFileTypeKey a, SrcFileTypeKey b); // texts of all kinds are one type

StrHash& SettingsTable();
SrcFileVariable* FindSetting(std::string_view name);
SrcFileVariable& AddSetting(std::string_view name, Owned<SrcFileVariable> setting);
bool WasUndefined(std::string_view name);

void FailSetting(std::uint8_t code, std::string_view explanation);
void WarnOfSettings(std::string_view text);
const std::string& LastSettingsFile();

// What this program is, and when and where it was built.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string>
#include <string_view>

struct VersionDate {
    Text<16> monthName; // "Mar"
    Text<16> weekday;   // "Mon"
    std::uint32_t day = 0;
    std::uint32_t month = 0;
    std::uint32_t year = 0;
    std::uint32_t hour = 0;
    std::uint32_t minute = 0;
    std::uint32_t second = 0;
};

struct VersionInfo {
    VersionDate release;
    VersionDate build;
    Text<16> buildHost;
    Text<513> buildDirectory;
    Text<129> releaseName; // begins with "?" when this is no release
    Text<16> architecture;
    Text<16> program;
};

enum class VersionKind : std::uint32_t { Release = 0, PreRelease = 1, Other = 2 };

std::string Version_GetVersionString(); // "Mon, 25-Mar-19 / 10:53 / (Release-1-2)"
const VersionInfo& Version_GetVersionInfo();
void Version_FillCreator(TextOut text); // program and release into its first two "%s"
VersionKind Version_QueryVersion();

// The build writes these two and they are read at the first question; tests read others.
extern const char* const Version_releaseStamp;
extern const char* const Version_buildStamp;
void Version_ReadStamps(std::string_view release, std::string_view build);

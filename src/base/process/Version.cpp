#include "base/process/Version.h"

#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

namespace {

constinit VersionInfo info;
constinit bool known = false;

VersionDate TakeDate(std::string_view& stamp) {
    VersionDate date;
    date.monthName.set(StringOp_NextWord(stamp));
    date.weekday.set(StringOp_NextWord(stamp));
    for (std::uint32_t* part : {&date.day, &date.month, &date.year, &date.hour, &date.minute, &date.second})
        BConvert_StrToCard(stamp, *part);
    return date;
}

} // namespace

std::string Version_GetVersionString() {
    const VersionInfo& version = Version_GetVersionInfo();
    const VersionDate& date = version.build;
    const std::string_view release = version.releaseName;
    return SPrintf_Format("%s, %02d-%s-%02d / %02d:%02d / (%s)", date.weekday, date.day, date.monthName,
                          date.year % 100, date.hour, date.minute,
                          release.starts_with('?') ? "Snapshot" : release);
}

const VersionInfo& Version_GetVersionInfo() {
    if (!known) Version_ReadStamps(Version_releaseStamp, Version_buildStamp);
    return info;
}

void Version_FillCreator(TextOut text) {
    if (text.view().empty()) text.set("Creator: %s  Release: %s");
    const VersionInfo& version = Version_GetVersionInfo();
    text.set(SPrintf_Format(text.view(), version.program, version.releaseName));
}

VersionKind Version_QueryVersion() {
    const std::string_view name = Version_GetVersionInfo().releaseName;
    return name.starts_with('R')   ? VersionKind::Release
           : name.starts_with('P') ? VersionKind::PreRelease
                                   : VersionKind::Other;
}

void Version_ReadStamps(std::string_view release, std::string_view build) {
    known = true;
    release.remove_suffix(release.ends_with('$'));
    StringOp_NextWord(release); // "$Release:"
    info.program.set(StringOp_NextWord(release));
    info.releaseName.set(StringOp_NextWord(release));
    info.release = TakeDate(release);
    info.architecture.set(StringOp_NextWord(release));
    const std::string_view place = StringOp_NextWord(release);
    const std::size_t colon = std::min(place.find(':'), place.size());
    info.buildHost.set(place.substr(0, colon));
    info.buildDirectory.set(place.substr(std::min(colon + 1, place.size())));

    StringOp_NextWord(build); // "$Build:"
    info.build = TakeDate(build);
}

#include "engravers/hell/HellSCSI.h"

#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"

constinit HellSCSIError HellSCSI_scsiError = HellSCSIError::None;
constinit int HellSCSI_internalErr = 0;

static_assert(sizeof(hell::SystemVector) == 512 && sizeof(hell::JobInfo) == 46 &&
              sizeof(hell::NewJobInfo) == 38 && sizeof(hell::ElementInfo) == 46 &&
              sizeof(hell::NewElementInfo) == 32);

namespace {

enum Message : std::uint32_t {
    badDevice = 30,
    jobNotOpened = 31,
    notConnected = 32,
    noConnection = 33,
    noConnectionToClose = 34,
    jobNotRemoved = 35,
    jobNotMade = 36,
    noJob = 37,
    elementNotOpened = 39,
    elementNotMade = 40,
    noElement = 41,
    jobNotClosed = 42,
    elementNotRemoved = 43,
    scanNotRead = 50,
    coloursNotRead = 51,
    lengthNotRead = 52,
    lineNotRead = 53,
    scanNotWritten = 60,
    coloursNotWritten = 61,
    firstLineNotWritten = 62,
    lineNotWritten = 63,
    notTerminated = 64
};

constexpr std::uint32_t lastDevice = 6;
constexpr int byNameOnly = -1; // no slot has this number

bool Require(bool condition, Message message) {
    HellSCSI_scsiError = condition ? HellSCSIError::None : HellSCSIError::Failed;
    if (!condition) Messages_Error("HellSCSI", message);
    return condition;
}

void Check(int result, Message message) {
    HellSCSI_internalErr = result;
    Require(result == 0, message);
}

// For nodes and counts.
template <class Result> Result Checked(Result result, Message message) {
    Check(result ? 0 : hell::failed, message);
    return result;
}

bool Note(int result, HellSCSIError failure) {
    HellSCSI_internalErr = result;
    HellSCSI_scsiError = result == 0 ? HellSCSIError::None : failure;
    return result == 0;
}

std::string NameOf(std::uint32_t device) {
    return device == 0 ? "PLSK" : "PLSK" + std::to_string(device);
}

void Legalize(std::string_view name, std::string& legal, std::string_view allowed) {
    HellSCSI_SloppyLegalizeJobName(name, legal);
    for (char& c : legal) {
        if ((c < 'A' || c > 'Z') && (c < '0' || c > '9') && allowed.find(c) == npos) c = 'X';
    }
}

void FindElement(HellSCSIElementInfo& info, auto search) {
    hell::ElementInfo found;
    if (!Note(search(found), HellSCSIError::NoElement)) return;
    const auto joined = [](const auto& words) { return std::uint32_t{words[1]} << 16 | words[0]; };
    info = {{found.name, found.type, found.subtype, found.lineCount, found.pixelsPerLine, found.pixelFormat,
             joined(found.valueF), joined(found.valueG), found.unitsPerPixel},
            found.sequence,
            found.index,
            found.day,
            found.month,
            found.year};
}

} // namespace

void HellSCSI_SloppyLegalizeJobName(std::string_view name, std::string& legal) {
    Check(hell::LegalizeJobName(legal, name), jobNotMade);
}

void HellSCSI_LegalizeJobName(std::string_view name, std::string& legal) {
    Legalize(name, legal, " ");
}

void HellSCSI_LegalizeElementName(std::string_view name, std::string& legal) {
    Legalize(name, legal, " _");
}

// ---- Disks -----------------------------------------------------------------------------------------

std::int32_t HellSCSI_QueryDeviceSize(std::uint32_t device) {
    if (!Require(device <= lastDevice, badDevice)) return badDevice;
    HellSCSI_internalErr = hell::QueryDeviceSize(NameOf(device));
    Require(HellSCSI_internalErr >= 0, badDevice);
    return HellSCSI_internalErr;
}

std::uint16_t HellSCSI_FormatDisk(std::uint32_t device, std::string_view label, std::uint16_t jobCount,
                                  std::uint16_t elementCount, bool cap) {
    if (!Require(device <= lastDevice, badDevice)) return badDevice;
    HellSCSI_internalErr = hell::FormatDisk(NameOf(device), label, jobCount, elementCount, cap);
    return static_cast<std::uint16_t>(HellSCSI_internalErr);
}

HellSCSIConnection HellSCSI_OpenConnection(std::uint32_t device) {
    if (!Require(device <= lastDevice, badDevice)) return nullptr;
    return Checked(hell::OpenConnection(NameOf(device)), notConnected);
}

void HellSCSI_CloseConnection(HellSCSIConnection& connection) {
    if (Require(connection, noConnectionToClose))
        HellSCSI_internalErr = hell::CloseConnection(std::exchange(connection, nullptr));
}

void HellSCSI_GetDskInfo(HellSCSIConnection connection, HellSCSIDskInfo& info) {
    Check(hell::GetFullDeviceInfo(connection, info), noConnection);
}

// ---- Jobs ------------------------------------------------------------------------------------------

HellSCSIJob HellSCSI_OpenJob(HellSCSIConnection connection, std::string_view name) {
    if (!Require(connection, noConnection)) return nullptr;
    return Checked(hell::OpenJob(connection, name, byNameOnly), jobNotOpened);
}

HellSCSIJob HellSCSI_NewJob(HellSCSIConnection connection, const HellSCSINewJob& job) {
    if (!Require(connection, noConnection)) return nullptr;
    return Checked(hell::NewJob(connection, job), jobNotMade);
}

void HellSCSI_CloseJob(HellSCSIJob& job) {
    Check(hell::CloseJob(std::exchange(job, nullptr)), jobNotClosed);
}

void HellSCSI_RemoveJob(HellSCSIConnection connection, std::string_view name) {
    if (Require(connection, noConnection))
        Check(hell::DestroyJob(connection, name, byNameOnly), jobNotRemoved);
}

void HellSCSI_GetFirstJob(HellSCSIConnection connection, std::string_view pattern, HellSCSIJobInfo& info) {
    if (Require(connection, noConnection))
        Note(hell::GetFirstJob(connection, pattern, info), HellSCSIError::NoJob);
}

void HellSCSI_GetNextJob(HellSCSIConnection connection, HellSCSIJobInfo& info) {
    Note(hell::GetNextJob(connection, info), HellSCSIError::NoJob);
}

// ---- Elements --------------------------------------------------------------------------------------

HellSCSIElement HellSCSI_OpenElement(HellSCSIJob job, std::string_view name) {
    if (!Require(job, noJob)) return nullptr;
    return Checked(hell::OpenElement(job, name, byNameOnly), elementNotOpened);
}

HellSCSIElement HellSCSI_NewElement(HellSCSIJob job, const HellSCSINewElement& element) {
    if (!Require(job, noJob)) return nullptr;
    const auto word = [](std::uint32_t value) { return static_cast<std::uint16_t>(value); };
    const auto halves = [&](std::uint32_t value) { return std::array{word(value >> 16), word(value)}; };
    return Checked(hell::NewElement(job, {element.name, word(element.type), word(element.subtype),
                                          word(element.lineCount), word(element.pixelsPerLine),
                                          word(element.pixelFormat), halves(element.valueF),
                                          halves(element.valueG), word(element.unitsPerPixel)}),
                   elementNotMade);
}

void HellSCSI_CloseElement(HellSCSIElement& element) {
    Check(hell::CloseElement(std::exchange(element, nullptr)), noElement);
}

void HellSCSI_RemoveElement(HellSCSIJob job, std::string_view name) {
    if (Require(job, noJob)) Check(hell::DestroyElement(job, name, byNameOnly), elementNotRemoved);
}

void HellSCSI_RenameElement(HellSCSIJob job, std::string_view oldName, std::string_view newName) {
    if (Require(job, noJob)) Note(hell::RenameElement(job, oldName, newName), HellSCSIError::Failed);
}

void HellSCSI_GetFirstElement(HellSCSIJob job, std::string_view pattern, HellSCSIElementInfo& info) {
    if (Require(job, noJob))
        FindElement(info, [&](auto& found) { return hell::GetFirstElement(job, pattern, found); });
}

void HellSCSI_GetNextElement(HellSCSIJob job, HellSCSIElementInfo& info) {
    FindElement(info, [&](auto& found) { return hell::GetNextElement(job, found); });
}

void HellSCSI_BrowseFirstElement(HellSCSIConnection connection, std::string_view pattern,
                                 HellSCSIElementInfo& info) {
    if (Require(connection, noConnection))
        FindElement(info, [&](auto& found) { return hell::BrowseFirstElement(connection, pattern, found); });
}

void HellSCSI_BrowseNextElement(HellSCSIConnection connection, HellSCSIElementInfo& info) {
    if (Require(connection, noConnection))
        FindElement(info, [&](auto& found) { return hell::BrowseNextElement(connection, found); });
}

// ---- Their data ------------------------------------------------------------------------------------

void HellSCSI_GetScan(HellSCSIElement element, std::size_t x, std::size_t y, std::size_t count,
                      BytesOut pixels) {
    if (Require(element, noElement)) Checked(hell::GetScan(element, x, y, count, pixels), scanNotRead);
}

void HellSCSI_PutScan(HellSCSIElement element, std::size_t x, std::size_t y, std::size_t count,
                      BytesIn pixels) {
    if (Require(element, noElement)) Checked(hell::PutScan(element, x, y, count, pixels), scanNotWritten);
}

void HellSCSI_GetContourData(HellSCSIElement element, std::string_view fileName, std::int32_t& count) {
    count = 0;
    if (!Require(element, noElement)) return;
    HellSCSI_internalErr = hell::GetContourData(element, fileName);
    count = std::max(HellSCSI_internalErr, 0);
}

void HellSCSI_GetTextColorTable(HellSCSIElement element, hell::ColourTable& table) {
    Check(hell::GetTextColorTable(element, table), coloursNotRead);
}

void HellSCSI_PutTextColorTable(HellSCSIElement element, const hell::ColourTable& table) {
    Check(hell::PutTextColorTable(element, table), coloursNotWritten);
}

std::size_t HellSCSI_GetTextLineLen(HellSCSIElement element) {
    return Checked(hell::GetTextLineLen(element), lengthNotRead);
}

std::size_t HellSCSI_GetTextLine(HellSCSIElement element, std::uint32_t line, std::span<std::uint16_t> runs) {
    return Checked(hell::GetTextLine(element, line, runs), lineNotRead);
}

void HellSCSI_PutFirstTextLine(HellSCSIElement element, std::span<const std::uint16_t> runs,
                               std::size_t mostRuns) {
    if (Debug_debug) {
        Debug_WriteStringLn(SPrintf_Format("HellSCSI.PutFirstTextLine (noOfRuns = %d; maxRuns = %d);",
                                           runs.size(), mostRuns));
    }
    Check(hell::PutFirstTextLine(element, runs, mostRuns), firstLineNotWritten);
}

void HellSCSI_PutNextTextLine(HellSCSIElement element, std::span<const std::uint16_t> runs) {
    if (Debug_debug) Debug_WriteString(SPrintf_Format("PutNTL(n=%d); ", runs.size()));
    Check(hell::PutNextTextLine(element, runs), lineNotWritten);
}

int HellSCSI_TerminatePutTextLine(HellSCSIElement element) {
    if (Debug_debug) Debug_WriteStringLn("HellSCSI.TerminatePutTextLine()");
    Check(hell::TerminatePutTextLine(element), notTerminated);
    return HellSCSI_internalErr;
}

// Hell shuttle disks for the rest of the system: the store, with devices by number and failures that are
// raised, in section "HellSCSI", and left in HellSCSI_scsiError. Null handles are failures.
#pragma once

#include "engravers/hell/HellStore.h"

enum class HellSCSIError : std::uint8_t {
    None = 0,
    NoJob = 1,
    NoElement = 2,
    Failed = 3
}; // 1, 2: not raised
extern HellSCSIError HellSCSI_scsiError;
extern int HellSCSI_internalErr; // the store's last result

using HellSCSIConnection = hell::Device*;
using HellSCSIJob = hell::Job*;
using HellSCSIElement = hell::Element*;

using HellSCSIDskInfo = hell::SystemVector;
using HellSCSIJobInfo = hell::JobInfo;
using HellSCSINewJob = hell::NewJobInfo;

// The values F and G come back with their halves exchanged.
struct HellSCSINewElement {
    Text<12> name;
    std::uint32_t type = hell::scanType, subtype = 0, lineCount = 0, pixelsPerLine = 0, pixelFormat = 0;
    std::uint32_t valueF = 0, valueG = 0, unitsPerPixel = 1;
};
struct HellSCSIElementInfo : HellSCSINewElement {
    std::uint32_t sequence = 0, index = 0, day = 0, month = 0, year = 0;
};

// In capitals, and cut to 20 characters; an error unless they begin with a letter. The last two put "X" for
// all but letters, digits and blanks; elements keep "_", too.
void HellSCSI_SloppyLegalizeJobName(std::string_view name, std::string& legal);
void HellSCSI_LegalizeJobName(std::string_view name, std::string& legal);
void HellSCSI_LegalizeElementName(std::string_view name, std::string& legal);

// Devices 0 to 6 are "PLSK" and "PLSK1" to "PLSK6" of the table.
std::int32_t HellSCSI_QueryDeviceSize(std::uint32_t device); // KiB
std::uint16_t HellSCSI_FormatDisk(std::uint32_t device, std::string_view label, std::uint16_t jobCount,
                                  std::uint16_t elementCount, bool cap); // the store's result, not raised
HellSCSIConnection HellSCSI_OpenConnection(std::uint32_t device);
void HellSCSI_CloseConnection(HellSCSIConnection& connection); // a failure shows in HellSCSI_internalErr only
void HellSCSI_GetDskInfo(HellSCSIConnection connection, HellSCSIDskInfo& info);

HellSCSIJob HellSCSI_OpenJob(HellSCSIConnection connection, std::string_view name);
HellSCSIJob HellSCSI_NewJob(HellSCSIConnection connection, const HellSCSINewJob& job);
void HellSCSI_CloseJob(HellSCSIJob& job);
void HellSCSI_RemoveJob(HellSCSIConnection connection, std::string_view name);
void HellSCSI_GetFirstJob(HellSCSIConnection connection, std::string_view pattern, HellSCSIJobInfo& info);
void HellSCSI_GetNextJob(HellSCSIConnection connection, HellSCSIJobInfo& info);

HellSCSIElement HellSCSI_OpenElement(HellSCSIJob job, std::string_view name);
HellSCSIElement HellSCSI_NewElement(HellSCSIJob job, const HellSCSINewElement& element);
void HellSCSI_CloseElement(HellSCSIElement& element);
void HellSCSI_RemoveElement(HellSCSIJob job, std::string_view name);
void HellSCSI_RenameElement(HellSCSIJob job, std::string_view oldName,
                            std::string_view newName); // not raised
void HellSCSI_GetFirstElement(HellSCSIJob job, std::string_view pattern, HellSCSIElementInfo& info);
void HellSCSI_GetNextElement(HellSCSIJob job, HellSCSIElementInfo& info);
void HellSCSI_BrowseFirstElement(HellSCSIConnection connection, std::string_view pattern,
                                 HellSCSIElementInfo& info); // of all jobs
void HellSCSI_BrowseNextElement(HellSCSIConnection connection, HellSCSIElementInfo& info);

void HellSCSI_GetScan(HellSCSIElement element, std::size_t x, std::size_t y, std::size_t count,
                      BytesOut pixels);
void HellSCSI_PutScan(HellSCSIElement element, std::size_t x, std::size_t y, std::size_t count,
                      BytesIn pixels);
// Of records. It is 0 without any, and after a failure, which shows in HellSCSI_internalErr only.
void HellSCSI_GetContourData(HellSCSIElement element, std::string_view fileName, std::int32_t& count);

void HellSCSI_GetTextColorTable(HellSCSIElement element, hell::ColourTable& table);
void HellSCSI_PutTextColorTable(HellSCSIElement element, const hell::ColourTable& table);
std::size_t HellSCSI_GetTextLineLen(HellSCSIElement element); // bytes; before the first line is read
std::size_t HellSCSI_GetTextLine(HellSCSIElement element, std::uint32_t line, std::span<std::uint16_t> runs);
void HellSCSI_PutFirstTextLine(HellSCSIElement element, std::span<const std::uint16_t> runs,
                               std::size_t mostRuns);
void HellSCSI_PutNextTextLine(HellSCSIElement element, std::span<const std::uint16_t> runs);
int HellSCSI_TerminatePutTextLine(HellSCSIElement element);

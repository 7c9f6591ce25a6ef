// Jobs and their elements, images and linework, on Hell shuttle disks.
//
// Who opens what is open already gets the same node; it lives until all have closed it. Results are 0 or a
// negative code, or a node that is null after a failure. Nothing is raised, and no other process is kept out.
#pragma once

#include "engravers/hell/HellLayout.h"

namespace hell {

struct Device;
struct Job;
struct Element;

inline constexpr int noDevice = -3000;
inline constexpr int jobInUse = -3001; // also: a null job
inline constexpr int elementInUse = -3002, jobNotCopied = -3003;
inline constexpr int jobExists = -3023, noJobSlot = -3024, noSuchJob = -3025, jobNotDeleted = -3026,
                     noMoreJobs = -3027;
inline constexpr int noSuchElement = -3036, noMoreElements = -3037, elementExists = -3038,
                     noElementEntry = -3039;
inline constexpr int elementNotDeleted = -3040, elementNotCopied = -3041, contourCut = -3050,
                     diskFull = -3053;
inline constexpr int undone = 1; // the last write of a change has failed

// What lies behind a result of -1 or null. The codes above appear here, too, as words.
enum ErrorDetail : std::uint16_t {
    lineUnwritable = 62485,
    lineUnreadable = 62486,
    noContourFile = 62487,
    illegalName = 62494,
    jobIsEmpty = 62501,
    entryUnwritable = 62502,
    entryOutsideWrite = 62505,
    entryUnreadable = 62506,
    entryOutsideRead = 62508,
    slotUnwritable = 62514,
    slotOutsideWrite = 62516,
    slotUnreadable = 62517,
    slotOutsideRead = 62519,
    systemVectorUnwritable = 62520,
    systemVectorUnreadable = 62522
};
extern std::uint16_t LastError;

struct JobInfo {
    Text<22> name;
    std::uint16_t slot = 0, size1 = 0, size2 = 0, resolution = 0, day = 0, month = 0, year = 0;
    std::uint16_t valueD = 0, valueE = 0, reserved = 0, orientation = 0;
    Text<2> code;
};

struct NewJobInfo {
    Text<22> name;
    std::uint16_t size1 = 0, size2 = 0; // mm
    std::uint16_t resolution = 0;       // pixels per cm
    std::uint16_t valueD = 0, valueE = 0, unused = 0, orientation = 0;
    Text<2> code = {};
};

struct ElementInfo {
    Text<12> name;
    std::uint16_t sequence = 0, index = 0, type = 0, subtype = 0, sizeAlong = 0, sizeAcross = 0;
    std::uint16_t lineCount = 0, pixelsPerLine = 0, pixelFormat = 0, day = 0, month = 0, year = 0;
    std::array<std::uint16_t, 2> valueF = {}, valueG = {};
    std::uint16_t unitsPerPixel = 0;
};

struct NewElementInfo {
    Text<12> name;
    std::uint16_t type = scanType, subtype = 0;
    std::uint16_t lineCount = 0, pixelsPerLine = 0; // of linework in its units
    std::uint16_t pixelFormat = 0;
    std::array<std::uint16_t, 2> valueF = {}, valueG = {};
    std::uint16_t unitsPerPixel = 1;
};

// In capitals, and cut. -1 unless they begin with a letter.
int LegalizeJobName(std::string& legal, std::string_view name);
int LegalizeElementName(std::string& legal, std::string_view name);

// ---- Disks. Counts of 0 are the usual ones; with the cap no more than 612,000 KiB are used ----------

int FormatDisk(std::string_view name, std::string_view label, std::uint16_t jobCount,
               std::uint16_t elementCount, bool cap);
int InitDsk(std::string_view name, std::string_view label, std::uint16_t jobCount,
            std::uint16_t elementCount);

Device* OpenConnection(std::string_view name);
int CloseConnection(Device* device);
int GetFullDeviceInfo(const Device* device, SystemVector& info);

// ---- Jobs. Without a name the number tells which. In patterns "?" is any character, "*" any rest ----

Job* OpenJob(Device* device, std::string_view name, int slot);
Job* NewJob(Device* device, const NewJobInfo& info);
int CloseJob(Job* job);
int DestroyJob(Device* device, std::string_view name, int slot); // only an empty one
int GetFirstJob(Device* device, std::string_view pattern, JobInfo& info);
int GetNextJob(Device* device, JobInfo& info);
int GetJobInfo(const Job* job, JobInfo& info);
int CopyJob(Job* source, Device* target, std::string_view newName);

// ---- Elements --------------------------------------------------------------------------------------

Element* OpenElement(Job* job, std::string_view name, int index);
// New linework has all free clusters, and the disk takes no other element, until it is terminated or closed.
Element* NewElement(Job* job, const NewElementInfo& info);
int CloseElement(Element* element);
int DestroyElement(Job* job, std::string_view name, int index);
int RenameElement(Job* job, std::string_view oldPattern, std::string_view newName);
int GetFirstElement(Job* job, std::string_view pattern, ElementInfo& info);
int GetNextElement(Job* job, ElementInfo& info);
int BrowseFirstElement(Device* device, std::string_view pattern, ElementInfo& info); // of all jobs
int BrowseNextElement(Device* device, ElementInfo& info);
int GetElementInfo(const Element* element, ElementInfo& info);
int CopyElement(Element* source, Job* target, std::string_view newName);

// ---- Images ----------------------------------------------------------------------------------------

// Both answer the pixels done, 0 after a failure.
std::size_t GetScan(Element* element, std::size_t x, std::size_t y, std::size_t count, BytesOut pixels);
std::size_t PutScan(Element* element, std::size_t x, std::size_t y, std::size_t count, BytesIn pixels);
int GetContourData(Element* element, std::string_view fileName); // answers the number of records
int GetContur(Element* element);                                 // these two always fail
int PutContur(Element* element);

// ---- Linework --------------------------------------------------------------------------------------

int GetTextColorTable(Element* element, ColourTable& table);
int PutTextColorTable(Element* element, const ColourTable& table);

// These two answer 0 after a failure. The first comes first, for the bytes of the longest line.
std::size_t GetTextLineLen(Element* element);
std::size_t GetTextLine(Element* element, std::uint32_t line, std::span<std::uint16_t> runs); // how many

// Into a new element only.
int PutFirstTextLine(Element* element, std::span<const std::uint16_t> runs, std::size_t mostRuns);
int PutNextTextLine(Element* element, std::span<const std::uint16_t> runs);
int TerminatePutTextLine(Element* element);

} // namespace hell

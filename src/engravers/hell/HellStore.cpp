// Disks and jobs.
#include "base/Owned.h"
#include "base/process/Utility.h"
#include "engravers/hell/HellNodes.h"

#include <algorithm>

namespace hell {

constinit std::uint16_t LastError = 0;

namespace {

constexpr std::int32_t cappedSize = 612000;
constexpr std::uint16_t blockHeight = 11;

constinit Lasting<std::list<Device>> devices;

Device* OpenDeviceOf(std::string_view name) {
    const auto found =
        std::ranges::find_if(*devices, [&](const Device& open) { return open.file.info.name == name; });
    return found == devices->end() ? nullptr : &*found;
}

int Legalize(std::string& legal, std::string_view name, std::size_t longest) {
    legal = std::string(UpToNul(name).substr(0, longest));
    for (char& c : legal) {
        if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
    }
    return legal[0] >= 'A' && legal[0] <= 'Z' ? 0 : Fail(illegalName);
}

bool WriteZeros(DeviceFile& file, std::int64_t first, std::int64_t bytes) {
    return WriteSec(file, first, std::vector<std::uint8_t>(static_cast<std::size_t>(bytes))) == 0;
}

int Format(DeviceFile& file, std::string_view label, std::uint16_t jobCount, std::uint16_t elementCount,
           bool cap) {
    const std::int32_t size = CheckDeviceSize(file.descriptor);
    const auto disk = NewSystemVector(cap ? std::min(size, cappedSize) : size, label,
                                      jobCount > 0 ? jobCount : file.info.jobCount,
                                      elementCount > 0 ? elementCount : file.info.elementCount);
    if (!disk) return noDevice;
    const bool written =
        WriteSec(file, 0, BytesOf(*disk)) == 0 &&
        WriteZeros(file, disk->directoryStart, disk->directoryCount * sectorSize) &&
        WriteZeros(file, disk->firstJobSector, disk->jobCount * sizeof(JobEntry)) &&
        WriteZeros(file, disk->firstElementSector, disk->elementCount * sizeof(ElementEntry));
    return written ? 0 : failed;
}

int ReadJob(Device& device, std::size_t slot, JobEntry& entry) {
    if (slot >= device.disk.jobCount) return Fail(slotOutsideRead);
    if (ReadSec(device.file, device.disk.firstJobSector + static_cast<std::int64_t>(slot), RoomOf(entry)) !=
        0)
        return Fail(slotUnreadable);
    entry.slot = slot; // a damaged one must not lead a write astray
    return 0;
}

// The first slot with that name; with none, the first that is free.
int FindSlot(Device& device, std::string_view name, JobEntry& entry) {
    for (std::size_t slot = 0; slot < device.disk.jobCount; ++slot) {
        if (ReadJob(device, slot, entry) != 0) return failed;
        if (entry.name == name.substr(0, JobName::capacity)) return 0;
    }
    return noSuchJob;
}

int FindJob(Device& device, std::string_view name, int slot, JobEntry& entry) {
    name = UpToNul(name);
    return name.empty() ? ReadJob(device, static_cast<std::size_t>(slot), entry)
                        : FindSlot(device, name, entry);
}

Job* NodeOf(Device& device, const JobEntry& entry) {
    const auto found =
        std::ranges::find_if(device.jobs, [&](const Job& job) { return job.entry.slot == entry.slot; });
    return found == device.jobs.end() ? nullptr : &*found;
}

Job* AddNode(Device& device, const JobEntry& entry) {
    Job& job = device.jobs.emplace_front();
    job.device = &device;
    job.entry = entry;
    return &job;
}

JobInfo InfoOf(const JobEntry& entry) {
    JobInfo info{{},
                 entry.slot,
                 entry.size1,
                 entry.size2,
                 entry.resolution,
                 entry.created.day,
                 entry.created.month,
                 entry.created.year,
                 entry.valueD,
                 entry.valueE,
                 entry.reserved58,
                 entry.orientation,
                 entry.code};
    info.name.set(entry.name);
    return info;
}

} // namespace

int Fail(int detail) {
    LastError = static_cast<std::uint16_t>(detail);
    return failed;
}

std::nullptr_t NoNode(int result) {
    if (result < failed) Fail(result);
    return nullptr;
}

bool Matches(std::string_view pattern, std::string_view name) {
    if (!InUse(name)) return false;
    if (const std::size_t star = pattern.find('*'); star != npos) {
        pattern = pattern.substr(0, star);
        name = name.substr(0, star);
    }
    return std::ranges::equal(pattern, name,
                              [](char wanted, char c) { return wanted == '?' || wanted == c; });
}

Date Today() {
    DateRec date;
    TimeRec time;
    Utility_GetSysDateTime(date, time);
    return {date.day, date.month, date.year};
}

int LegalizeJobName(std::string& legal, std::string_view name) {
    return Legalize(legal, name, JobName::capacity);
}

int LegalizeElementName(std::string& legal, std::string_view name) {
    return Legalize(legal, name, ElementName::capacity);
}

// ---- Disks -----------------------------------------------------------------------------------------

int FormatDisk(std::string_view name, std::string_view label, std::uint16_t jobCount,
               std::uint16_t elementCount, bool cap) {
    DeviceFile file;
    if (OpenDeviceOf(name) || GetDeviceData(name, file) != 0 || OpenDevice(file) != 0) return noDevice;
    const int result = Format(file, label, jobCount, elementCount, cap);
    return CloseDevice(file) == 0 ? result : failed;
}

int InitDsk(std::string_view name, std::string_view label, std::uint16_t jobCount,
            std::uint16_t elementCount) {
    return FormatDisk(name, label, jobCount, elementCount, false);
}

Device* OpenConnection(std::string_view name) {
    if (Device* open = OpenDeviceOf(name)) {
        ++open->openCount;
        return open;
    }
    Device& device = devices->emplace_front();
    int result = GetDeviceData(name, device.file);
    if (result == 0 && OpenDevice(device.file) != 0) result = noDevice;
    if (result == 0) {
        if (ReadSec(device.file, 0, RoomOf(device.disk)) == 0 && IsUsable(device.disk)) return &device;
        result = Fail(systemVectorUnreadable);
        CloseDevice(device.file);
    }
    devices->pop_front();
    return NoNode(result);
}

int CloseConnection(Device* device) {
    if (!device) return noDevice;
    const int flushed = myflush(device->file);
    device->openCount = std::max(device->openCount - 1, 0);
    if (device->openCount > 0) return flushed;
    if (!device->jobs.empty()) return jobInUse;
    const int closed = CloseDevice(device->file);
    devices->remove_if([&](const Device& open) { return &open == device; });
    return closed;
}

int GetFullDeviceInfo(const Device* device, SystemVector& info) {
    if (!device) return noDevice;
    info = device->disk;
    return 0;
}

int WriteSystemVector(Device& device) {
    SystemVector& disk = device.disk;
    if (disk.allocatedClusters == disk.freedClusters && !GrowingElement(device))
        disk.allocatedClusters = disk.freedClusters = 0;
    return WriteSec(device.file, 0, BytesOf(disk)) == 0 ? 0 : Fail(systemVectorUnwritable);
}

// ---- Jobs ------------------------------------------------------------------------------------------

int WriteJob(Device& device, const JobEntry& entry, std::size_t slot) {
    if (slot >= device.disk.jobCount) return Fail(slotOutsideWrite);
    const std::int64_t sector = device.disk.firstJobSector + static_cast<std::int64_t>(slot);
    return WriteSec(device.file, sector, BytesOf(entry)) == 0 ? 0 : Fail(slotUnwritable);
}

int CreateJob(Device& device, JobEntry entry, Job*& job) {
    if (!InUse(entry.name)) return Fail(illegalName);
    JobEntry other;
    if (const int found = FindSlot(device, entry.name, other); found != noSuchJob)
        return found == 0 ? jobExists : found;
    if (FindSlot(device, "", other) != 0) return noJobSlot;
    entry.slot = other.slot;
    entry.elementCount = entry.firstElement = 0;
    if (WriteJob(device, entry, entry.slot) != 0) return failed;
    if (myflush(device.file) != 0) {
        WriteJob(device, other, other.slot);
        return Fail(slotUnwritable);
    }
    job = AddNode(device, entry);
    return 0;
}

Job* OpenJob(Device* device, std::string_view name, int slot) {
    if (!device) return NoNode(noDevice);
    JobEntry entry;
    if (const int result = FindJob(*device, name, slot, entry); result != 0) return NoNode(result);
    if (!InUse(entry.name)) return NoNode(noSuchJob);
    Job* open = NodeOf(*device, entry);
    if (!open) return AddNode(*device, entry);
    ++open->openCount;
    return open;
}

Job* NewJob(Device* device, const NewJobInfo& info) {
    if (!device) return NoNode(noDevice);
    JobEntry entry;
    entry.name.set(info.name);
    entry.size1 = info.size1;
    entry.size2 = info.size2;
    entry.resolution = info.resolution;
    entry.created = Today();
    entry.valueD = info.valueD;
    entry.valueE = info.valueE;
    entry.orientation = info.orientation;
    entry.code = info.code;
    entry.pixelsA = std::uint64_t{info.size1} * info.resolution / 10;
    entry.pixelsB = std::uint64_t{info.size2} * info.resolution / 10;
    if (info.orientation == 0) std::swap(entry.pixelsA, entry.pixelsB);
    entry.blockHeight = blockHeight;
    entry.blocksA = entry.pixelsA / blockHeight;
    entry.blocksB = entry.pixelsB / blockHeight;
    Job* job = nullptr;
    const int result = CreateJob(*device, entry, job);
    return result == 0 ? job : NoNode(result);
}

int CloseJob(Job* job) {
    if (!job) return jobInUse;
    Device& device = *job->device;
    job->openCount = std::max(job->openCount - 1, 0);
    if (job->openCount == 0) {
        if (!job->elements.empty()) return elementInUse;
        device.jobs.remove_if([&](const Job& open) { return &open == job; });
    }
    return myflush(device.file);
}

int DestroyJob(Device* device, std::string_view name, int slot) {
    if (!device) return noDevice;
    JobEntry entry;
    if (FindJob(*device, name, slot, entry) != 0) return UpToNul(name).empty() ? jobNotDeleted : noSuchJob;
    if (NodeOf(*device, entry)) return jobInUse;
    if (entry.elementCount > 0) return jobNotDeleted;
    return WriteJob(*device, {}, entry.slot) == 0 ? myflush(device->file) : failed;
}

int GetFirstJob(Device* device, std::string_view pattern, JobInfo& info) {
    if (device) device->jobBrowse = {std::string(UpToNul(pattern).substr(0, JobName::capacity))};
    return GetNextJob(device, info);
}

int GetNextJob(Device* device, JobInfo& info) {
    if (!device) return noDevice;
    Browse& browse = device->jobBrowse;
    do {
        JobEntry entry;
        if (ReadJob(*device, browse.position++, entry) != 0) return failed;
        if (!Matches(browse.pattern, entry.name)) continue;
        info = InfoOf(entry);
        return 0;
    } while (browse.position < device->disk.jobCount);
    return noMoreJobs;
}

int GetJobInfo(const Job* job, JobInfo& info) {
    if (!job) return jobInUse;
    info = InfoOf(job->entry);
    return 0;
}

} // namespace hell

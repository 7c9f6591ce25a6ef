// The entries of elements, and their chains.
#include "engravers/hell/HellNodes.h"

#include <algorithm>

namespace hell {

namespace {

void Seek(Device& device, std::size_t index) {
    mylseek(device.file, static_cast<std::int64_t>(device.disk.firstElementSector * sectorSize +
                                                   index * sizeof(ElementEntry)));
}

Element* FindNode(Device& device, auto wanted) {
    for (Job& job : device.jobs) {
        if (const auto found = std::ranges::find_if(job.elements, wanted); found != job.elements.end())
            return &*found;
    }
    return nullptr;
}

Element* NodeOf(Device& device, std::size_t index) {
    return FindNode(device, [&](const Element& open) { return open.entry.index == index; });
}

int ReadElement(Device& device, std::size_t index, ElementEntry& entry) {
    if (index >= device.disk.elementCount) return Fail(entryOutsideRead);
    Seek(device, index);
    if (myread(device.file, RoomOf(entry)) < 0) return Fail(entryUnreadable);
    entry.index = index; // a damaged one must not lead a write astray
    return 0;
}

int FindElement(Job& job, std::string_view name, int index, ElementEntry& entry) {
    name = UpToNul(name).substr(0, ElementName::capacity);
    if (name.empty()) return ReadElement(*job.device, static_cast<std::size_t>(index), entry);
    if (job.entry.elementCount == 0) return Fail(jobIsEmpty);
    std::vector<ElementEntry> chain;
    ReadChain(job, chain);
    const auto found =
        std::ranges::find_if(chain, [&](const ElementEntry& each) { return each.name == name; });
    if (found == chain.end()) return noSuchElement;
    entry = *found;
    return 0;
}

// Several writes that belong together. Unless all succeed, they are undone as far as that can be.
class Change {
public:
    explicit Change(Job& job) : job_(job), device_(*job.device), oldJob_(job.entry), oldDisk_(device_.disk) {
        myflush(device_.file);
        losses_ = device_.file.losses; // earlier ones must not keep a spoilt element from being deleted
    }
    Change(const Change&) = delete;
    Change& operator=(const Change&) = delete;

    ~Change() {
        if (done_) return;
        const std::uint16_t reason = LastError;
        for (auto old = oldEntries_.rbegin(); old != oldEntries_.rend(); ++old)
            WriteElement(device_, old->second, old->first);
        device_.disk = oldDisk_;
        WriteSystemVector(device_);
        job_.entry = oldJob_;
        PutJob();
        myflush(device_.file);
        LastError = reason;
    }

    bool PutJob() { return WriteJob(device_, job_.entry, job_.entry.slot) == 0; }

    bool Put(std::size_t index, const ElementEntry& entry) {
        ElementEntry old;
        if (ReadElement(device_, index, old) != 0) return false;
        oldEntries_.emplace_back(index, InUse(old.name) ? old : ElementEntry{});
        return WriteElement(device_, entry, index) == 0;
    }

    bool End() {
        myflush(device_.file);
        return done_ = device_.file.losses == losses_;
    }

private:
    Job& job_;
    Device& device_;
    JobEntry oldJob_;
    SystemVector oldDisk_;
    std::vector<std::pair<std::size_t, ElementEntry>> oldEntries_;
    std::uint32_t losses_ = 0;
    bool done_ = false;
};

int Delete(Job& job, std::size_t index) {
    std::vector<ElementEntry> chain;
    if (!ReadChain(job, chain)) return elementNotDeleted;
    const auto entry =
        std::ranges::find_if(chain, [&](const ElementEntry& each) { return each.index == index; });
    if (entry == chain.end()) return elementNotDeleted; // it is another job's

    Change change(job);
    const bool first = entry == chain.begin();
    if (entry->next != 0) {
        entry[1].previous = first ? Word(0) : entry[-1].index;
        if (!change.Put(entry->next, entry[1])) return elementNotDeleted;
    }
    (first ? job.entry.firstElement : entry[-1].next) = entry->next;
    if (!first && !change.Put(entry[-1].index, entry[-1])) return elementNotDeleted;
    job.entry.elementCount = job.entry.elementCount - 1;
    if (!change.PutJob()) return elementNotDeleted;
    SystemVector& disk = job.device->disk;
    disk.freedClusters = disk.freedClusters + entry->clusterCount;
    if (entry->clusterCount > 0 && WriteSystemVector(*job.device) != 0) return elementNotDeleted;
    ElementEntry deleted;
    deleted.name.set(deletedName);
    return change.Put(index, deleted) && change.End() ? 0 : undone;
}

ElementInfo InfoOf(const ElementEntry& entry) {
    ElementInfo info{.name = {},
                     .sequence = entry.sequence,
                     .index = entry.index,
                     .type = entry.type,
                     .subtype = entry.subtype,
                     .sizeAlong = entry.sizeAlong,
                     .sizeAcross = entry.sizeAcross,
                     .lineCount = entry.lineCount,
                     .pixelsPerLine = entry.pixelsPerLine,
                     .pixelFormat = entry.pixelFormat,
                     .day = entry.created.day,
                     .month = entry.created.month,
                     .year = entry.created.year,
                     .valueF = {entry.valueF[0], entry.valueF[1]},
                     .valueG = {entry.valueG[0], entry.valueG[1]},
                     .unitsPerPixel = entry.unitsPerPixel};
    info.name.set(entry.name);
    return info;
}

// FALSE for sizes of 0.
bool Describe(const JobEntry& job, const NewElementInfo& info, ElementEntry& entry) {
    const bool linework = info.type == lineworkType;
    const unsigned units = linework ? info.unitsPerPixel : 1;
    if (units == 0 || job.resolution == 0 || info.lineCount < units || info.pixelsPerLine < units)
        return false;
    const auto millimetres = [&](int pixels) { return (pixels * 100 / job.resolution + 5) / 10; };
    entry.name.set(info.name);
    entry.type = info.type;
    entry.blockHeight = job.blockHeight;
    entry.subtype = info.type == scanType ? plainSubtype : info.subtype;
    entry.lineCount = info.lineCount / units;
    entry.pixelsPerLine = info.pixelsPerLine / units;
    entry.pixelFormat = info.pixelFormat;
    entry.sizeAlong = millimetres(entry.lineCount);
    entry.sizeAcross = millimetres(entry.pixelsPerLine);
    if (job.orientation == 0) std::swap(entry.sizeAlong, entry.sizeAcross);
    entry.created = Today();
    entry.valueF = {info.valueF[0], info.valueF[1]};
    entry.valueG = {info.valueG[0], info.valueG[1]};
    if (linework) entry.unitsPerPixel = units;
    entry.resolution = job.resolution;
    return true;
}

} // namespace

Element* GrowingElement(Device& device) {
    return FindNode(device, [](const Element& open) { return open.growing; });
}

bool HasRoom(const Device& device, std::int64_t clusters) {
    return device.disk.allocatedClusters + clusters <= device.disk.dataClusters;
}

int WriteElement(Device& device, const ElementEntry& entry, std::size_t index) {
    if (index >= device.disk.elementCount) return Fail(entryOutsideWrite);
    if (Element* open = NodeOf(device, index)) open->entry = entry;
    Seek(device, index);
    return mywrite(device.file, BytesOf(entry)) < 0 ? Fail(entryUnwritable) : 0;
}

bool ReadChain(Job& job, std::vector<ElementEntry>& chain) {
    if (job.entry.elementCount == 0) return true;
    std::size_t index = job.entry.firstElement;
    do {
        ElementEntry entry;
        if (chain.size() >= job.device->disk.elementCount || ReadElement(*job.device, index, entry) != 0 ||
            !InUse(entry.name)) {
            return false;
        }
        index = chain.emplace_back(entry).next;
    } while (index != 0);
    return true;
}

int CreateElement(Job& job, ElementEntry& entry, std::int64_t clusters) {
    Device& device = *job.device;
    SystemVector& disk = device.disk;
    if (!InUse(entry.name)) return Fail(illegalName);
    std::vector<ElementEntry> chain;
    if (!ReadChain(job, chain)) return noElementEntry;
    if (std::ranges::count(chain, entry.name, &ElementEntry::name) > 0) return elementExists;
    if ((clusters > 0 && !HasRoom(device, clusters)) || GrowingElement(device)) return diskFull;
    ElementEntry unused;
    std::size_t index = chain.empty() ? 0 : 1; // nothing can lead to entry 0
    for (;; ++index) {
        if (ReadElement(device, index, unused) != 0) return noElementEntry;
        if (unused.name.empty()) break;
    }
    entry.index = index;
    entry.sequence = chain.empty() ? 1 : chain.back().sequence + 1;
    entry.previous = chain.empty() ? Word(0) : chain.back().index;
    entry.next = 0;
    entry.startCluster = disk.allocatedClusters;
    entry.clusterCount = clusters;

    Change change(job);
    (chain.empty() ? job.entry.firstElement : chain.back().next) = index;
    if (!chain.empty() && !change.Put(entry.previous, chain.back())) return noElementEntry;
    job.entry.elementCount = job.entry.elementCount + 1;
    if (!change.PutJob()) return noElementEntry;
    disk.allocatedClusters = disk.allocatedClusters + clusters;
    if (clusters > 0 && WriteSystemVector(device) != 0) return failed;
    return change.Put(index, entry) && change.End() ? 0 : undone;
}

Element* AddNode(Job& job, const ElementEntry& entry) {
    Element& element = job.elements.emplace_front();
    element.job = &job;
    element.entry = entry;
    if (entry.type == scanType) {
        element.lineSectors = PlaceLines(job.device->disk, job.entry, entry);
        element.line.resize(static_cast<std::size_t>(LineSectors(entry)) * sectorSize);
    }
    return &element;
}

Element* OpenElement(Job* job, std::string_view name, int index) {
    if (!job) return NoNode(jobInUse);
    ElementEntry entry;
    if (const int result = FindElement(*job, name, index, entry); result != 0) return NoNode(result);
    if (!InUse(entry.name)) return NoNode(noSuchElement);
    Element* open = NodeOf(*job->device, entry.index);
    if (!open) return AddNode(*job, entry);
    ++open->openCount;
    return open;
}

Element* NewElement(Job* job, const NewElementInfo& info) {
    if (!job) return NoNode(jobInUse);
    Device& device = *job->device;
    ElementEntry entry;
    if (!Describe(job->entry, info, entry)) return NoNode(noElementEntry);
    entry.startCluster = device.disk.allocatedClusters;
    const std::int64_t sectors = info.type == scanType ? SectorsOfNewScan(device.disk, entry) : 0;
    if (sectors > 0) entry.lastSector = sectors - 1;
    if (const int result = CreateElement(*job, entry, Covering(sectors, device.disk.sectorsPerCluster));
        result != 0)
        return NoNode(result);
    if (sectors > 0 && WriteSec(device.file, FirstSector(device.disk, entry) + sectors - 1, endMarker) != 0) {
        Delete(*job, entry.index);
        return NoNode(Fail(lineUnwritable));
    }
    Element* element = AddNode(*job, entry);
    element->growing = info.type == lineworkType;
    return element;
}

int CloseElement(Element* element) {
    if (!element) return failed;
    Job& job = *element->job;
    if (--element->openCount == 0)
        job.elements.remove_if([&](const Element& open) { return &open == element; });
    return myflush(job.device->file);
}

int DestroyElement(Job* job, std::string_view name, int index) {
    if (!job) return jobInUse;
    ElementEntry entry;
    if (const int result = FindElement(*job, name, index, entry); result != 0)
        return UpToNul(name).empty() ? elementNotDeleted : result;
    if (NodeOf(*job->device, entry.index)) return elementInUse;
    return InUse(entry.name) ? Delete(*job, entry.index) : 0;
}

int RenameElement(Job* job, std::string_view oldPattern, std::string_view newName) {
    if (!job) return jobInUse;
    if (!InUse(UpToNul(newName))) return Fail(illegalName);
    oldPattern = UpToNul(oldPattern).substr(0, ElementName::capacity);
    std::vector<ElementEntry> chain;
    ReadChain(*job, chain);
    for (ElementEntry& entry : chain) {
        if (!Matches(oldPattern, entry.name)) continue;
        entry.name.set(newName);
        return WriteElement(*job->device, entry, entry.index) == 0 ? myflush(job->device->file) : failed;
    }
    return noSuchElement;
}

int GetFirstElement(Job* job, std::string_view pattern, ElementInfo& info) {
    if (job) {
        job->browse = {std::string(UpToNul(pattern).substr(0, ElementName::capacity)),
                       job->entry.firstElement,
                       std::min<std::size_t>(job->entry.elementCount, job->device->disk.elementCount)};
    }
    return GetNextElement(job, info);
}

int GetNextElement(Job* job, ElementInfo& info) {
    if (!job) return jobInUse;
    for (Browse& browse = job->browse; browse.left > 0;) {
        ElementEntry entry;
        if (ReadElement(*job->device, browse.position, entry) != 0) return failed;
        browse.position = entry.next;
        browse.left = entry.next == 0 ? 0 : browse.left - 1;
        if (!Matches(browse.pattern, entry.name)) continue;
        info = InfoOf(entry);
        return 0;
    }
    return noMoreElements;
}

int BrowseFirstElement(Device* device, std::string_view pattern, ElementInfo& info) {
    if (device) device->elementBrowse = {std::string(UpToNul(pattern).substr(0, JobName::capacity))};
    return BrowseNextElement(device, info);
}

int BrowseNextElement(Device* device, ElementInfo& info) {
    if (!device) return noDevice;
    for (Browse& browse = device->elementBrowse; browse.position < device->disk.elementCount;) {
        ElementEntry entry;
        if (ReadElement(*device, browse.position++, entry) != 0) return failed;
        if (!Matches(browse.pattern, entry.name)) continue;
        info = InfoOf(entry);
        return 0;
    }
    return noMoreElements;
}

int GetElementInfo(const Element* element, ElementInfo& info) {
    if (!element) return failed;
    info = InfoOf(element->entry);
    return 0;
}

} // namespace hell

// What elements hold: lines of pixels or runs, colours and contours. And copies of them.
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "engravers/hell/HellNodes.h"
#include "formats/common/FormatOutput.h"

#include <algorithm>
#include <chrono>
#include <cstdio>

namespace hell {

namespace {

constexpr std::int64_t sectorBytes = sectorSize;
constexpr std::int64_t contourChunk = 16384, copyClusters = 16;
constexpr std::size_t mostRunsOfLine = 0xFFFE;

Device& DeviceOf(const Element& element) {
    return *element.job->device;
}

std::int64_t ClusterSize(const Element& element) { // sectors
    return DeviceOf(element).disk.sectorsPerCluster;
}

std::int64_t StartOf(const Element& element) {
    return FirstSector(DeviceOf(element).disk, element.entry);
}

std::int64_t ContourStartOf(const Element& element) {
    return StartOf(element) + element.entry.contourStart * ClusterSize(element);
}

// ---- Images ----------------------------------------------------------------------------------------

// The part of the line's buffer; empty outside the image.
std::span<std::uint8_t> PartOfLine(Element* element, std::size_t x, std::size_t y, std::size_t count,
                                   std::size_t room) {
    if (!element || y >= element->lineSectors.size() || x >= element->entry.pixelsPerLine) return {};
    const std::size_t size = PixelSize(element->entry);
    return std::span(element->line)
        .subspan(x * size, std::min({count, room / size, element->line.size() / size - x}) * size);
}

bool ReadLine(Element& element, std::size_t y) {
    if (ReadSec(DeviceOf(element).file, element.lineSectors[y], element.line) == 0) return true;
    Fail(lineUnreadable);
    return false;
}

// ---- Linework --------------------------------------------------------------------------------------

bool IsLinework(const Element* element) {
    return element && element->entry.type == lineworkType;
}

// Does the element reach so far, or may it?
bool Holds(const Element& element, std::int64_t sectors) {
    const std::int64_t clusters = Covering(sectors, ClusterSize(element));
    return element.growing ? HasRoom(DeviceOf(element), clusters) : clusters <= element.entry.clusterCount;
}

int Read(Element& element, std::int64_t sector, BytesOut bytes) {
    if (sector < 0 || !Holds(element, sector + Covering(std::ssize(bytes), sectorBytes)))
        return Fail(lineUnreadable);
    return ReadSec(DeviceOf(element).file, StartOf(element) + sector, bytes) == 0 ? 0 : Fail(lineUnreadable);
}

int Write(Element& element, std::int64_t sector, BytesIn bytes) {
    if (!Holds(element, sector + Covering(std::ssize(bytes), sectorBytes))) return Fail(diskFull);
    return WriteSec(DeviceOf(element).file, StartOf(element) + sector, bytes) == 0 ? 0 : Fail(lineUnwritable);
}

std::int64_t SectorsFor(std::span<const std::uint16_t> runs) {
    return Covering(2 * (std::ssize(runs) + 1), sectorBytes);
}

int AppendLine(Element& element, std::span<const std::uint16_t> runs) {
    const TextLinePlace place = PlaceTextLine(element.directory, element.linesWritten);
    element.line.assign(static_cast<std::size_t>(place.sectors * sectorBytes), 0);
    std::uint8_t* at = element.line.data();
    StoreNumber(at, static_cast<std::uint16_t>(runs.size() + 1), ByteOrder::LittleEndian);
    for (const std::uint16_t run : runs) StoreNumber(at += 2, run, ByteOrder::LittleEndian);
    if (Write(element, place.sector, element.line) != 0) return failed;
    ++element.linesWritten;
    return 0;
}

// ---- Copies ----------------------------------------------------------------------------------------

bool CopyRange(const Element& source, std::int64_t from, const Element& target, std::int64_t to,
               std::int64_t sectors) {
    const std::int64_t chunk = std::min(copyClusters * ClusterSize(source), std::int64_t{4096});
    std::vector<std::uint8_t> buffer;
    for (std::int64_t done = 0; done < sectors; done += chunk) {
        Processe_ServeSignals();
        buffer.resize(static_cast<std::size_t>(std::min(chunk, sectors - done) * sectorBytes));
        if (ReadSec(DeviceOf(source).file, from + done, buffer) != 0 ||
            WriteSec(DeviceOf(target).file, to + done, buffer) != 0) {
            return false;
        }
    }
    return true;
}

// Would the lines be found in a plain copy of the clusters? In another place the cylinders end elsewhere.
bool KeepsItsLayout(const Element& source, const Job& target, const ElementEntry& copy) {
    if (copy.type != scanType) return true;
    const SystemVector& disk = target.device->disk;
    const std::int64_t shift = FirstSector(disk, copy) - StartOf(source);
    return disk.sectorsPerCluster == ClusterSize(source) &&
           std::ranges::equal(source.lineSectors, PlaceLines(disk, target.entry, copy),
                              [&](std::int64_t from, std::int64_t to) { return from + shift == to; });
}

std::int64_t ContourSectors(const ElementEntry& entry) {
    return Covering(ContourRecords(entry) * contourRecordSize, sectorBytes);
}

// Lines without trailers, the end marker, and contours from the next cluster on. Answers the clusters.
std::int64_t LayOutAnew(const SystemVector& disk, ElementEntry& copy) {
    const std::int64_t sectors = SectorsOfNewScan(disk, copy),
                       clusters = Covering(sectors, disk.sectorsPerCluster);
    copy.trailer = copy.otherTrailer = 0;
    copy.lastSector = sectors - 1;
    if (copy.subtype == contourSubtype) copy.contourStart = clusters;
    return clusters + Covering(ContourSectors(copy), disk.sectorsPerCluster);
}

bool CopyLines(const Element& source, const Element& copy) {
    for (std::size_t y = 0; y < source.lineSectors.size(); ++y) {
        if (!CopyRange(source, source.lineSectors[y], copy, copy.lineSectors[y], LineSectors(copy.entry)))
            return false;
    }
    return WriteSec(DeviceOf(copy).file, StartOf(copy) + copy.entry.lastSector, endMarker) == 0 &&
           CopyRange(source, ContourStartOf(source), copy, ContourStartOf(copy), ContourSectors(copy.entry));
}

} // namespace

std::size_t GetScan(Element* element, std::size_t x, std::size_t y, std::size_t count, BytesOut pixels) {
    const auto part = PartOfLine(element, x, y, count, pixels.size());
    if (part.empty() || !ReadLine(*element, y)) return 0;
    std::memcpy(pixels.data(), part.data(), part.size());
    return part.size() / PixelSize(element->entry);
}

std::size_t PutScan(Element* element, std::size_t x, std::size_t y, std::size_t count, BytesIn pixels) {
    const auto part = PartOfLine(element, x, y, count, pixels.size());
    if (part.empty()) return 0;
    const std::size_t done = part.size() / PixelSize(element->entry);
    if ((x > 0 || done < element->entry.pixelsPerLine) && !ReadLine(*element, y)) return 0;
    std::memcpy(part.data(), pixels.data(), part.size());
    if (WriteSec(DeviceOf(*element).file, element->lineSectors[y], element->line) == 0) return done;
    Fail(lineUnwritable);
    return 0;
}

int GetContourData(Element* element, std::string_view fileName) {
    if (!element || element->entry.type != scanType || element->entry.subtype != contourSubtype)
        return failed;
    const ErrorLevel level;
    FormatOutput output;
    if (!output.Create(fileName)) return Fail(noContourFile);
    const std::int64_t records = ContourRecords(element->entry), size = records * contourRecordSize;
    std::vector<std::uint8_t> chunk;
    bool read = true;
    for (std::int64_t done = 0; read && output.ok() && done < size; done += contourChunk) {
        chunk.resize(static_cast<std::size_t>(std::min(contourChunk, size - done)));
        read = ReadSec(DeviceOf(*element).file, ContourStartOf(*element) + done / sectorBytes, chunk) == 0;
        output.Write(chunk);
    }
    if (output.Close() && read) return static_cast<int>(records);
    DirAcces_RemoveFile(fileName);
    return read ? Fail(noContourFile) : contourCut;
}

int GetContur(Element*) {
    return failed;
}

int PutContur(Element*) {
    return failed;
}

int GetTextColorTable(Element* element, ColourTable& table) {
    return IsLinework(element) ? Read(*element, colourTableSector, table) : failed;
}

int PutTextColorTable(Element* element, const ColourTable& table) {
    return IsLinework(element) ? Write(*element, colourTableSector, table) : failed;
}

std::size_t GetTextLineLen(Element* element) {
    LineDirectory directory;
    if (!IsLinework(element) || element->growing || Read(*element, 0, RoomOf(directory)) != 0 ||
        directory.count > directory.changes.size()) {
        return 0;
    }
    element->directory = directory;
    return (directory.count == 0 ? directory.initialSectors
                                 : directory.changes[directory.count - 1].sectors) *
           sectorSize;
}

std::size_t GetTextLine(Element* element, std::uint32_t line, std::span<std::uint16_t> runs) {
    if (!IsLinework(element)) return 0;
    const TextLinePlace place = PlaceTextLine(element->directory, line);
    element->line.resize(static_cast<std::size_t>(place.sectors * sectorBytes));
    if (place.sectors == 0 || Read(*element, place.sector, element->line) != 0) return 0;
    const auto word = [&](std::size_t i) {
        return LoadNumber<std::uint16_t>(&element->line[2 * i], ByteOrder::LittleEndian);
    };
    const std::size_t words = word(0);
    if (words == 0 || 2 * words > element->line.size() || words - 1 > runs.size()) return 0;
    for (std::size_t i = 1; i < words; ++i) runs[i - 1] = word(i);
    return words - 1;
}

int PutFirstTextLine(Element* element, std::span<const std::uint16_t> runs, std::size_t mostRuns) {
    if (!element || !element->growing || runs.size() > mostRunsOfLine) return failed;
    element->mostLineSectors =
        static_cast<std::int64_t>(2 * std::min(mostRuns, mostRunsOfLine) + 1022) / sectorBytes;
    element->directory = {};
    element->directory.initialSectors = SectorsFor(runs);
    element->directory.one = 1;
    element->linesWritten = 0;
    return AppendLine(*element, runs);
}

int PutNextTextLine(Element* element, std::span<const std::uint16_t> runs) {
    if (!element || !element->growing || element->linesWritten == 0 || runs.size() > mostRunsOfLine)
        return failed;
    LineDirectory& directory = element->directory;
    if (std::int64_t needed = SectorsFor(runs);
        needed > PlaceTextLine(directory, element->linesWritten).sectors) {
        const std::size_t count = directory.count;
        if (count == directory.changes.size()) return failed;
        if (count + 1 == directory.changes.size()) needed = std::max(needed, element->mostLineSectors);
        directory.changes[count] = {element->linesWritten, needed};
        directory.count = count + 1;
    }
    return AppendLine(*element, runs);
}

int TerminatePutTextLine(Element* element) {
    if (!element || !element->growing || element->linesWritten == 0) return failed;
    Device& device = DeviceOf(*element);
    const std::int64_t end = PlaceTextLine(element->directory, element->linesWritten).sector;
    if (Write(*element, end, endMarker) != 0 || Write(*element, 0, BytesOf(element->directory)) != 0)
        return failed;
    ElementEntry entry = element->entry;
    entry.lastSector = end;
    entry.clusterCount = Covering(end + 1, ClusterSize(*element));
    device.disk.allocatedClusters = device.disk.allocatedClusters + entry.clusterCount;
    element->entry = entry;
    element->growing = false;
    return WriteSystemVector(device) == 0 && WriteElement(device, entry, entry.index) == 0
               ? myflush(device.file)
               : failed;
}

int CopyElement(Element* source, Job* target, std::string_view newName) {
    if (!source || !target || source->growing) return elementNotCopied;
    const SystemVector& disk = target->device->disk;
    ElementEntry entry = source->entry;
    if (!UpToNul(newName).empty()) entry.name.set(newName);
    entry.startCluster = disk.allocatedClusters;
    if ((source->job->entry.orientation == 1) != (target->entry.orientation == 1))
        std::swap(entry.trailer, entry.otherTrailer);
    const std::int64_t sectors = entry.clusterCount * ClusterSize(*source);
    const bool plain = KeepsItsLayout(*source, *target, entry);
    const std::int64_t clusters = plain ? Covering(sectors, disk.sectorsPerCluster) : LayOutAnew(disk, entry);
    if (!HasRoom(*target->device, clusters)) return elementNotCopied;
    if (const int result = CreateElement(*target, entry, clusters); result != 0) return result;

    const auto start = std::chrono::steady_clock::now();
    Element* copy = AddNode(*target, entry);
    const bool copied = plain ? CopyRange(*source, StartOf(*source), *copy, StartOf(*copy), sectors)
                              : CopyLines(*source, *copy);
    if (CloseElement(copy) != 0 || !copied) {
        DestroyElement(target, "", entry.index);
        return elementNotCopied;
    }
    if (const auto seconds = (std::chrono::steady_clock::now() - start) / std::chrono::seconds(1);
        seconds > 0)
        std::printf("\n%lu KB/s kopiert", static_cast<unsigned long>(sectors / 2 / seconds));
    return 0;
}

int CopyJob(Job* source, Device* target, std::string_view newName) {
    std::vector<ElementEntry> chain;
    if (!source || !target || !ReadChain(*source, chain)) return jobNotCopied;
    JobEntry entry = source->entry;
    if (!UpToNul(newName).empty()) entry.name.set(newName);
    Job* copy = nullptr;
    if (CreateJob(*target, entry, copy) != 0) return jobNotCopied;
    const bool copied = std::ranges::all_of(chain, [&](const ElementEntry& each) {
        Element* element = OpenElement(source, "", each.index);
        const int result = CopyElement(element, copy, "");
        return CloseElement(element) == 0 && result == 0;
    });
    return CloseJob(copy) == 0 && copied ? 0 : jobNotCopied;
}

} // namespace hell

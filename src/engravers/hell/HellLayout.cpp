#include "engravers/hell/HellLayout.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace hell {

namespace {

struct Geometry {
    std::int32_t leastSize; // KiB
    std::uint16_t cylinders, clustersPerCylinder, code;
};
constexpr Geometry geometries[] = {{1667461, 50, 765, 278}, {1024000, 50, 1280, 278}, {954720, 78, 765, 278},
                                   {612000, 50, 765, 278},  {557568, 198, 176, 276},  {278784, 99, 176, 276}};

// Hands out sectors one after the other, but no piece across the end of a cylinder.
class Cylinders {
public:
    Cylinders(std::int64_t start, std::int64_t size) : next_(start), size_(size) {}

    std::int64_t Take(std::int64_t sectors) {
        if (const std::int64_t end = Covering(next_, size_) * size_; end < next_ + sectors) next_ = end;
        return std::exchange(next_, next_ + sectors);
    }
    std::int64_t next() const { return next_; }

private:
    std::int64_t next_, size_;
};

std::int64_t AllClusters(const SystemVector& disk) {
    return disk.firstDataCluster + disk.dataClusters;
}

std::int64_t EvenCylinderSize(const SystemVector& disk) {
    return AllClusters(disk) * disk.sectorsPerCluster / disk.cylinders;
}

std::int64_t CylinderSize(const SystemVector& disk) {
    const bool even =
        disk.label != foreignLabel && !std::getenv("PEFUTEST") && AllClusters(disk) % disk.cylinders == 0;
    return even ? EvenCylinderSize(disk) : std::int64_t{disk.clustersPerCylinder} * disk.sectorsPerCluster;
}

std::int64_t SectorsOf(const ElementEntry& scan, std::int64_t pixels) {
    return Covering(pixels * static_cast<std::int64_t>(PixelSize(scan)), sectorSize);
}

} // namespace

std::optional<SystemVector> NewSystemVector(std::int32_t size, std::string_view label, std::uint16_t jobCount,
                                            std::uint16_t elementCount) {
    SystemVector disk;
    Geometry geometry{0, 50, static_cast<std::uint16_t>(size / (disk.sectorsPerCluster / 2) / 50), 278};
    const auto fits = [&](const Geometry& known) { return size >= known.leastSize; };
    if (const auto* known = std::ranges::find_if(geometries, fits); known != std::end(geometries))
        geometry = *known;

    const int jobSector = disk.directoryStart + disk.directoryCount, elementSector = jobSector + jobCount;
    const std::int64_t firstCluster = std::max<std::int64_t>(
        Covering(elementSector + Covering(elementCount, 4), disk.sectorsPerCluster), 10);
    const std::int64_t clusters = geometry.cylinders * geometry.clustersPerCylinder - firstCluster;
    if (clusters < 1 || elementSector > 0xFFFF) return std::nullopt;
    disk.jobCount = jobCount;
    disk.elementCount = elementCount;
    disk.firstJobSector = jobSector;
    disk.firstElementSector = elementSector;
    disk.firstDataCluster = firstCluster;
    disk.dataClusters = clusters;
    disk.clustersPerCylinder = geometry.clustersPerCylinder;
    disk.cylinders = geometry.cylinders;
    disk.geometryCode = geometry.code;
    disk.label.set(label);
    return disk;
}

bool IsUsable(const SystemVector& disk) {
    return disk.cylinders > 0 && EvenCylinderSize(disk) > 0 && CylinderSize(disk) > 0;
}

std::int64_t FirstSector(const SystemVector& disk, const ElementEntry& element) {
    return std::int64_t{disk.firstDataCluster + element.startCluster} * disk.sectorsPerCluster;
}

std::int64_t ContourRecords(const ElementEntry& element) {
    if (element.type != scanType || element.subtype != contourSubtype) return 0;
    return (std::int64_t{element.contourHigh} << 16 | element.contourLow) % (1 << 27);
}

std::size_t PixelSize(const ElementEntry& scan) {
    return scan.pixelFormat == fourBytePixels ? 4 : 1;
}

std::int64_t LineSectors(const ElementEntry& scan) {
    return SectorsOf(scan, scan.pixelsPerLine);
}

std::vector<std::int64_t> PlaceLines(const SystemVector& disk, const JobEntry& job,
                                     const ElementEntry& scan) {
    const std::int64_t line = LineSectors(scan);
    const std::int64_t trailer =
        scan.blockHeight == 0 || scan.subtype == contourSubtype
            ? 0
            : SectorsOf(scan, job.orientation == 1 ? scan.otherTrailer : scan.trailer);
    Cylinders cylinders(FirstSector(disk, scan), CylinderSize(disk));
    const bool aligned = !std::getenv("NO_CYL"); // else only the first line is
    std::vector<std::int64_t> sectors;
    for (std::int64_t y = 0; y < scan.lineCount; ++y) {
        const std::int64_t blocks = trailer > 0 ? y / scan.blockHeight : 0;
        if (blocks > 0 && y % scan.blockHeight == 0) cylinders.Take(trailer);
        sectors.push_back(aligned || y == 0 ? cylinders.Take(line)
                                            : sectors[0] + y * line + blocks * trailer);
    }
    return sectors;
}

// Where the two sizes of a cylinder differ, the lines must fit by either.
std::int64_t SectorsOfNewScan(const SystemVector& disk, const ElementEntry& scan) {
    const std::int64_t first = FirstSector(disk, scan);
    std::int64_t end = first;
    for (const std::int64_t size : {EvenCylinderSize(disk), CylinderSize(disk)}) {
        Cylinders cylinders(first, size);
        for (int y = 0; y < scan.lineCount; ++y) cylinders.Take(LineSectors(scan));
        end = std::max(end, cylinders.next());
    }
    return end - first + 1;
}

TextLinePlace PlaceTextLine(const LineDirectory& directory, std::uint32_t line) {
    TextLinePlace place{firstLineSector, directory.initialSectors};
    std::uint32_t first = 0;
    for (std::size_t i = 0; i < directory.count && directory.changes[i].firstLine <= line; ++i) {
        const auto& change = directory.changes[i];
        place = {place.sector + (std::int64_t{change.firstLine} - first) * place.sectors, change.sectors};
        first = change.firstLine;
    }
    place.sector += (line - first) * place.sectors;
    return place;
}

} // namespace hell

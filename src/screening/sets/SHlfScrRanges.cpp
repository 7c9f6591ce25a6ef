// Editing the ranges of a set.
#include "base/Near.h"
#include "screening/sets/SHlfScrParts.h"

#include <algorithm>

namespace {

bool RestrictRange(std::int32_t& first, std::int32_t& last) {
    if (first > last) std::swap(first, last);
    if (first > 255 || last < 0) return false;
    first = std::max(first, 0);
    last = std::min(last, 255);
    return true;
}

// A set that thresholds all grey values says so itself, not by a range.
void RestrictDontRaster(SHlfScrDescriptor& descriptor, std::int32_t first, std::int32_t last) {
    if (first == 0 && last == 255) {
        descriptor.dontRaster = false;
        descriptor.threshold = 127;
        descriptor.greyValue = -1;
    } else if (descriptor.dontRaster) {
        descriptor.isMaster = false;
        if (first != 0) return;
        descriptor.threshold = 0;
        descriptor.greyValue = -1;
    }
}

bool HasPlainLattice(const SHlfScrDescriptor& descriptor) {
    return !SHlfGen_IsHexShape(descriptor.pointShape) && SHlfGen_HasWholeVectors(descriptor.rasterForm);
}

bool IsInheritable(const SHlfScrRange* range, const SHlfScrDescriptor& heir) {
    if (!range || range->notFound) return false;
    const SHlfScrDescriptor& d = range->descriptor;
    return !d.isFileRaster && !d.dontRaster && HasPlainLattice(d) &&
           Agree(d, heir, 1e-6, &SHlfScrDescriptor::frequency, &SHlfScrDescriptor::angle);
}

// Inheritance names ranges by their indices, which an edit moves: each range carries its old one through it.
void NoteIndices(SHlfScr& set) {
    std::int32_t index = 0;
    SHlfScr_ForEachRange(set, [&](SHlfScrRange& range) { range.formerIndex = index++; });
}

void HandOver(const SHlfScrRange& old, SHlfScrRange& successor) {
    if (old.first == successor.first && old.last == successor.last &&
        IsInheritable(&successor, old.descriptor))
        successor.formerIndex = old.formerIndex;
}

void Renumber(SHlfScr& set) {
    std::vector<std::int32_t> former;
    SHlfScr_ForEachRange(set, [&](SHlfScrRange& range) { former.push_back(range.formerIndex); });
    SHlfScr_ForEachRange(set, [&](SHlfScrRange& range) {
        std::int32_t& from = range.descriptor.inheritSizeFrom;
        if (from < 0) return;
        const auto found = std::ranges::find(former, from);
        from = found == former.end() ? -1 : static_cast<std::int32_t>(found - former.begin());
    });
}

std::size_t InsertRange(SHlfScr& set, SHlfScrRange range) {
    std::vector<SHlfScrRange>& ranges = set.ranges;
    const bool tiled = !set.remaining;
    auto place = std::ranges::lower_bound(ranges, range.first, {}, &SHlfScrRange::first);
    const auto index = static_cast<std::size_t>(place - ranges.begin());
    if (index > 0) {
        SHlfScrRange& below = place[-1];
        if (below.last > range.last) {
            SHlfScrRange above = below;
            above.first = range.last + 1;
            above.descriptor.isMaster = false;
            above.formerIndex = -1;
            below.last = range.first - 1;
            ranges.insert(place, {range, above});
            return index;
        }
        if (tiled || below.last >= range.first) below.last = range.first - 1;
    }
    for (; place != ranges.end() && place->last <= range.last; place = ranges.erase(place)) {
        if (place->descriptor.isMaster && !range.descriptor.dontRaster) range.descriptor.isMaster = true;
        HandOver(*place, range);
    }
    if (place != ranges.end() && (tiled || place->first <= range.last)) place->first = range.last + 1;
    ranges.insert(place, std::move(range));

    if (!SHlfScr_Master(set)) {
        const auto screened = std::ranges::find_if(ranges, [](auto& r) { return !r.descriptor.dontRaster; });
        if (screened != ranges.end()) screened->descriptor.isMaster = true;
    }
    return index;
}

// The range of these bounds, and whether it has all that it needs. None outside the grey values.
std::optional<SHlfScrRange> MakeRange(const SHlfScr& set, std::int32_t first, std::int32_t last,
                                      SHlfScrDescriptor descriptor, bool& computed) {
    if (!RestrictRange(first, last)) return std::nullopt;
    RestrictDontRaster(descriptor, first, last);
    if (descriptor.isRemaining) RestrictDontRaster(descriptor, first = 0, last = 255);
    SHlfScrRange range;
    computed = SHlfScr_GenRaster(set, descriptor, range);
    range.first = first;
    range.last = last;
    return range;
}

std::size_t Place(SHlfScr& set, SHlfScrRange range) {
    if (range.descriptor.isMaster)
        SHlfScr_ForEachRange(set, [](SHlfScrRange& other) { other.descriptor.isMaster = false; });
    if (!range.descriptor.isRemaining) return InsertRange(set, std::move(range));
    if (set.remaining) {
        range.descriptor.isMaster |= set.remaining->descriptor.isMaster;
        HandOver(*set.remaining, range);
    }
    set.remaining = std::move(range);
    return set.ranges.size();
}

// A range that has become the master, or screened, has another cell than before.
void UpdateCells(SHlfScr& set) {
    SHlfScr_ForEachRange(set, [&](SHlfScrRange& range) {
        const SHlfScrDescriptor& d = range.descriptor;
        if (d.isFileRaster || d.dontRaster) return;
        if (SHlfScrRange fresh; SHlfScr_GenRaster(set, d, fresh)) {
            range.cell = fresh.cell;
            range.fileSize = fresh.fileSize;
            range.resolution = fresh.resolution;
        }
    });
    SHlfScr_UpdateAllFileRasterSizes(set);
}

} // namespace

std::int32_t SHlfScr_SetRasterRange(SHlfScr& set, std::int32_t first, std::int32_t last,
                                    const SHlfScrDescriptor& descriptor) {
    SHlfScrDescriptor checked = descriptor;
    if (checked.inheritSizeFrom >= 0 && !IsInheritable(SHlfScr_InheritedRange(set, checked), checked))
        checked.inheritSizeFrom = -1;
    return SHlfScr_SetRasterRangeExt(set, first, last, true, checked);
}

std::int32_t SHlfScr_SetRasterRangeExt(SHlfScr& set, std::int32_t first, std::int32_t last, bool renumber,
                                       const SHlfScrDescriptor& descriptor) {
    if (set.empty()) return -1;
    bool computed = false;
    std::optional<SHlfScrRange> range = MakeRange(set, first, last, descriptor, computed);
    if (!computed) return -1;
    NoteIndices(set);
    const std::size_t index = Place(set, std::move(*range));
    if (renumber) Renumber(set);
    UpdateCells(set);
    return static_cast<std::int32_t>(index);
}

bool SHlfScr_ChangeRasterRange(SHlfScr& set, std::int32_t index, std::int32_t first, std::int32_t last) {
    if (index < 0 || index >= std::ssize(set.ranges)) return false;
    SHlfScrRange* const range = &set.ranges[static_cast<std::size_t>(index)];
    SHlfScrRange* const below = range != &set.ranges.front() ? range - 1 : nullptr;
    SHlfScrRange* const above = range != &set.ranges.back() ? range + 1 : nullptr;
    if (set.remaining) {
        if (first != range->first && below && first <= below->last) return false;
        if (last != range->last && above && last >= above->first) return false;
    } else {
        if (first != range->first && (!below || first <= below->first)) return false;
        if (last != range->last && (!above || last >= above->last)) return false;
        if (below) below->last = first - 1;
        if (above) above->first = last + 1;
    }
    range->first = first;
    range->last = last;
    return true;
}

bool SHlfScr_RemoveRasterRange(SHlfScr& set, std::int32_t index) {
    const std::int32_t count = SHlfScr_GetRasterCount(set);
    if (index < 0 || index >= count || count == 1) return false;
    NoteIndices(set);
    if (index == std::ssize(set.ranges)) {
        // Copies of the first range fill the gaps, so the others move up.
        const std::vector<SHlfScrRange> before = set.ranges;
        set.remaining.reset();
        SHlfScr_SetRasterSetValues(set, set.descriptor);
        for (const SHlfScrRange& old : before)
            for (SHlfScrRange& range : set.ranges)
                if (range.first == old.first) range.formerIndex = old.formerIndex;
    } else {
        const auto place = set.ranges.begin() + index;
        SHlfScrRange& heir = set.remaining ? *set.remaining : place[index == 0 ? 1 : -1];
        if (!set.remaining) {
            heir.first = std::min(heir.first, place->first);
            heir.last = std::max(heir.last, place->last);
            RestrictDontRaster(heir.descriptor, heir.first, heir.last);
        }
        heir.descriptor.isMaster |= place->descriptor.isMaster;
        set.ranges.erase(place);
    }
    Renumber(set);
    UpdateCells(set);
    return true;
}

void SHlfScr_SetRasterSetValues(SHlfScr& set, const SHlfScrSetDescriptor& descriptor) {
    if (set.empty()) return;
    SHlfScr rebuilt =
        SHlfScr_NewRasterSet(descriptor, (set.remaining ? *set.remaining : set.ranges[0]).descriptor);
    for (const SHlfScrRange& old : set.ranges) {
        bool computed = false; // a range without a cell stays, or the next save would lose it
        if (auto range = MakeRange(rebuilt, old.first, old.last, old.descriptor, computed))
            Place(rebuilt, std::move(*range));
    }
    UpdateCells(rebuilt);
    set = std::move(rebuilt);
}

std::vector<std::int32_t> SHlfScr_GetInheritSizeFromVector(const SHlfScr& set, std::int32_t index) {
    const SHlfScrRange* heir = SHlfScr_GetRasterByIndex(set, index);
    SHlfScrFileParams file;
    if (!heir || heir->notFound || !heir->descriptor.isFileRaster ||
        !SHlfScr_LookupFileRasterParams(heir->descriptor.screenFile, file) || file.vectors.det() == 0 ||
        !HasPlainLattice(file.descriptor))
        return {};
    std::vector<std::int32_t> candidates;
    for (std::int32_t other = 0; other < SHlfScr_GetRasterCount(set); ++other)
        if (IsInheritable(SHlfScr_GetRasterByIndex(set, other), file.descriptor)) candidates.push_back(other);
    return candidates;
}

void SHlfScr_SetInheritSizeFrom(SHlfScr& set) {
    SHlfScr_ForEachRange(set, [&](SHlfScrRange& range) {
        if (range.descriptor.inheritSizeFrom >= 0) return;
        const auto candidates = SHlfScr_GetInheritSizeFromVector(set, SHlfScr_GetRasterIndex(set, &range));
        if (candidates.empty()) return;
        range.descriptor.inheritSizeFrom = candidates.front();
        SHlfScr_UpdateFileRasterSize(set, range);
    });
}

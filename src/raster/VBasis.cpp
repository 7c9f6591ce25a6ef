#include "raster/VBasis.h"

#include <algorithm>

void Free(VFilter* filter) noexcept {
    FreeRecord(filter);
}

bool VBasis_Allocate(VFilter* filter) {
    if (!filter) return false;
    if (filter->allocated_) return true;
    filter->allocated_ = std::ranges::all_of(filter->inputs_, VBasis_Allocate, &Owned<VFilter>::get) &&
                         filter->Allocate() && filter->width_ > 0 && filter->height_ > 0 &&
                         filter->channels_ > 0;
    return filter->allocated_;
}

void VBasis_GetAreaSize(const VFilter& filter, std::int32_t& width, std::int32_t& height) {
    width = filter.width();
    height = filter.height();
}

bool VBasis_ScansAvailable(VFilter& filter, std::int32_t count) {
    return filter.allocated_ && count <= filter.height_ - filter.delivered_ && filter.ScansAvailable(count);
}

bool VBasis_GetScan(VFilter& filter, Owned<SScan>& scan) {
    if (!VBasis_ScansAvailable(filter, 1)) return false;
    const auto width = static_cast<std::size_t>(filter.width_);
    if (!scan || scan->channelCount != filter.channels_ || scan->allocLength < width || !scan->eightBit)
        scan = SScan_Create(filter.channels_, width, false);
    if (!scan) return false;
    scan->length = scan->entries = width;
    scan->uniChannels = {};
    if (!filter.GetScan(*scan)) return false;
    ++filter.delivered_;
    return true;
}

void VBasis_Dispose(Owned<VFilter>& filter) {
    filter = nullptr;
}

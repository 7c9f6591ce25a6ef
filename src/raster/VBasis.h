// Raster filters: sources of image rows that are pulled from the top down, and that pull from their inputs.
//
//     Owned<VFilter> filter = VScale_Create(std::move(source), false, width, height);
//     if (!VBasis_Allocate(filter)) ...
//     for (Owned<SScan> row; VBasis_GetScan(*filter, row);) ...
#pragma once

#include "base/Owned.h"
#include "image/SScan.h"

#include <cstdint>
#include <vector>

class VFilter;
void Free(VFilter* filter) noexcept;

// Prepares the inputs, then the filter. FALSE when anything is missing; then it delivers nothing.
bool VBasis_Allocate(VFilter* filter);
void VBasis_GetAreaSize(const VFilter& filter, std::int32_t& width, std::int32_t& height);
bool VBasis_ScansAvailable(VFilter& filter, std::int32_t count); // can so many rows be delivered now?

// The next row, in a scan that is made anew when it is null or doesn't fit. FALSE at the end and on failure.
bool VBasis_GetScan(VFilter& filter, Owned<SScan>& scan);
void VBasis_Dispose(Owned<VFilter>& filter); // with its inputs

// A kind of filter sets its size, in Allocate at the latest, and fills rows. The operations above count them.
class VFilter {
public:
    virtual ~VFilter() = default;
    VFilter(const VFilter&) = delete;
    VFilter& operator=(const VFilter&) = delete;

    std::int32_t width() const { return width_; }
    std::int32_t height() const { return height_; }
    std::int32_t channels() const { return channels_; }

protected:
    VFilter(std::int32_t width = 0, std::int32_t height = 0, std::int32_t channels = 0)
        : width_(width), height_(height), channels_(channels) {}

    virtual bool Allocate() { return true; }                             // the inputs are ready by then
    virtual bool ScansAvailable(std::int32_t /*count*/) { return true; } // never asked for more than are left
    virtual bool GetScan(SScan& scan) = 0; // it has the filter's width and channels

    std::int32_t delivered() const { return delivered_; }

    std::int32_t width_, height_, channels_;
    std::vector<Owned<VFilter>> inputs_;

private:
    friend bool VBasis_Allocate(VFilter*);
    friend bool VBasis_ScansAvailable(VFilter&, std::int32_t);
    friend bool VBasis_GetScan(VFilter&, Owned<SScan>&);

    bool allocated_ = false;
    std::int32_t delivered_ = 0;
};

template <class Filter, class... Values> Owned<VFilter> VBasis_Make(Values&&... values) {
    return Owned<VFilter>(MakeOwned<Filter>(std::forward<Values>(values)...).release());
}

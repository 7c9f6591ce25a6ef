// The filter that renders a page, without its border, at the resolution of its backplane.
//
// It is made for coarse views: each pixel is the average of its area, by samples, and images wait in memory,
// reduced. What it can't draw (a missing image or outline, a black made of other channels, a colour table, a
// spiral) makes its allocation fail. Nothing is raised.
#pragma once

#include "raster/VBasis.h"

#include <string_view>

struct LDpages;

using VComposeInputProc = Owned<VFilter> (*)(std::string_view image, void* data);
using VComposeImageProc = void (*)(std::string_view image, void* data);
using VComposeDataProc = void (*)(void* data);

// Of a copy of the page, and of these of its channels. Quick follows whole pixels, and takes an image's
// nearest one.
Owned<VFilter> VCompose_Create(const LDpages& page, bool quick, const ChannelSet& channels,
                               VComposeInputProc createInput, void* data);

// Before any input is made: the first for each part that needs an image, then the second.
void VCompose_SetDryRunCB(VFilter& filter, VComposeImageProc onImage, VComposeDataProc onFinish, void* data);

// Gets the creator's data when the filter is disposed of, allocated or not. Its inputs are gone by then.
void VCompose_SetInputDisposeCB(VFilter& filter, VComposeDataProc onDispose);

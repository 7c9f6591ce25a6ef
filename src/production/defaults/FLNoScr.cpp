#include "production/defaults/FLNoScr.h"

#include "base/Near.h"
#include "containers/text/SDataIOFields.h"

namespace {

void Fields(SDataIOFields& io, FLNoScrDescriptor& descriptor) {
    io("RESOLUTION_X", descriptor.resolutionX);
    io("RESOLUTION_Y", descriptor.resolutionY);
    io("GRADATION", descriptor.gradation);
}

} // namespace

bool FLNoScr_EqualDescriptions(const FLNoScrDescriptor& a, const FLNoScrDescriptor& b) {
    using D = FLNoScrDescriptor;
    return Agree(a, b, 1e-8, &D::resolutionX, &D::resolutionY, &D::gradation);
}

void FLNoScr_Parse(FLNoScrDescriptor& descriptor) {
    SDataIO_Parse(descriptor = {}, Fields);
}

void FLNoScr_Generate(SIdPoolId key, const FLNoScrDescriptor& descriptor) {
    SDataIO_Generate(key, descriptor, Fields);
}

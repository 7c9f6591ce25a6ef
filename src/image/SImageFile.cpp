// The way of a scan between a caller and a driver.
#include "image/SImageFormat.h"

bool SImageFile::Read(SImage&, const SImageSpan&, SScan&) {
    return false;
}

bool SImageFile::Skip(SImage&, const SImageSpan&) {
    return anywhere;
}

bool SImageFile::Write(SImage&, const SImageSpan&, const SScan&) {
    return false;
}

bool SImageFile::Finish(SImage&) {
    return true;
}

void SImageFile::Outside(SImage&, bool writing) {
    if (writing) return SImage_Error(imgWriteFailed);
    SImage_imgError = imgNoScan;
}

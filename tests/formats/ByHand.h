// Files and pictures that a test spells out.
#pragma once

#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "image/SScan.h"

#include <initializer_list>
#include <string>

inline std::string Spelled(std::initializer_list<int> bytes) {
    return {bytes.begin(), bytes.end()};
}

inline std::string Changed(std::string bytes, std::size_t at, std::initializer_list<int> others) {
    return bytes.replace(at, others.size(), Spelled(others));
}

// Pixel by pixel, from the top left corner.
inline Picture PictureOf(int width, int channels, const std::string& bytes) {
    Picture picture{width, int(bytes.size()) / width / channels, channels};
    for (int i = 0; i < int(bytes.size()); ++i)
        picture.at(i / channels % width, picture.height - 1 - i / channels / width, i % channels) = bytes[i];
    return picture;
}

// Does the open, or the reading of some row, end in an error?
inline bool IsRefused(const std::string& name, SImageScanOrder order = SImageScanOrder::TopBottom) {
    const ErrorLevel level;
    const auto image = SImage_Open(name, true, SImageAccess::Read, order);
    if (!image) return true;
    const auto scan = SScan_Create(image->channels, std::size_t(image->horiRes), false);
    for (int y = 0; y < image->vertRes; ++y) image->readScan(*image, scan);
    return SImage_imgError != imgNone;
}

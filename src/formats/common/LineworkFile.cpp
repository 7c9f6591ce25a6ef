#include "formats/common/LineworkFile.h"

#include <algorithm>

void LineworkFile::Begin(SImage& image, std::size_t channels, std::size_t mostColours, std::uint8_t highest) {
    runs = true;
    lutChannels = channels;
    image.indexed = true;
    image.getLUT = GetLUT;
    if (!SImage_IsNew(image)) {
        image.channels = image.expandLUT ? static_cast<std::int32_t>(channels) : 1;
        if (!image.expandLUT) white = 0;
        return;
    }
    image.setLUT = SetLUT;
    collector_.emplace(channels, mostColours, highest);
    lut[0] = collector_->lut()[0];
    colours = 1;
}

void LineworkFile::ForEachIndexRun(SImage& image, const SScan& scan, std::size_t longest,
                                   FunctionRef<void(std::uint8_t index, std::size_t length)> take) {
    const auto width = static_cast<std::size_t>(image.horiRes);
    if (!collector_) {
        return Runs_ForEach(scan, 1, width, longest, [&](std::size_t entry, std::size_t length) {
            take(scan.channels[0][entry], length);
        });
    }
    const std::size_t misses = collector_->misses();
    std::uint8_t index = 0;
    std::size_t waiting = 0;
    Runs_ForEach(scan, lutChannels, width, width, [&](std::size_t entry, std::size_t length) {
        const std::uint8_t next = collector_->IndexOf(scan, entry);
        if (next != index && waiting > 0) take(index, std::exchange(waiting, 0));
        index = next;
        for (waiting += length; waiting > longest; waiting -= longest) take(index, longest);
    });
    if (waiting > 0) take(index, waiting);

    for (; colours < collector_->colours(); ++colours) lut[colours] = collector_->lut()[colours];
    if (collector_->misses() == misses) return;
    image.lutOverflow = true;
    SImage_imgError = imgTooManyColours;
}

void LineworkFile::GetLUT(SImage& image, std::size_t& colours, std::size_t& channels, SImageLUT& lut) {
    SImage_imgError = imgNone;
    const auto& file = SImage_FileOf<LineworkFile>(image);
    if (file.collector_) return SImage_Error(imgNoLUT); // it isn't complete
    colours = file.colours;
    channels = file.lutChannels;
    lut = file.lut;
}

void LineworkFile::SetLUT(SImage& image, std::size_t colours, std::size_t channels, const SImageLUT& lut) {
    SImage_imgError = imgNone;
    auto& file = SImage_FileOf<LineworkFile>(image);
    file.colours = std::clamp<std::size_t>(colours, 1, lut.size());
    std::copy_n(lut.begin(), file.colours, file.lut.begin());
    file.lutWasSet = true;
    if (!SImage_IsNew(image)) return;
    file.lutChannels = std::min(channels, lut[0].size());
    file.collector_.reset();
    file.white = 0;
}

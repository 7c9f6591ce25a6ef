// The part that the drivers of all indexed formats have in common: the table of colours and its procedures.
//
// A reader calls Begin, fills `lut` and `colours`, and puts its runs into a RunSink:
//     sink.Put(length, Colour(image, index));
// A writer calls Begin, codes the runs of ForEachIndexRun, and stores `lut` and `colours` in Finish. Its
// caller writes colours, which are collected, or sets a table and writes numbers from then on.
#pragma once

#include "base/FunctionRef.h"
#include "formats/common/ColourCollector.h"
#include "formats/common/Runs.h"
#include "image/SImageFormat.h"

#include <optional>

class LineworkFile : public SImageFile {
public:
    // Makes the image indexed and sets getLUT. One that is opened gets its number of channels, those of the
    // colours or 1; a new one gets setLUT. The last two are those of ColourCollector.
    void Begin(SImage& image, std::size_t channels, std::size_t mostColours, std::uint8_t highest = 255);

    // What the caller of a read image gets for a number: its colour, or itself.
    const std::uint8_t* Colour(const SImage& image, const std::uint8_t& index) const {
        return image.expandLUT ? lut[index].data() : &index;
    }

    // The runs of one row; neighbours with one number are joined. A colour that finds the table full leaves
    // error 2 and sets lutOverflow.
    void ForEachIndexRun(SImage& image, const SScan& scan, std::size_t longest,
                         FunctionRef<void(std::uint8_t index, std::size_t length)> take);

    // The procedures. A reader that can store a changed table installs the second itself.
    static void GetLUT(SImage& image, std::size_t& colours, std::size_t& channels, SImageLUT& lut);
    static void SetLUT(SImage& image, std::size_t colours, std::size_t channels, const SImageLUT& lut);

    SImageLUT lut = {};
    std::size_t colours = 0;
    std::size_t lutChannels = 0;
    bool lutWasSet = false;

private:
    std::optional<ColourCollector> collector_;
};

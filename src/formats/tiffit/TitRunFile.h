// What linework and high-resolution files have in common: one strip of lines in runs, from the top.
#pragma once

#include "formats/tiffit/STitPlace.h"

struct TitRunFile {
    std::string name;
    bool reading = false;
    TitReader reader; // has the byte order of a new file, too
    FormatOutput output;
    TitTagList tags;
    std::size_t channels = 0;
    Placement page;
    std::int32_t row = 0;      // of the page, the next to be read
    std::int32_t nextLine = 0; // of the file

    // Once the tags are read: gives the image its page's size and goes to the first line. FALSE as with
    // STitPlace_Into.
    bool BeginReading(std::string_view path, const TitOpenOptions& options, TitVariant variant,
                      TitImage& image) {
        if (!STitPlace_Into(page, path, options, variant, STitHDR_largestLinework, image)) return false;
        name = path;
        reading = true;
        channels = static_cast<std::size_t>(image.channels);
        row = image.height - 1;
        reader.input.Seek(static_cast<std::int64_t>(STitHDR_Value(tags, TIFFTAG_STRIPOFFSETS)));
        return true;
    }

    // Gives a new file the usual tags; the caller adds its own before BeginWriting.
    void LayOut(std::string_view path, const TitImage& image, const TitCoding& coding,
                std::uint16_t compression) {
        name = path;
        reader.order = coding.order;
        channels = static_cast<std::size_t>(image.channels);
        page = {image.width, image.height, image.width, image.height};
        tags = STitHDR_ImageTags(image, coding.colours, compression);
    }
    bool BeginWriting() { return output.Create(name) && output.Write(STitHDR_WriteTags(reader.order, tags)); }
};

// Looking into TIFF/IT files, and making pages by hand.
#pragma once

#include "formats/tiff/BareTiff.h"
#include "formats/tiffit/STitHDR.h"

inline TitTagList TagsOf(const std::string& name) {
    TitReader file;
    TitTagList tags;
    EXPECT_TRUE(file.input.Open(name) && STitHDR_ReadHeader(file) && STitHDR_ReadTags(file, false, tags))
        << name;
    return tags;
}

inline Bytes StripOf(const std::string& name) {
    const TitTagList tags = TagsOf(name);
    const Bytes file = BytesOfFile(name);
    EXPECT_EQ(STitHDR_Value(tags, TIFFTAG_STRIPOFFSETS) + STitHDR_Value(tags, TIFFTAG_STRIPBYTECOUNTS),
              file.size());
    return Bytes(file.begin() + STitHDR_Integer(tags, TIFFTAG_STRIPOFFSETS), file.end());
}

// A file as another program might write it: the usual tags, but for the given ones.
inline void WriteForeign(const std::string& name, const TitImage& image, std::uint16_t compression,
                         const TitTagList& other, const Bytes& strip) {
    TitTagList tags = STitHDR_ImageTags(image, "CMYK", compression);
    for (const TitTag& tag : other) STitHDR_AddTag(tags, tag);
    Bytes file = STitHDR_WriteTags(ByteOrder::BigEndian, tags);
    file.insert(file.end(), strip.begin(), strip.end());
    WriteBytes(name, file);
}

struct Placed {
    std::string file;
    double x, y; // cm from the top left
    std::string called = file;
    bool hasUnit = true;
};

// Its size is in cm.
inline void WritePage(const std::string& name, double width, double height,
                      const std::vector<Placed>& components) {
    const TitImage page{static_cast<int>(width * 100), static_cast<int>(height * 100), 4, 100, 100};
    std::vector<TitTagList> directories = {STitHDR_ImageTags(page, "CMYK", COMPRESSION_NONE)};
    STitHDR_AddShortOrLongTag(directories[0], TIFFTAG_SUBFILETYPE, TIFF_LONG, 8);
    for (const Placed& component : components) {
        TitTagList& tags = directories.emplace_back(TagsOf(component.file));
        if (!component.hasUnit)
            std::erase_if(tags, [](const TitTag& tag) { return tag.tag == TIFFTAG_RESOLUTIONUNIT; });
        STitHDR_AddASCIITag(tags, TIFFTAG_IMAGEDESCRIPTION, component.called);
        STitHDR_AddTag(tags, STitHDR_CreateTag(TIFFTAG_XPOSITION, TIFF_RATIONAL, {component.x}));
        STitHDR_AddTag(tags, STitHDR_CreateTag(TIFFTAG_YPOSITION, TIFF_RATIONAL, {component.y}));
    }
    WriteBytes(name, STitHDR_WriteIFDs(ByteOrder::LittleEndian, directories));
}

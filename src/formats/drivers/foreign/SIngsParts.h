// What the drivers of the NGS formats share.
//
// Their files are written in place, under names that the formats make; the record gets that name. An image
// that is closed before its last line leaves no file, and error 10 without raising it.
#pragma once

#include "formats/foreign/prepress/SNGSpc.h"
#include "image/SImageFormat.h"
#include "image/ScaleImg.h"

void SIngs_Describe(SImage& image, const NGSImage& found, std::int32_t channels);

// Before the file is created from the name that this answers: the record gets the file's own name.
std::string SIngs_Rename(SImage& image, std::string_view suffix);

// In Finish. TRUE for a new image that lacks lines: its files must not be closed, so that they vanish.
bool SIngs_GivenUp(const SImage& image);

void SIngs_Remove(std::string_view name, std::string_view options); // with its previews

// The two previews of a new picture or linework, whose longer sides have 96 and 960 pixels.
class NGSPreviews {
public:
    // Of lines with four inks, or of runs of numbers into a table that outlives the previews.
    bool Begin(SImage& image, const std::string& name, const SImageLUT* lut = nullptr);
    bool Put(const SScan& line);
    bool Close();

private:
    struct Preview {
        Owned<SNGSpc> file;
        Owned<ScaleImg> scaler;
        Owned<SScan> indices, colours;
        std::int32_t rowsLeft = 0;
    };
    void NextLine(Preview& preview) const;

    std::vector<Preview> previews_;
    const SImageLUT* lut_ = nullptr;
};

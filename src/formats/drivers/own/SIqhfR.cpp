// A contone image refined by a QHF file, whose suffix tells the format of the other; ".qhf" lies on white.
#include "base/messages/Messages.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/own/RefinedFile.h"
#include "formats/own/SQHF.h"

namespace {

std::string_view BaseSuffix(std::string_view suffix) {
    static constexpr std::pair<std::string_view, std::string_view> bases[] = {
        {".QHl", ".qlf"}, {".QHt", ".ct"},  {".QHi", ".gif"}, {".QHx", ".lw"},
        {".QHr", ".rgb"}, {".QHw", ".rla"}, {".QHg", ".tga"}};
    for (const auto& [own, base] : bases) {
        if (own == suffix) return base;
    }
    return ".qif";
}

class File : public ContouredFile {
public:
    bool Fetch(const SImageSpan& span) override {
        (span.column ? SQHF_GetColumn : SQHF_GetRow)(quadtree, span.x, span.y, span.count, *line);
        return SQHF_error == SQHFError::None;
    }

    Owned<SQHF> quadtree;
};

bool SIqhfR_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    const bool alone = image.suffix == ".qhf";
    const std::string name = alone ? image.name : RefinedFile_Stem(image).append(BaseSuffix(image.suffix));
    ErrorLevel level;
    file.quadtree = SQHF_Open(name, false);
    level.Catch();
    const SQHF* tree = file.quadtree;
    if (!tree) return false;
    const bool based = alone ? file.SetBase(image, SQHF_HoriRes(tree), SQHF_VertRes(tree),
                                            SQHF_Channels(tree), SQHF_LinesCMx(tree), SQHF_LinesCMy(tree))
                             : file.OpenBase(image, name);
    if (!based) return false;
    file.MakeLine(image);
    SQHF_GetLUT(tree, file.line->lutCount, file.line->lut);
    file.LogColours(image, "SIqhfR");
    return true;
}

using enum SImageScanOrder;

} // namespace

constinit const SImageFormat SIqhfR_format{
    .reads = {TopBottom, BottomTop, Random, LeftRight, RightLeft, RandomVert},
    .maxChannels = 16,
    .open = SIqhfR_Open,
    .create = RefinedFile::NoCreate};

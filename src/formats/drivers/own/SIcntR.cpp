// Contour images: "a.qif" refined by "a.cnt".
#include "formats/drivers/Drivers.h"
#include "formats/drivers/own/RefinedFile.h"
#include "image/linework/SCNT.h"

namespace {

class File : public ContouredFile {
public:
    bool Fetch(const SImageSpan& span) override {
        SCNT_GetScan(contours, span.x, span.y, span.count, *line);
        return SCNT_error == SCNTError::None;
    }

    Owned<SCNT> contours;
};

bool SIcntR_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    file.contours = SCNT_Open(image.name);
    if (!file.contours || !file.OpenBase(image, RefinedFile_Stem(image) + ".qif")) return false;
    file.MakeLine(image);
    SCNT_GetLUT(file.contours, file.line->lutCount, file.line->lut);
    file.LogColours(image, "SIcntR");
    return true;
}

} // namespace

constinit const SImageFormat SIcntR_format{
    .reads = SImage_rowOrders, .maxChannels = 16, .open = SIcntR_Open, .create = RefinedFile::NoCreate};

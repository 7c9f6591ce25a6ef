#include "formats/drivers/foreign/SIyade.h"

#include "formats/drivers/Drivers.h"
#include "image/SIqifOptions.h"

bool YadeFile::Open(SImage& image, std::string_view path) {
    SYADEPicture picture;
    yade_ = SYADE_Open(path, picture);
    image.horiRes = picture.width;
    image.vertRes = picture.height;
    image.channels = picture.channels;
    image.compressionClass = runs = picture.linework;
    return bool(yade_);
}

bool YadeFile::Create(SImage& image, std::string_view path, std::string_view name, bool linework,
                      std::string_view options) {
    if (linework && image.channels != 4) {
        SImage_imgError = imgWrongChannels;
        return false;
    }
    runs = linework;
    yade_ = SYADE_Create(
        path, name, {image.horiRes, image.vertRes, image.channels, linework, SIqif_SearchOpt(options, 'b')});
    return bool(yade_);
}

bool YadeFile::Read(SImage&, const SImageSpan& span, SScan& scan) {
    return SYADE_ReadScan(*yade_, span.y, scan);
}

bool YadeFile::Write(SImage&, const SImageSpan&, const SScan& scan) {
    return SYADE_WriteScan(*yade_, scan);
}

bool YadeFile::Finish(SImage&) {
    return SYADE_Close(yade_);
}

namespace {

using enum SImageScanOrder;

bool SIyade_Open(SImage& image, std::string_view) {
    return SImage_Attach<YadeFile>(image).Open(image, image.name);
}

bool SIyade_Create(SImage& image, std::string_view options) {
    return SImage_Attach<YadeFile>(image).Create(image, SImage_NewFile(image, image.name), image.name,
                                                 image.suffix == ".ylx", options);
}

void SIyade_Capabilities(SImageAccess, std::string_view, SImageCaps& caps) {
    if (caps.name.ends_with(".ylx")) caps.channelCounts = {3};
}

} // namespace

constinit const SImageFormat SIyade_format{.reads = {TopBottom, BottomTop},
                                           .writes = {TopBottom},
                                           .minChannels = 3,
                                           .maxChannels = 4,
                                           .open = SIyade_Open,
                                           .create = SIyade_Create,
                                           .inquire = SIyade_Capabilities};

// YADE pictures; ".ylx" is linework. They keep no resolution. Flag of the create: b bilevel linework.
#pragma once

#include "formats/foreign/prepress/SYADE.h"
#include "image/SImageFormat.h"

// Also the local file of a C2-Net image.
class YadeFile : public SImageFile {
public:
    bool Open(SImage& image, std::string_view path);
    bool Create(SImage& image, std::string_view path, std::string_view name, bool linework,
                std::string_view options);

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override;
    bool Skip(SImage&, const SImageSpan&) override { return true; } // the next read finds its row
    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override;
    bool Finish(SImage& image) override;

private:
    Owned<SYADE> yade_;
};

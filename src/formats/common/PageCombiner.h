// What the pages of TIFF/IT and Scitex have in common: options, names, and linework laid over a picture.
#pragma once

#include "image/SScan.h"
#include "image/ScaleImg.h"
#include "image/linework/SCombine.h"
#include "image/linework/SImgRFrk.h"

#include <string>
#include <string_view>
#include <vector>

// Clauses:
//   L       the linework's colour numbers alone, at its own resolution
//   l, o    only the linework, over white; only the picture
//   q       the linework is scaled to the picture's resolution before they are combined
//   h, a    the exact linework is kept for high-resolution lines; and then left out of the others
//   k=n     a curve for the edges, in per cent
//   n, m=distances, v=colour    nearly white colours are enlarged
struct PageOptions {
    bool indexed = false, contoneOnly = false, lineworkOnly = false, scaleLinework = false;
    SCombineFlags flags{SCombineFlag::BackgroundTransparent, SCombineFlag::WhiteTransparent};
    std::int32_t clip = 0;
    std::string distances;
    std::vector<double> enlargementColour;
};
PageOptions PageOptions_Parse(std::string_view text);
void Page_Capabilities(SImageAccess access, std::string_view options, SImageCaps& caps); // of their drivers

// The files of components.
std::string Page_Beside(std::string_view page, std::string_view name);
bool Page_Finds(std::string_view page, std::string_view name); // beside it; also when there is no name
std::string Page_FilePart(std::string_view path);

void Page_BlankLinework(SScan& indices, std::int32_t width);

class PageCombiner {
public:
    // The forks deliver pixels of the whole page, in the two sizes given, and outlive the combiner. The table
    // of colours is taken from the image, the flags from the options.
    bool Start(const PageOptions& options, SCombineParams sizes, SImage& lineworkImage, SImgRFrk& linework,
               SImgRFrk& contone);
    bool started() const { return bool(combiner_); }

    bool Read(SScan& scan);
    bool Skip();
    ShrScan* HRScan(); // of the line just read, once; else null

private:
    bool NextLinework();

    SImgRFrk *linework_ = nullptr, *contone_ = nullptr;
    std::int32_t linesLeft_ = 0; // of the linework
    Owned<ScaleImg> scaler_;
    Owned<SScan> unscaled_, skipped_;
    Owned<SCombine> combiner_;
    SScan* line_ = nullptr;  // the combiner's, for linework
    std::int32_t width_ = 0; // of that
};

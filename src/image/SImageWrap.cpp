// Images that stand for others.
#include "image/SImageParts.h"

namespace {

template <auto slot, class Result, class... Values> Result Forward(SImage& image, Values... values) {
    return (*image.inner.*slot)(*image.inner, values...);
}

template <auto slot, class Result, class... Values> Result ForwardScan(SImage& image, Values... values) {
    struct After {
        SImage& image;
        ~After() { SImage_Follow(image); }
    } const after{image};
    return Forward<slot, Result, Values...>(image, values...);
}

// A default stays, so that callers see what isn't served.
template <bool scans, auto slot, class Result, class... Values>
void Lead(SImage& image, Result (*inners)(SImage&, Values...)) {
    image.*slot = inners == SImageProcs{}.*slot ? inners
                  : scans                       ? ForwardScan<slot, Result, Values...>
                                                : Forward<slot, Result, Values...>;
}

template <bool scans, auto... slots> void LeadAll(SImage& image) {
    (Lead<scans, slots>(image, *image.inner.*slots), ...);
}

} // namespace

void SImage_Follow(SImage& image) {
    const SImage& inner = *image.inner;
    image.currentRow = inner.currentRow;
    image.currentColumn = inner.currentColumn;
    image.lutOverflow = inner.lutOverflow;
    if (!inner.channelSelectable) return; // the image may have channels of its own
    image.channels = inner.channels;
    image.selectedChannels = inner.selectedChannels;
}

void SImage_StandFor(SImage& image, Owned<SImage> inner) {
    image.access = inner->access;
    image.sequence = inner->sequence;
    image.specialOptions = inner->specialOptions;
    image.horiRes = inner->horiRes;
    image.vertRes = inner->vertRes;
    image.channels = inner->channels;
    image.linesCMx = inner->linesCMx;
    image.linesCMy = inner->linesCMy;
    image.bitDepth = inner->bitDepth;
    image.compressionClass = inner->compressionClass;
    image.expandLUT = inner->expandLUT;
    image.selectedChannels = inner->selectedChannels;
    image.channelSelectable = inner->channelSelectable;
    image.bilevel = inner->bilevel;
    image.indexed = inner->indexed;
    image.hasTags = inner->hasTags;
    image.creator = inner->creator;
    image.inner = std::move(inner);
    SImage_Follow(image);

    using P = SImageProcs;
    LeadAll<true, &P::readScan, &P::readHRScan, &P::skipScan, &P::writeScan, &P::getScan, &P::getColumn,
            &P::putScan, &P::putColumn, &P::addChannels>(image);
    LeadAll<false, &P::getLUT, &P::setLUT, &P::getEmbeddedProfile, &P::getOutputIntent, &P::setOutputIntent,
            &P::putTag, &P::getTag, &P::destroyTag, &P::getFirstTag, &P::getNextTag, &P::tagSize>(image);
}

Owned<SImage> SImage_Wrap(Owned<SImage> inner) {
    if (!inner) return nullptr;
    auto image = MakeOwned<SImage>();
    image->name = inner->name;
    image->baseName = inner->baseName;
    image->suffix = inner->suffix;
    image->format = inner->format;
    SImageState& state = SImage_StateOf(*image);
    state.isNew = SImage_IsNew(*inner);
    state.ready = true;
    SImage_StandFor(*image, std::move(inner));
    return image;
}

// Images that stand for others.
#include "image/SImageParts.h"

#include <type_traits>

namespace {

// Shows what a call has changed in the inner image.
void Follow(SImage& image, const SImage& inner) {
    image.currentRow = inner.currentRow;
    image.currentColumn = inner.currentColumn;
    image.lutOverflow = inner.lutOverflow;
}

template <auto slot, class Result, class... Values> Result Forward(SImage& image, Values... values) {
    struct After {
        SImage& image;
        ~After() { Follow(image, *image.inner); }
    } const after{image};
    SImage& inner = *image.inner;
    if (inner.channelSelectable) inner.selectedChannels = image.selectedChannels;
    return (inner.*slot)(inner, values...);
}

template <auto slot, class Result, class... Values>
void Lead(SImage& image, Result (*inners)(SImage&, Values...)) {
    // The defaults of the output intent work with the other procedures.
    image.*slot = inners == SImageProcs{}.*slot ? inners : Forward<slot, Result, Values...>;
}

template <auto... slots> void LeadAll(SImage& image) {
    (Lead<slots>(image, (*image.inner).*slots), ...);
}

void AddChannels(SImage& image, std::int32_t count) {
    Forward<&SImageProcs::addChannels, void>(image, count);
    image.channels = image.inner->channels;
    image.selectedChannels = image.inner->selectedChannels;
}

} // namespace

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
    Follow(image, *inner);
    image.inner = std::move(inner);

    using P = SImageProcs;
    LeadAll<&P::readScan, &P::readHRScan, &P::skipScan, &P::writeScan, &P::getScan, &P::getColumn,
            &P::putScan, &P::putColumn, &P::getLUT, &P::setLUT, &P::getEmbeddedProfile, &P::getOutputIntent,
            &P::setOutputIntent, &P::putTag, &P::getTag, &P::destroyTag, &P::getFirstTag, &P::getNextTag,
            &P::tagSize>(image);
    if (image.inner->addChannels != SImage_NullAddChannels) image.addChannels = AddChannels;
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

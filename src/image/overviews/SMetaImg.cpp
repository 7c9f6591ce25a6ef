// Meta images. The fine image is the record's inner one.
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "image/SImageParts.h"
#include "image/SIqifOptions.h"
#include "image/overviews/OverviewFeed.h"
#include "image/overviews/SFImage.h"
#include "image/overviews/SMetaImgParts.h"
#include "image/overviews/Setiff.h"

#include <algorithm>
#include <optional>
#include <vector>

constinit std::uint8_t SMetaImg_imgError = imgNone;

namespace {

using Names = std::vector<std::string>; // of the images that an overview descends from

class Meta : public SImageFile {
public:
    ~Meta() override { SImage_Discard(overview); }

    // The overview must be the younger file: that is how programs see that it is up to date.
    bool Finish(SImage& image) override {
        ChannelSet all;
        SScan_GetChannelSet(image.channels, all);
        if (failed && SImage_IsNew(image) && completed != all)
            return false; // its writer may have stopped there
        SFImage_Close(image.inner);
        if (SImage_imgError != imgNone && SImage_imgError != imgTooManyColours) return false;
        const std::uint8_t complaint = SImage_imgError;
        const std::string name = overview->name;
        if (parts) {
            image.selectedChannels = channels;
            if (!feed.emplace(image, SImageSpan{}, *overview, nearest, markedPath)) return false;
            feed->WriteCollected(*parts);
            if (SImage_imgError != imgNone) return false;
        }
        feed.reset();
        SMetaImg_Close(overview);
        if (SImage_imgError != imgNone) return false;
        Utility_Delay(100);
        DirAcces_TouchFile(name, false);
        if (wrapped)
            Setiff_Encapsulate(name, image.name, image.horiRes, image.vertRes, image.linesCMx,
                               image.linesCMy);
        SImage_imgError = complaint;
        return true;
    }

    // For a line of the fine image. Null when there can be none for the channels that are selected now.
    OverviewFeed* Feed(SImage& image, const SImageSpan& line) {
        if (feed && feed->Continues(image, line)) return &*feed;
        if (feed && overview->channelSelectable) SMetaImg_SelectChannels(overview, image.selectedChannels);
        const bool inParts =
            !overview->channelSelectable && SImage_IsNew(image) && image.selectedChannels != channels;
        if (inParts && !parts) parts = NewParts();
        if ((!inParts || parts) && feed.emplace(image, line, *overview, nearest, markedPath)) {
            if (parts) feed->Collect(parts);
            feed->gapsAreWhite = SImage_IsNew(image) && !HasCompleted(image.selectedChannels);
            return &*feed;
        }
        feed.reset();
        SImage_imgError = imgNoDriver;
        return nullptr;
    }

    void Complete(const ChannelSet& set) {
        for (std::size_t c = 0; c < ChannelSet_size; ++c)
            if (set.has(c)) completed.add(c);
    }

    Owned<SImage> overview;
    bool nearest = true, wrapped = false;
    ChannelSet channels{}; // of the fine image, at first
    Owned<SImagBuf> parts;
    bool failed = false;    // the overview, while the fine image went on
    ChannelSet completed{}; // whose sequence in the fine image has come to its end
    std::string markedPath; // empty: not marked
    std::optional<OverviewFeed> feed;
    SImageProcs fine; // lead to the fine image

private:
    bool HasCompleted(const ChannelSet& set) const {
        for (std::size_t c = 0; c < ChannelSet_size; ++c)
            if (set.has(c) && completed.has(c)) return true;
        return false;
    }

    Owned<SImagBuf> NewParts() const {
        std::array<std::uint8_t, ChannelSet_size> white;
        white.fill(255);
        auto buffer = SImagBuf_Create(overview->horiRes, overview->vertRes,
                                      static_cast<std::int32_t>(ChannelSet_NumberOfSetBits(channels)));
        SImagBuf_Fill(buffer, white);
        return buffer;
    }
};

Meta* MetaOf(SImage* image) {
    return image && image->format == SImageFormatCode::Meta ? &SImage_FileOf<Meta>(*image) : nullptr;
}

// ---- The procedures -------------------------------------------------------------------------------------

template <auto slot, std::uint8_t withoutFine, class... Values> void ToFine(SImage& image, Values... values) {
    const SMetaImgPassing passing;
    if (image.inner) return (MetaOf(&image)->fine.*slot)(image, values...);
    SImage_imgError = withoutFine;
}

// A step in the sequence, for the fine image and then for the overview. The fine image may have been given
// other channels or another position meanwhile.
template <class Move, class Show> void Step(SImage& image, Move move, Show show) {
    const SMetaImgPassing passing;
    Meta& meta = *MetaOf(&image);
    if (image.inner) SImage_Follow(image);
    SImageSpan line, next;
    const bool inside = SImage_NextSpan(image, line);
    move(meta.fine, inside);
    if (SImage_imgError != imgNone || !inside) return;
    if (OverviewFeed* feed = meta.Feed(image, line)) show(*feed, line);
    if (!SImage_NextSpan(image, next)) meta.Complete(image.selectedChannels);
    meta.failed |= SImage_imgError != imgNone;
}

template <auto slot, class... Values> void SMetaImg_MyPass(SImage& image, Values... values) {
    const auto pass = [&](const SImageProcs& fine, bool) {
        if (image.inner) (fine.*slot)(image, values...);
    };
    Step(image, pass, [&](OverviewFeed& feed, const SImageSpan& line) {
        if (image.inner) feed.Pass(line);
    });
}

void SMetaImg_MyWriteScan(SImage& image, const SScan* scan) {
    const auto write = [&](const SImageProcs& fine, bool inside) {
        if (image.inner) return fine.writeScan(image, scan);
        if (inside && scan) return SImage_Step(image);
        SImage_Error(imgWriteFailed);
    };
    Step(image, write, [&](OverviewFeed& feed, const SImageSpan& line) { feed.Write(line, *scan); });
}

// Scans outside the image are ignored; about columns the fine image decides.
template <auto slot>
void SMetaImg_MyPut(SImage& image, std::int32_t x, std::int32_t y, std::int32_t count, const SScan* scan) {
    const SMetaImgPassing passing;
    Meta& meta = *MetaOf(&image);
    constexpr bool putColumn = slot == &SImageProcs::putColumn;
    const SImageSpan span{putColumn || image.sequence == SImageScanOrder::RandomVert, x, y, count};
    const bool inside = count > 0 && SImage_Inside(image, span);
    if (image.inner && (inside || putColumn)) (meta.fine.*slot)(image, x, y, count, scan);
    if (SImage_imgError != imgNone || !inside || !scan) return;
    if (OverviewFeed* feed = meta.Feed(image, span)) feed->Put(span, *scan);
    meta.failed |= SImage_imgError != imgNone;
}

// What the fine image doesn't serve keeps its default.
void InstallProcs(SImage& image) {
    using P = SImageProcs;
    const auto serve = [&]<class Slot>(Slot P::*slot, std::type_identity_t<Slot> procedure) {
        if (image.*slot != P{}.*slot) image.*slot = procedure;
    };
    serve(&P::readScan, SMetaImg_MyPass<&P::readScan>);
    serve(&P::skipScan, SMetaImg_MyPass<&P::skipScan>);
    serve(&P::getScan, ToFine<&P::getScan, imgNone>);
    serve(&P::getColumn, ToFine<&P::getColumn, imgNone>);
    serve(&P::writeScan, SMetaImg_MyWriteScan);
    serve(&P::putScan, SMetaImg_MyPut<&P::putScan>);
    serve(&P::putColumn, SMetaImg_MyPut<&P::putColumn>);
    image.getLUT = ToFine<&P::getLUT, imgNotSupported, std::size_t&, std::size_t&, SImageLUT&>;
    image.setLUT = ToFine<&P::setLUT, imgNotSupported, std::size_t, std::size_t, const SImageLUT&>;
}

// ---- Creating and opening -------------------------------------------------------------------------------

bool BeginsAs(std::string_view suffix, std::string_view letters) {
    return StringOp_CompareStrIgnoreCase(suffix.substr(0, letters.size()), letters) == 0;
}

// As other machines know it.
std::string FullPath(const std::string& name) {
    if (name.starts_with('/')) return name;
    constexpr std::string_view automounted = "/tmp_mnt";
    std::string directory = DirAcces_LogicalCurrentDir();
    if (DirAcces_PathStartsWith(directory, automounted)) directory.erase(0, automounted.size());
    return DirAcces_IncludePath(directory.empty() ? "/" : directory, name);
}

std::string OptionsOf(const SImage& fine, const SMetaImgOverview& wanted) {
    const bool white = BeginsAs(fine.suffix, ".qi") && SIqif_SearchOpt(fine.specialOptions, 'a') &&
                       (BeginsAs(wanted.suffix, ".qi") || BeginsAs(wanted.suffix, ".px"));
    return SPrintf_Format(white ? "ao%10.8f,%10.8f" : "o%10.8f,%10.8f",
                          static_cast<double>(wanted.width) / fine.horiRes * fine.linesCMx,
                          static_cast<double>(wanted.height) / fine.vertRes * fine.linesCMy);
}

// As many as the fine image has, else the next more that the format takes, else its most.
std::int32_t ChannelsOf(std::string_view name, std::string_view options, std::int32_t fine) {
    SImageCaps caps;
    SMetaImg_InquireCapabilities(name, SImageAccess::Write, options, fine, caps);
    std::int32_t channels = 0;
    for (std::size_t bit = 0; bit < ChannelSet_size && channels < fine; ++bit) {
        if (caps.channelCounts.has(bit)) channels = static_cast<std::int32_t>(bit + 1);
    }
    return channels;
}

// Before anything is written. FALSE when the disk is full.
bool Whiten(SImage& overview) {
    const std::int32_t width = overview.horiRes, height = overview.vertRes;
    const SScan none{.allocLength = static_cast<std::size_t>(std::max(width, height))}; // without channels
    SImage_imgError = imgNone;
    if (overview.putScan == SImage_NullPutRandomScan) {
        for (SImageSpan next; SImage_NextSpan(overview, next) && SImage_imgError == imgNone;)
            overview.writeScan(overview, &none);
        SImage_Rewind(overview);
    } else if (overview.sequence == SImageScanOrder::RandomVert) {
        for (std::int32_t x = 0; x < width && SImage_imgError == imgNone; ++x)
            overview.putScan(overview, x, 0, height, &none);
    } else {
        for (std::int32_t y = 0; y < height && SImage_imgError == imgNone; ++y)
            overview.putScan(overview, 0, y, width, &none);
    }
    return SImage_imgError == imgNone;
}

Owned<SImage> WithOverview(Owned<SImage> fine, std::string_view name, Names ancestors);

Owned<SImage> OverviewOf(const SImage& fine, const std::string& name, const SMetaImgOverview& wanted,
                         const Names& ancestors) {
    Owned<SImage> overview;
    if (SImage_IsNew(fine)) {
        const bool plainFile = BeginsAs(wanted.suffix, ".tif") || wanted.suffix == ".eps";
        if (plainFile && SMetaImg_IsPicture(name)) return nullptr;
        const std::string options = OptionsOf(fine, wanted);
        overview = SFImage_Create(name, wanted.width, wanted.height, ChannelsOf(name, options, fine.channels),
                                  SImageAccess::Write, fine.sequence, options);
        // What isn't written is ink in a QIF file, and white in others.
        const bool differs = BeginsAs(wanted.suffix, ".qi") && !BeginsAs(fine.suffix, ".qi");
        if (overview && differs && !Whiten(*overview)) SImage_Discard(overview);
    } else {
        overview = SFImage_Open(name, fine.expandLUT, fine.access, fine.sequence);
        if (overview && (overview->horiRes != wanted.width || overview->vertRes != wanted.height))
            SImage_Discard(overview);
    }
    return WithOverview(std::move(overview), name, ancestors);
}

// The fine image as it is, unless it gets an overview.
Owned<SImage> WithOverview(Owned<SImage> fine, std::string_view name, Names ancestors) {
    SMetaImgOverview wanted;
    if (!fine || fine->access == SImageAccess::Read || !SMetaImg_DefaultPolicyProc(fine, wanted)) return fine;
    if (wanted.height < 2) return fine; // of a narrow strip; no scaler makes that

    // "x.tif" has "x.TIF", which by rounding may want one of its own: "x.tif".
    ancestors.emplace_back(name);
    const std::string overviewName = SMetaImg_WithSuffix(name, wanted.suffix);
    const auto same = [&](const std::string& other) {
        return other == overviewName || DirAcces_FilesEqual(other, overviewName);
    };
    const ErrorLevel level;
    auto overview =
        std::ranges::any_of(ancestors, same) ? nullptr : OverviewOf(*fine, overviewName, wanted, ancestors);
    SImage_imgError = imgNone;
    if (!overview) return fine;

    auto image = SImage_Wrap(std::move(fine));
    image->format = SImageFormatCode::Meta;
    Meta& meta = SImage_Attach<Meta>(*image);
    meta.overview = std::move(overview);
    meta.nearest = wanted.nearest;
    meta.wrapped = SMetaImg_QueryPolicy() == SMetaImgPolicy::WrappedTiff;
    if (SImage_IsNew(*image) && (meta.wrapped || SMetaImg_QueryPolicy() == SMetaImgPolicy::MarkedTiff))
        meta.markedPath = FullPath(image->name);
    meta.channels = image->selectedChannels;
    meta.fine = *image;
    InstallProcs(*image);
    SImageSpan first;
    SImage_NextSpan(*image, first);
    if (meta.Feed(*image, first)) return image;

    fine = std::move(image->inner);
    SImage_Discard(image);
    SImage_imgError = imgNone;
    return fine;
}

} // namespace

Owned<SImage> SMetaImg_Create(std::string_view name, std::int32_t width, std::int32_t height,
                              std::int32_t channels, SImageAccess access, SImageScanOrder order,
                              std::string_view options) {
    const SMetaImgPassing passing;
    if (width < 1 || height < 1) {
        SImage_imgError = imgCreateFailed;
        return nullptr;
    }
    return WithOverview(SFImage_Create(name, width, height, channels, access, order, options), name, {});
}

Owned<SImage> SMetaImg_Open(std::string_view name, bool expandLUT, SImageAccess access,
                            SImageScanOrder order) {
    const SMetaImgPassing passing;
    return WithOverview(SFImage_Open(name, expandLUT, access, order), name, {});
}

void SMetaImg_Close(Owned<SImage>& image) {
    const SMetaImgPassing passing;
    SFImage_Close(image);
}

void SMetaImg_SelectChannels(SImage* image, const ChannelSet& set) {
    const SMetaImgPassing passing;
    SFImage_SelectChannels(image, set);
    Meta* meta = MetaOf(image);
    if (!meta || SImage_imgError != imgNone) return;
    SImageSpan next;
    SImage_NextSpan(*image, next);
    meta->Feed(*image, next);
}

SImage* SMetaImg_FineImage(SImage* image) {
    SMetaImg_imgError = imgNone;
    return MetaOf(image) ? image->inner.get() : image;
}

SImage* SMetaImg_OverviewImage(SImage* image) {
    SMetaImg_imgError = imgNone;
    const Meta* meta = MetaOf(image);
    return meta ? meta->overview.get() : nullptr;
}

Owned<SImage> SMetaImg_CutFineImageOut(Owned<SImage>& image) {
    SMetaImg_imgError = imgNone;
    if (!MetaOf(image)) return std::move(image);
    // Tags, profiles and the like go with it.
    static_cast<SImageProcs&>(*image) = {.readScan = image->readScan,
                                         .skipScan = image->skipScan,
                                         .writeScan = image->writeScan,
                                         .getScan = image->getScan,
                                         .getColumn = image->getColumn,
                                         .putScan = image->putScan,
                                         .putColumn = image->putColumn,
                                         .getLUT = image->getLUT,
                                         .setLUT = image->setLUT};
    image->hasTags = false;
    return std::move(image->inner);
}

void SMetaImg_SetLineRes(double x, double y) {
    const SMetaImgPassing passing;
    SFImage_SetLineRes(x, y);
}

void SMetaImg_SetCreator(std::string_view text) {
    const SMetaImgPassing passing;
    SFImage_SetCreator(text);
}

void SMetaImg_InquireCapabilities(std::string_view name, SImageAccess access, std::string_view options,
                                  std::int32_t channels, SImageCaps& caps) {
    const SMetaImgPassing passing;
    SFImage_InquireCapabilities(name, access, options, channels, caps);
}

void SMetaImg_GetLimits(std::string_view name, std::int32_t& width, std::int32_t& height) {
    const SMetaImgPassing passing;
    SFImage_GetLimits(name, width, height);
}

SImageFormatList SMetaImg_GetListOfSupportedFormats() {
    return SMetaImg_GetListOfSelectedSupportedFormats({});
}

SImageFormatList SMetaImg_GetListOfSelectedSupportedFormats(EnumSet<SImageSelect> selector) {
    const SMetaImgPassing passing;
    return SFImage_GetListOfSelectedSupportedFormats(selector);
}

void SMetaImg_DestroyListOfSupportedFormats(SImageFormatList& list) {
    const SMetaImgPassing passing;
    SFImage_DestroyListOfSupportedFormats(list);
}

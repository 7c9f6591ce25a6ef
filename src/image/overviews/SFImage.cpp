#include "image/overviews/SFImage.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "image/SImageParts.h"
#include "image/SIqifOptions.h"
#include "image/overviews/SIsuffix.h"

#include <algorithm>
#include <utility>

constinit std::uint8_t SFImage_imgError = imgNone;

namespace {

constexpr std::string_view labels = "CMYK0123456789AB";

// Passes the error on at the end of an operation.
struct Passing {
    Passing() { SImage_imgError = imgNone; }
    ~Passing() { SFImage_imgError = SImage_imgError; }
};

// Colours that were lost spoil nothing: that waits for the other channels.
bool Failed(std::uint8_t& complaint) {
    if (SImage_imgError == imgTooManyColours) complaint = std::exchange(SImage_imgError, imgNone);
    return SImage_imgError != imgNone;
}

// The first channel is the composite's inner image. Each file has its own position in the sequence, so that
// they can be written one after the other; the composite's is that of the first one that is selected.
class SFImageSep : public SImageFile {
public:
    ~SFImageSep() override {
        for (auto& image : others) SImage_Discard(image);
    }

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        return ForEach(image, scan, [&](SImage& of) {
            if (next) return of.readScan(of, &fork_);
            (UsesColumnSlot(of, span) ? of.getColumn : of.getScan)(of, span.x, span.y, span.count, &fork_);
        });
    }

    bool Skip(SImage& image, const SImageSpan&) override {
        return ForEach(image, {}, [](SImage& of) { of.skipScan(of); });
    }

    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        return ForEach(image, scan, [&](SImage& of) {
            if (next) return of.writeScan(of, &fork_);
            (UsesColumnSlot(of, span) ? of.putColumn : of.putScan)(of, span.x, span.y, span.count, &fork_);
        });
    }

    // All new files, or none.
    bool Finish(SImage& image) override {
        std::vector<std::string> closed;
        std::uint8_t complaint = imgNone;
        for (std::size_t c = others.size() + 1; c-- > 0;) {
            const std::string name = Channel(image, c)->name;
            SImage_Close(Channel(image, c));
            if (!Failed(complaint)) {
                closed.push_back(name);
                continue;
            }
            const std::uint8_t error = SImage_imgError;
            for (std::size_t i = 0; i < closed.size() && SImage_IsNew(image); ++i)
                SImage_Remove(closed[i], "");
            SImage_imgError = error;
            return false;
        }
        SImage_imgError = complaint;
        return true;
    }

    void Selected(SImage& image) override {
        std::size_t first = 0;
        while (first < others.size() && !image.selectedChannels.has(first)) ++first;
        image.currentRow = Channel(image, first)->currentRow;
        image.currentColumn = Channel(image, first)->currentColumn;
    }

    void Outside(SImage& image, bool writing) override {
        if (!writing || image.putScan == SImage_NullPutRandomScan) SImageFile::Outside(image, writing);
    }

    Owned<SImage>& Channel(SImage& image, std::size_t c) { return c == 0 ? image.inner : others[c - 1]; }

    std::vector<Owned<SImage>> others;
    SImageProcs usual; // the image object's
    bool next = false; // the call is for the next line of the sequence

private:
    static bool UsesColumnSlot(const SImage& image, const SImageSpan& span) {
        return span.column && image.sequence == SImageScanOrder::SuperRandom;
    }

    template <class Move> bool ForEach(SImage& image, const SScan& scan, Move move) {
        std::uint8_t complaint = imgNone;
        for (std::size_t c = 0, ofScan = 0; c <= others.size(); ++c) {
            if (!image.selectedChannels.has(c)) continue;
            fork_.channels[0] = scan.channels[ofScan++];
            fork_.allocLength = fork_.length = fork_.entries = scan.length;
            fork_.uniChannels = {};
            move(*Channel(image, c));
            if (Failed(complaint)) return false;
        }
        SImage_imgError = complaint;
        return true;
    }

    SScan fork_{.channelCount = 1, .maskChannel = 1};
};

// No channel is made up: its file would be missed.
bool Fits(const SImage& image, const SScan* scan) {
    return !scan ||
           static_cast<std::size_t>(scan->channelCount) >= ChannelSet_NumberOfSetBits(image.selectedChannels);
}

bool Fits(const SImage&, std::int32_t) {
    return true;
}

template <auto slot, class... Values> void Checked(SImage& image, Values... values) {
    const Passing passing;
    SFImageSep& file = SImage_FileOf<SFImageSep>(image);
    file.next = sizeof...(Values) < 2; // the others have a place
    if ((Fits(image, values) && ...)) return (file.usual.*slot)(image, values...);
    SImage_imgError = imgWrongChannels;
}

template <auto... slots> void InstallScanProcs(SImage& image) {
    constexpr SImageProcs defaults;
    ((image.*slots = defaults.*slots), ...);
    SImage_InstallScanProcs(image);
    SImage_FileOf<SFImageSep>(image).usual = image;
    const auto check = [&]<auto slot, class... Values>(void (*&procedure)(SImage&, Values...)) {
        if (procedure != SImageProcs{}.*slot) procedure = Checked<slot, Values...>;
    };
    (check.template operator()<slots>(image.*slots), ...);
}

bool SFImage_Separate(std::string_view name, std::string_view options) {
    constexpr std::string_view bySelf[] = {".tif", ".ct", ".eps", ".ps", ".Sct"};
    return SIqif_SearchOpt(options, 'f') && std::ranges::count(bySelf, SFilMisc_SuffixOf(name)) == 0;
}

std::string WithoutFlag(std::string_view options) {
    return std::string(options).erase(options.find('f'), 1);
}

std::string WithEnding(std::string_view name, std::string_view ending) {
    return std::string(name.substr(0, name.size() - SFilMisc_SuffixOf(name).size())).append(ending);
}

// Behind the last label it is the name itself.
std::string SFImage_SepName(std::string_view name, std::size_t channel) {
    return WithEnding(name, labels.substr(channel, 1)).append(SFilMisc_SuffixOf(name));
}

bool Exists(std::string_view path) {
    return DirAcces_Access(path, AccessMode::Exists);
}

// Does it for the image's suffix, then for those of its overviews, which need not be there.
template <class Change> void WithOverviews(std::string_view name, Change change) {
    SFImage_imgError = DirAcces_dirError == dirNone ? imgNone : imgNoDriver;
    if (SFImage_imgError != imgNone) return;
    const ErrorLevel level;
    for (const bool thumbnail : {false, true}) {
        std::string suffix;
        SIsuffix_OvwSuffix(SFilMisc_SuffixOf(name), thumbnail, suffix);
        change(suffix);
    }
}

} // namespace

std::vector<std::string> SFImage_Separations(std::string_view name, bool damagedToo) {
    constexpr std::size_t processColours = 4, letterA = labels.find('A');
    const ErrorLevel quiet;
    const std::uint8_t error = SImage_imgError;
    const std::string whole(name);
    const SImageWork work(whole); // no special option maps the channels
    std::vector<std::string> own;
    std::vector<std::pair<std::int32_t, std::int32_t>> sizes(damagedToo); // what can't be read has none
    for (std::size_t c = 0; c < labels.size(); ++c) {
        if (c == processColours) {
            const bool single = own.size() == 1;
            if (single && Exists(name)) own.clear();
            if (own.empty() || (single && Exists(SFImage_SepName(name, letterA)))) break;
        }
        std::string path = SFImage_SepName(name, c);
        if (!Exists(path)) continue;
        std::pair<std::int32_t, std::int32_t> size;
        if (const auto image =
                SImage_OpenStored(path, true, SImageAccess::Read, SImageScanOrder::TopBottom)) {
            if (image->channels != 1) continue;
            size = {image->horiRes, image->vertRes};
        }
        if (c < processColours) sizes.push_back(size);
        if (std::ranges::count(sizes, size) > 0) own.push_back(std::move(path));
    }
    SImage_imgError = error;
    return own;
}

Owned<SImage> SFImage_Join(std::vector<Owned<SImage>> channels) {
    if (channels.empty()) return nullptr;
    for (SImage* channel : channels) channel->channelSelectable = false; // the composite selects
    auto image = SImage_Wrap(std::move(channels[0]));
    image->format = SImageFormatCode::Separated;
    image->channels = static_cast<std::int32_t>(channels.size());
    SScan_GetChannelSet(image->channels, image->selectedChannels);
    image->channelSelectable = true;
    image->indexed = false;

    SFImageSep& file = SImage_Attach<SFImageSep>(*image);
    file.others.assign(std::make_move_iterator(channels.begin() + 1),
                       std::make_move_iterator(channels.end()));
    file.anywhere = image->inner->getScan != SImage_NullGetRandomScan;
    file.padded = false; // each does that itself
    using P = SImageProcs;
    InstallScanProcs<&P::readScan, &P::skipScan, &P::writeScan, &P::getScan, &P::getColumn, &P::putScan,
                     &P::putColumn>(*image);
    image->readHRScan = SImage_NullReadHRScan;
    image->addChannels = SImage_NullAddChannels;
    image->getLUT = [](SImage&, std::size_t&, std::size_t&, SImageLUT&) {
        SFImage_imgError = SImage_imgError = imgNotSupported;
    };
    image->setLUT = [](SImage&, std::size_t, std::size_t, const SImageLUT&) {
        SFImage_imgError = SImage_imgError = imgNotSupported;
    };
    return image;
}

Owned<SImage> SFImage_Create(std::string_view name, std::int32_t width, std::int32_t height,
                             std::int32_t channels, SImageAccess access, SImageScanOrder order,
                             std::string_view options) {
    const Passing passing;
    if (!SFImage_Separate(name, options))
        return SImage_Create(name, width, height, channels, access, order, options);
    if (channels < 1 || static_cast<std::size_t>(channels) > labels.size()) {
        Messages_SupplyAdditionalInfo(name);
        SImage_Error(imgWrongChannels);
        return nullptr;
    }
    std::vector<Owned<SImage>> images;
    for (std::size_t c = 0; c < static_cast<std::size_t>(channels); ++c) {
        if (c > 0) { // what was set for the next image is meant for all
            SImage_SetLineRes(images[0]->linesCMx, images[0]->linesCMy);
            SImage_SetCreator(images[0]->creator);
        }
        images.push_back(
            SImage_Create(SFImage_SepName(name, c), width, height, 1, access, order, WithoutFlag(options)));
        if (images.back()) continue;
        for (auto& image : images) SImage_Discard(image);
        return nullptr;
    }
    return SFImage_Join(std::move(images));
}

Owned<SImage> SFImage_Open(std::string_view name, bool expandLUT, SImageAccess access,
                           SImageScanOrder order) {
    const Passing passing;
    return SImage_Open(name, expandLUT, access, order);
}

void SFImage_Close(Owned<SImage>& image) {
    const Passing passing;
    SImage_Close(image);
}

void SFImage_SelectChannels(SImage* image, const ChannelSet& set) {
    const Passing passing;
    SImage_SelectChannels(image, set);
}

SImage* SFImage_FineImage(SImage* image, std::int32_t channel) {
    SFImage_imgError = imgNone;
    if (!image || image->format != SImageFormatCode::Separated) return image;
    if (channel < 0 || channel >= image->channels) return nullptr;
    return SImage_FileOf<SFImageSep>(*image).Channel(*image, static_cast<std::size_t>(channel));
}

void SFImage_Remove(std::string_view name, std::string_view options) {
    const Passing passing;
    if (!SFImage_Separate(name, options)) return SImage_Remove(name, options);
    const ErrorLevel level;
    std::vector<std::string> files = SFImage_Separations(name, false);
    files.emplace_back(name);
    for (const std::string& file : files) SImage_Remove(file, WithoutFlag(options));
    SImage_imgError = imgNone;
}

void SFImage_Rename(std::string_view oldName, std::string_view newName) {
    DirAcces_Rename(oldName, newName);
    WithOverviews(oldName, [&](std::string_view suffix) {
        DirAcces_Rename(WithEnding(oldName, suffix), WithEnding(newName, suffix));
    });
}

void SFImage_ChMod(std::string_view name, std::uint32_t mode) {
    DirAcces_ChMod(name, mode);
    WithOverviews(name, [&](std::string_view suffix) { DirAcces_ChMod(WithEnding(name, suffix), mode); });
}

void SFImage_InquireCapabilities(std::string_view name, SImageAccess access, std::string_view options,
                                 std::int32_t channels, SImageCaps& caps) {
    const Passing passing;
    const bool separate = SIqif_SearchOpt(options, 'f');
    SImage_InquireCapabilities(name, access, options, separate ? 1 : channels, caps);
    if (separate) SScan_GetChannelSet(static_cast<std::int32_t>(labels.size()), caps.channelCounts);
}

void SFImage_GetLimits(std::string_view name, std::int32_t& width, std::int32_t& height) {
    const Passing passing;
    SImage_GetLimits(name, width, height);
}

SImageFormatList SFImage_GetListOfSupportedFormats() {
    return SFImage_GetListOfSelectedSupportedFormats({});
}

SImageFormatList SFImage_GetListOfSelectedSupportedFormats(EnumSet<SImageSelect> selector) {
    const Passing passing;
    return SImage_GetListOfSelectedSupportedFormats(selector);
}

void SFImage_DestroyListOfSupportedFormats(SImageFormatList& list) {
    SFImage_imgError = imgNone;
    SImage_DestroyListOfSupportedFormats(list);
}

void SFImage_SetLineRes(double x, double y) {
    SFImage_imgError = imgNone;
    SImage_SetLineRes(x, y);
}

void SFImage_SetCreator(std::string_view text) {
    SFImage_imgError = imgNone;
    SImage_SetCreator(text);
}

// The part of SImgSpCo that shows an image through a mapping.

#include "colour/SImgSpCo.h"

#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "colour/SPSim.h"
#include "image/SImageParts.h"
#include "image/SIqifOptions.h"
#include "image/ScanOps.h"
#include "image/Smuxchan.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace {

constexpr std::int32_t processInks = 4;

const SImgSpCoEntry* EntryOf(const SColSepaChannel& channel, const SImgSpCoList& mapping) {
    return channel.kind == SColSepaKind::Spot ? SImgSpCo_FindColor(mapping, SColMap_EscapeMeta(channel.name))
                                              : SImgSpCo_FindCategory(mapping, channel.kind);
}

bool IsProcessInk(std::int32_t assignment) {
    return assignment >= 0 && assignment < processInks;
}

// It is delivered as it is, behind the process inks or among them.
bool StaysUnchanged(const SColSepaChannel& channel, const SImgSpCoList& mapping) {
    return channel.kind >= SColSepaKind::Spot &&
           EntryOf(channel, mapping)->assignment == SColMap_leaveMeUnchanged;
}

// A mask ends the search for inks, but others may follow it. White prints nothing.
SColSepaTable WithoutMasks(SColSepaTable table) {
    for (SColSepaChannel& channel : table)
        if (channel.kind == SColSepaKind::Mask) SColSepa_InitChannel(channel, SColSepaKind::White);
    return table;
}

class MappedLines : public SImageFile {
public:
    // Fewer than three process inks make no picture in colours. They are delivered as the inks that they are,
    // with the spot colours that are assigned to them.
    bool Prepare(const SImage& image, const SColSepaTable& table, const SImgSpCoList& mapping,
                 const ChannelSet& set, std::int32_t delivered) {
        ChannelSet unchanged;
        for (std::size_t c = 0; c < table.size(); ++c)
            if (set.has(c) && StaysUnchanged(table[c], mapping)) unchanged.add(c);
        const auto inks = delivered - static_cast<std::int32_t>(ChannelSet_NumberOfSetBits(unchanged));
        const bool picture = inks >= 3;
        simulation_ = SPSim_Create(picture ? "<Schwarz>" : "<Sonderfarben>", "");
        SColSepaMap map;
        std::int32_t mapped = 0;
        SColSepa_PrepareMuxAndPProc(WithoutMasks(table), set, false, picture ? simulation_.get() : nullptr,
                                    map, mapped);
        SImgSpCo_SetPrintForSpecialColors(mapping, table, simulation_, SColSepa_Defined(table));
        // A black under a lone spot colour would be computed from channels that were left out.
        std::ranges::replace(map, Smuxchan_key, Smuxchan_white);

        // Of two channels of one ink, the map has the last.
        for (std::uint32_t c = 0; c < table.size() && !picture; ++c) {
            const auto kind = static_cast<std::size_t>(table[c].kind);
            if (set.has(c) && table[c].kind < SColSepaKind::Spot && map[kind] != c) unchanged.add(c);
        }

        std::vector<std::size_t> places; // of the unchanged channels
        for (std::uint32_t c = 0; c < table.size(); ++c) {
            if (!unchanged.has(c)) continue;
            const auto place = std::find(map.begin(), map.begin() + mapped, c);
            if (place == map.end()) return false;
            if (place == map.begin() + mapped) ++mapped; // one of several whites has none yet
            *place = c;
            places.push_back(static_cast<std::size_t>(place - map.begin()));
        }

        const auto length = static_cast<std::size_t>(std::max(image.horiRes, image.vertRes));
        multiplexer_ = Smuxchan_Create(map, length, image.channels, mapped, SmuxchanInputs::All);
        printed_ = SScan_Create(processInks, length, false);
        shown_ = SScan_Create(0, length, false);
        if (!multiplexer_ || !printed_) return false;
        mapped_ = *Smuxchan_Output(*multiplexer_);
        for (std::size_t c = 0; picture && std::cmp_less(c, inks); ++c) SScan_Join(shown_, printed_, {c});
        auto place = places.begin();
        for (std::size_t c = 0; c < table.size(); ++c) {
            if (unchanged.has(c)) {
                SScan_Join(shown_, &mapped_, {*place++});
            } else if (!picture && set.has(c) && table[c].kind < SColSepaKind::Spot) {
                SScan_Join(shown_, printed_, {static_cast<std::size_t>(table[c].kind)});
            }
        }
        anywhere = image.getScan != SImage_NullGetRandomScan;
        return true;
    }

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        SImage& inner = *image.inner;
        SScan* const input = Smuxchan_Input(*multiplexer_);
        if (anywhere) {
            const bool ownSlot = span.column && inner.sequence == SImageScanOrder::SuperRandom;
            (ownSlot ? inner.getColumn : inner.getScan)(inner, span.x, span.y, span.count, input);
        } else {
            inner.readScan(inner, input);
        }
        if (SImage_imgError != imgNone) return false;

        mapped_.length = mapped_.entries = shown_->length = shown_->entries = scan.length;
        ScanOps_Assign(&mapped_, printed_); // the multiplexer's white is everybody's: no printing there
        SPSim_Print(simulation_, SPSimGamma::Linear, &mapped_, printed_);
        ScanOps_Assign(shown_, &scan);
        return true;
    }

    bool Skip(SImage& image, const SImageSpan&) override {
        if (!anywhere) image.inner->skipScan(*image.inner);
        return SImage_imgError == imgNone;
    }

private:
    Owned<SPSim> simulation_;
    Owned<Smuxchan> multiplexer_; // only sorts the channels, which takes no call for a line
    SScan mapped_;                // its output
    Owned<SScan> printed_;
    Owned<SScan> shown_; // some channels of both
};

// The reason why the image can't be shown so, if there is one.
SImageError Wrap(Owned<SImage>& image, std::string_view file) {
    SColSepaTable table;
    {
        const ErrorLevel level;
        SColSepa_Load(image->name, image->channels, table);
    }
    if (SColSepa_error != sepNone) return imgWrongAccess;
    SImgSpCoList noOrder, mapping;
    if (const SImgSpCoLoaded loaded = SImgSpCo_Load(file, noOrder, mapping); loaded != SImgSpCoLoaded::Done)
        return loaded == SImgSpCoLoaded::NotOpened ? imgOpenFailed : imgNotSupported;
    ChannelSet set;
    const std::int32_t channels = SImgSpCo_DetermineChannels(table, mapping, set);
    if (channels <= 0 || channels > std::ssize(table)) return imgWrongChannels;
    MappedLines lines;
    if (!lines.Prepare(*image, table, mapping, set, channels)) return imgNoDriver;

    SScan_GetChannelSet(image->channels, image->selectedChannels); // all of them, whatever callers select
    image->channelSelectable = false;
    image = SImage_Wrap(std::move(image));
    SImage_Attach<MappedLines>(*image) = std::move(lines);
    image->channels = channels;
    SScan_GetChannelSet(channels, image->selectedChannels);

    image->readScan = SImage_NullReadScan;
    image->skipScan = SImage_NullSkipScan;
    image->getScan = image->getColumn = SImage_NullGetRandomScan;
    SImage_InstallScanProcs(*image);
    return imgNone;
}

} // namespace

Owned<SImage> SImgSpCo_CreateImgHandle(Owned<SImage> image, std::string_view options) {
    std::string_view file;
    char letter = 0;
    for (std::string_view value; SIqif_GetClause(options, letter, value);)
        if (letter == 'c') file = StringOp_Stripped(value);
    SImage_imgError = image && !file.empty() ? Wrap(image, std::string(file)) : imgNone;
    return image;
}

std::int32_t SImgSpCo_DetermineChannels(const SColSepaTable& table, const SImgSpCoList& mapping,
                                        ChannelSet& set) {
    std::int32_t process = 0, unchanged = 0;
    set = {};
    for (std::size_t c = 0; c < static_cast<std::size_t>(SColSepa_Defined(table)); ++c) {
        const SImgSpCoEntry* entry = EntryOf(table[c], mapping);
        if (!entry) continue;
        const std::int32_t to = entry->assignment;
        const bool isSpot = table[c].kind == SColSepaKind::Spot;
        if (table[c].kind < SColSepaKind::Spot) {
            if (to != SColMap_toCmyk && to != SColMap_leaveMeUnchanged && (to < 0 || to > 127)) continue;
            process = std::min(process + 1, processInks);
        } else if (to == SColMap_leaveMeUnchanged) {
            ++unchanged;
        } else if (isSpot && to == SColMap_toCmyk) {
            process = processInks;
        } else if (!isSpot || !IsProcessInk(to)) {
            continue;
        }
        set.add(c);
    }
    return process + unchanged;
}

void SImgSpCo_SetPrintForSpecialColors(const SImgSpCoList& mapping, const SColSepaTable& table,
                                       SPSim* simulation, std::int32_t channels) {
    ChannelSet set;
    SImgSpCo_DetermineChannels(table, mapping, set);
    std::int32_t slot = 0; // they are counted as the channel map has them behind black
    for (std::size_t c = 0; std::cmp_less(c, channels); ++c) {
        if (!set.has(c) || table[c].kind < SColSepaKind::Spot) continue;
        ++slot;
        const SColSepaChannel& channel = table[c];
        const std::int32_t to = EntryOf(channel, mapping)->assignment;
        SPSimSpecialColor colour{.name = channel.name};
        if (to == SColMap_toCmyk) {
            std::ranges::transform(channel.cmyk, colour.cmyk.begin(), SImgSpCo_ConvertColor);
            colour.opacity = channel.opacity;
        } else if (IsProcessInk(to)) {
            colour.cmyk[static_cast<std::size_t>(to)] = 255;
        } else {
            continue;
        }
        SPSim_SetSpecialColor(simulation, slot, colour);
    }
}

std::int32_t SImgSpCo_ConvertColor(double percent) {
    return percent > 0 ? static_cast<std::int32_t>(std::min(percent, 101.0) * 2.55) : 0;
}

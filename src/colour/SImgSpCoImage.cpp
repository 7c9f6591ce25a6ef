// The part of SImgSpCo that shows an image through a mapping.

#include "colour/SImgSpCo.h"

#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "colour/SPSim.h"
#include "image/SImageFormat.h"
#include "image/SIqifOptions.h"
#include "image/ScanOps.h"
#include "image/Smuxchan.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::int32_t processInks = 4;

const SImgSpCoEntry* EntryOf(const SColSepaChannel& channel, const SImgSpCoList& mapping) {
    return channel.kind == SColSepaKind::Spot ? SImgSpCo_FindColor(mapping, SColMap_EscapeMeta(channel.name))
                                              : SImgSpCo_FindCategory(mapping, channel.kind);
}

bool IsProcessInk(std::int32_t assignment) {
    return assignment >= 0 && assignment < processInks;
}

class MappedLines : public SImageFile {
public:
    bool Prepare(const SImage& image, const SColSepaTable& table, const SImgSpCoList& mapping,
                 const ChannelSet& set, std::int32_t delivered) {
        SColSepaMap map;
        std::int32_t mapped = 0;
        SColSepa_PrepareMuxAndPProc(table, set, false, simulation_, map, mapped);
        SImgSpCo_SetPrintForSpecialColors(mapping, table, simulation_, SColSepa_Defined(table));
        if (delivered < 3) { // too few for a picture in colours: they are the chosen channels as they are
            simulation_ = nullptr;
            auto next = map.begin();
            for (std::uint32_t c = 0; c < map.size(); ++c)
                if (set.has(c)) *next++ = c;
        }
        const auto length = static_cast<std::size_t>(std::max(image.horiRes, image.vertRes));
        const ErrorLevel level; // a site needs no table for black
        multiplexer_ =
            Smuxchan_Create(map, length, image.channels, std::max(mapped, delivered), SmuxchanInputs::All);
        printed_ = SScan_Create(delivered, length, false);
        if (!multiplexer_ || !printed_) return false;
        mapped_ = *Smuxchan_Output(*multiplexer_);
        return true;
    }

    // Of a procedure that reads, with its position if it has one.
    template <auto slot, class... Position>
    static void Deliver(SImage& image, Position... position, SScan* scan) {
        MappedLines& self = SImage_FileOf<MappedLines>(image);
        SImage& inner = *image.inner;
        SScan* const input = Smuxchan_Input(*self.multiplexer_);
        (inner.*slot)(inner, position..., input);
        image.currentRow = inner.currentRow;
        image.currentColumn = inner.currentColumn;
        if (SImage_imgError == imgNoScan) return;

        Smuxchan_Mux(*self.multiplexer_);
        self.mapped_.length = self.mapped_.entries = input->length;
        ScanOps_Assign(&self.mapped_,
                       self.printed_); // the multiplexer's white is everybody's: no printing there
        if (self.simulation_) SPSim_Print(self.simulation_, SPSimGamma::Linear, &self.mapped_, self.printed_);
        if (!scan || scan->allocLength < input->length) return SImage_Error(imgScanTooShort);
        (scan->rChannel ? SScan_Compress : ScanOps_Assign)(self.printed_, scan);
    }

private:
    Owned<SPSim> simulation_ = SPSim_Create("<Schwarz>", "");
    Owned<Smuxchan> multiplexer_;
    SScan mapped_; // the multiplexer's output
    Owned<SScan> printed_;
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
    if (channels <= 0) return imgWrongChannels;
    MappedLines lines;
    if (!lines.Prepare(*image, table, mapping, set, channels)) return imgNoDriver;

    SScan_GetChannelSet(image->channels, image->selectedChannels); // all of them, whatever callers select
    image->channelSelectable = false;
    image = SImage_Wrap(std::move(image));
    SImage_Attach<MappedLines>(*image) = std::move(lines);
    image->channels = channels;
    SScan_GetChannelSet(channels, image->selectedChannels);

    using P = SImageProcs;
    using I = std::int32_t;
    constexpr P unserved;
    if (image->readScan != unserved.readScan) image->readScan = MappedLines::Deliver<&P::readScan>;
    if (image->getScan != unserved.getScan) image->getScan = MappedLines::Deliver<&P::getScan, I, I, I>;
    if (image->getColumn != unserved.getColumn)
        image->getColumn = MappedLines::Deliver<&P::getColumn, I, I, I>;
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

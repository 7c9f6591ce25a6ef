#include "formats/drivers/lists/SIpmf.h"

#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "formats/drivers/Drivers.h"
#include "formats/own/ImageLists.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <vector>

namespace {

constexpr std::size_t mostLines = 128;

enum class Complaint : std::uint8_t {
    BadList = 1,
    NotOpened = 2,
    NoSuchChannel = 3,
    OtherSize = 4,
    OtherResolution = 5,
    OtherDepth = 6,
    NotSelectable = 7,
    NoFile = 8
};

bool Complain(Complaint complaint, std::string_view name = "") {
    std::string text;
    Messages_GetMsg("SIpmf", static_cast<std::uint32_t>(complaint), text);
    Messages_SupplyAdditionalInfo(SPrintf_Format(text, name));
    SImage_Error(imgOpenFailed);
    return false;
}

// A file that the list names, however often.
struct Source {
    std::string name;
    std::multimap<std::size_t, std::size_t> merged{}; // by its own channels, those of the merged image
    ListMember image{};
    std::int32_t behind = 0; // lines that have gone by since it was read
};

struct List {
    std::vector<Source> sources;
    ChannelSet white;
    std::size_t channels = 0;
};

bool ReadList(std::string_view name, List& list) {
    ListText text(name);
    for (std::string line; text.Next(line); ++list.channels) {
        if (list.channels == mostLines) return false;
        if (line == "-") {
            list.white.add(list.channels);
            continue;
        }
        std::string_view rest = line, number = StringOp_NextToken(rest, ':');
        std::int32_t channel = 0;
        if (!BConvert_StrToInt(number, channel) || channel < 0 || rest.empty()) return false;
        std::string file(rest);
        StringOp_Unescape(file);
        file = List_Beside(name, file);
        auto source = std::ranges::find(list.sources, file, &Source::name);
        if (source == list.sources.end()) source = list.sources.insert(source, {file});
        source->merged.emplace(static_cast<std::size_t>(channel), list.channels);
    }
    return text && list.channels > 0;
}

bool ReadsAnywhere(const Source& source) {
    return source.image->getScan != SImage_NullGetRandomScan;
}

// The sources read straight into the caller's buffers.
class File : public SImageFile {
public:
    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        for (std::size_t c = 0, place = 0; c < list.channels; ++c) {
            places_[c] = image.selectedChannels.has(c) ? place++ : npos;
            if (places_[c] == npos || !list.white.has(c)) continue;
            std::memset(scan.channels[places_[c]], 255, scan.length);
            scan.uniChannels.add(places_[c]);
        }
        return std::ranges::all_of(list.sources, [&](Source& source) { return Fill(source, span, scan); });
    }

    bool Skip(SImage&, const SImageSpan&) override {
        for (Source& source : list.sources) ++source.behind;
        return true;
    }

    List list;

private:
    bool Fill(Source& source, const SImageSpan& span, SScan& scan) {
        ChannelSet needed;
        std::size_t count = 0;
        for (const auto& [own, merged] : source.merged) {
            if (places_[merged] == npos || needed.has(own)) continue;
            needed.add(own);
            part_.channels[count++] = scan.channels[places_[merged]];
        }
        if (count == 0) {
            if (!ReadsAnywhere(source)) ++source.behind;
            return true;
        }
        part_.channelCount = part_.maskChannel = static_cast<std::int32_t>(count);
        part_.allocLength = part_.length = part_.entries = scan.length;
        part_.uniChannels = {};
        if (source.image->selectedChannels != needed) SImage_SelectChannels(&*source.image, needed);
        if (SImage_imgError != imgNone || !ReadPart(source, span)) return false;
        Distribute(source, scan);
        return true;
    }

    bool ReadPart(Source& source, const SImageSpan& span) {
        SImage& image = *source.image;
        if (ReadsAnywhere(source)) {
            const bool both = image.sequence == SImageScanOrder::SuperRandom;
            (both && span.column ? image.getColumn : image.getScan)(image, span.x, span.y, span.count,
                                                                    &part_);
        } else {
            for (; source.behind > 0 && SImage_imgError == imgNone; --source.behind) image.skipScan(image);
            if (SImage_imgError == imgNone) image.readScan(image, &part_);
        }
        return SImage_imgError == imgNone;
    }

    // Tells which channels are constant, and copies those that stand on several lines.
    void Distribute(const Source& source, SScan& scan) const {
        std::size_t count = 0, last = npos;
        for (const auto& [own, merged] : source.merged) {
            const std::size_t place = places_[merged];
            if (place == npos) continue;
            if (std::exchange(last, own) == own) {
                std::memcpy(scan.channels[place], part_.channels[count - 1], scan.length);
            } else {
                ++count;
            }
            if (part_.uniChannels.has(count - 1)) scan.uniChannels.add(place);
        }
    }

    std::array<std::size_t, mostLines> places_{}; // of the merged channels in the scan
    SScan part_;
};

bool OpenSource(Source& source, const SImage& image) {
    if (!source.image.Open(source.name, image.sequence, image.expandLUT))
        return Complain(Complaint::NotOpened, source.name);
    return std::cmp_less(source.merged.rbegin()->first, source.image->channels) ||
           Complain(Complaint::NoSuchChannel, source.name);
}

bool Fits(const Source& source, const SImage& image) {
    const SImage& own = *source.image;
    if (own.horiRes != image.horiRes || own.vertRes != image.vertRes) return Complain(Complaint::OtherSize);
    if (std::abs(own.linesCMx - image.linesCMx) > 1e-7 || std::abs(own.linesCMy - image.linesCMy) > 1e-7)
        return Complain(Complaint::OtherResolution);
    if (own.bitDepth != image.bitDepth) return Complain(Complaint::OtherDepth);
    ChannelSet used;
    for (const auto& channels : source.merged) used.add(channels.first);
    return own.channelSelectable || own.selectedChannels == used ||
           Complain(Complaint::NotSelectable, source.name);
}

bool SIpmf_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    if (!ReadList(image.name, file.list)) return Complain(Complaint::BadList, image.name);
    auto& sources = file.list.sources;
    if (sources.empty()) return Complain(Complaint::NoFile);
    if (!std::ranges::all_of(sources, [&](Source& source) { return OpenSource(source, image); }))
        return false;

    const SImage& model = *sources.back().image;
    image.horiRes = model.horiRes;
    image.vertRes = model.vertRes;
    image.linesCMx = model.linesCMx;
    image.linesCMy = model.linesCMy;
    image.bitDepth = model.bitDepth;
    image.channels = static_cast<std::int32_t>(file.list.channels);
    image.channelSelectable =
        std::ranges::all_of(sources, [](const Source& source) { return source.image->channelSelectable; });
    file.anywhere = std::ranges::all_of(sources, ReadsAnywhere);
    return std::ranges::all_of(sources, [&](const Source& source) { return Fits(source, image); });
}

// It can do what all its sources can.
void SIpmf_Capabilities(SImageAccess access, std::string_view options, SImageCaps& caps) {
    List_Capabilities(access, options, caps);
    if (access != SImageAccess::Read) return;
    const ErrorLevel level;
    List list;
    if (!ReadList(caps.name, list)) {
        caps.orders = {true};
        return;
    }
    caps.channelSelectable = true;
    for (const Source& source : list.sources) {
        SImageCaps own;
        SImage_InquireCapabilities(source.name, access, "", static_cast<std::int32_t>(list.channels), own);
        if (std::exchange(SImage_imgError, imgNone) != imgNone) continue;
        caps.channelSelectable &= own.channelSelectable;
        for (std::size_t order = 0; order < caps.orders.size(); ++order)
            caps.orders[order] &= own.orders[order];
    }
}

} // namespace

constinit const SImageFormat SIpmf_format{
    .reads = SImage_allOrders, .open = SIpmf_Open, .create = List_Create, .inquire = SIpmf_Capabilities};

bool SIpmf_Generate(std::string_view name, std::span<const SIpmfEntry> entries) {
    std::string text;
    for (const SIpmfEntry& entry : entries) {
        if (entry.name.find('\n') != npos) return false; // it would be two lines
        std::string file = entry.name;
        StringOp_Escape(file, "\\ :+-");
        text += file.empty() ? "-\n" : SPrintf_Format("%d:%s\n", entry.channel, file);
    }
    const ErrorLevel level;
    if (!FileReplacement_Save(name, text)) return false;
    DirAcces_ChMod(name, 0666);
    return true;
}

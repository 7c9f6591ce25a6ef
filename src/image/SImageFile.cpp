// The way of a scan between a caller and a driver.
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "formats/common/Runs.h"
#include "image/SImageParts.h"
#include "image/ScanOps.h"

#include <algorithm>
#include <cstring>

using enum SImageScanOrder;

namespace {

enum class Form : std::uint8_t { Pixels, Runs, Bits };

Form FormOf(const SScan& scan) {
    return !scan.eightBit ? Form::Bits : scan.rChannel ? Form::Runs : Form::Pixels;
}

Form TakenBy(const SImageFile& file, Form form) {
    return (form == Form::Runs && file.runs) || (form == Form::Bits && file.bits) ? form : Form::Pixels;
}

std::size_t BytesOf(Form form, std::size_t pixels) {
    return form == Form::Bits ? (pixels + 7) / 8 : pixels;
}

std::size_t ChannelsOf(const SScan& scan) {
    return static_cast<std::size_t>(std::max(scan.channelCount, 0));
}

std::size_t Selected(const SImage& image) {
    return std::max<std::size_t>(ChannelSet_NumberOfSetBits(image.selectedChannels), 1);
}

void SetCounts(SScan& scan, Form form, std::size_t pixels) {
    scan.length = BytesOf(form, pixels);
    scan.entries = form == Form::Runs ? 0 : scan.length;
    if (form == Form::Bits) scan.bitPixels = pixels;
    scan.uniChannels = {};
}

// The scan for the driver: the first `shared` channels are the caller's, the others spare ones. Null without
// memory for those.
SScan* View(SImage& image, const SScan& scan, std::size_t shared, Form form, std::size_t pixels) {
    SImageState& state = SImage_StateOf(image);
    SScan &view = state.view, &spare = state.spare;
    const std::size_t channels = Selected(image), bytes = BytesOf(form, pixels);
    if (shared < channels && (spare.allocLength < bytes || ChannelsOf(spare) < channels - shared)) {
        spare = SScan{.allocLength = std::max(bytes, spare.allocLength)};
        SScan_AddChannels(&spare, static_cast<std::int32_t>(channels - shared));
        if (ChannelsOf(spare) < channels - shared) return nullptr;
    }
    for (std::size_t c = 0; c < channels; ++c)
        view.channels[c] = c < shared ? scan.channels[c] : spare.channels[c - shared];
    for (std::size_t c = channels; c < ChannelsOf(view); ++c) view.channels[c] = {};
    view.channelCount = view.maskChannel = static_cast<std::int32_t>(channels);
    view.rChannel = form == Form::Runs ? scan.rChannel : SScanChannel();
    view.eightBit = form != Form::Bits;
    view.allocLength = bytes;
    view.bitPixels = 0;
    SetCounts(view, form, pixels);
    return &view;
}

// One call of the driver; none after a failure.
template <class Call> bool Drive(SImage& image, std::uint8_t usualError, Call call) {
    SImageState& state = SImage_StateOf(image);
    if (state.failure == imgNone) {
        const std::uint32_t errors = Messages_ErrorCount(false);
        const SImageWork work(image.name);
        if (call(*image.file)) return true;
        state.failure = usualError;
        SImage_DriverFailed(image, usualError, errors);
        state.failure = SImage_imgError;
    }
    SImage_imgError = state.failure;
    return false;
}

bool RefuseScan(const SImage& image) {
    SImage_SupplyErrorInfos(image);
    SImage_Error(imgScanTooShort);
    return false;
}

// ---- Reading and writing. FALSE: the scan was refused, and the image is where it was --------------------

void PackBits(const std::uint8_t* pixels, std::size_t count, std::uint8_t* bits) {
    std::memset(bits, 0, (count + 7) / 8);
    for (std::size_t x = 0; x < count; ++x)
        bits[x / 8] |= static_cast<std::uint8_t>((pixels[x] & 128) >> x % 8);
}

// In place: the runs never overtake the pixels.
void MakeRuns(const SScan& pixels, std::size_t channels, SScan& runs) {
    Runs_ForEach(pixels, channels, pixels.length, 255, [&](std::size_t entry, std::size_t length) {
        for (std::size_t c = 0; c < channels; ++c) runs.channels[c][runs.entries] = pixels.channels[c][entry];
        runs.rChannel[runs.entries++] = static_cast<std::uint8_t>(length);
    });
}

bool Get(SImage& image, const SImageSpan& span, SScan* scan) {
    if (!scan) return RefuseScan(image);
    if (image.file->raw) {
        Drive(image, imgOpenFailed, [&](SImageFile& file) { return file.Read(image, span, *scan); });
        return true;
    }
    const auto count = static_cast<std::size_t>(span.count);
    const Form wanted = FormOf(*scan);
    if (scan->allocLength < BytesOf(wanted, count)) return RefuseScan(image);
    const std::size_t channels = std::min(ChannelsOf(*scan), Selected(image));
    Form form = TakenBy(*image.file, wanted);
    const SScan* view = nullptr;
    const bool read = Drive(image, imgOpenFailed, [&](SImageFile& file) {
        SScan* target =
            View(image, *scan, wanted == Form::Bits && form != wanted ? 0 : channels, form, count);
        view = target;
        return target && file.Read(image, span, *target);
    });

    SetCounts(*scan, wanted, count);
    if (!read) {
        SHypColPixel white;
        white.fill(image.file->white);
        ChannelSet set;
        SScan_GetChannelSet(static_cast<std::int32_t>(std::min(channels, white.size())), set);
        if (wanted == Form::Bits) {
            for (std::size_t c = 0; c < channels; ++c) std::memset(scan->channels[c], white[0], scan->length);
        } else {
            RunSink(*scan, set).Put(count, white.data());
        }
    } else if (form == wanted) {
        if (form == Form::Runs) scan->entries = view->entries;
        for (std::size_t c = 0; c < channels; ++c) {
            if (view->uniChannels.has(c)) scan->uniChannels.add(c);
        }
    } else if (wanted == Form::Runs) {
        MakeRuns(*view, channels, *scan);
    } else {
        for (std::size_t c = 0; c < channels; ++c) PackBits(view->channels[c], count, scan->channels[c]);
    }
    return true;
}

bool Put(SImage& image, const SImageSpan& span, const SScan* scan) {
    if (!scan) return RefuseScan(image);
    if (image.file->raw) {
        Drive(image, imgWriteFailed, [&](SImageFile& file) { return file.Write(image, span, *scan); });
        return true;
    }
    const auto count = static_cast<std::size_t>(span.count);
    const Form given = FormOf(*scan);
    const std::size_t bytes = given == Form::Runs ? scan->entries : BytesOf(given, count);
    if (bytes == 0 || bytes > scan->allocLength) return RefuseScan(image);
    Drive(image, imgWriteFailed, [&](SImageFile& file) {
        const std::size_t channels = std::min(ChannelsOf(*scan), Selected(image));
        const Form form = TakenBy(file, given);
        SScan* view = View(image, *scan, form == given ? channels : 0, form, count);
        if (!view) return false;
        if (form != given) SImage_MakePixels(*scan, channels, *view);
        if (form == Form::Runs) view->allocLength = view->entries = std::min(bytes, count);
        for (std::size_t c = 0; c < ChannelsOf(*view); ++c) {
            if (c >= channels) std::memset(view->channels[c], file.white, view->entries);
            if (c >= channels || (form == given && scan->uniChannels.has(c))) view->uniChannels.add(c);
        }
        file.givenChannels = channels;
        return file.Write(image, span, *view);
    });
    return true;
}

// ---- The procedures -------------------------------------------------------------------------------------

void Enter() {
    Processe_ServeSignals();
    SImage_imgError = imgNone;
}

template <class Move> void Next(SImage& image, bool writing, Move move) {
    Enter();
    SImageSpan span;
    if (!SImage_NextSpan(image, span)) return image.file->Outside(image, writing);
    if (move(span)) SImage_Step(image);
}

void ReadScan(SImage& image, SScan* scan) {
    Next(image, false, [&](const SImageSpan& span) { return Get(image, span, scan); });
}

void WriteScan(SImage& image, const SScan* scan) {
    Next(image, true, [&](const SImageSpan& span) { return Put(image, span, scan); });
}

void SkipScan(SImage& image) {
    Next(image, false, [&](const SImageSpan& span) {
        Drive(image, imgOpenFailed, [&](SImageFile& file) { return file.Skip(image, span); });
        return true;
    });
}

template <bool column>
void GetSpan(SImage& image, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan) {
    Enter();
    const SImageSpan span{column, x, y, count};
    const bool inside = SImage_Inside(image, span);
    if (inside && count > 0) {
        Get(image, span, scan);
        return;
    }
    const auto pixels = static_cast<std::size_t>(count);
    if (scan && !image.file->raw && count >= 0 && BytesOf(FormOf(*scan), pixels) <= scan->allocLength)
        SetCounts(*scan, FormOf(*scan), pixels);
    if (!inside) image.file->Outside(image, false);
}

template <bool column>
void PutSpan(SImage& image, std::int32_t x, std::int32_t y, std::int32_t count, const SScan* scan) {
    Enter();
    const SImageSpan span{column, x, y, count};
    if (!SImage_Inside(image, span)) return image.file->Outside(image, true);
    if (count > 0) Put(image, span, scan);
}

bool ByColumns(SImageScanOrder order) {
    return order == LeftRight || order == RightLeft || order == RandomVert;
}

bool InSequence(SImageScanOrder order) {
    return order == TopBottom || order == BottomTop || order == LeftRight || order == RightLeft;
}

} // namespace

void Free(SImageFile* file) noexcept {
    FreeRecord(file);
}

bool SImageFile::Read(SImage&, const SImageSpan&, SScan&) {
    return false;
}

bool SImageFile::Skip(SImage& image, const SImageSpan& span) {
    if (anywhere) return true;
    const auto count = static_cast<std::size_t>(span.count);
    SScan& spare = SImage_StateOf(image).spare;
    SScan* scan = View(image, spare, 0, Form::Pixels, count);
    if (scan && runs) { // cheaper
        SScan_AddRChannel(&spare);
        if (spare.rChannel) scan = View(image, spare, 0, Form::Runs, count);
    }
    return scan && Read(image, span, *scan);
}

bool SImageFile::Write(SImage&, const SImageSpan&, const SScan&) {
    return false;
}

bool SImageFile::Finish(SImage&) {
    return true;
}

void SImageFile::Outside(SImage& image, bool writing) {
    SImage_imgError = imgNoScan;
    if (!writing) return;
    SImage_SupplyErrorInfos(image);
    SImage_Error(imgWriteFailed);
}

void SImage_MakePixels(const SScan& scan, std::size_t channels, SScan& pixels) {
    if (FormOf(scan) == Form::Bits) {
        for (std::size_t c = 0; c < channels; ++c)
            ScanOps_Expand1to8({scan.channels[c], (pixels.length + 7) / 8},
                               {pixels.channels[c], pixels.length});
        return;
    }
    std::size_t x = 0;
    Runs_ForEach(scan, channels, pixels.length, pixels.length, [&](std::size_t entry, std::size_t length) {
        for (std::size_t c = 0; c < channels; ++c)
            std::memset(pixels.channels[c] + x, scan.channels[c][entry], length);
        x += length;
    });
}

bool SImage_Inside(const SImage& image, const SImageSpan& span) {
    return span.x >= 0 && span.y >= 0 && span.count >= 0 && span.x < image.horiRes &&
           span.y < image.vertRes &&
           span.count <= (span.column ? image.vertRes - span.y : image.horiRes - span.x);
}

void SImage_Rewind(SImage& image) {
    image.currentRow = image.sequence == TopBottom ? image.vertRes - 1 : 0;
    image.currentColumn = image.sequence == RightLeft ? image.horiRes - 1 : 0;
}

bool SImage_NextSpan(const SImage& image, SImageSpan& span) {
    span = ByColumns(image.sequence) ? SImageSpan{true, image.currentColumn, 0, image.vertRes}
                                     : SImageSpan{false, 0, image.currentRow, image.horiRes};
    return InSequence(image.sequence) && SImage_Inside(image, span);
}

void SImage_Step(SImage& image) {
    std::int32_t& line = ByColumns(image.sequence) ? image.currentColumn : image.currentRow;
    line += image.sequence == TopBottom || image.sequence == RightLeft ? -1 : 1;
}

void SImage_InstallScanProcs(SImage& image) {
    SImage_Rewind(image);
    if (!image.file) return;
    const SImageProcs defaults;
    const auto offer = [&]<class Slot>(bool served, Slot SImageProcs::*slot,
                                       std::type_identity_t<Slot> procedure) {
        if (served && image.*slot == defaults.*slot) image.*slot = procedure;
    };
    const bool reads = image.access != SImageAccess::Write, writes = image.access != SImageAccess::Read;
    const bool sequence = InSequence(image.sequence), columns = ByColumns(image.sequence);
    const bool gets = sequence ? reads && image.file->anywhere : reads || image.file->anywhere;
    offer(sequence && reads, &SImageProcs::readScan, ReadScan);
    offer(sequence && reads, &SImageProcs::skipScan, SkipScan);
    offer(sequence && writes, &SImageProcs::writeScan, WriteScan);
    offer(gets, &SImageProcs::getScan, columns ? GetSpan<true> : GetSpan<false>);
    offer(!sequence && writes, &SImageProcs::putScan, columns ? PutSpan<true> : PutSpan<false>);
    offer(image.sequence == SuperRandom && gets, &SImageProcs::getColumn, GetSpan<true>);
    offer(image.sequence == SuperRandom && writes, &SImageProcs::putColumn, PutSpan<true>);
}

void SImage_WriteRest(SImage& image) {
    const SImageFile& file = *image.file;
    if (image.writeScan != WriteScan || !file.padded || file.raw || file.anywhere) return;
    SImageSpan span;
    while (SImage_NextSpan(image, span) && SImage_StateOf(image).failure == imgNone) {
        const SScan none{.allocLength = static_cast<std::size_t>(span.count)}; // all its channels are made up
        WriteScan(image, &none);
    }
}

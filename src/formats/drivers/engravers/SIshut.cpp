// Elements of Hell shuttle disks. The name ends in "device/job/element": "0/SPRING/COVER.hct" is a picture of
// 1 or 4 channels on device 0, ".hlw" linework. Line 0 is the top row.
//
// A job has one resolution, which a new picture must have, and linework a whole multiple of. A new element
// has a provisional name until it is whole, and then replaces the older one.
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "engravers/hell/HellSCSI.h"
#include "formats/common/LineworkFile.h"
#include "formats/drivers/Drivers.h"
#include "formats/foreign/prepress/SHeCNT.h"

#include <cmath>

namespace {

constexpr std::string_view lineworkSuffix = ".hlw";
constexpr std::int32_t largest = 0xFFFF;
constexpr std::size_t colourChannels = SHeCNT_byteOfChannel.size();

// What the disk's operations raise only explains the image's error.
bool OnDisk(FunctionRef<void()> work) {
    ErrorLevel level;
    work();
    level.End();
    return HellSCSI_scsiError == HellSCSIError::None;
}

bool Refuse(std::uint8_t code) {
    SImage_Error(code);
    return false;
}

std::uint16_t TypeOf(const SImage& image) {
    return image.suffix == lineworkSuffix ? hell::lineworkType : hell::scanType;
}

std::uint32_t LineOf(const SImage& image, const SImageSpan& span) {
    return static_cast<std::uint32_t>(image.vertRes - 1 - span.y);
}

// The way to one element.
class Place {
public:
    Place() = default;
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

    ~Place() { // gives up a new one
        OnDisk([&] {
            if (element) HellSCSI_CloseElement(element);
            if (!provisionalName_.empty()) HellSCSI_RemoveElement(job_, provisionalName_);
            if (job_) HellSCSI_CloseJob(job_);
            if (jobIsNew_) hell::DestroyJob(connection_, jobName_, -1);
            if (connection_) HellSCSI_CloseConnection(connection_);
        });
    }

    bool Open(SImage& image) {
        if (!Connect(image) || !OnDisk([&] { job_ = HellSCSI_OpenJob(connection_, jobName_); }) ||
            !OnDisk([&] { element = HellSCSI_OpenElement(job_, elementName_); })) {
            return false;
        }
        hell::GetElementInfo(element, info);
        const std::int64_t units = info.type == hell::lineworkType ? info.unitsPerPixel : 1;
        if (info.type != TypeOf(image) || std::max(info.pixelsPerLine, info.lineCount) * units > largest)
            return false;
        image.horiRes = static_cast<std::int32_t>(info.pixelsPerLine * units);
        image.vertRes = static_cast<std::int32_t>(info.lineCount * units);
        image.linesCMx = image.linesCMy = static_cast<double>(Resolution() * units);
        return true;
    }

    bool Create(const SImage& image) {
        const long resolution = std::lround(image.linesCMx);
        if (image.channels != 1 && image.channels != colourChannels) return Refuse(imgWrongChannels);
        if (resolution < 1 || resolution > largest || resolution != std::lround(image.linesCMy))
            return Refuse(imgWrongSize);
        if (!Connect(image) || !OpenOrMakeJob(image, static_cast<std::uint16_t>(resolution))) return false;
        const long units =
            TypeOf(image) == hell::lineworkType && Resolution() > 0 ? resolution / Resolution() : 1;
        if (units * Resolution() != resolution || image.horiRes % units != 0 || image.vertRes % units != 0)
            return Refuse(imgWrongSize);
        if (Find(elementName_) && info.type != TypeOf(image)) return false; // that is another image

        HellSCSINewElement wanted{.name = {},
                                  .type = TypeOf(image),
                                  .lineCount = static_cast<std::uint32_t>(image.vertRes),
                                  .pixelsPerLine = static_cast<std::uint32_t>(image.horiRes),
                                  .pixelFormat = image.channels == 1 ? 0u : hell::fourBytePixels,
                                  .unitsPerPixel = static_cast<std::uint32_t>(units)};
        wanted.name.set("~" + elementName_.substr(0, hell::ElementName::capacity - 1));
        hell::DestroyElement(job_, wanted.name, -1); // of a program that was stopped
        if (!OnDisk([&] { element = HellSCSI_NewElement(job_, wanted); })) return false;
        provisionalName_ = wanted.name.str();
        return true;
    }

    bool Finish() {
        if (provisionalName_.empty()) return true;
        if (!OnDisk([&] { HellSCSI_CloseElement(element); }) ||
            (Find(elementName_) && !OnDisk([&] { HellSCSI_RemoveElement(job_, elementName_); })) ||
            !OnDisk([&] { HellSCSI_RenameElement(job_, provisionalName_, elementName_); })) {
            return false;
        }
        provisionalName_.clear();
        jobIsNew_ = false;
        return true;
    }

    HellSCSIElement element = nullptr;
    hell::ElementInfo info;

private:
    // New names are made legal. Those of other systems need not be, so they are tried as they stand.
    bool Connect(const SImage& image) {
        std::string_view path = image.name;
        path.remove_suffix(image.suffix.size());
        const auto takeLast = [&] {
            const std::size_t start = path.rfind('/') + 1;
            return std::exchange(path, path.substr(0, std::max<std::size_t>(start, 1) - 1)).substr(start);
        };
        const std::string_view elementName = takeLast(), jobName = takeLast();
        std::string_view deviceName = takeLast();
        std::uint32_t device = 0;
        if (!BConvert_StrToCard(deviceName, device) || !deviceName.empty() ||
            jobName.size() > hell::JobName::capacity || elementName.size() > hell::ElementName::capacity ||
            !OnDisk([&] { connection_ = HellSCSI_OpenConnection(device); })) {
            return false;
        }
        if (!SImage_IsNew(image) && Exists(jobName, elementName)) {
            jobName_ = jobName;
            elementName_ = elementName;
            return true;
        }
        return OnDisk([&] { HellSCSI_LegalizeJobName(jobName, jobName_); }) &&
               OnDisk([&] { HellSCSI_LegalizeElementName(elementName, elementName_); });
    }

    bool Exists(std::string_view jobName, std::string_view elementName) {
        hell::Job* job = hell::OpenJob(connection_, jobName, -1);
        hell::Element* found = hell::OpenElement(job, elementName, -1);
        const bool exists = found != nullptr;
        hell::CloseElement(found);
        hell::CloseJob(job);
        return exists;
    }

    bool OpenOrMakeJob(const SImage& image, std::uint16_t resolution) {
        job_ = hell::OpenJob(connection_, jobName_, -1);
        if (job_) return true;
        const auto millimetres = [&](std::int32_t pixels) {
            return static_cast<std::uint16_t>(
                std::min<std::int64_t>(hell::Covering(pixels * 10, resolution), largest));
        };
        HellSCSINewJob wanted{{}, millimetres(image.horiRes), millimetres(image.vertRes), resolution};
        wanted.name.set(jobName_);
        return jobIsNew_ = OnDisk([&] { job_ = HellSCSI_NewJob(connection_, wanted); });
    }

    bool Find(std::string_view name) { return hell::GetFirstElement(job_, name, info) == 0; }

    long Resolution() const {
        hell::JobInfo job;
        hell::GetJobInfo(job_, job);
        return job.resolution;
    }

    HellSCSIConnection connection_ = nullptr;
    HellSCSIJob job_ = nullptr;
    std::string jobName_, elementName_, provisionalName_;
    bool jobIsNew_ = false;
};

class Picture : public SImageFile {
public:
    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        const std::uint32_t y = LineOf(image, span);
        if (!OnDisk([&] { HellSCSI_GetScan(place.element, 0, y, scan.length, Line(image)); })) return false;
        ForEachByte(image, scan, [](std::uint8_t& stored, std::uint8_t& pixel) { pixel = stored; });
        if (image.channels == 1 || place.info.subtype != hell::contourSubtype) return true;
        if (!std::exchange(contoursLoaded_, true) && !LoadContours(image)) return false;
        SHeCNT_PatchScan(contours_, 0, static_cast<std::int32_t>(y), span.count, scan);
        return true;
    }
    bool Skip(SImage&, const SImageSpan&) override { return true; }

    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        ForEachByte(image, scan, [](std::uint8_t& stored, std::uint8_t& pixel) { stored = pixel; });
        return OnDisk([&] { HellSCSI_PutScan(place.element, 0, LineOf(image, span), scan.length, line_); });
    }
    bool Finish(SImage&) override { return place.Finish(); }

    Place place;

private:
    std::vector<std::uint8_t>& Line(const SImage& image) {
        line_.resize(static_cast<std::size_t>(image.horiRes * image.channels));
        return line_;
    }

    void ForEachByte(const SImage& image, const SScan& scan, auto move) {
        const auto channels = static_cast<std::size_t>(image.channels);
        for (std::size_t c = 0; c < channels; ++c) {
            std::uint8_t* stored = &Line(image)[channels == 1 ? 0 : SHeCNT_byteOfChannel[c]];
            std::uint8_t* pixels = scan.channels[c];
            for (std::size_t x = 0; x < scan.length; ++x) move(stored[x * channels], pixels[x]);
        }
    }

    bool LoadContours(const SImage& image) {
        if (SHeCNT_NoContour()) return true;
        std::string path;
        SFilMisc_CreateTmpName(path, ".dta");
        std::int32_t count = 0;
        HellSCSI_GetContourData(place.element, path, count);
        contours_ = SHeCNT_Create(image.vertRes, count, path);
        DirAcces_RemoveFile(path);
        return contours_ || HellSCSI_internalErr == 0;
    }

    std::vector<std::uint8_t> line_;
    Owned<SHeCNT> contours_;
    bool contoursLoaded_ = false;
};

// A run is a word: the colour's number in its high byte, the length in its low one.
class Linework : public LineworkFile {
public:
    bool Open(SImage& image) {
        hell::ColourTable table;
        if (!place.Open(image) || !OnDisk([&] { HellSCSI_GetTextColorTable(place.element, table); }) ||
            !OnDisk([&] { line_.resize(HellSCSI_GetTextLineLen(place.element) / 2); })) {
            return false;
        }
        Begin(image, colourChannels, lut.size());
        for (colours = 0; colours < lut.size(); ++colours) {
            for (std::size_t c = 0; c < colourChannels; ++c) lut[colours][c] = table[At(colours, c)];
        }
        return true;
    }

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        std::size_t count = 0;
        OnDisk([&] { count = HellSCSI_GetTextLine(place.element, LineOf(image, span), line_); });
        RunSink sink(scan, image.selectedChannels);
        for (const std::uint16_t run : std::span(line_).first(count)) {
            const auto index = static_cast<std::uint8_t>(run >> 8);
            sink.Put(run & 255u, Colour(image, index));
        }
        return sink.left() == 0;
    }
    bool Skip(SImage&, const SImageSpan&) override { return true; }

    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        line_.clear();
        ForEachIndexRun(image, scan, 255, [&](std::uint8_t index, std::size_t length) {
            line_.push_back(static_cast<std::uint16_t>(std::size_t{index} << 8 | length));
        });
        return OnDisk([&] {
            LineOf(image, span) == 0 ? HellSCSI_PutFirstTextLine(place.element, line_, scan.length)
                                     : HellSCSI_PutNextTextLine(place.element, line_);
        });
    }

    bool Finish(SImage& image) override {
        if (!SImage_IsNew(image)) return true;
        if (lutChannels > colourChannels) return Refuse(imgWrongChannels);
        hell::ColourTable table;
        table.fill(255);
        for (std::size_t i = 0; i < colours; ++i) {
            for (std::size_t c = 0; c < lutChannels; ++c) table[At(i, c)] = lut[i][c];
        }
        return OnDisk([&] { HellSCSI_PutTextColorTable(place.element, table); }) &&
               OnDisk([&] { HellSCSI_TerminatePutTextLine(place.element); }) && place.Finish();
    }

    Place place;

private:
    static std::size_t At(std::size_t colour, std::size_t channel) {
        return colour * colourChannels + SHeCNT_byteOfChannel[channel];
    }

    std::vector<std::uint16_t> line_;
};

bool SIshut_Open(SImage& image, std::string_view) {
    if (TypeOf(image) == hell::lineworkType) return SImage_Attach<Linework>(image).Open(image);
    Place& place = SImage_Attach<Picture>(image).place;
    if (!place.Open(image)) return false;
    image.channels = place.info.pixelFormat == hell::fourBytePixels ? colourChannels : 1;
    return true;
}

bool SIshut_Create(SImage& image, std::string_view) {
    if (TypeOf(image) == hell::scanType) return SImage_Attach<Picture>(image).place.Create(image);
    Linework& file = SImage_Attach<Linework>(image);
    file.Begin(image, static_cast<std::size_t>(image.channels), file.lut.size());
    return file.place.Create(image);
}

void SIshut_Capabilities(SImageAccess, std::string_view, SImageCaps& caps) {
    caps.channelCounts = {0, colourChannels - 1};
    caps.indexed = caps.name.ends_with(lineworkSuffix);
    if (caps.indexed) caps.indexedOrders = caps.orders;
}

} // namespace

constinit const SImageFormat SIshut_format{.reads = {SImageScanOrder::TopBottom},
                                           .writes = {SImageScanOrder::TopBottom},
                                           .maxChannels = colourChannels,
                                           .maxWidth = largest,
                                           .maxHeight = largest,
                                           .open = SIshut_Open,
                                           .create = SIshut_Create,
                                           .inquire = SIshut_Capabilities};

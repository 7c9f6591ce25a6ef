#include "formats/drivers/devices/SIpipe.h"

#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "formats/drivers/Drivers.h"
#include "image/SIqifOptions.h"
#include "image/ScanOps.h"
#include "ipc/SPipes.h"

#include <algorithm>
#include <cerrno>
#include <unistd.h>

namespace {

constexpr std::string_view device = "pipe.dev";
constexpr std::int64_t longestRow = 1 << 28; // bytes

constinit BFileIO nextPipe;

// A PNM image's rows, from the top. A set bit is black.
struct Layout {
    bool bits = false, plain = false;
    std::int32_t largest = 255; // sample
    std::int64_t start = 0;

    std::int64_t BytesOf(const SImage& image, std::int64_t pixels) const {
        return bits ? (pixels + 7) / 8 : pixels * image.channels * (largest > 255 ? 2 : 1);
    }
    std::int64_t PlaceOf(const SImage& image, std::int32_t x, std::int32_t y) const {
        return start + (image.vertRes - 1 - y) * BytesOf(image, image.horiRes) +
               (bits ? x / 8 : BytesOf(image, x));
    }
};

// ---- Reading --------------------------------------------------------------------------------------------

// The output of a command, or the program's own input.
class Stream : public FormatSource {
public:
    explicit Stream(FileIO file) : file_(file) {}
    ~Stream() override {
        if (!file_ || file_ == FileIO_stdin) return;
        ErrorLevel level;
        SPipes_PipeCloseAndKill(file_);
        level.End();
    }

    std::int64_t Size() override { return std::numeric_limits<std::int64_t>::max(); }

    std::size_t ReadAt(std::int64_t, BytesOut bytes) override {
        for (;; Processe_ServeSignals()) {
            const ssize_t count = read(FileIO_FileToInt(file_), bytes.data(), bytes.size());
            if (count >= 0 || errno != EINTR) return static_cast<std::size_t>(std::max<ssize_t>(count, 0));
        }
    }

    // Behind the image: did the command succeed? One with many more pages is ended, and not asked.
    bool Succeeded() {
        std::uint8_t rest[4096];
        for (int i = 0; i < 256 && file_ != FileIO_stdin; ++i) {
            if (ReadAt(0, rest) == 0) return SPipes_PipeCloseWithStatus(file_);
        }
        return true;
    }

private:
    FileIO file_;
};

class Reader : public SImageFile {
public:
    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        const auto count = static_cast<std::size_t>(span.count),
                   channels = static_cast<std::size_t>(image.channels);
        if (anywhere) input.Seek(layout_.PlaceOf(image, span.x, span.y));
        if (layout_.plain) {
            row_.resize(count * channels);
            for (std::size_t i = 0; i < row_.size() && input.ok(); ++i) row_[i] = PlainSample();
        } else if (layout_.bits) {
            ReadBits(static_cast<std::size_t>(span.x % 8), count);
        } else {
            row_.resize(static_cast<std::size_t>(layout_.BytesOf(image, span.count)));
            input.Read(row_);
            for (std::size_t i = 0; layout_.largest != 255 && i < count * channels; ++i)
                row_[i] = Scaled(layout_.largest > 255 ? row_[2 * i] << 8 | row_[2 * i + 1] : row_[i]);
        }
        SScan_DecomposeInterleaved(row_, channels, count, image.selectedChannels, false, &scan);
        return input.ok() && (!stream || span.y > 0 || stream->Succeeded());
    }

    bool ReadHeader(SImage& image) {
        const int kind = input.Byte() == 'P' ? input.Byte() - '0' : 0;
        if (kind < 1 || kind > 7) return false;
        layout_.plain = kind <= 3;
        layout_.bits = kind == 1 || kind == 4;
        image.channels = kind == 3 || kind == 6 ? 3 : 1;
        if (kind == 7) {
            if (!ReadFields(image)) return false;
        } else {
            image.horiRes = Number();
            image.vertRes = Number();
            if (!layout_.bits) layout_.largest = Number();
        }
        layout_.start = input.position();
        anywhere = !stream && !layout_.plain;
        image.linesCMx = image.linesCMy = 120;
        image.bilevel = layout_.bits;
        image.bitDepth = layout_.bits ? 1 : 8;
        image.channelSelectable = true;
        return input.ok() && layout_.largest >= 1 && layout_.largest <= 65535 && image.channels <= 128 &&
               layout_.BytesOf(image, image.horiRes) <= std::min(longestRow, input.left()) &&
               (anywhere || image.sequence == SImageScanOrder::TopBottom);
    }

    FormatInput input;
    Stream* stream = nullptr; // the input's

private:
    static bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

    // A comment counts as its line's end.
    char Next() {
        char c = static_cast<char>(input.Byte());
        for (const bool comment = c == '#'; comment && c != '\n' && input.ok();)
            c = static_cast<char>(input.Byte());
        return c;
    }

    char First() {
        char c = Next();
        while (IsSpace(c)) c = Next();
        return c;
    }

    // Takes the character behind it, too. What is no number ends the input.
    std::int32_t Number() {
        std::int64_t number = -1;
        for (char c = First(); StringOp_IsDecimalNum(c); c = input.left() > 0 ? Next() : ' ') {
            number = std::max<std::int64_t>(number, 0) * 10 + (c - '0');
            if (number > std::numeric_limits<std::int32_t>::max()) break;
        }
        if (number >= 0 && number <= std::numeric_limits<std::int32_t>::max())
            return static_cast<std::int32_t>(number);
        input.Seek(-1);
        return 0;
    }

    bool ReadFields(SImage& image) {
        for (int line = 0; line < 100 && input.ok(); ++line) {
            std::string key;
            char c = First();
            for (; !IsSpace(c) && input.ok() && key.size() < 16; c = Next()) key += c;
            if (key == "WIDTH") image.horiRes = Number();
            if (key == "HEIGHT") image.vertRes = Number();
            if (key == "DEPTH") image.channels = Number();
            if (key == "MAXVAL") layout_.largest = Number();
            while ((key == "TUPLTYPE" || key == "ENDHDR") && c != '\n' && input.ok()) c = Next();
            if (key == "ENDHDR") return true;
        }
        return false;
    }

    std::uint8_t Scaled(std::int32_t sample) const {
        return static_cast<std::uint8_t>((std::min(sample, layout_.largest) * 255 + layout_.largest / 2) /
                                         layout_.largest);
    }

    std::uint8_t PlainSample() { return layout_.bits ? (First() == '1' ? 0 : 255) : Scaled(Number()); }

    void ReadBits(std::size_t skipped, std::size_t count) {
        bits_.resize((skipped + count + 7) / 8);
        input.Read(bits_);
        for (std::uint8_t& byte : bits_) byte = static_cast<std::uint8_t>(~byte);
        row_.resize(skipped + count);
        ScanOps_Expand1to8(bits_, row_);
        row_.erase(row_.begin(), row_.begin() + static_cast<std::ptrdiff_t>(skipped));
    }

    Layout layout_;
    std::vector<std::uint8_t> row_, bits_;
};

bool OpenStream(SImage& image, FileIO file) {
    if (!file) return false;
    Reader& reader = SImage_Attach<Reader>(image);
    reader.stream = MakeOwned<Stream>(file).release();
    return reader.input.Take(Owned<FormatSource>(reader.stream)) && reader.ReadHeader(image);
}

// Empty for the program's own input and output.
std::string_view CommandOf(std::string_view name) {
    const std::size_t end = name.rfind(device);
    return end == npos ? "" : StringOp_Stripped(name.substr(0, end));
}

bool SIpipe_Open(SImage& image, std::string_view) {
    if (image.suffix == ".dev") {
        const std::string_view command = CommandOf(image.name);
        if (command.empty()) return OpenStream(image, FileIO_stdin);
        // The copy tool takes the device's name for its output.
        return SIpipe_OpenCommand(image, image.name.find(" Feltrick ") != npos ? image.name : command);
    }
    Reader& reader = SImage_Attach<Reader>(image);
    return reader.input.Open(image.name) && reader.ReadHeader(image);
}

// ---- Writing --------------------------------------------------------------------------------------------

class Writer : public SImageFile {
public:
    ~Writer() override { Close(); }

    bool Begin(SImage& image, std::string_view options) {
        layout_.bits = image.channels == 1 && (SIqif_SearchOpt(options, 'b') || image.suffix == ".pbm");
        image.bilevel = layout_.bits;
        image.bitDepth = layout_.bits ? 1 : 8;
        output.WriteText(SPrintf_Format(layout_.bits          ? "P4\n%d %d\n"
                                        : image.channels == 1 ? "P5\n%d %d\n255\n"
                                        : image.channels == 3
                                            ? "P6\n%d %d\n255\n"
                                            : "P7\nWIDTH %d\nHEIGHT %d\nDEPTH 4\nMAXVAL 255\nENDHDR\n",
                                        image.horiRes, image.vertRes));
        layout_.start = output.position();
        if (image.sequence != SImageScanOrder::Random) return output.ok();
        const auto size = static_cast<std::size_t>(layout_.BytesOf(image, image.horiRes) * image.vertRes);
        if (!layout_.bits) return output.Fill(size, 255);
        whole_ = SScan_Create(1, size, false);
        if (whole_) std::memset(whole_->channels[0], 0, size);
        return bool(whole_);
    }

    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        if (whole_) {
            PutBits(scan, static_cast<std::size_t>(span.x),
                    whole_->channels[0] + (layout_.PlaceOf(image, 0, span.y) - layout_.start));
            return true;
        }
        row_.resize(static_cast<std::size_t>(layout_.BytesOf(image, span.count)));
        if (layout_.bits) {
            PutBits(scan, 0, row_.data());
        } else {
            SScan_ComposeInterleaved(&scan, image.selectedChannels, false, row_);
        }
        return output.Seek(layout_.PlaceOf(image, span.x, span.y)) && output.Write(row_);
    }

    bool Finish(SImage&) override {
        if (whole_) output.Write({whole_->channels[0], whole_->length});
        return Close();
    }

    FormatOutput output;
    bool piped = false;

private:
    static void PutBits(const SScan& scan, std::size_t x, std::uint8_t* row) {
        const std::uint8_t* pixels = scan.channels[0];
        for (std::size_t i = 0; i < scan.length; ++i, ++x)
            row[x / 8] =
                static_cast<std::uint8_t>((row[x / 8] & ~(128 >> x % 8)) | (~pixels[i] & 128) >> x % 8);
    }

    bool Close() {
        if (!std::exchange(piped, false)) return output.Close();
        ErrorLevel level;
        BFileIO pipe = output.Release();
        const bool succeeded = SPipes_BPipeCloseWithStatus(pipe);
        level.End();
        return succeeded && output.ok();
    }

    Layout layout_;
    std::vector<std::uint8_t> row_;
    Owned<SScan> whole_; // bits in the random order: pieces of a row share bytes
};

// Before a file is made or a command is run.
bool CanWrite(const SImage& image, bool stream) {
    const bool channels = image.channels == 1 || image.channels == 3 || image.channels == 4;
    const bool order = !stream || image.sequence == SImageScanOrder::TopBottom;
    const bool size = std::int64_t{image.horiRes} * image.channels <= longestRow;
    if (!channels || !order || !size)
        SImage_Error(!channels ? imgWrongChannels : !order ? imgDriverFailed : imgWrongSize);
    return channels && order && size;
}

bool CreateStream(SImage& image, BFileIO pipe, std::string_view options) {
    Writer& writer = SImage_Attach<Writer>(image);
    writer.piped = writer.output.Take(pipe);
    return writer.piped && CanWrite(image, true) && writer.Begin(image, options);
}

bool SIpipe_Create(SImage& image, std::string_view options) {
    if (nextPipe) return CreateStream(image, std::exchange(nextPipe, {}), options);
    const bool stream = image.suffix == ".dev";
    if (stream && !CommandOf(image.name).empty())
        return SIpipe_CreateCommand(image, CommandOf(image.name), options);
    if (!CanWrite(image, stream)) return false;
    Writer& writer = SImage_Attach<Writer>(image);
    if (stream) BFileIO_Flush(BFileIO_StdOut());
    return (stream ? writer.output.Take(BFileIO_Dup(BFileIO_StdOut()))
                   : writer.output.Create(SImage_NewFile(image, image.name))) &&
           writer.Begin(image, options);
}

void SIpipe_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    caps.channelCounts = {0, 2, 3};
    caps.channelSelectable = access == SImageAccess::Read;
    if (caps.name.ends_with(".dev")) caps.orders = {caps.orders[0]};
}

// "window.dev" is shown by the copy tool.
bool SIwindow_Create(SImage& image, std::string_view) {
    image.name = device;
    return SIpipe_CreateCommand(image, "Feltrick pipe.dev window.dev >/dev/null 2>&1", "");
}

} // namespace

constinit const SImageFormat SIpipe_format{.reads = SImage_rowOrders,
                                           .writes = SImage_rowOrders,
                                           .maxChannels = 4,
                                           .open = SIpipe_Open,
                                           .create = SIpipe_Create,
                                           .inquire = SIpipe_Capabilities};

constinit const SImageFormat SIwindow_format{.writes = {SImageScanOrder::TopBottom},
                                             .maxChannels = 4,
                                             .create = SIwindow_Create,
                                             .inquire = SIpipe_Capabilities};

bool SIpipe_OpenCommand(SImage& image, std::string_view command) {
    return image.sequence == SImageScanOrder::TopBottom &&
           OpenStream(image, SPipes_PipeOpen(command, FileAccessMode::Read));
}

bool SIpipe_CreateCommand(SImage& image, std::string_view command, std::string_view options) {
    return CanWrite(image, true) &&
           CreateStream(image, SPipes_BPipeOpen(command, FileAccessMode::Write), options);
}

void SIpipe_OverridePipe(BFileIO pipe) {
    nextPipe = pipe;
}

// The previews in a file of the CIP3 Print Production Format, as one image with a channel for each
// separation.
//
// Rows come as they are stored, whatever the matrix says. Behind the end mark of run-length data the image
// is grey; a file that is cut is damaged.
#include "base/files/BOutIn.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "formats/common/FormatInput.h"
#include "formats/drivers/Drivers.h"
#include "formats/own/ImageLists.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <vector>

namespace {

constexpr std::size_t mostSeparations = 128, mostChannels = 16, longestLine = 5120;
constexpr std::uint8_t grey = 127;
constexpr std::uint8_t imgOnlyRead = 14;

bool IsHexDigit(char c) {
    return std::isxdigit(static_cast<unsigned char>(c)) != 0;
}

// Each character of the line is a byte of the file, so that positions can be counted.
bool NextLine(FormatInput& input, std::string& line) {
    line.clear();
    if (input.left() == 0) return false;
    for (char c; input.left() > 0 && (c = static_cast<char>(input.Byte())) != '\n';) {
        if (line.size() < longestLine) line += c == '\t' || c == '\r' ? ' ' : c;
    }
    return true;
}

// ---- The header -----------------------------------------------------------------------------------------

struct Header {
    std::vector<std::string> separations;
    std::int32_t width = 0, height = 0;
    double dpiX = 0, dpiY = 0;
    bool runLength = false, hex = false;
    bool turned = false; // by a quarter
};

// Each of these gets what follows its key, and answers what is wrong with that.
using Fault = std::string_view;

std::string_view InBrackets(std::string_view value) {
    value = List_WithoutIndent(value);
    return value.substr(value.starts_with('[') ? 1 : 0);
}

Fault TakeNames(std::string_view value, Header& header) {
    header.separations.clear();
    while (header.separations.size() < mostSeparations) {
        const std::size_t open = value.find('('), close = value.find(')', open);
        if (close == npos) break;
        header.separations.emplace_back(StringOp_Stripped(value.substr(open + 1, close - open - 1)));
        value.remove_prefix(close);
    }
    return header.separations.empty() ? "No separation found" : "";
}

Fault TakeWidth(std::string_view value, Header& header) {
    return BConvert_StrToInt(value, header.width) && header.width > 0 ? "" : "Could not read image width";
}

Fault TakeHeight(std::string_view value, Header& header) {
    return BConvert_StrToInt(value, header.height) && header.height > 0 ? "" : "Could not read image height";
}

Fault TakeCompression(std::string_view value, Header& header) {
    header.runLength = value.find("/None") == npos;
    return !header.runLength || value.find("/RunLengthDecode") != npos ? "" : "Compression not supported";
}

Fault TakeEncoding(std::string_view value, Header& header) {
    header.hex = value.find("/ASCIIHexDecode") != npos;
    return header.hex || value.find("/Binary") != npos ? "" : "Encoding not supported";
}

Fault TakeResolution(std::string_view value, Header& header) {
    value = InBrackets(value);
    const auto take = [&](double& dpi) { return BConvert_StrToReal(value, dpi) && dpi > 0 && dpi < 0x1p31; };
    return !take(header.dpiX) ? "Could not read x-res" : !take(header.dpiY) ? "Could not read y-res" : "";
}

Fault TakeMatrix(std::string_view value, Header& header) {
    static constexpr std::array<std::string_view, 8> orientations{"+00+00", "+00-0+", "-00++0", "-00-++",
                                                                  "0++000", "0+-0+0", "0-+00+", "0--0++"};
    value = InBrackets(value);
    std::string signs;
    for (std::int32_t number = 0;
         signs.size() < 6 && BConvert_StrToInt(value, number) && !value.starts_with('.');) {
        signs += number > 0 ? '+' : number < 0 ? '-' : '0';
    }
    header.turned = signs.starts_with('0');
    return std::ranges::count(orientations, signs) > 0 ? "" : "Could not parse image matrix";
}

// Tells of every fault, not only of the first.
bool ReadHeader(FormatInput& input, Header& header) {
    struct Key {
        std::string_view name;
        Fault (*take)(std::string_view value, Header& header);
        bool seen = false;
    };
    Key keys[] = {
        {"/CIP3AdmSeparationNames", TakeNames},      {"/CIP3PreviewImageWidth", TakeWidth},
        {"/CIP3PreviewImageHeight", TakeHeight},     {"/CIP3PreviewImageCompression", TakeCompression},
        {"/CIP3PreviewImageEncoding", TakeEncoding}, {"/CIP3PreviewImageResolution", TakeResolution},
        {"/CIP3PreviewImageMatrix", TakeMatrix}};
    bool sound = true;
    for (std::string whole; !std::ranges::all_of(keys, &Key::seen);) {
        if (!NextLine(input, whole)) return false;
        const std::string_view line = StringOp_Stripped(whole);
        for (Key& key : keys) {
            if (!line.starts_with(key.name)) continue;
            key.seen = true;
            const Fault fault = key.take(line.substr(key.name.size()), header);
            if (fault.empty()) continue;
            BOutIn_WriteStringLn(BFileIO_StdErr(), std::string(line).append("\n --> ").append(fault));
            sound = false;
        }
    }
    return sound;
}

// ---- The data -------------------------------------------------------------------------------------------

struct Separation {
    std::int64_t position = -1; // of its next byte; -1: it has no data, and is white

    // The run that goes on in the next row.
    std::size_t left = 0;
    bool literal = false;
    std::uint8_t value = 0;
};

// They begin behind the operator, or on the next line.
bool FindData(FormatInput& input, Separation& separation) {
    constexpr std::string_view name = "CIP3PreviewImage";
    std::string whole;
    for (std::int64_t start = input.position(); NextLine(input, whole); start = input.position()) {
        const std::string_view line = List_WithoutIndent(whole);
        if (!line.starts_with(name)) continue;
        const auto digit = std::ranges::find_if(line.substr(name.size()), IsHexDigit);
        separation.position =
            digit == line.end() ? input.position() : start + (std::to_address(digit) - whole.data());
        return true;
    }
    return false;
}

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan&, SScan& scan) override {
        for (std::size_t c = 0; c < channels.size(); ++c) {
            Separation& separation = channels[c];
            const std::span<std::uint8_t> row(static_cast<std::uint8_t*>(scan.channels[c]), scan.length);
            if (separation.position < 0) {
                std::ranges::fill(row, 255);
                continue;
            }
            input.Seek(separation.position);
            header.runLength ? Decode(separation, row) : Copy(row);
            separation.position = input.position();
        }
        return input.ok();
    }

    FormatInput input;
    Header header;
    std::vector<Separation> channels;

private:
    int Digit() {
        while (input.ok()) {
            const auto c = static_cast<char>(input.Byte());
            if (IsHexDigit(c)) return c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10;
        }
        return 0;
    }

    std::uint8_t Byte() {
        if (!header.hex) return input.Byte();
        const int high = Digit(), low = Digit();
        return static_cast<std::uint8_t>(high * 16 + low);
    }

    void Copy(std::span<std::uint8_t> pixels) {
        for (std::uint8_t& pixel : pixels) pixel = Byte();
    }

    void Decode(Separation& run, std::span<std::uint8_t> row) {
        while (!row.empty() && input.ok()) {
            if (run.left == 0) {
                const std::size_t code = Byte(); // 128: the end, for good
                run.literal = code < 128;
                run.left = code < 128 ? code + 1 : code > 128 ? 257 - code : npos;
                run.value = code > 128 ? Byte() : grey;
            }
            const auto part = row.first(std::min(run.left, row.size()));
            run.literal ? Copy(part) : void(std::ranges::fill(part, run.value));
            run.left -= part.size();
            row = row.subspan(part.size());
        }
    }
};

// Where there are several, the process colours have the first four channels, whether they are there or not.
bool SIppf_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    if (!file.input.Open(image.name) || !ReadHeader(file.input, file.header)) return false;
    const Header& header = file.header;

    static constexpr std::array<std::string_view, 4> process{"Cyan", "Magenta", "Yellow", "Black"};
    const bool several = header.separations.size() > 1;
    file.channels.resize(several ? process.size() : 0);
    for (const std::string& name : header.separations) {
        Separation separation;
        if (!FindData(file.input, separation)) return false;
        const auto c = static_cast<std::size_t>(std::ranges::find(process, name) - process.begin());
        if (several && c < process.size() && file.channels[c].position < 0) {
            file.channels[c] = separation;
        } else if (file.channels.size() < mostChannels) {
            file.channels.push_back(separation);
        }
    }
    image.channels = static_cast<std::int32_t>(file.channels.size());
    image.horiRes = header.width;
    image.vertRes = header.height;
    image.linesCMx = header.dpiX / 2.54;
    image.linesCMy = header.dpiY / 2.54;
    if (header.turned) {
        std::swap(image.horiRes, image.vertRes);
        std::swap(image.linesCMx, image.linesCMy);
    }
    return true;
}

bool SIppf_Create(SImage&, std::string_view) {
    SImage_imgError = imgOnlyRead;
    return false;
}

} // namespace

constinit const SImageFormat SIppf_format{.reads = {SImageScanOrder::TopBottom},
                                          .maxChannels = mostChannels,
                                          .open = SIppf_Open,
                                          .create = SIppf_Create};

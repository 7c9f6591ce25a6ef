#include "formats/foreign/prepress/NGSFile.h"

#include "base/files/DirAcces.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "image/SScan.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

using enum NGSField;

namespace {

constexpr std::uint32_t magic = 0xC3C9C6B1, version = 3, headerLength = 348, date = 0x29D06954;
constexpr std::size_t headerSize = sizeof NGSHeader::bytes, nameLength = 8;
constexpr std::size_t lastMagic = headerSize - static_cast<std::size_t>(DataSize); // all that is read fits

char SizeLetter(std::int32_t side) {
    if (side == 96) return 'W';
    if (side == 960) return 'X';
    if (side == 1024) return 'Y';
    const auto bits = std::bit_width(static_cast<std::uint32_t>(std::max(side, 1) - 1));
    return static_cast<char>(std::min<std::int64_t>('@' + bits, 'R'));
}

bool Unpadded(const NGSKind& kind, const NGSImage& image) {
    return kind.preview && std::max(image.width, image.height) == 96;
}

// Other systems begin the header some bytes into the file.
bool Align(NGSHeader& header, const FormatInput& input) {
    std::size_t start = 0;
    while (start <= lastMagic && SNGSct_GetCard32(header.bytes, start) != magic) ++start;
    if (start == 0) return header.Number(SizeCheck) == 0 || SNGSct_BigFile(input);
    std::shift_left(header.bytes.begin(), header.bytes.end(), static_cast<std::ptrdiff_t>(start));
    return start <= lastMagic;
}

} // namespace

// ---- Names ----------------------------------------------------------------------------------------------

NGSName SNGSct_CreateName(std::string_view name, std::string_view suffix, std::int32_t width,
                          std::int32_t height) {
    const std::string_view directory = name.substr(0, name.rfind('/') + 1);
    name.remove_prefix(directory.size());
    const std::string shortName(name.substr(0, std::min(name.find('.'), nameLength)));
    return {shortName,
            std::string(directory).append(shortName).append(suffix) + SizeLetter(std::max(width, height))};
}

void SNGSct_LowShift(std::string& name) {
    const std::size_t start = name.rfind('/') + 1, dash = name.rfind('-');
    if (dash != npos && dash > start) name[dash] = '.';
    for (std::size_t i = start; i < name.size(); ++i) {
        if (name[i] >= 'A' && name[i] <= 'Z') name[i] = static_cast<char>(name[i] - 'A' + 'a');
    }
}

std::array<std::string, 3> NGS_Spellings(std::string_view name) {
    std::string dashed(name);
    if (const std::size_t dot = name.find_last_of("./"); dot != npos && name[dot] == '.') dashed[dot] = '-';
    std::string lower = dashed;
    SNGSct_LowShift(lower);
    return {std::string(name), dashed, lower};
}

// ---- The header -----------------------------------------------------------------------------------------

std::uint32_t SNGSct_GetCard32(BytesIn buffer, std::size_t position) {
    return LoadNumber<std::uint32_t>(&buffer[position], ByteOrder::BigEndian);
}

void SNGSct_PutCard32(BytesOut buffer, std::size_t position, std::uint32_t value) {
    StoreNumber(&buffer[position], value, ByteOrder::BigEndian);
}

std::uint32_t NGSHeader::Number(NGSField field) const {
    return SNGSct_GetCard32(bytes, static_cast<std::size_t>(field));
}

float NGSHeader::Real(NGSField field) const {
    return std::bit_cast<float>(Number(field));
}

std::int32_t NGSHeader::Count(NGSField field) const {
    const double count = double{Real(field)} + 0.5;
    return count >= 1 && count < NGS_largestSide + 1 ? static_cast<std::int32_t>(count) : 0;
}

void NGSHeader::SetNumber(NGSField field, std::uint32_t value) {
    SNGSct_PutCard32(bytes, static_cast<std::size_t>(field), value);
}

void NGSHeader::SetReal(NGSField field, double value) {
    SetNumber(field, std::bit_cast<std::uint32_t>(static_cast<float>(value)));
}

bool NGS_Open(FormatInput& input, std::string_view name, NGSHeader& header, NGSImage& image) {
    const ErrorLevel quiet;
    const auto opens = [&](const std::string& spelling) { return input.Open(spelling); };
    if (std::ranges::none_of(NGS_Spellings(name), opens) || !input.Read(header.bytes)) return false;
    if (Debug_debug) SNGSct_DumpHeader(name, header);
    if (!Align(header, input) || header.Number(Version) != version ||
        header.Number(HeaderLength) != headerLength) {
        return false;
    }
    const auto resolution = [&](NGSField field) {
        const double lines = 10 * double{header.Real(field)};
        return lines >= 1e-3 && std::isfinite(lines) ? lines : 120;
    };
    image = {header.Count(Pixels), header.Count(Lines), resolution(PixelResolution),
             resolution(LineResolution)};
    return image.width > 0 && image.height > 0;
}

NGSHeader NGS_NewHeader(const NGSKind& kind, std::string_view shortName, const NGSImage& image) {
    NGSHeader header;
    const auto setText = [&](NGSField field, std::string_view text) {
        std::ranges::copy(text.substr(0, nameLength), &header.bytes[static_cast<std::size_t>(field)]);
    };
    header.SetNumber(Magic, magic);
    header.SetNumber(Version, version);
    header.SetNumber(HeaderLength, headerLength);
    setText(Name, shortName);
    setText(Creator, kind.creator);
    setText(NameAgain, shortName);
    header.SetNumber(Date, date);
    header.SetNumber(DateAgain, date);
    header.SetReal(Pixels, image.width);
    header.SetReal(Lines, image.height);
    header.SetReal(Length, image.width / (image.resX / 10));
    header.SetReal(Breadth, image.height / (image.resY / 10));
    header.SetReal(PixelResolution, image.resX / 10);
    header.SetReal(LineResolution, image.resY / 10);
    header.SetReal(StoredPixels, image.width);
    header.SetReal(StoredLines, image.height);
    header.SetNumber(PixelDepth, kind.pixelDepth);
    header.SetNumber(Orientation, 1);
    header.SetNumber(Channels, static_cast<std::uint32_t>(kind.letters.size()));
    setText(Letters, kind.letters);
    header.SetNumber(Value0, kind.value0);
    header.SetNumber(Value100, kind.value100);
    header.SetNumber(DataKind, kind.dataKind);
    return header;
}

void SNGSct_DumpHeader(std::string_view name, const NGSHeader& header) {
    constexpr std::pair<const char*, NGSField> fields[] = {{"numpixels", Pixels},
                                                           {"numlines", Lines},
                                                           {"length", Length},
                                                           {"breadth", Breadth},
                                                           {"pixelresn", PixelResolution},
                                                           {"lineresn", LineResolution},
                                                           {"numpixpad", StoredPixels},
                                                           {"numlinespad", StoredLines},
                                                           {"pixdepth", PixelDepth},
                                                           {"orientation", Orientation},
                                                           {"value0", Value0},
                                                           {"value100", Value100}};
    Debug_WriteStringLn(name);
    if (header.Number(Magic) != magic) return Debug_WriteStringLn("--> bad magic number !");
    for (const auto& [label, field] : fields) {
        Debug_WriteString(SPrintf_Format("img_%-12s = ", label));
        field < PixelDepth ? Debug_WriteRealLn(header.Real(field), 8, 3)
                           : Debug_WriteCardLn(header.Number(field), 0);
    }
    Debug_WriteLn();
}

bool SNGSct_BigFile(const FormatInput& input) {
    return std::cmp_greater(input.size(), headerSize);
}

// ---- Files ----------------------------------------------------------------------------------------------

NGSNewFile::~NGSNewFile() {
    if (!name_.empty()) DirAcces_RemoveFile(name_);
}

bool NGSNewFile::Begin(const std::string& name, const NGSImage& image) {
    const ErrorLevel quiet;
    const auto [least, most] = std::minmax(image.width, image.height);
    if (least < 1 || most > NGS_largestSide || !(image.resX > 0 && image.resY > 0) || !Create(name))
        return false;
    name_ = name;
    return true;
}

bool NGSNewFile::Keep() {
    if (Close()) name_.clear();
    return ok();
}

bool NGSRaster::Open(std::string_view name, const NGSKind& kind, NGSHeader& header, NGSImage& image) {
    if (!NGS_Open(input_, name, header, image) || header.Number(PixelDepth) != kind.pixelDepth ||
        header.Number(Channels) != kind.letters.size() || header.Number(DataKind) != kind.dataKind) {
        return false;
    }
    const bool turned = kind.preview && header.Number(Orientation) == 0;
    if (turned) image = {image.height, image.width, image.resY, image.resX};
    const std::int64_t stored = header.Count(turned ? StoredLines : StoredPixels);
    const std::int64_t pixelSize = kind.pixelDepth / 8;
    bottomFirst_ = kind.preview && header.Number(Orientation) == 2;
    width_ = static_cast<std::size_t>(image.width);
    height_ = image.height;
    dataOffset_ = header.Number(DataOffset);
    lineSize_ = (Unpadded(kind, image) ? image.width : stored) * pixelSize;
    if (stored < image.width || lineSize_ > input_.size()) return false;
    line_.resize(static_cast<std::size_t>(image.width * pixelSize));
    return true;
}

bool NGSRaster::Create(std::string& name, const NGSKind& kind, const NGSImage& image, std::int32_t multiple) {
    const NGSName names = SNGSct_CreateName(name, kind.suffix, image.width, image.height);
    name = names.fullName;
    if (Unpadded(kind, image)) multiple = 1;
    const std::int64_t stored = (std::int64_t{image.width} + multiple - 1) / multiple * multiple;
    lineSize_ = stored * kind.pixelDepth / 8;
    if (lineSize_ > std::numeric_limits<std::uint32_t>::max() / std::int64_t{std::max(image.height, 1)} ||
        !output_.Begin(name, image)) {
        return false;
    }
    writing_ = true;
    width_ = static_cast<std::size_t>(image.width);
    height_ = image.height;
    dataOffset_ = headerSize;
    line_.resize(static_cast<std::size_t>(lineSize_));

    NGSHeader header = NGS_NewHeader(kind, names.shortName, image);
    header.SetReal(StoredPixels, static_cast<double>(stored));
    header.SetNumber(DataOffset, headerSize);
    header.SetNumber(DataSize, static_cast<std::uint32_t>(lineSize_ * height_));
    return output_.Write(header.bytes);
}

bool NGSRaster::Close() {
    return !writing_ || (linesPut_ >= height_ && output_.Keep());
}

bool NGSRaster::Fits(const SScan& scan, std::size_t channels) const {
    return std::cmp_greater_equal(scan.channelCount, channels) && scan.allocLength >= width_;
}

std::int64_t NGSRaster::PositionOf(std::int32_t row) const {
    return dataOffset_ + (bottomFirst_ ? row : height_ - 1 - row) * lineSize_;
}

bool NGSRaster::Get(std::int32_t row, SScan& scan) {
    if (writing_ || row < 0 || row >= height_) return false;
    input_.Seek(PositionOf(row));
    if (!input_.Read(line_)) return false;
    scan.length = scan.entries = width_;
    scan.uniChannels = {};
    return true;
}

bool NGSRaster::Put(std::int32_t row) {
    if (!writing_ || row < 0 || row >= height_) return false;
    ++linesPut_;
    return output_.Seek(PositionOf(row)) && output_.Write(line_);
}

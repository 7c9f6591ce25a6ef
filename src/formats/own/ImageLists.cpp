#include "formats/own/ImageLists.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "image/SISOpt.h"
#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

BFileIO OpenText(std::string_view name) {
    ErrorLevel level;
    const BFileIO file = BFileIO_Open(name, FileAccessMode::Read);
    level.End();
    return file;
}

WIDE_VECTORS void Darken(const std::uint8_t* source, std::size_t count, std::uint8_t* target) {
    for (std::size_t x = 0; x < count; ++x) target[x] = std::min(target[x], source[x]);
}

WIDE_VECTORS void Lighten(const std::uint8_t* source, std::size_t count, std::uint8_t* target) {
    for (std::size_t x = 0; x < count; ++x) target[x] = std::max(target[x], source[x]);
}

} // namespace

ListText::ListText(std::string_view name) : file_(OpenText(name)) {}

bool ListText::Next(std::string& line) {
    return file_ && BOutIn_NextLine(file_, line);
}

bool ListText::Next(std::int32_t& number) {
    std::string line;
    if (!Next(line)) return false;
    std::string_view rest = line;
    return BConvert_StrToInt(rest, number);
}

bool ListText::Next(double& number) {
    std::string line;
    if (!Next(line)) return false;
    std::string_view rest = line;
    return BConvert_StrToReal(rest, number) && std::isfinite(number);
}

ListMember& ListMember::operator=(ListMember&& other) noexcept {
    Close();
    image_ = std::move(other.image_);
    row_ = std::move(other.row_);
    damaged_ = other.damaged_;
    return *this;
}

bool ListMember::Open(std::string_view name, SImageScanOrder order, bool expandLUT) {
    Close();
    const SISOptKeeper options; // the next member's, too
    ErrorLevel level;
    image_ = SImage_OpenStored(name, expandLUT, SImageAccess::Read, order);
    if (image_ && image_->sequence != order) Close(); // a montage opens in any order, and keeps its own
    level.End();
    SImage_imgError = imgNone;
    return bool(image_);
}

void ListMember::Close() {
    SImage_Discard(image_); // nothing is lost, and nothing fails
    row_ = nullptr;
    damaged_ = false;
}

bool ListMember::GaveRow(ErrorLevel& level) {
    const std::uint8_t error = std::exchange(SImage_imgError, imgNone);
    damaged_ |= error != imgNone && error != imgNoScan;
    if (damaged_) level.End();
    return error == imgNone;
}

SScan* ListMember::Read(Depth depth) {
    if (!image_) return nullptr;
    ErrorLevel level;
    if (!row_) {
        const auto width = static_cast<std::size_t>(image_->horiRes);
        row_ = depth == Depth::Bits ? SScan_Create1Bit(image_->channels, width)
                                    : SScan_Create(image_->channels, width, false);
    }
    image_->readScan(*image_, row_);
    return GaveRow(level) ? row_.get() : nullptr;
}

bool ListMember::Skip() {
    if (!image_) return false;
    ErrorLevel level;
    image_->skipScan(*image_);
    return GaveRow(level);
}

std::string_view List_WithoutIndent(std::string_view line) {
    while (!line.empty() && StringOp_IsWhiteOrLn(line[0])) line.remove_prefix(1);
    return line;
}

std::string List_Beside(std::string_view list, std::string_view name) {
    std::string directory, own;
    DirAcces_ExcludePath(list, directory, own);
    if (directory.empty() || name.starts_with('/')) return std::string(name);
    return DirAcces_IncludePath(directory, name.starts_with("./") ? name.substr(1) : name);
}

bool List_Round(double pixels, std::int32_t& size) {
    if (!(pixels >= 0.5 && pixels < std::numeric_limits<std::int32_t>::max())) return false;
    size = static_cast<std::int32_t>(pixels + 0.5);
    return true;
}

void List_CopyRow(const std::uint8_t* source, std::size_t count, std::uint8_t* target, std::size_t width) {
    count = std::min(count, width);
    std::memcpy(target, source, count);
    std::memset(target + count, 255, width - count);
}

void List_KeepDarker(const std::uint8_t* source, std::size_t count, std::uint8_t* target) {
    Darken(source, count, target);
}

void List_KeepLighter(const std::uint8_t* source, std::size_t count, std::uint8_t* target) {
    Lighten(source, count, target);
}

bool List_Create(SImage&, std::string_view) {
    SImage_imgError = imgCreateFailed;
    return false;
}

void List_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    if (access != SImageAccess::Read) caps.channelCounts = {};
}

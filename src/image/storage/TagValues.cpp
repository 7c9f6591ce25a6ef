#include "image/storage/TagValues.h"

#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "ipc/SPipes.h"

namespace {

constexpr std::size_t mostPacked = 30'000;
constexpr std::string_view nothing = "  ";

} // namespace

BytesIn TagValues_NotEmpty(BytesIn data) {
    return data.empty() ? BytesIn(nothing) : data;
}

std::string TagValues_TextOf(double value) {
    std::string text;
    BConvert_RealToStr(text, 20, -12, value);
    return text;
}

bool TagValues_ReadReal(std::string_view text, double& value) {
    return BConvert_StrToReal(text, value);
}

bool TagValues_ReadInteger(std::string_view text, std::int32_t& value) {
    std::int32_t read = 0;
    if (!BConvert_StrToInt(text, read) || text.starts_with('.')) return false;
    value = read;
    return true;
}

bool TagValues_PackFile(std::string_view path, std::string& packed) {
    const ErrorLevel level;
    FileIO output = SPipes_PipeOpen("gzip < " + ShellQuote(path), FileAccessMode::Read);
    if (!output) return false;
    packed.resize(mostPacked + 1);
    FileIO_Read(output, packed.data(), packed.size());
    packed.resize(FileIO_bytesTransferred);
    return SPipes_PipeCloseWithStatus(output) && packed.size() <= mostPacked;
}

bool TagValues_UnpackFile(BytesIn packed, std::string_view path) {
    const ErrorLevel level;
    FileReplacement replacement(path);
    if (!replacement.file()) return false;
    FileIO input = SPipes_PipeOpen("gunzip > " + ShellQuote(replacement.temporary()), FileAccessMode::Write);
    if (!input) return false;
    FileIO_Write(input, packed.data(), packed.size());
    const bool written = FileIO_ioError == ioNone;
    return replacement.Finish(SPipes_PipeCloseWithStatus(input) && written);
}

#include "screening/sets/SGrada.h"

#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "image/SScan.h"

#include <numeric>

namespace {

std::string WithExtension(std::string_view fileName, std::string_view extension) {
    std::string name(fileName);
    if (!extension.empty()) SFilMisc_RequireExtension(name, extension);
    return name;
}

} // namespace

bool SGrada_ReadGradation(std::string_view variable, std::string_view fileName, std::string_view extension,
                          SGradaTable& table) {
    const ErrorLevel level;
    const FileIO_Guard file(
        DirAcces_PathLookup(variable, WithExtension(fileName, extension), FileAccessMode::Read));
    if (!file) return false;
    FileIO_Read(file, table.data(), table.size());
    return FileIO_ioError <= ioEndOfFile;
}

bool SGrada_WriteGradation(std::string_view fileName, std::string_view extension, const SGradaTable& table) {
    const ErrorLevel level;
    FileReplacement replacement(WithExtension(fileName, extension));
    if (!replacement.file()) return false;
    FileIO_Write(replacement.file(), table.data(), table.size());
    return replacement.Finish(FileIO_ioError == ioNone);
}

void SGrada_LinearGradation(SGradaTable& table) {
    std::iota(table.begin(), table.end(), std::uint8_t{0});
}

void SGrada_InverseGradation(SGradaTable& table) {
    std::iota(table.rbegin(), table.rend(), std::uint8_t{0});
}

void SGrada_FilterScan(SScan& scan, std::int32_t channel, const SGradaTable& table, bool invert) {
    if (channel < 0 || channel >= scan.channelCount) return;
    const std::uint8_t flip = invert ? 255 : 0;
    for (std::uint8_t& pixel : std::span<std::uint8_t>(scan.channels[channel] + 0, scan.length))
        pixel = table[pixel ^ flip] ^ flip;
}

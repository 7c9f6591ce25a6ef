#include "engravers/EngraverFiles.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"

#include <algorithm>
#include <cmath>
#include <limits>

constinit std::uint8_t EngraverFiles_ioError = ioNone;

namespace {

bool Fail(std::uint8_t code) {
    EngraverFiles_ioError = code == ioNone ? std::uint8_t{ioFailed} : code;
    return false;
}

} // namespace

bool EngraverFiles_Save(std::string_view path, std::string_view text) {
    EngraverFiles_ioError = ioNone;
    const ErrorLevel level;
    FileReplacement replacement(path);
    if (!replacement.file()) return Fail(FileIO_ioError);
    FileIO_Write(replacement.file(), text.data(), text.size());
    if (FileIO_ioError != ioNone) return Fail(FileIO_ioError);
    if (!replacement.Finish(true)) return Fail(FileIO_ioError);
    DirAcces_ChMod(path, 0666);
    return true;
}

bool EngraverFiles_ReadLines(std::string_view path, std::vector<std::string>& lines) {
    EngraverFiles_ioError = ioNone;
    lines.clear();
    const ErrorLevel level;
    const BFileIO_Guard file(BFileIO_Open(path, FileAccessMode::Read));
    if (!file) return Fail(BFileIO_ioError);
    std::string line;
    while (BOutIn_ReadString(file, line)) lines.push_back(line);
    if (BFileIO_ioError > ioEndOfFile) return Fail(BFileIO_ioError);
    if (!line.empty()) lines.push_back(line);
    return true;
}

std::string EngraverFiles_WithSuffix(std::string_view path, std::string_view suffix) {
    std::string result(path);
    SFilMisc_StripAnySuffix(result);
    SFilMisc_RequireExtension(result, suffix);
    return result;
}

std::string EngraverFiles_NameOf(std::string_view path) {
    return std::string(path.substr(path.rfind('/') + 1));
}

std::int32_t EngraverFiles_Whole(double value) {
    using Limits = std::numeric_limits<std::int32_t>;
    if (std::isnan(value)) return 0;
    return static_cast<std::int32_t>(std::clamp<double>(value, Limits::min(), Limits::max()));
}

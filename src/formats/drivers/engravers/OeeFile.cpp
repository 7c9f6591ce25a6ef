#include "formats/drivers/engravers/OeeFile.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "image/SIqifOptions.h"
#include "image/overviews/SFImage.h"

namespace {

constexpr std::string_view letters = "CMYK0123456789AB";
static_assert(letters.size() == OeeFile_mostSeparations);

bool Fail(std::uint8_t code, std::string_view name) {
    Messages_SupplyAdditionalInfo(name);
    SImage_Error(code);
    return false;
}

} // namespace

std::string OeeFile_SepName(std::string_view name, std::size_t separation, std::string_view suffix) {
    std::string result(name);
    SFilMisc_StripAnySuffix(result);
    if (separation < letters.size()) result += letters[separation];
    return result.append(suffix);
}

void OeeFile_Capabilities(SImageAccess access, std::string_view suffix, SImageCaps& caps) {
    caps.channelSelectable = true;
    if (access == SImageAccess::Update) caps.channelCounts = {};
    if (access != SImageAccess::Read) return;
    const ErrorLevel level;
    ChannelSet found;
    for (std::size_t number = 0; number < letters.size(); ++number) {
        if (SOeeComp_LoadCompressed(OeeFile_SepName(caps.name, number, suffix))) found.add(number);
    }
    if (SOeeComp_LoadCompressed(caps.name)) found = {0};
    if (!found.empty()) caps.channelCounts = found;
}

std::vector<std::string> OeeFile_Remove(std::string_view name) {
    std::vector<std::string> files = SFImage_Separations(name, true);
    files.emplace_back(name);
    std::erase_if(files, [](const std::string& path) {
        return !DirAcces_Access(path, AccessMode::Write) || !DirAcces_RemoveFile(path);
    });
    return files;
}

// ---- Reading ---------------------------------------------------------------------------------------

bool OeeFile::Open(SImage& image) {
    const bool single = DirAcces_Access(image.name, AccessMode::Read);
    for (std::size_t number = 0; number < (single ? 1 : letters.size()); ++number) {
        const std::string path = single ? image.name : OeeFile_SepName(image.name, number, suffix_);
        if (number > 0 && !DirAcces_Access(path, AccessMode::Exists)) break;
        auto file = SOeeComp_LoadCompressed(path);
        if (!file) {
            const std::string& missed = DirAcces_Access(image.name, AccessMode::Exists) ? image.name : path;
            SFilMisc_ExplainReading(missed);
            return Fail(imgWrongChannels, missed);
        }
        const auto& oee = SOeeComp_HeaderOf(*file).oee;
        if (number == 0) {
            image.horiRes = oee.height;
            image.vertRes = oee.width;
            image.linesCMx = oee.mmPerPixelVertically > 0 ? 10 / oee.mmPerPixelVertically : 0;
            image.linesCMy = oee.mmPerPixelHorizontally > 0 ? 10 / oee.mmPerPixelHorizontally : 0;
        }
        if (oee.height != image.horiRes || oee.width != image.vertRes) return Fail(imgWrongSize, path);
        separations.push_back({number, path, std::move(file)});
    }
    image.channels = static_cast<std::int32_t>(separations.size());
    image.channelSelectable = true;
    return true;
}

bool OeeFile::ReadRow(const SImage& image, std::size_t index, std::int32_t y, std::uint8_t* row) {
    revolution.resize(static_cast<std::size_t>(image.horiRes));
    if (!SOeeComp_DecompressRevClip(*separations[index].file, image.vertRes - 1 - y, revolution.data(), 0,
                                    revolution.size())) {
        return false;
    }
    SOeeComp_TurnRow(revolution, row);
    return true;
}

bool OeeFile::Read(SImage& image, const SImageSpan& span, SScan& scan) {
    for (std::size_t index = 0, channel = 0; index < separations.size(); ++index) {
        if (image.selectedChannels.has(index) && !ReadRow(image, index, span.y, scan.channels[channel++]))
            return false;
    }
    return true;
}

void OeeFile::Outside(SImage& image, bool writing) {
    Fail(writing ? imgWriteFailed : imgNoScan, image.name);
}

// ---- Writing ---------------------------------------------------------------------------------------

void OeeFile::Create(SImage& image, std::string_view options) {
    image.channelSelectable = true;
    raw = StringOp_Stripped(options).starts_with('p');
    char letter;
    for (std::string_view value; SIqif_GetClause(options, letter, value);) {
        if (letter == 'f') BConvert_StrToInt(value, forcedNumber_);
    }
}

bool OeeFile::BeginRow(SImage& image, std::size_t count) {
    revolution.resize(static_cast<std::size_t>(image.horiRes));
    if (!separations.empty()) return count == separations.size() && image.selectedChannels == selected_;

    selected_ = image.selectedChannels;
    const bool all = ChannelSet_NumberOfSetBits(selected_) == static_cast<std::size_t>(image.channels);
    for (std::size_t number = 0; number < letters.size() && separations.size() < count; ++number) {
        if (!all && !selected_.has(number)) continue;
        const std::string name =
            count > 1 ? OeeFile_SepName(image.name, number, suffix_)
            : forcedNumber_ >= 0
                ? OeeFile_SepName(image.name, static_cast<std::size_t>(forcedNumber_), suffix_)
                : image.name;
        const std::string path = SImage_NewFile(image, name);
        auto file = SOeeComp_CreateCompressed(path, image.horiRes, image.vertRes, 10 / image.linesCMy,
                                              10 / image.linesCMx);
        if (!file) {
            SFilMisc_ExplainWriting(path);
            return Fail(imgCreateFailed, name);
        }
        separations.push_back({number, name, std::move(file)});
    }
    return count > 0 && separations.size() == count;
}

bool OeeFile::WriteRevolution(SImage&, std::size_t index, SOeeBytes pixels) {
    return SOeeComp_CompressAndWriteRev(*separations[index].file, pixels.data()) == 0;
}

bool OeeFile::WritePrepared(SImage&, SOeeBytes compressed) {
    return SOeeComp_WriteRev(*separations[0].file, compressed) == 0;
}

bool OeeFile::Write(SImage& image, const SImageSpan&, const SScan& scan) {
    if (raw) {
        if (scan.rChannel) return Fail(imgWrongAccess, image.name);
        if (scan.channelCount != 1) return Fail(imgWrongChannels, image.name);
        return scan.length <= scan.allocLength && BeginRow(image, 1) &&
               WritePrepared(image, {static_cast<std::uint8_t*>(scan.channels[0]), scan.length});
    }
    if (!BeginRow(image, static_cast<std::size_t>(scan.channelCount))) return false;
    for (std::size_t index = 0; index < separations.size(); ++index) {
        SOeeComp_TurnRow({static_cast<std::uint8_t*>(scan.channels[index]), scan.length}, revolution.data());
        if (!WriteRevolution(image, index, revolution)) return false;
    }
    return true;
}

bool OeeFile::Finish(SImage& image) {
    const bool whole = !separations.empty() && std::ranges::all_of(separations, [](Separation& separation) {
        return SOeeComp_CloseCompressed(separation.file);
    });
    if (!whole || !SImage_IsNew(image)) return whole;

    std::vector<std::string> replaced;
    for (const Separation& separation : separations) replaced.push_back(separation.name);
    if (separations.size() > 1 && DirAcces_Access(image.name, AccessMode::Exists)) {
        SImage_ReplaceFile(image, image.name); // a single file would go on being the image
        replaced.push_back(image.name);
    }
    return FinishLists(replaced);
}

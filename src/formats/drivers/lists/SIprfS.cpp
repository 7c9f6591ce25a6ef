#include "formats/drivers/lists/SIprfS.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "formats/drivers/Drivers.h"
#include "formats/own/ImageLists.h"
#include "image/SISOpt.h"
#include "image/SIqifOptions.h"
#include "image/ScanOps.h"

#include <algorithm>
#include <cstring>
#include <vector>

constinit bool SIprfS_noBitmapScale = false;

namespace {

constexpr std::int32_t mostChannels = 128;

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan&, SScan& scan) override {
        for (std::size_t c = 0; c < members.size(); ++c) {
            if (SScan* row = members[c].Read()) {
                if (invert) ScanOps_Invert(row);
                List_CopyRow(row->channels[0], row->length, scan.channels[c], scan.length);
            } else {
                std::memset(scan.channels[c], 255, scan.length);
            }
        }
        return std::ranges::none_of(members, &ListMember::damaged);
    }

    bool Skip(SImage&, const SImageSpan&) override {
        for (ListMember& member : members) member.Skip();
        return std::ranges::none_of(members, &ListMember::damaged);
    }

    std::vector<ListMember> members;
    bool invert = false;
};

bool ReadList(std::string_view list, std::vector<std::string>& names) {
    ListText text(list);
    std::int32_t count = 0;
    if (!text.Next(count) || count < 0) return false;
    if (count > mostChannels) {
        SImage_Error(imgWrongChannels);
        return false;
    }
    names.resize(static_cast<std::size_t>(count));
    return std::ranges::all_of(names, [&](std::string& name) { return text.Next(name); });
}

bool TakeDefaultSize(std::string_view options, SImage& image) {
    char letter = 0;
    std::string_view value;
    if (!SIqif_GetClause(options, letter, value) || letter != 'd') return false;
    const auto take = [&](auto convert, auto& number) {
        std::string_view part = StringOp_NextToken(value, ',');
        return convert(part, number) && number > 0;
    };
    return take(BConvert_StrToInt, image.horiRes) && take(BConvert_StrToInt, image.vertRes) &&
           take(BConvert_StrToReal, image.linesCMx) && take(BConvert_StrToReal, image.linesCMy);
}

bool SIprfS_Open(SImage& image, std::string_view options) {
    SIprfS_Body();
    std::vector<std::string> names;
    if (!ReadList(image.name, names)) return false;
    File& file = SImage_Attach<File>(image);
    file.invert = SIqif_SearchOpt(options, 'n') || SIqif_SearchOpt(options, 'N');
    const bool unscaled =
        SIprfS_noBitmapScale || SIqif_SearchOpt(options, 'x') || SIqif_SearchOpt(options, 'X');

    image.channels = static_cast<std::int32_t>(names.size());
    image.bitDepth = 1;
    for (const std::string& name : names) {
        ListMember& member = file.members.emplace_back();
        if (name == "null") continue;
        SISOpt_SetSpecialOpt(unscaled ? "" : "8");
        member.Open(name);
        SISOpt_SetSpecialOpt("");
        if (!member || member->channels > 1) {
            Messages_SupplyAdditionalInfo(name);
            return false;
        }
        image.horiRes = std::max(image.horiRes, member->horiRes);
        image.vertRes = std::max(image.vertRes, member->vertRes);
        image.linesCMx = member->linesCMx;
        image.linesCMy = member->linesCMy;
        image.bitDepth = std::max(image.bitDepth, member->bitDepth);
    }
    return image.horiRes > 0 || TakeDefaultSize(options, image);
}

} // namespace

constinit const SImageFormat SIprfS_format{.reads = {SImageScanOrder::TopBottom},
                                           .open = SIprfS_Open,
                                           .create = List_Create,
                                           .inquire = List_Capabilities};

void SIprfS_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    DirAcces_Body();
    SIprfS_noBitmapScale = DirAcces_CheckFlag("NOBITMAPSCALE");
}

void SIprfS_RemoveAllPRSBMFs(std::string_view list, std::size_t& removed) {
    SImage_imgError = imgNone;
    removed = 0;
    std::vector<std::string> names;
    if (!ReadList(list, names)) {
        Messages_SupplyAdditionalInfo(list);
        return SImage_Error(imgOpenFailed);
    }
    const ErrorLevel level;
    for (const std::string& name : names) {
        if (!SFilMisc_HasRightSuffix(name, ".bmf")) continue;
        DirAcces_Remove(name);
        if (DirAcces_dirError == dirNone) ++removed;
    }
}

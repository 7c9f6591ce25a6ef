#include "image/overviews/Setiff.h"

#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "containers/text/STxtMerg.h"
#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "formats/foreign/postscript/Sps.h"

#include <algorithm>
#include <array>
#include <limits>

namespace {

constexpr std::int64_t headerSize = 30;

Owned<STxtMerg> Keys(std::string_view title, double widthCM, double heightCM) {
    std::string message;
    Messages_GetMsg("Setiff", 1, message);
    DateRec date;
    TimeRec time;
    Utility_GetSysDateTime(date, time);
    auto keys = STxtMerg_Create();
    STxtMerg_Enter(*keys, "$TITLE", Sps_Escaped(title));
    STxtMerg_Enter(*keys, "$MESSAGE", message);
    STxtMerg_Enter(*keys, "$WIDTH", SPrintf_Format("%8.7f", Setiff_CMtoPoint(widthCM)));
    STxtMerg_Enter(*keys, "$HEIGHT", SPrintf_Format("%8.7f", Setiff_CMtoPoint(heightCM)));
    STxtMerg_Enter(
        *keys, "$DATE",
        SPrintf_Format("%02d-%02d-%04d / %2d:%d", date.day, date.month, date.year, time.hour, time.minute));
    return keys;
}

bool Write(const std::string& path, BFileIO form, const STxtMerg& keys, FormatInput& tiff) {
    BFileIO_Guard file(BFileIO_Create(path, FileAccessMode::Write));
    if (!file) return false;
    BFileIO_Seek64(file, headerSize, SeekOrigin::Start);
    STxtMerg_Merge(keys, form, file);
    const std::int64_t tiffAt = BFileIO_GetPos64(file);
    if (tiffAt + tiff.size() > std::numeric_limits<std::uint32_t>::max()) return false;
    BFileIO_Seek64(file, 0, SeekOrigin::Start);

    FormatOutput output;
    output.Take(file.release());
    // The mark; then place and length of the PostScript, of a metafile that isn't there, and of the TIFF.
    for (const std::int64_t field : std::array<std::int64_t, 7>{0xC6D3D0C5, headerSize, tiffAt - headerSize,
                                                                0, 0, tiffAt, tiff.size()}) {
        output.Number(static_cast<std::uint32_t>(field), ByteOrder::LittleEndian);
    }
    output.Fill(2, 0xFF); // no checksum
    output.Seek(tiffAt);
    for (std::array<std::uint8_t, 8192> block; tiff.left() > 0 && output.ok();) {
        const auto part =
            std::span(block).first(std::min(block.size(), static_cast<std::size_t>(tiff.left())));
        if (tiff.Read(part)) output.Write(part);
    }
    return output.Close() && tiff.ok();
}

} // namespace

void Setiff_Encapsulate(std::string_view tiffName, std::string_view title, std::int32_t width,
                        std::int32_t height, double linesCMx, double linesCMy) {
    const ErrorLevel level;
    FormatInput tiff;
    if (!tiff.Open(tiffName)) return;
    const BFileIO_Guard form(DirAcces_BPathLookup("MOVRL", "etiff.eps", FileAccessMode::Read));
    if (!form) return;

    std::string name(tiffName);
    SFilMisc_StripAnySuffix(name);
    SFilMisc_RequireExtension(name, ".lay.eps");
    FileReplacement replacement(name);
    const auto keys = Keys(title, width / linesCMx, height / linesCMy);
    const bool written = replacement.file() && Write(replacement.temporary(), form, *keys, tiff);
    if (replacement.Finish(written, FileSync::No)) DirAcces_ChMod(name, 0666);
}

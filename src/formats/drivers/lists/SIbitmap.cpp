#include "formats/drivers/lists/SIbitmap.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/DebugFile.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "formats/drivers/Drivers.h"
#include "formats/own/ImageLists.h"
#include "image/ScanOps.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <sys/stat.h>
#include <vector>

namespace {

// ---- The text -------------------------------------------------------------------------------------------

enum class Operation : std::uint8_t { Src, Max, Min, Nul };

struct Placement {
    bool inverted = false;
    Operation operation = Operation::Src;
    double x = 0, y = 0, width = 0, height = 0; // mm
    std::string name;
};

struct Montage {
    std::uint8_t colour = 0;
    double width = -1, height = -1; // mm
    std::vector<Placement> bitmaps;
};

struct Log {
    void Add(std::string_view front, std::string_view back = "") { text.append(front).append(back) += '\n'; }
    std::string text;
};

bool TakeWord(std::string_view& line, std::string_view word) {
    line = List_WithoutIndent(line);
    if (!line.starts_with(word)) return false;
    line.remove_prefix(word.size());
    return true;
}

bool TakeReals(std::string_view& line, auto&... numbers) {
    return ((BConvert_StrToReal(line, numbers) && std::isfinite(numbers)) && ...);
}

// These two get what follows the keyword.
bool ParseBackplane(std::string_view line, Montage& montage, Log& log) {
    const bool white = TakeWord(line, "WHITE");
    if (!white && !TakeWord(line, "BLACK")) {
        log.Add("Missed BACKGROUND WHITE or BLACK");
        return false;
    }
    montage.colour = white ? 255 : 0;
    return TakeReals(line, montage.width, montage.height);
}

bool ParseBitmap(std::string_view line, std::string_view montage, Placement& bitmap, Log& log) {
    static constexpr std::array<std::string_view, 4> operations{"SRC", "MAX", "MIN", "NUL"};
    bitmap.inverted = line.starts_with('-');
    if (bitmap.inverted) line.remove_prefix(1);
    const auto word = std::ranges::find_if(operations, [&](auto text) { return TakeWord(line, text); });
    if (word == operations.end()) {
        log.Add("Missed bitmap operation MIN, MAX, SRC or NUL");
        return false;
    }
    bitmap.operation = static_cast<Operation>(word - operations.begin());
    if (!TakeReals(line, bitmap.x, bitmap.y, bitmap.width, bitmap.height)) return false;
    line = List_WithoutIndent(line);
    bitmap.name = List_Beside(montage, line);
    return !line.empty();
}

bool ReadMontage(std::string_view name, Montage& montage, Log& log, std::size_t mostBitmaps = npos) {
    ListText text(name);
    log.Add(text ? "Successfully opened file " : "Failed to open ", name);
    for (std::string line; montage.bitmaps.size() < mostBitmaps && text.Next(line);) {
        std::string_view rest = line;
        if (TakeWord(rest, "BACKPLANE")) {
            if (!ParseBackplane(rest, montage, log)) return false;
        } else if (TakeWord(rest, "BITMAP")) {
            if (!ParseBitmap(rest, name, montage.bitmaps.emplace_back(), log)) return false;
        }
    }
    return bool(text);
}

bool HasBackplane(const Montage& montage) {
    return montage.width > 0 && montage.height > 0;
}

bool IsMontage(std::string_view name) {
    return SFilMisc_HasRightSuffix(name, ".bmf");
}

// ---- The rows -------------------------------------------------------------------------------------------

struct Bitmap {
    Placement place;
    ListMember image;
    std::int64_t x0 = 0, y0 = 0, x1 = 0, y1 = 0; // the first and the last pixel that it covers
    std::int64_t hidden = 0;                     // rows that come before the backplane begins
};

class File : public SImageFile {
public:
    // 1-bit sources stay packed until the row is whole.
    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        SScan& row = bits && scan.eightBit ? *packed : scan;
        std::memset(row.channels[0], colour, row.length);
        ForEachCovering(image, span.y, [&](Bitmap& bitmap) {
            SScan* source = bitmap.image.Read(bits ? ListMember::Depth::Bits : ListMember::Depth::Bytes);
            if (source) Draw(bitmap, *source, row, image.horiRes);
        });
        if (&row != &scan) ScanOps_Expand1to8({row.channels[0], row.length}, {scan.channels[0], scan.length});
        return Whole();
    }

    bool Skip(SImage& image, const SImageSpan& span) override {
        ForEachCovering(image, span.y, [](Bitmap& bitmap) { bitmap.image.Skip(); });
        return Whole();
    }

    std::uint8_t colour = 0;
    std::vector<Bitmap> bitmaps;
    Owned<SScan> packed, aligned; // 1-bit rows of the montage's width

private:
    bool Whole() const {
        return std::ranges::none_of(bitmaps, [](const Bitmap& bitmap) { return bitmap.image.damaged(); });
    }

    template <class Use> void ForEachCovering(const SImage& image, std::int32_t y, Use use) {
        const bool down = image.sequence == SImageScanOrder::TopBottom;
        std::erase_if(bitmaps, [&](const Bitmap& bitmap) { return down ? bitmap.y0 > y : bitmap.y1 < y; });
        for (Bitmap& bitmap : bitmaps) {
            if (y < bitmap.y0 || y > bitmap.y1) continue;
            while (bitmap.hidden > 0) bitmap.hidden = bitmap.image.Skip() ? bitmap.hidden - 1 : 0;
            use(bitmap);
        }
    }

    void Draw(const Bitmap& bitmap, SScan& source, SScan& row, std::int64_t width) {
        const std::int64_t from = std::max<std::int64_t>(-bitmap.x0, 0), to = bitmap.x0 + from;
        const std::int64_t count = std::min<std::int64_t>(bitmap.image->horiRes, bitmap.x1 - bitmap.x0 + 1) -
                                   from - std::max<std::int64_t>(bitmap.x1 - width + 1, 0);
        const Operation operation = bitmap.place.operation;
        if (count <= 0 || operation == Operation::Nul) return;
        if (bitmap.place.inverted) ScanOps_Invert(&source);
        if (operation == Operation::Src) return ScanOps_Merge(&source, &row, from, to, count);
        if (bits) return CombineBits(operation, source, from, row, to, count);
        (operation == Operation::Min ? List_KeepDarker : List_KeepLighter)(
            source.channels[0] + from, static_cast<std::size_t>(count), row.channels[0] + to);
    }

    // The bits are moved to their place among others that change nothing, so that whole bytes can be
    // combined.
    void CombineBits(Operation operation, const SScan& source, std::int64_t from, SScan& row, std::int64_t to,
                     std::int64_t count) {
        std::uint8_t *moved = aligned->channels[0], *target = row.channels[0];
        const std::int64_t first = to / 8, last = (to + count - 1) / 8;
        moved[first] = moved[last] = operation == Operation::Min ? 255 : 0;
        ScanOps_Merge(&source, aligned, from, to, count);
        if (operation == Operation::Min) {
            for (std::int64_t i = first; i <= last; ++i) target[i] &= moved[i];
        } else {
            for (std::int64_t i = first; i <= last; ++i) target[i] |= moved[i];
        }
    }
};

// ---- Opening --------------------------------------------------------------------------------------------

bool OpenBitmap(ListMember& image, const std::string& name, SImageScanOrder order, Log& log) {
    if (IsMontage(name)) {
        log.Add("BMF-references in BMF not allowed");
    } else if (!image.Open(name, order)) {
        log.Add("Failed to open bitmap ", name);
    } else if (image->channels > 1) {
        log.Add(name, " has more than 1 channel");
        image.Close();
    }
    return bool(image);
}

// FALSE when its file has another size than its place.
bool Locate(Bitmap& bitmap, const SImage& image) {
    constexpr double point = 0.352777777777778; // mm
    constexpr double farthest = std::numeric_limits<std::int32_t>::max();
    const double tolerance = std::trunc(std::max(image.linesCMx, image.linesCMy) * point / 10) + 2;
    const auto cover = [&](double from, double size, double lines, std::int32_t pixels, std::int64_t& first,
                           std::int64_t& last) {
        const double begin = std::floor(from * lines / 10 + 0.5),
                     end = std::floor((from + size) * lines / 10 + 0.5);
        if (!(std::abs(begin) <= farthest && std::abs(end) <= farthest)) return false;
        first = static_cast<std::int64_t>(begin);
        last = static_cast<std::int64_t>(end) - 1;
        return std::abs(end - begin - pixels) <= tolerance;
    };
    const Placement& place = bitmap.place;
    if (!cover(place.x, place.width, image.linesCMx, bitmap.image->horiRes, bitmap.x0, bitmap.x1) ||
        !cover(place.y, place.height, image.linesCMy, bitmap.image->vertRes, bitmap.y0, bitmap.y1)) {
        return false;
    }
    bitmap.hidden = image.sequence == SImageScanOrder::TopBottom ? bitmap.y1 - image.vertRes + 1 : -bitmap.y0;
    return true;
}

bool OpenMontage(SImage& image, Log& log) {
    Montage montage;
    if (!ReadMontage(image.name, montage, log)) return false;
    File& file = SImage_Attach<File>(image);
    for (const Placement& place : montage.bitmaps) {
        ErrorLevel level;
        if (ListMember member; OpenBitmap(member, place.name, image.sequence, log))
            file.bitmaps.push_back({place, std::move(member)});
        level.CatchLogAndIgnore();
    }
    if (!HasBackplane(montage)) log.Add("Missing BACKGROUND");
    if (!HasBackplane(montage) || file.bitmaps.empty()) return false;

    const SImage& first = *file.bitmaps[0].image;
    image.channels = 1;
    image.linesCMx = first.linesCMx;
    image.linesCMy = first.linesCMy;
    image.bitDepth = first.bitDepth;
    if (!List_Round(image.linesCMx * montage.width / 10, image.horiRes) ||
        !List_Round(image.linesCMy * montage.height / 10, image.vertRes)) {
        return false;
    }
    for (Bitmap& bitmap : file.bitmaps) {
        if (Locate(bitmap, image)) continue;
        log.Add("Wrong size for ", bitmap.place.name);
        return false;
    }
    file.colour = montage.colour;
    file.bits = image.bilevel =
        std::ranges::all_of(file.bitmaps, [](const Bitmap& bitmap) { return bitmap.image->bilevel; });
    if (!file.bits) return true;
    file.packed = SScan_Create1Bit(1, static_cast<std::size_t>(image.horiRes));
    file.aligned = SScan_Create1Bit(1, static_cast<std::size_t>(image.horiRes));
    return file.packed && file.aligned;
}

void Save(const Log& log) {
    const ErrorLevel level;
    const std::string path = DirAcces_IncludeSpecialPath(SpecialPath::Temporary, "SIbitmap_LOG.txt");
    const FileIO_Guard file(DebugFileCreate(path));
    if (!file) return;
    fchmod(FileIO_FileToInt(file), 0666);
    FileIO_Write(file, log.text.data(), log.text.size());
}

bool SIbitmap_Open(SImage& image, std::string_view) {
    Log log;
    const bool opened = OpenMontage(image, log);
    Save(log);
    return opened;
}

// The first bitmap stands for all.
void SIbitmap_Capabilities(SImageAccess access, std::string_view options, SImageCaps& caps) {
    List_Capabilities(access, options, caps);
    if (access != SImageAccess::Read) return;
    caps.orders = {true};
    Montage montage;
    Log unwritten;
    if (!ReadMontage(caps.name, montage, unwritten, 1)) {
        Messages_SupplyAdditionalInfo(caps.name);
        return SImage_Error(imgOpenFailed);
    }
    const ErrorLevel level;
    constexpr auto upwards = SImageScanOrder::BottomTop;
    ListMember first;
    caps.orders[static_cast<std::size_t>(upwards)] =
        HasBackplane(montage) && !montage.bitmaps.empty() &&
        OpenBitmap(first, montage.bitmaps[0].name, upwards, unwritten);
}

} // namespace

constinit const SImageFormat SIbitmap_format{
    .reads = {SImageScanOrder::TopBottom, SImageScanOrder::BottomTop},
    .maxChannels = 1,
    .open = SIbitmap_Open,
    .create = List_Create,
    .inquire = SIbitmap_Capabilities};

bool SIbitmap_CheckBMF(std::string_view name) {
    const ErrorLevel level;
    Montage montage;
    Log unwritten;
    return ReadMontage(name, montage, unwritten) && HasBackplane(montage) &&
           std::ranges::all_of(montage.bitmaps, [](const Placement& bitmap) {
               return !IsMontage(bitmap.name) && DirAcces_Access(bitmap.name, AccessMode::Exists);
           });
}

void SIbitmap_RemoveAllBMFTiffs(std::string_view montage, std::size_t& removed) {
    SIbitmap_RemoveVariantBMFTiffs(montage, "", "", removed);
}

void SIbitmap_RemoveNamedBMFTiffs(std::string_view montage, std::string_view pattern, std::size_t& removed) {
    SIbitmap_RemoveVariantBMFTiffs(montage, pattern, "", removed);
}

void SIbitmap_RemoveVariantBMFTiffs(std::string_view montage, std::string_view pattern,
                                    std::string_view variant, std::size_t& removed) {
    removed = 0;
    ErrorLevel level;
    ListText text(montage);
    if (!text) return level.CatchLogAndIgnore();
    constexpr std::string_view keyword = "BITMAP";
    Log unwritten;
    for (std::string line; text.Next(line);) {
        Placement bitmap;
        if (!line.starts_with(keyword) ||
            !ParseBitmap(line.substr(keyword.size()), montage, bitmap, unwritten))
            continue;
        std::string& path = bitmap.name;
        if (const std::size_t own = path.rfind('/') + 1; path.find(pattern, own) == npos) {
            const std::size_t at = path.find(variant, own);
            if (variant.empty() || at == npos) continue;
            path.replace(at, variant.size(), pattern);
        }
        DirAcces_Remove(path);
        if (DirAcces_dirError == dirNone) ++removed;
    }
}

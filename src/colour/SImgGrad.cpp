#include "colour/SImgGrad.h"

#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "image/storage/SQIFinfo.h"

#include <algorithm>
#include <cmath>
#include <string>

struct SImgGrad {
    std::string name{};
    bool flag = false;
    std::array<Owned<SRGrada>, 128> curves{};
};

namespace {

constexpr std::int32_t magic = 57313203;
constexpr std::int32_t version = 2;

// The tone in per cent, whichever end comes first.
bool IsPerCent(double from, double to) {
    const auto between = [=](double a, double b) {
        return std::abs(from - a) <= 1e-6 && std::abs(to - b) <= 1e-6;
    };
    return between(0, 100) || between(100, 0);
}

void FillTable(const SRGrada* curve, SImgGradLUT& table) {
    constexpr double levels = 255.99999;
    std::string name;
    SRGradaRanges r;
    SRGrada_Inquire(curve, name, r);
    table.inUse = r.y0 != r.y1;
    if (!table.inUse) return;
    const bool xPerCent = IsPerCent(r.x0, r.x1), yPerCent = IsPerCent(r.y0, r.y1);
    for (int level = 0; level < 256; ++level) {
        double x = xPerCent ? (255 - level) * 100.0 / 255 : r.x0 + (r.x1 - r.x0) * level / 255;
        double y = r.y0;
        SRGrada_Normalize(curve, x, y);
        y = SRGrada_Value(curve, x);
        SRGrada_Transform(curve, x, y);
        const double result = yPerCent ? (100 - y) * levels / 100 : (y - r.y0) * levels / (r.y1 - r.y0);
        table.levels[static_cast<std::size_t>(level)] =
            static_cast<std::uint8_t>(std::clamp(result, 0.0, 255.0));
    }
}

// Past what a damaged curve has left, so that the later ones keep their channels. An empty line stands before
// each, also where its first word is damaged. FALSE at the end of the file.
bool SkipToNextCurve(FileIO file) {
    std::string line;
    std::int64_t start;
    do {
        start = FileIO_GetPos64(file);
        if (!OutIn_ReadString(file, line)) return FileIO_bytesTransferred > 0; // a byte 26 ends texts, too
        StringOp_LRStrip(line);
    } while (!line.empty() && line != "GRADATION");
    FileIO_Seek64(file, start, SeekOrigin::Start);
    return true;
}

Owned<SImgGrad> Read(FileIO file, std::string_view name) {
    std::int32_t number = 0, flag = 0;
    if (!OutIn_ReadInt(file, number) || number != magic) return nullptr;
    OutIn_ReadLn(file);
    if (!OutIn_ReadInt(file, number) || number > version) return nullptr;
    OutIn_ReadLn(file);
    if (number == version) {
        if (!OutIn_ReadInt(file, flag)) return nullptr;
        OutIn_ReadLn(file);
    }
    auto gradation = SImgGrad_Create(name, flag > 0);
    for (Owned<SRGrada>& curve : gradation->curves) {
        curve = SRGrada_Load(file);
        if (!SkipToNextCurve(file)) break;
    }
    return gradation;
}

constexpr std::string_view nameItem = "GRDFILENAME";

std::string TableItem(std::size_t channel) {
    return "GRADATION[" + std::to_string(channel) + "]";
}

} // namespace

void Free(SImgGrad* gradation) noexcept {
    FreeRecord(gradation);
}

Owned<SImgGrad> SImgGrad_Create(std::string_view name, bool flag) {
    auto gradation = MakeOwned<SImgGrad>();
    gradation->name = UpToNul(name);
    gradation->flag = flag;
    return gradation;
}

Owned<SImgGrad> SImgGrad_Load(std::string_view name) {
    const ErrorLevel level;
    const FileIO_Guard file(FileIO_Open(name, FileAccessMode::Read));
    Owned<SImgGrad> gradation = file ? Read(file, name) : nullptr;
    return Messages_ErrorCount(true) == 0 ? std::move(gradation) : nullptr; // an unread curve isn't none
}

bool SImgGrad_Save(const SImgGrad* gradation) {
    if (!gradation) return false;
    const ErrorLevel level;
    FileReplacement replacement(gradation->name);
    const FileIO file = replacement.file();
    bool written = file && OutIn_WriteIntLn(file, magic, 0) && OutIn_WriteIntLn(file, version, 0) &&
                   OutIn_WriteIntLn(file, gradation->flag, 0);
    for (const Owned<SRGrada>& curve : gradation->curves) {
        if (!curve) break;
        written = written && OutIn_WriteLn(file) && SRGrada_Save(curve, file);
    }
    if (!replacement.Finish(written)) return false;
    DirAcces_ChMod(gradation->name, 0666);
    return true;
}

void SImgGrad_Destroy(Owned<SImgGrad>& gradation) {
    gradation = nullptr;
}

void SImgGrad_SetFilename(SImgGrad* gradation, std::string_view name) {
    if (gradation) gradation->name = UpToNul(name);
}

SRGrada* SImgGrad_Ref(const SImgGrad* gradation, std::size_t channel) {
    return gradation && channel < gradation->curves.size() ? gradation->curves[channel].get() : nullptr;
}

void SImgGrad_SetRef(SImgGrad* gradation, std::size_t channel, Owned<SRGrada> curve) {
    if (gradation && channel < gradation->curves.size()) gradation->curves[channel] = std::move(curve);
}

void SImgGrad_GetGrdLUTs(const SImgGrad* gradation, SImgGradLUTs& tables) {
    if (!gradation) return;
    for (std::size_t i = 0; i < tables.size(); ++i) {
        tables[i].inUse = false;
        if (gradation->curves[i]) FillTable(gradation->curves[i], tables[i]);
    }
}

void SImgGrad_FilterScan(SScan* scan, const SImgGradLUTs& tables) {
    if (!scan) return;
    const std::size_t length = std::min(scan->length, scan->allocLength); // runs stand for more pixels
    for (std::int32_t i = 0; i < scan->channelCount; ++i) {
        const auto channel = static_cast<std::size_t>(i);
        SImgGrad_FilterSingleChan({scan->channels[channel], length}, channel, tables);
    }
}

void SImgGrad_FilterSingleChan(BytesOut pixels, std::size_t channel, const SImgGradLUTs& tables) {
    if (channel >= tables.size() || !tables[channel].inUse) return;
    const auto& levels = tables[channel].levels;
    for (std::byte& pixel : pixels) pixel = std::byte{levels[std::to_integer<std::size_t>(pixel)]};
}

void SImgGrad_QIFaddOrReplaceGrdTags(SQIF* file, const SImgGrad* gradation) {
    if (!file || !gradation) return;
    SImgGradLUTs tables;
    SImgGrad_GetGrdLUTs(gradation, tables);
    SQIFinfo_SaveString(file, nameItem, gradation->name);
    for (std::size_t i = 0; i < tables.size(); ++i) {
        if (!tables[i].inUse) {
            SQIFinfo_RemoveId(file, TableItem(i));
            continue;
        }
        std::string text;
        for (const std::uint8_t level : tables[i].levels) text.append(" ").append(std::to_string(level));
        SQIFinfo_SaveString(file, TableItem(i), text);
    }
}

void SImgGrad_QIFgetGrdLUTs(SQIF* file, std::string& name, SImgGradLUTs& tables) {
    if (!file) return;
    for (SImgGradLUT& table : tables) table.inUse = false;
    name.clear();
    if (!SQIFinfo_LoadString(file, nameItem, name)) return;
    for (std::size_t i = 0; i < tables.size(); ++i) {
        std::string text;
        tables[i].inUse = SQIFinfo_LoadString(file, TableItem(i), text);
        if (!tables[i].inUse) continue;
        std::string_view rest = text;
        for (std::size_t level = 0; level < 256; ++level) {
            auto value = static_cast<std::int32_t>(level);
            BConvert_StrToInt(rest, value);
            tables[i].levels[level] = static_cast<std::uint8_t>(value);
        }
    }
}

void SImgGrad_QIFremoveGrdTags(SQIF* file) {
    SQIFinfo_RemoveId(file, nameItem);
    for (std::size_t i = 0; i < SImgGradLUTs().size(); ++i) SQIFinfo_RemoveId(file, TableItem(i));
}

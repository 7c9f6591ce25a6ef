// Contone images of Ohio engravers. A new one can list its blank rows, over which the engraver hurries: with
// the flag v in its own rows, with ":V=2000" scaled to so many.
#include "base/files/DirAcces.h"
#include "base/numbers/BConvert.h"
#include "engravers/EngraverFiles.h"
#include "engravers/mdc/SMDCfa.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/engravers/OeeFile.h"
#include "image/SIqifOptions.h"
#include "std/base/libbase/WideVectors.h"

namespace {

constexpr std::string_view suffix = ".oct";

WIDE_VECTORS bool IsBlank(SOeeBytes revolution) {
    std::uint8_t darkest = 0;
    for (const std::uint8_t pixel : revolution) darkest = std::max(darkest, pixel);
    return darkest <= 1;
}

// Of one separation.
struct BlankRows {
    std::string path; // of the list until the image has its name
    Owned<SMDCfa> list;
    std::int32_t tooFew = 0; // to be worth an advance
    std::int32_t rows = 0;   // so far
    std::int32_t blank = 0;  // the last of them

    void EndRun() {
        if (blank > tooFew) SMDCfa_AddAdvance(list, rows - blank, rows - 1);
        blank = 0;
    }
    void Add(SOeeBytes revolution) {
        IsBlank(revolution) ? void(++blank) : EndRun();
        ++rows;
    }
};

// The engraver would pass over ink of an image that gets an older one's lists.
bool RemoveLists(std::string_view file, const std::vector<BlankRows>& newOnes = {}) {
    return std::ranges::all_of(std::array{SMDCfa_suffix, SMDCfa_internalSuffix}, [&](std::string_view kind) {
        const std::string list = EngraverFiles_WithSuffix(file, kind);
        return std::ranges::find(newOnes, list, &BlankRows::path) != newOnes.end() ||
               DirAcces_RemoveFile(list);
    });
}

class File : public OeeFile {
public:
    File() : OeeFile(suffix) {}

    std::string_view listSuffix; // empty: no lists
    std::int32_t targetRows = 0;

private:
    bool WriteRevolution(SImage& image, std::size_t index, SOeeBytes pixels) override {
        return OeeFile::WriteRevolution(image, index, pixels) &&
               (listSuffix.empty() || Note(image, index, pixels));
    }

    bool WritePrepared(SImage& image, SOeeBytes compressed) override {
        if (!OeeFile::WritePrepared(image, compressed)) return false;
        return listSuffix.empty() || (SOeeComp_DecompressRev(compressed, revolution.size(), revolution) > 0 &&
                                      Note(image, 0, revolution));
    }

    bool FinishLists(const std::vector<std::string>& replaced) override {
        for (BlankRows& rows : blankRows_) {
            rows.EndRun();
            if (!SMDCfa_Close(rows.list)) return false;
        }
        return std::ranges::all_of(replaced,
                                   [&](const std::string& file) { return RemoveLists(file, blankRows_); });
    }

    bool Note(SImage& image, std::size_t index, SOeeBytes pixels) {
        if (index == blankRows_.size()) {
            BlankRows& rows = blankRows_.emplace_back();
            rows.path = SImage_NewFile(image, EngraverFiles_WithSuffix(separations[index].name, listSuffix));
            rows.list = SMDCfa_Open(rows.path, SMDCfaZeroLine::Last, FileAccessMode::Write);
            if (!rows.list) return false;
            SMDCfa_SetScaleFactor(rows.list, static_cast<double>(targetRows) / image.vertRes);
            rows.tooFew = EngraverFiles_Whole(0.5 + 0.5 * image.linesCMy); // half a centimetre
        }
        blankRows_[index].Add(pixels);
        return true;
    }

    std::vector<BlankRows> blankRows_;
};

bool SIoeeCT_Open(SImage& image, std::string_view) {
    return SImage_Attach<File>(image).Open(image);
}

bool SIoeeCT_Create(SImage& image, std::string_view options) {
    File& file = SImage_Attach<File>(image);
    file.Create(image, options);
    const bool internal = SIqif_SearchOpt(options, 'v');
    char letter;
    for (std::string_view value; SIqif_GetClause(options, letter, value);) {
        if (letter == 'V') BConvert_StrToInt(value, file.targetRows);
    }
    if (file.targetRows > 0) {
        file.listSuffix = SMDCfa_suffix;
    } else if (internal) {
        file.listSuffix = SMDCfa_internalSuffix;
        file.targetRows = image.vertRes;
    }
    return true;
}

void SIoeeCT_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    OeeFile_Capabilities(access, suffix, caps);
}

void SIoeeCT_Remove(std::string_view name, std::string_view) {
    for (const std::string& file : OeeFile_Remove(name)) RemoveLists(file);
    RemoveLists(name);
}

} // namespace

constinit const SImageFormat SIoeeCT_format{.reads = {SImageScanOrder::TopBottom},
                                            .writes = {SImageScanOrder::TopBottom},
                                            .maxChannels = OeeFile_mostSeparations,
                                            .open = SIoeeCT_Open,
                                            .create = SIoeeCT_Create,
                                            .inquire = SIoeeCT_Capabilities,
                                            .remove = SIoeeCT_Remove};

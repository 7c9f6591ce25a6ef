// QLF linework. Columns come from a quadtree of the whole image.
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "containers/progress/SNotiDur.h"
#include "formats/common/LineworkFile.h"
#include "formats/drivers/Drivers.h"
#include "formats/own/SQLF.h"
#include "formats/own/SQuadT.h"
#include "image/SIqifOptions.h"

#include <algorithm>
#include <vector>

namespace {

using enum SImageScanOrder;

void Tell(std::uint32_t message) {
    std::string text;
    Messages_GetMsg("SIqlf", message, text);
    BOutIn_WriteStringLn(BFileIO_StdErr(), text);
}

void ShowProgress() {
    SQuadT_SetTimeNotify(
        [](std::string_view text, std::uint32_t rows) {
            BOutIn_WriteStringLn(BFileIO_StdErr(), text);
            Tell(1);
            SNotiDur_StartIteration(rows);
        },
        [](std::uint32_t row) {
            SNotiDur_NotifyIteration(row);
            const bool stopped = FileIO_AbortRequested();
            if (stopped) Tell(2);
            return !stopped;
        },
        [] {
            SNotiDur_NotifyIteration(~0u); // ends one that was broken off
            Tell(3);
        });
}

class File : public LineworkFile {
public:
    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        RunSink sink(scan, image.selectedChannels);
        bool defined = true;
        const auto put = [&](const std::uint8_t& index, std::size_t length) {
            defined = defined && (index < storedColours || index < colours || !image.expandLUT);
            sink.Put(length, Colour(image, index));
        };
        if (!span.column) {
            SQLF_ForEachRun(SQLF_GetRuns(*qlf, span.y), span.x, span.count,
                            [&](const SQLFRun& run, std::size_t) { put(run.index, run.length); });
        } else if (tree || BuildTree(image)) {
            column.resize(static_cast<std::size_t>(span.y + span.count));
            SQuadT_ExtractCol(tree, span.x, column);
            for (auto from = column.begin() + span.y; from != column.end();) {
                const auto to = std::find_if(from, column.end(), [&](auto index) { return index != *from; });
                put(*from, static_cast<std::size_t>(to - from));
                from = to;
            }
        }
        return defined && sink.left() == 0;
    }

    bool Write(SImage& image, const SImageSpan&, const SScan& scan) override {
        const bool thresholds = blackAndWhite && !scan.rChannel && givenChannels > 0; // a missing row is 0
        line.clear();
        ForEachIndexRun(image, scan, 255, [&](std::uint8_t index, std::size_t length) {
            line.push_back(
                {thresholds ? std::uint8_t{index < 128} : index, static_cast<std::uint8_t>(length)});
        });
        SQLF_PutRuns(*qlf, line);
        if (SQLF_qlfError != SQLFError::None) SImage_imgError = imgWriteFailed;
        return SQLF_qlfError == SQLFError::None;
    }

    bool Finish(SImage& image) override {
        for (std::size_t i = 0; i < colours; ++i) SQLF_DefineColor(*qlf, i, lut[i]);
        SQLF_Close(qlf);
        if (SQLF_qlfError == SQLFError::None) return true;
        if (!SImage_IsNew(image)) SImage_imgError = imgNoDriver;
        return false;
    }

    bool BuildTree(const SImage& image) {
        if (!SNotiDur_InIteration()) ShowProgress();
        tree = SQuadT_RowsToQuadtree(image.horiRes, image.vertRes, [&](std::int32_t y, std::uint8_t* row) {
            SQLF_GetScans(*qlf, 0, y, image.horiRes, {}, {&row, 1});
            return SQLF_qlfError == SQLFError::None;
        });
        return bool(tree);
    }

    Owned<SQLF> qlf;
    std::size_t storedColours = 0;
    Owned<SQuadT> tree;
    std::vector<std::uint8_t> column;
    std::vector<SQLFRun> line;
    bool blackAndWhite = false;
};

bool SIqlf_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    SQLFInfo info;
    file.qlf = SQLF_Open(image.name, info);
    if (!file.qlf) return false;
    image.horiRes = info.width;
    image.vertRes = info.lines;
    SQLF_GetLineRes(*file.qlf, image.linesCMx, image.linesCMy);
    image.channelSelectable = file.runs = file.anywhere = true;
    file.Begin(image, info.channels, file.lut.size());
    file.colours = file.storedColours = info.colours;
    for (std::size_t i = 0; i < info.colours; ++i) SQLF_MatchColor(*file.qlf, i, file.lut[i]);
    image.setLUT = LineworkFile::SetLUT;
    return (image.sequence != LeftRight && image.sequence != RightLeft) || file.BuildTree(image);
}

bool SIqlf_Create(SImage& image, std::string_view options) {
    File& file = SImage_Attach<File>(image);
    file.qlf = SQLF_Create(SImage_NewFile(image, image.name), image.horiRes, image.vertRes, image.channels);
    if (!file.qlf) return false;
    SQLF_PutLineRes(*file.qlf, image.linesCMx, image.linesCMy);
    file.runs = true;
    const std::string noClip = DirAcces_EnvVar("NOQLFCLIP"); // 255 would be transparent
    file.Begin(image, static_cast<std::size_t>(image.channels), 255,
               noClip.starts_with('Y') || noClip.starts_with('y') ? 255 : 254);
    file.blackAndWhite = SIqif_SearchOpt(options, 'b');
    if (file.blackAndWhite) {
        SImageLUT whiteAndBlack = {};
        whiteAndBlack[0].fill(254); // also where the file has more than four inks
        whiteAndBlack[1].fill(image.channels < 4 ? 1 : 254);
        whiteAndBlack[1][3] = 1;
        LineworkFile::SetLUT(image, 2, 4, whiteAndBlack);
    }
    return true;
}

void SIqlf_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    if (access != SImageAccess::Read) return;
    caps.channelSelectable = true;
    for (const SImageScanOrder order : {Random, RandomVert, SuperRandom})
        caps.indexedOrders[static_cast<std::size_t>(order)] = false;
    const ErrorLevel level;
    if (SQLFInfo info; SQLF_Open(caps.name, info)) caps.channelCounts = {0, info.channels - 1};
}

} // namespace

constinit const SImageFormat SIqlf_format{.reads = SImage_allOrders,
                                          .writes = {TopBottom},
                                          .maxChannels = SQLF_mostChannels,
                                          .maxWidth = SQLF_largestWidth,
                                          .maxHeight = SQLF_mostLines,
                                          .indexed = true,
                                          .open = SIqlf_Open,
                                          .create = SIqlf_Create,
                                          .inquire = SIqlf_Capabilities};

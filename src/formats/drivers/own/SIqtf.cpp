#include "formats/drivers/own/SIqtf.h"

#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "formats/drivers/Drivers.h"
#include "image/SIqifOptions.h"
#include "image/storage/STileFil.h"

#include <utility>

namespace {

bool Done() {
    return SBlckFil_error == SBlckFilError::None;
}

class File : public SImageFile {
public:
    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        if (!Select(image)) return Done();
        (span.column ? STileFil_GetVScan : STileFil_GetHScan)(*tiles, span.x, span.y, span.count, &scan);
        return Done();
    }

    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        if (!Select(image)) return Done();
        // Each pixel has one colour: the other channels would become white.
        if (image.indexed &&
            std::cmp_less(ChannelSet_NumberOfSetBits(image.selectedChannels), image.channels)) {
            refused_ = true;
            SImage_Error(imgNotSupported);
            return true;
        }
        const SScan* source = AreIndices(image, scan) ? IndexRuns(scan) : &scan;
        if (!source) return false;
        (span.column ? STileFil_PutVScan : STileFil_PutHScan)(*tiles, span.x, span.y, span.count, source);
        if (!Done()) return false;
        image.lutOverflow = STileFil_LutOverflow(tiles);
        if (image.lutOverflow) SImage_Error(imgTooManyColours);
        return true;
    }

    bool Finish(SImage&) override {
        STileFil_Close(tiles);
        if (refused_ && Done()) SImage_imgError = imgNotSupported;
        return Done();
    }

    void Outside(SImage&, bool) override { SImage_imgError = imgNoScan; }

    Owned<STileFil> tiles;
    bool lutWasSet = false;

private:
    bool Select(const SImage& image) {
        SBlckFil_error = SBlckFilError::None;
        STileFil_SetChannelAccess(*tiles, image.selectedChannels);
        return Done() && STileFil_SetChannelSelect(*tiles, image.selectedChannels);
    }

    bool AreIndices(const SImage& image, const SScan& scan) const {
        return image.indexed && givenChannels == 1 &&
               (scan.rChannel || !image.expandLUT || (lutWasSet && image.channels > 1));
    }

    // The tile file takes the runs of one channel for indices, and all else for colours.
    const SScan* IndexRuns(const SScan& scan) {
        first_ = SScan_Fork(&scan, {0});
        if (scan.rChannel) return first_;
        if (!runs_ || runs_->allocLength < scan.length) runs_ = SScan_Create(1, scan.length, true);
        if (runs_) SScan_Compress(first_, runs_);
        return runs_;
    }

    Owned<SScan> first_, runs_;
    bool refused_ = false; // a scan, as the close tells
};

STileFil& Tiles(SImage& image) {
    SImage_imgError = imgNone;
    return *SImage_FileOf<File>(image).tiles;
}

void Stored() {
    if (!Done()) SImage_imgError = imgWriteFailed;
}

void ReadOptions(std::string_view options, STileFilParams& params) {
    char letter;
    for (std::string_view value; SIqif_GetClause(options, letter, value);) {
        std::int32_t number = -1;
        BConvert_StrToInt(value, number);
        letter = StringOp_Upper(letter);
        if (letter == 'C' && number >= 1 && number <= 4) params.coding = static_cast<STileFilCoding>(number);
        if (letter == 'T' && number >= 0 && number <= 3)
            params.tileSize = static_cast<STileFilTileSize>(number);
        if (letter == 'L') params.indexed = true;
        if (letter == 'O') params.flags.add(STileFilFlag::Overview);
        if (letter == 'G') params.flags.add(STileFilFlag::GreyCounts);
        if (letter == 'Z') params.flags.add(STileFilFlag::Compressed);
    }
}

std::string SIqtf_GetSpecialOptStr(const STileFilParams& params) {
    std::string text;
    if (params.coding != STileFilCoding::Runs)
        text += ":C=" + std::to_string(static_cast<int>(params.coding));
    if (params.tileSize != STileFilTileSize::Pixels256)
        text += ":T=" + std::to_string(static_cast<int>(params.tileSize));
    if (params.indexed) text += ":L";
    if (params.flags.has(STileFilFlag::Compressed)) text += ":Z";
    if (params.flags.has(STileFilFlag::Overview)) text += ":O";
    if (params.flags.has(STileFilFlag::GreyCounts)) text += ":G";
    return text;
}

STileFilPattern SIqtf_SequenceToTFileSeq(SImageScanOrder order) {
    if (order == SImageScanOrder::SuperRandom) return STileFilPattern::Both;
    return SImage_rowOrders.has(order) ? STileFilPattern::Rows : STileFilPattern::Columns;
}

void SIqtf_GetLUT(SImage& image, std::size_t& colours, std::size_t& channels, SImageLUT& lut) {
    STileFil_GetLUT(Tiles(image), colours, channels, lut);
    if (!Done()) SImage_imgError = imgOpenFailed;
}

void SIqtf_SetLUT(SImage& image, std::size_t colours, std::size_t, const SImageLUT& lut) {
    STileFil_SetLUT(Tiles(image), colours, lut);
    SImage_FileOf<File>(image).lutWasSet = true;
    Stored();
}

// The next writes fill the new channels.
void SIqtf_AddChannels(SImage& image, std::int32_t count) {
    const std::int32_t added = STileFil_AddChannels(&Tiles(image), count);
    if (added != count) SImage_imgError = imgNoDriver;
    if (added < 1) return;
    image.selectedChannels = {};
    for (std::int32_t i = 0; i < added; ++i)
        image.selectedChannels.add(static_cast<std::size_t>(image.channels++));
    SImage_Rewind(image);
}

void SIqtf_SetAccessProcs(SImage& image, Owned<STileFil> tiles, const STileFilParams& params) {
    File& file = SImage_Attach<File>(image);
    file.tiles = std::move(tiles);
    file.anywhere = true;
    file.runs = image.indexed = params.indexed;
    image.bitDepth = params.coding == STileFilCoding::Bilevel ? 1 : 8;
    image.compressionClass = params.flags.has(STileFilFlag::Compressed) ? 2 : 1;
    if (params.indexed) {
        image.getLUT = SIqtf_GetLUT;
        image.setLUT = SIqtf_SetLUT;
    }
    image.hasTags = true;
    image.getTag = [](SImage& of, std::string_view name, std::string& data) {
        return STileFil_GetTag(Tiles(of), name, data);
    };
    image.getFirstTag = [](SImage& of, std::string& name, std::string& data) {
        return STileFil_GetFirstTag(Tiles(of), name, data);
    };
    image.getNextTag = [](SImage& of, std::string& name, std::string& data) {
        return STileFil_GetNextTag(Tiles(of), name, data);
    };
    image.tagSize = [](SImage& of) { return STileFil_TagSize(Tiles(of)); };
    if (image.access == SImageAccess::Read) return;
    image.putTag = [](SImage& of, std::string_view name, BytesIn data) {
        STileFil_PutTag(Tiles(of), name, data);
        Stored();
    };
    image.destroyTag = [](SImage& of, std::string_view name) { STileFil_DestroyTag(Tiles(of), name); };
}

bool SIqtf_Open(SImage& image, std::string_view options) {
    STileFilParams params;
    ReadOptions(options, params);
    auto tiles = STileFil_Open(image.name, {.pattern = SIqtf_SequenceToTFileSeq(image.sequence),
                                            .update = image.access == SImageAccess::Update,
                                            .indices = !image.expandLUT,
                                            .overview = params.flags.has(STileFilFlag::Overview)});
    if (!tiles) return false;
    STileFil_GetParams(tiles, params);
    image.horiRes = params.width;
    image.vertRes = params.height;
    image.linesCMx = params.linesCMx;
    image.linesCMy = params.linesCMy;
    image.channelSelectable = !params.indexed || image.expandLUT;
    image.channels = image.channelSelectable ? params.channels : 1;
    image.specialOptions = SIqtf_GetSpecialOptStr(params);
    SIqtf_SetAccessProcs(image, std::move(tiles), params);
    return true;
}

bool SIqtf_Create(SImage& image, std::string_view options) {
    STileFilParams params{image.horiRes, image.vertRes, image.channels, image.linesCMx, image.linesCMy, {}};
    ReadOptions(options, params);
    if (params.indexed) {
        params.coding = STileFilCoding::Runs;
    } else if (image.channels > 1) {
        params.flags.add(STileFilFlag::SeparateChannels);
    }
    auto tiles =
        STileFil_Create(SImage_NewFile(image, image.name), SIqtf_SequenceToTFileSeq(image.sequence), params);
    if (!tiles) return false;
    image.access = SImageAccess::Update;
    image.channelSelectable = !params.indexed;
    image.addChannels = SIqtf_AddChannels;
    SIqtf_SetAccessProcs(image, std::move(tiles), params);
    return true;
}

void SIqtf_Capabilities(SImageAccess access, std::string_view options, SImageCaps& caps) {
    STileFilParams params;
    if (access == SImageAccess::Write) {
        ReadOptions(options, params);
        if (params.indexed) caps.orders = {true};
    } else {
        const ErrorLevel level;
        if (const auto tiles = STileFil_Open(caps.name, {})) STileFil_GetParams(tiles, params);
    }
    caps.indexed = caps.indexedOrders[0] = params.indexed;
    caps.channelSelectable = !params.indexed || access == SImageAccess::Write;
    caps.canAddChannels = !params.indexed && access != SImageAccess::Read;
}

} // namespace

constinit const SImageFormat SIqtf_format{.reads = SImage_allOrders,
                                          .writes = SImage_allOrders,
                                          .updates = SImage_allOrders,
                                          .tags = true,
                                          .open = SIqtf_Open,
                                          .create = SIqtf_Create,
                                          .inquire = SIqtf_Capabilities};

static STileFil* TilesOf(SImage* image) {
    while (image && image->format == SImageFormatCode::Qtf && image->inner) image = image->inner;
    if (!image || image->format != SImageFormatCode::Qtf) return nullptr;
    return SImage_FileOf<File>(*image).tiles;
}

bool SIqtf_IsChannelEmpty(SImage* image, std::int32_t channel) {
    STileFil* tiles = TilesOf(image);
    return tiles && STileFil_IsChannelEmpty(tiles, channel);
}

bool SIqtf_ChangeLineResolution(SImage* image, double x, double y) {
    STileFil* tiles = TilesOf(image);
    return tiles && STileFil_ChangeLineResolution(tiles, x, y);
}

// The driver of QIF files. Flag of a new one: a, what isn't written is white.
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/numbers/RealText.h"
#include "base/texts/SPrintf.h"
#include "formats/drivers/Drivers.h"
#include "image/SIqifOptions.h"
#include "image/storage/SQIFHandle.h"

#include <algorithm>
#include <map>
#include <memory>

namespace {

constexpr std::string_view lineResTag = "_LINERES";
constexpr std::size_t lineResSize = 128;
// Of those that aren't mapped: their readers would fight for pages.
constexpr std::int64_t largestShared = 10 << 20;

// Images that have one file open share its mapping, its pages and its tags.
struct SIqifSharedFile {
    Owned<SQIF> qif;
    SImageAccess access = SImageAccess::Read;
    std::int32_t width = 0, height = 0, channels = 0;
};
using Shared = std::shared_ptr<SIqifSharedFile>;
constinit Lasting<std::map<std::string, std::weak_ptr<SIqifSharedFile>>> shared;

// Not the file that had this name before.
Shared Find(const std::string& path) {
    std::erase_if(*shared, [](const auto& entry) { return entry.second.expired(); });
    const auto entry = shared->find(path);
    if (entry == shared->end() || !DirAcces_Access(path, AccessMode::Exists)) return nullptr;
    Shared file = entry->second.lock();
    DirEntry open, named;
    DirAcces_FileStatF(file->qif->file, open);
    DirAcces_FileStatN(path, named);
    return open.device == named.device && open.inode == named.inode ? file : nullptr;
}

bool Done() {
    return SQIF_qifError == SQIFError::None;
}

class File : public SImageFile {
public:
    explicit File(Shared of) : file(std::move(of)) { anywhere = true; }

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        (span.column ? SQIF_GetColumn : SQIF_GetScans)(*file->qif, span.x, span.y, span.count,
                                                       image.selectedChannels, &scan);
        return Done();
    }

    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        (span.column ? SQIF_PutColumn : SQIF_PutScans)(*file->qif, span.x, span.y, span.count,
                                                       image.selectedChannels, &scan);
        return Done();
    }

    bool Finish(SImage& image) override {
        if (image.access == SImageAccess::Read) return true;
        file.use_count() == 1 ? SQIF_Close(file->qif) : SQIF_Flush(*file->qif);
        return Done();
    }

    Shared file;
};

SQIF& Qif(SImage& image) {
    SImage_imgError = imgNone;
    return *SImage_FileOf<File>(image).file->qif;
}

void PutTag(SImage& image, std::string_view name, BytesIn data) {
    SQIF_qifError = SQIFError::None;
    SQIF_TagInsertOrReplace(Qif(image), name, data);
    if (!Done()) SImage_imgError = imgWriteFailed;
}

bool SIqif_SequentialAccessSeq(const SImage& image) {
    using enum SImageScanOrder;
    return SImageOrders{TopBottom, BottomTop, LeftRight, RightLeft}.has(image.sequence);
}

void Attach(SImage& image, Shared file) {
    if (SIqif_SequentialAccessSeq(image)) SQIF_SequentialAccessHint(*file->qif);
    SImage_Attach<File>(image, std::move(file));
    image.channelSelectable = image.hasTags = true;
    if (image.access != SImageAccess::Read) {
        image.putTag = PutTag;
        image.destroyTag = [](SImage& of, std::string_view name) { SQIF_TagDestroy(Qif(of), name); };
    }
    if (image.access == SImageAccess::Write) return;
    image.getTag = [](SImage& of, std::string_view name, std::string& data) {
        data.clear();
        return SQIF_TagRetrieve(Qif(of), name, data);
    };
    image.getFirstTag = [](SImage& of, std::string& name, std::string& data) {
        return SQIF_FirstTag(Qif(of), name, data);
    };
    image.getNextTag = [](SImage& of, std::string& name, std::string& data) {
        return SQIF_NextTag(Qif(of), name, data);
    };
    image.tagSize = [](SImage& of) { return SQIF_TagSize(Qif(of)); };
}

Shared SIqif_ShareOrOpen(const SImage& image) {
    Shared file = Find(image.name);
    if (file && (SQIF_MMapped(file->qif) ||
                 std::int64_t{file->width} * file->height * file->channels <= largestShared)) {
        if (file->access == image.access) return file;
        SImage_Error(imgDriverFailed);
        return nullptr;
    }
    file = std::make_shared<SIqifSharedFile>();
    file->access = image.access;
    file->qif = SQIF_Open(image.name, file->width, file->height, file->channels,
                          image.access == SImageAccess::Read ? SQIFAccess::Read : SQIFAccess::Update);
    if (!file->qif) return nullptr;
    (*shared)[image.name] = file;
    return file;
}

void ReadLineRes(SQIF& qif, SImage& image) {
    std::string tag;
    SQIF_TagRetrieve(qif, lineResTag, tag);
    tag.resize(std::min(UpToNul(tag).size(), lineResSize));
    std::ranges::replace_if(
        tag, [](char c) { return (c < '0' || c > '9') && c != '.'; }, ' ');
    std::string_view numbers = tag;
    if (BConvert_StrToReal(numbers, image.linesCMx) && !BConvert_StrToReal(numbers, image.linesCMy))
        image.linesCMy = image.linesCMx;
}

bool SIqif_Open(SImage& image, std::string_view) {
    Shared file = SIqif_ShareOrOpen(image);
    if (!file) return false;
    image.horiRes = file->width;
    image.vertRes = file->height;
    image.channels = file->channels;
    ReadLineRes(*file->qif, image);
    if (image.sequence == SImageScanOrder::RandomVert && file.use_count() > 1) {
        SQIF_SequentialAccessHint(*file->qif); // with more than one, no page is dropped behind a reader
        SQIF_SequentialAccessHint(*file->qif);
    }
    Attach(image, std::move(file));
    return true;
}

bool SIqif_Create(SImage& image, std::string_view options) {
    const std::string path = SImage_NewFile(image, image.name);
    if ((image.access == SImageAccess::Update && image.sequence != SImageScanOrder::Random) || Find(path)) {
        SImage_Error(imgDriverFailed);
        return false;
    }
    auto file = std::make_shared<SIqifSharedFile>(
        SIqifSharedFile{SQIF_Create(path, image.horiRes, image.vertRes, image.channels), image.access,
                        image.horiRes, image.vertRes, image.channels});
    if (!file->qif) return false;
    if (SIqif_SearchOpt(options, 'a')) SQIF_SetBlackIsWhiteSemantic(*file->qif);
    std::string lineRes = SPrintf_Format("%16s, %16s", FormatExactReal(13, image.linesCMx),
                                         FormatExactReal(13, image.linesCMy));
    lineRes.resize(lineResSize);
    SQIF_TagInsertOrReplace(*file->qif, lineResTag, lineRes);
    (*shared)[path] = file;
    Attach(image, std::move(file));
    return true;
}

void SIqif_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    caps.channelSelectable = true;
    if (access == SImageAccess::Write) return;
    const ErrorLevel level;
    std::int32_t width = 0, height = 0, channels = 0;
    if (SQIF_OpenBuffered(caps.name, width, height, channels, SQIFAccess::Read)) {
        caps.channelCounts = {static_cast<std::size_t>(channels - 1)};
    } else if (access == SImageAccess::Update) {
        caps.orders = {false, false, true, false, false, true, true}; // the random ones
    }
}

} // namespace

constinit const SImageFormat SIqif_format{.reads = SImage_allOrders,
                                          .writes = SImage_allOrders,
                                          .updates = SImage_allOrders,
                                          .tags = true,
                                          .open = SIqif_Open,
                                          .create = SIqif_Create,
                                          .inquire = SIqif_Capabilities};

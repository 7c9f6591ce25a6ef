#include "raster/VImgCache.h"

#include "base/messages/Messages.h"
#include "image/SImagBuf.h"
#include "image/SImage.h"

#include <map>
#include <memory>
#include <string>

namespace {

class FileFilter final : public VFilter {
public:
    explicit FileFilter(std::string_view name) : name_(name) {}

private:
    bool Allocate() override {
        const ErrorLevel level;
        image_ = SImage_OpenStored(name_, true, SImageAccess::Read, SImageScanOrder::TopBottom);
        if (!image_) return false;
        width_ = image_->horiRes;
        height_ = image_->vertRes;
        channels_ = image_->channels;
        return true;
    }

    bool GetScan(SScan& scan) override {
        const ErrorLevel level;
        image_->readScan(*image_, &scan);
        return SImage_imgError == imgNone;
    }

    std::string name_;
    Owned<SImage> image_;
};

struct KeptImage {
    std::int32_t width = 0, height = 0, channels = 0; // 0: it couldn't be read
    Owned<SImagBuf> rows;
};

KeptImage Keep(const Owned<VFilter>& source) {
    const ErrorLevel level;
    if (!VBasis_Allocate(source)) return {};
    Owned<SImagBuf> rows = SImagBuf_Create(source->width(), source->height(), source->channels());
    Owned<SScan> scan;
    for (std::int32_t y = 0; y < source->height(); ++y) {
        if (!rows || !VBasis_GetScan(*source, scan)) return {};
        SImagBuf_PutRow(rows, 0, y, source->width(), scan);
        if (SImagBuf_error != SImagBufError::None) return {};
    }
    return {source->width(), source->height(), source->channels(), std::move(rows)};
}

class KeptFilter final : public VFilter {
public:
    explicit KeptFilter(std::shared_ptr<KeptImage> image)
        : VFilter(image->width, image->height, image->channels), image_(std::move(image)) {}

private:
    bool GetScan(SScan& scan) override {
        const ErrorLevel level;
        SImagBuf_GetRow(image_->rows, 0, delivered(), width_, &scan);
        return SImagBuf_error == SImagBufError::None;
    }

    std::shared_ptr<KeptImage> image_;
};

} // namespace

struct VImgCache {
    VComposeInputProc create = nullptr;
    void* data = nullptr;
    struct Entry {
        std::int32_t usesLeft = 0;
        std::shared_ptr<KeptImage> image;
    };
    std::map<std::string, Entry> entries;
};

void Free(VImgCache* cache) noexcept {
    FreeRecord(cache);
}

Owned<VImgCache> VImgCache_Create(VComposeInputProc create, void* data) {
    Owned<VImgCache> cache = MakeOwned<VImgCache>();
    cache->create = create;
    cache->data = data;
    return cache;
}

void VImgCache_Destroy(Owned<VImgCache>& cache) {
    cache = nullptr;
}

Owned<VFilter> VImgCache_CreateDirect(std::string_view image, void*) {
    return VBasis_Make<FileFilter>(image);
}

void VImgCache_AddImage(std::string_view image, void* cache) {
    ++static_cast<VImgCache*>(cache)->entries[std::string(image)].usesLeft;
}

Owned<VFilter> VImgCache_CreateCached(std::string_view image, void* data) {
    VImgCache& cache = *static_cast<VImgCache*>(data);
    VImgCache::Entry& entry = cache.entries[std::string(image)];
    const bool last = --entry.usesLeft <= 0;
    if (last && !entry.image) return cache.create(image, cache.data);
    if (!entry.image) entry.image = std::make_shared<KeptImage>(Keep(cache.create(image, cache.data)));
    return VBasis_Make<KeptFilter>(last ? std::move(entry.image) : entry.image);
}

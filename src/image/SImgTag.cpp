#include "image/SImgTag.h"

#include "image/storage/TagValues.h"

using enum SImgTagError;

constinit SImgTagError SImgTag_error = None;

namespace {

bool Require(bool condition, SImgTagError error) {
    if (!condition) SImgTag_error = error;
    return condition;
}

} // namespace

SImage* SImgTag_GetSImageHandle(SImage* image) {
    while (image && image->inner &&
           (image->format == SImageFormatCode::Meta || image->format == SImageFormatCode::Separated))
        image = image->inner;
    return image;
}

bool SImgTag_Check(SImage*& image, bool read) {
    SImgTag_error = None;
    image = SImgTag_GetSImageHandle(image);
    return Require(image != nullptr, NoImage) && Require(image->hasTags, NoTags) &&
           Require(image->access != (read ? SImageAccess::Write : SImageAccess::Read), WrongAccess);
}

bool SImgTag_PutTag(SImage* image, std::string_view name, BytesIn data) {
    if (!SImgTag_Check(image, false)) return false;
    SImage_imgError = imgNone;
    image->putTag(*image, name, data);
    return Require(SImage_imgError == imgNone, NotWritten);
}

bool SImgTag_GetTag(SImage* image, std::string_view name, std::string& data) {
    data.clear();
    if (!SImgTag_Check(image, true)) return false;
    SImage_imgError = imgNone;
    return Require(image->getTag(*image, name, data) && SImage_imgError == imgNone && !data.empty(), NotRead);
}

bool SImgTag_GetFirstTag(SImage* image, std::string& name, std::string& data) {
    return SImgTag_Check(image, true) && image->getFirstTag(*image, name, data);
}

bool SImgTag_GetNextTag(SImage* image, std::string& name, std::string& data) {
    return SImgTag_Check(image, true) && image->getNextTag(*image, name, data);
}

std::size_t SImgTag_NextTagSize(SImage* image) {
    return SImgTag_Check(image, true) ? image->tagSize(*image) : 0;
}

bool SImgTag_SaveBuffer(SImage* image, std::string_view name, BytesIn data) {
    return SImgTag_PutTag(image, name, TagValues_NotEmpty(data));
}

bool SImgTag_LoadBuffer(SImage* image, std::string_view name, std::string& data) {
    return SImgTag_GetTag(image, name, data);
}

bool SImgTag_SaveString(SImage* image, std::string_view name, std::string_view text) {
    return SImgTag_SaveBuffer(image, name, UpToNul(text));
}

bool SImgTag_LoadString(SImage* image, std::string_view name, TextOut text) {
    std::string data;
    const bool loaded = SImgTag_GetTag(image, name, data);
    text.set(data);
    return loaded;
}

bool SImgTag_SaveInteger(SImage* image, std::string_view name, std::int32_t value) {
    return SImgTag_SaveString(image, name, std::to_string(value));
}

bool SImgTag_LoadInteger(SImage* image, std::string_view name, std::int32_t& value) {
    value = 0;
    std::string text;
    return SImgTag_LoadString(image, name, text) && Require(TagValues_ReadInteger(text, value), NotRead);
}

bool SImgTag_SaveReal(SImage* image, std::string_view name, double value) {
    return SImgTag_SaveString(image, name, TagValues_TextOf(value));
}

bool SImgTag_LoadReal(SImage* image, std::string_view name, double& value) {
    value = 0;
    std::string text;
    return SImgTag_LoadString(image, name, text) && Require(TagValues_ReadReal(text, value), NotRead);
}

bool SImgTag_SaveFileContent(SImage* image, std::string_view name, std::string_view path) {
    std::string packed;
    return SImgTag_Check(image, false) && Require(TagValues_PackFile(path, packed), NotPacked) &&
           SImgTag_SaveBuffer(image, name, packed);
}

bool SImgTag_LoadFileContent(SImage* image, std::string_view name, std::string_view path) {
    std::string packed;
    return SImgTag_LoadBuffer(image, name, packed) &&
           Require(TagValues_UnpackFile(packed, path), NotUnpacked);
}

// Values under a name in an image of any format, kept as its tags. Whoever reads one must know its kind.
//
// FALSE leaves the reason in SImgTag_error; nothing is raised here.
#pragma once

#include "image/SImage.h"

enum class SImgTagError : std::uint8_t {
    None = 0,
    NoImage = 1,
    NoTags = 2,
    WrongAccess = 3,
    NotRead = 4, // also: it isn't there
    NotWritten = 5,
    NotPacked = 6, // also: more than 30000 bytes are left of it
    NotUnpacked = 7
};
extern SImgTagError SImgTag_error;

// The image that keeps them: a meta image's fine one, a separated one's first channel.
SImage* SImgTag_GetSImageHandle(SImage* image);
bool SImgTag_Check(SImage*& image, bool read); // replaces it by that

bool SImgTag_PutTag(SImage* image, std::string_view name, BytesIn data);
bool SImgTag_GetTag(SImage* image, std::string_view name, std::string& data);
bool SImgTag_GetFirstTag(SImage* image, std::string& name, std::string& data);
bool SImgTag_GetNextTag(SImage* image, std::string& name, std::string& data);
std::size_t SImgTag_NextTagSize(SImage* image);

// An empty buffer or text reads back as two blanks. What can't be loaded is empty, or 0.
bool SImgTag_SaveBuffer(SImage* image, std::string_view name, BytesIn data);
bool SImgTag_LoadBuffer(SImage* image, std::string_view name, std::string& data);
bool SImgTag_SaveString(SImage* image, std::string_view name, std::string_view text);
bool SImgTag_LoadString(SImage* image, std::string_view name, TextOut text);
bool SImgTag_SaveInteger(SImage* image, std::string_view name, std::int32_t value);
bool SImgTag_LoadInteger(SImage* image, std::string_view name, std::int32_t& value);
bool SImgTag_SaveReal(SImage* image, std::string_view name, double value);
bool SImgTag_LoadReal(SImage* image, std::string_view name, double& value);
bool SImgTag_SaveFileContent(SImage* image, std::string_view name, std::string_view path);
bool SImgTag_LoadFileContent(SImage* image, std::string_view name, std::string_view path);

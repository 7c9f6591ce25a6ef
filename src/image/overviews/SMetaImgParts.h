// What the sources of SMetaImg share.
#pragma once

#include "base/files/SFilMisc.h"
#include "image/overviews/SMetaImg.h"

// Passes the error on at the end of an operation.
struct SMetaImgPassing {
    SMetaImgPassing() { SImage_imgError = imgNone; }
    ~SMetaImgPassing() { SMetaImg_imgError = SImage_imgError; }
};

inline std::string SMetaImg_WithSuffix(std::string_view name, std::string_view suffix) {
    return std::string(name.substr(0, name.size() - SFilMisc_SuffixOf(name).size())).append(suffix);
}

// The suffix of the TIFF or EPS overview that the policy gives an image; or empty. Its name may be taken by a
// picture in its own right, even by the one that is being converted.
std::string_view SMetaImg_FileSuffix(std::string_view fineSuffix);
bool SMetaImg_IsPicture(const std::string& name);

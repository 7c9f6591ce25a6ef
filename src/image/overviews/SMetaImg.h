// Images that keep their overview in step while they are written, and the files that travel with an image.
//
// A meta image stands for the fine image and is used like any other. An overview may have one of its own, the
// thumbnail. Where none is wanted or none can be made, and for reading, callers get the plain image. Channels
// that are added later don't get into the overview. The operations pass on the error of SFImage, and raise
// none of their own.
#pragma once

#include "base/FunctionRef.h"
#include "image/SImageNames.h"

// Of its own: 3 a file operation has failed, 7 a size below 1, 9 no table without the fine image.
extern std::uint8_t SMetaImg_imgError;

// ---- Images ---------------------------------------------------------------------------------------------

Owned<SImage> SMetaImg_Create(std::string_view name, std::int32_t width, std::int32_t height,
                              std::int32_t channels, SImageAccess access, SImageScanOrder order,
                              std::string_view options);
// An overview that is missing, or of another size than the policy's, is left alone.
Owned<SImage> SMetaImg_Open(std::string_view name, bool expandLUT, SImageAccess access,
                            SImageScanOrder order);
void SMetaImg_Close(Owned<SImage>& image); // no new overview stays of a fine image that was lost

void SMetaImg_SelectChannels(SImage* image, const ChannelSet& set);
SImage* SMetaImg_FineImage(SImage* image);     // a plain image is its own
SImage* SMetaImg_OverviewImage(SImage* image); // and has none
// From then on what is written to the meta image reaches only the overview. Of a plain image nothing is left.
Owned<SImage> SMetaImg_CutFineImageOut(Owned<SImage>& image);

// As those of SFImage.
void SMetaImg_SetLineRes(double x, double y);
void SMetaImg_SetCreator(std::string_view text);
void SMetaImg_InquireCapabilities(std::string_view name, SImageAccess access, std::string_view options,
                                  std::int32_t channels, SImageCaps& caps);
void SMetaImg_GetLimits(std::string_view name, std::int32_t& width, std::int32_t& height);
SImageFormatList SMetaImg_GetListOfSupportedFormats();
SImageFormatList SMetaImg_GetListOfSelectedSupportedFormats(EnumSet<SImageSelect> selector);
void SMetaImg_DestroyListOfSupportedFormats(SImageFormatList& list);

// ---- Which overview an image gets -----------------------------------------------------------------------

// The retouch size is at most 512 pixels a side; the DTP size has 72 pixels to the inch. Only an image that
// is larger in both directions gets an overview.
enum class SMetaImgPolicy : std::uint8_t {
    None = 0,
    Retouch = 1, // ".QI?"; smaller images get a thumbnail of 100 pixels, ".PX?". The policy at first
    Tiff = 2,    // DTP size, like all that follow but BySuffix
    Eps = 3,
    WrappedTiff = 4, // as MarkedTiff, and once more in an EPS file
    MarkedTiff = 5,  // at least 112 pixels wide, with the fine image's path hidden in them
    BySuffix = 6,    // of whatever size: ".qif" gets ".QIf", and that ".PXf"
    Dtp = 7          // the files of Retouch
};
void SMetaImg_SelectPolicy(SMetaImgPolicy policy); // for the images that are created or opened from now on
SMetaImgPolicy SMetaImg_QueryPolicy();

struct SMetaImgOverview {
    std::string suffix{};
    std::int32_t width = 0, height = 0;
    bool nearest = true; // pixels are picked, not averaged
};
bool SMetaImg_DefaultPolicyProc(const SImage* fine, SMetaImgOverview& overview); // FALSE: it gets none

void SMetaImg_ComputeDTPscaleRes(const SImage& image, bool atLeast112, std::int32_t& width,
                                 std::int32_t& height);
void SMetaImg_ComputeRETOUCHscaleRes(const SImage& image, std::int32_t& width, std::int32_t& height,
                                     std::int32_t& factor);

void SMetaImg_OvwSuffix(std::string_view suffix, TextOut result);
void SMetaImg_OvwSuffixFromFineSuffix(std::string_view suffix, TextOut result); // the same
void SMetaImg_ThumbnailSuffix(std::string_view suffix, TextOut result);

// For showing it: of an image, its overviews and an alternative (may be empty) the one whose diagonal is
// nearest to so many pixels, opened from the top and with the resolution that gives it the image's size. With
// `noFine` the image itself comes only when there is nothing else.
Owned<SImage> SMetaImg_Lookup(std::string_view name, std::string_view alternative, bool noFine,
                              std::int32_t diagonal);

// ---- An image with its companions -----------------------------------------------------------------------

// These are its overview, thumbnail, separations, job ticket and outline, and one more for some formats.
// Those of an image that is replaced go, but for inks that another one uses, too. Only a failure on the image
// itself, or on an older list of skipped rows, counts; then they are left alone.
void SMetaImg_Remove(std::string_view name, std::string_view options);
void SMetaImg_Rename(std::string_view name, std::string_view newName);
void SMetaImg_Move(std::string_view name, std::string_view newName);
void SMetaImg_Copy(std::string_view name, std::string_view newName);
void SMetaImg_Link(std::string_view name, std::string_view newName);
void SMetaImg_ChMod(std::string_view name, std::uint32_t mode);

// For each companion that it could have, with the target's one if there is a target. Errors are forgotten.
using SMetaImgFileOp = FunctionRef<void(std::string_view source, std::string_view target)>;
void SMetaImg_FileOpOnAdditionalFiles(std::string_view name, std::string_view target,
                                      SMetaImgFileOp operation);

// The file of an image's inks while another image uses it, too, as "a.ct" does that of "a.tif"; else empty.
// It has to stay when the image goes. Overviews and other companions are no such images.
std::string SMetaImg_SharedInks(std::string_view image);
// "a.qks" is a companion of "a.ps", but the layout "a.ldl" has its inks there, and they have to stay for it.
bool SMetaImg_IsLayouts(std::string_view companion, std::string_view image);

bool SMetaImg_IsFineSuffix(std::string_view name); // is it of a supported format?
bool SMetaImg_Tiff(std::string_view suffix);

// Images with a file for each channel, and the way to all other images for those who use these.
//
// The flag f makes "page.qif" into "pageC.qif", "pageM.qif" and so on, at most 16, unless the format's driver
// separates by itself. Tags and profile are those of the first. Operations pass SImage's error on.
#pragma once

#include "image/SImageNames.h"

#include <vector>

extern std::uint8_t SFImage_imgError; // of its own: 3 not renamed or changed, 9 no table, 11 too few channels

Owned<SImage> SFImage_Create(std::string_view name, std::int32_t width, std::int32_t height,
                             std::int32_t channels, SImageAccess access, SImageScanOrder order,
                             std::string_view options);
Owned<SImage> SFImage_Open(std::string_view name, bool expandLUT, SImageAccess access, SImageScanOrder order);
Owned<SImage>
SFImage_Join(std::vector<Owned<SImage>> channels); // of one size and order, with one channel each
void SFImage_Close(Owned<SImage>& image);

void SFImage_SelectChannels(SImage* image, const ChannelSet& set);
SImage* SFImage_FineImage(SImage* image, std::int32_t channel); // any other image is its own

// The files of an image that has one for each channel. Other images can be called like them. So "job10" and
// those behind it only count when they have the size of a process colour; with `damagedToo` also when they
// can't be read. A single "job1C" doesn't count beside a "job1", and is the only one beside a "job1A".
std::vector<std::string> SFImage_Separations(std::string_view name, bool damagedToo);

void SFImage_Remove(std::string_view name, std::string_view options);
void SFImage_Rename(std::string_view oldName, std::string_view newName); // these two with its overviews
void SFImage_ChMod(std::string_view name, std::uint32_t mode);

void SFImage_InquireCapabilities(std::string_view name, SImageAccess access, std::string_view options,
                                 std::int32_t channels, SImageCaps& caps);
void SFImage_GetLimits(std::string_view name, std::int32_t& width, std::int32_t& height);
SImageFormatList SFImage_GetListOfSupportedFormats();
SImageFormatList SFImage_GetListOfSelectedSupportedFormats(EnumSet<SImageSelect> selector);
void SFImage_DestroyListOfSupportedFormats(SImageFormatList& list);
void SFImage_SetLineRes(double x, double y);
void SFImage_SetCreator(std::string_view text);

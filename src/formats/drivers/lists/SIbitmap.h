// Bitmap montages, ".bmf": images of one channel, placed on a backplane. Other lines than these are comments.
//
//     BACKPLANE WHITE 100 50           or BLACK; width and height in mm
//     BITMAP SRC 10 10 20 20 logo.tif  left, bottom, width and height in mm; the file lies beside the montage
//     BITMAP- MIN 0 0 100 5 rule.tif   inverted. SRC replaces, MIN darkens, MAX lightens, NUL does nothing
//
// A bitmap that can't be used is left out. Each open tells about that in "SIbitmap_LOG.txt" in TMP.
#pragma once

#include <cstddef>
#include <string_view>

bool SIbitmap_CheckBMF(std::string_view montage); // is it well formed, and are its bitmaps there?

// These remove its bitmaps: all, or those with the pattern in their names. Of those with the variant in its
// place, the last removes the namesake that has the pattern.
void SIbitmap_RemoveAllBMFTiffs(std::string_view montage, std::size_t& removed);
void SIbitmap_RemoveNamedBMFTiffs(std::string_view montage, std::string_view pattern, std::size_t& removed);
void SIbitmap_RemoveVariantBMFTiffs(std::string_view montage, std::string_view pattern,
                                    std::string_view variant, std::size_t& removed);

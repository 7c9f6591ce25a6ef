// Linework as a quadtree of colour indices: what is stored by rows can then be read by columns.
//
// Row 0 is the bottom row. Failures are only left in SQuadT_error.
#pragma once

#include "base/FunctionRef.h"
#include "base/Owned.h"

#include <cstdint>
#include <span>
#include <string_view>

struct SImage;

enum class SQuadTError : std::uint8_t {
    None = 0,
    NotIndices = 1,
    NotForReading = 2,
    NotForWriting = 3,
    TooSmall = 4, // below 2 x 2
    WrongSize = 5,
    NullTree = 6,
    OutsideImage = 7,
    Cancelled = 8 // also: the image has failed
};
extern SQuadTError SQuadT_error;

struct SQuadT;
void Free(SQuadT* tree) noexcept;

// For the next conversion only. notify is called behind each line, from 0; FALSE cancels.
void SQuadT_SetTimeNotify(void (*start)(std::string_view text, std::uint32_t lines),
                          bool (*notify)(std::uint32_t line), void (*stop)());

// Of an image of indices that is read from the top; at most 262144 pixels each way.
Owned<SQuadT> SQuadT_RasterToQuadtree(SImage& image);
// The same of the rows that a procedure fills; it is asked from the top row down.
Owned<SQuadT> SQuadT_RowsToQuadtree(std::int32_t width, std::int32_t height,
                                    FunctionRef<bool(std::int32_t y, std::uint8_t* row)> fill);
void SQuadT_DestroyQuadtree(Owned<SQuadT>& tree);

// From the top row down, or each column from the left as a row. A smaller image gets the first part.
void SQuadT_QuadtreeToRaster(const SQuadT* tree, SImage& image, bool columns);
// As many pixels as there is room for; a column from the bottom.
void SQuadT_ExtractCol(const SQuadT* tree, std::int32_t x, std::span<std::uint8_t> column);
void SQuadT_ExtractRow(const SQuadT* tree, std::int32_t y, std::span<std::uint8_t> row);

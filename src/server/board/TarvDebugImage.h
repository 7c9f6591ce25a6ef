// Greyscale images of everything the board was given, one set for each pass over an area, in
// TMP/fotravo.debug. They never disturb the engraving: what fails costs only the images.
//
// Null sets are ignored.
#pragma once

#include "server/board/TarvBox.h"

struct SImage;

struct TarvDebugImage;
void Free(TarvDebugImage* images) noexcept;

Owned<TarvDebugImage> TarvDebugImage_Create(const ImageParameters& parameters);
void TarvDebugImage_WriteBuffer(TarvDebugImage* images, BytesIn buffer); // one rotation
void TarvDebugImage_WriteSkip(TarvDebugImage* images, double position);  // blank rotations up to there
void TarvDebugImage_SetCurrentAdvancePos(TarvDebugImage* images, double position);
void TarvDebugImage_GetFilename(const TarvDebugImage* images, TextOut name);
void TarvDebugImage_Close(Owned<TarvDebugImage>& images, bool remove);

// One file; head and beam are -1 where they don't apply. Null on failure.
Owned<SImage> TarvDebugImage_CreateImage(const ImageParameters& parameters, std::int32_t head,
                                         std::int32_t beam);

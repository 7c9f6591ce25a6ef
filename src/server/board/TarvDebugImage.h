// Greyscale images of everything the board was given, one set for each pass over an area, in
// TMP/fotravo.debug. They never disturb the engraving: what fails costs only the images.
//
// Null sets are ignored.
#pragma once

#include "server/board/TarvBox.h"

struct TarvDebugImage;
void Free(TarvDebugImage* images) noexcept;

Owned<TarvDebugImage> TarvDebugImage_Create(const ImageParameters& parameters);
void TarvDebugImage_WriteBuffer(TarvDebugImage* images, BytesIn buffer); // one rotation
void TarvDebugImage_WriteSkip(TarvDebugImage* images, double position);  // blank rotations up to there
void TarvDebugImage_SetCurrentAdvancePos(TarvDebugImage* images, double position);
void TarvDebugImage_GetFilename(const TarvDebugImage* images, TextOut name); // of the first one
void TarvDebugImage_Close(Owned<TarvDebugImage>& images, bool remove);       // only now they get their names

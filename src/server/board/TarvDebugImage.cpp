// There is no driver for the images' file format yet, so no set is ever made.

#include "server/board/TarvDebugImage.h"

#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"

struct TarvDebugImage {};

void Free(TarvDebugImage* images) noexcept {
    FreeRecord(images);
}

Owned<TarvDebugImage> TarvDebugImage_Create(const ImageParameters&) {
    FVlog_LogMessage(FVlog_log,
                     FVmessage_Create(FVmessageCategory::Warning, "TarvDebugImage", FVmessage_noNumber,
                                      "FOTRAVO_DEBUG is on, but this server cannot write debug images"));
    return nullptr;
}

void TarvDebugImage_WriteBuffer(TarvDebugImage*, BytesIn) {}

void TarvDebugImage_WriteSkip(TarvDebugImage*, double) {}

void TarvDebugImage_SetCurrentAdvancePos(TarvDebugImage*, double) {}

void TarvDebugImage_GetFilename(const TarvDebugImage*, TextOut name) {
    name.set("");
}

void TarvDebugImage_Close(Owned<TarvDebugImage>& images, bool) {
    images = nullptr;
}

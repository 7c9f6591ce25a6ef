// Layout files and outline files: what is read is measured, clipped, filled and saved again.

#include "base/messages/Messages.h"
#include "layout/LDIO.h"
#include "layout/LRparts.h"
#include "layout/geometry/SQOF.h"

#include <fstream>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ErrorLevel level;
    std::ofstream("input.ldl").write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));
    LRparts_SetView({{{20, 0, 0}, {0, 20, 0}, {0, 0, 1}}}, {0, 0, 20, 20});

    if (const auto outlines = SQOF_Load("input.ldl")) {
        for (const auto& [name, path] : outlines->paths) {
            const auto part = LDparts_Create(LDpartKind::Colour);
            SPath2D_ClipPathAtRect(STrans2D_identityMat, part->outline, {0.1, 0.1, 0.9, 0.6}, path);
            LRparts_GetSpanList(*part);
        }
    } else if (Owned<LDpages> page; LDIO_Read("input.ldl", page)) {
        LDbackpl_TotalRes(page->backplane);
        LDpages_WhatPicked(page, {0, 0, 30, 30}, LDpagesPick::Inside, {1, 1});
        for (const LDpagesNode& node : page->parts) LRparts_GetSpanList(*node.part);
        LDIO_Write("output.ldl", *page);
    }
    return 0;
}

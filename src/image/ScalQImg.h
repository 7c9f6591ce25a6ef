// Scales an image row by row, from the top down, by at most 32 in each direction. ScaleImg does any factor.
//
// Smooth scaling averages where the image gets smaller and interpolates where it gets larger. Failures are
// raised in section "ScalQImg" and left in ScalQImg_scimError.
#pragma once

#include "base/Owned.h"

#include <cstdint>

struct SScan;

enum class ScalQImgError : std::uint8_t {
    None = 0,
    RowPending = 1, // take it before the next one is put
    NoRow = 2,
    WrongFactor = 3,
    WrongSize = 6, // less than 2 pixels in a direction
    RowTooSmall = 7,
    RunsNotNearest = 8,
    NoRoomForRuns = 9,
    NoChannels = 10
};
extern ScalQImgError ScalQImg_scimError;

struct ScalQImg;
void Free(ScalQImg* stage) noexcept;

enum class ScalQImgMethod : std::uint8_t {
    Smooth = 0,
    Nearest = 1
}; // Nearest: any factor, also rows in runs
Owned<ScalQImg> ScalQImg_Create(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t targetWidth,
                                std::int32_t targetHeight, std::int32_t channels, ScalQImgMethod method);
void ScalQImg_Destroy(Owned<ScalQImg>& stage);

// After each row that is put, none, one or several can be taken. Rows in runs come out as runs.
bool ScalQImg_DontCare(const ScalQImg& stage); // the next row must be put, but its pixels don't matter
void ScalQImg_PutScan(ScalQImg& stage, const SScan& scan);
bool ScalQImg_DataReady(const ScalQImg& stage);
void ScalQImg_GetScan(ScalQImg& stage, SScan& scan);

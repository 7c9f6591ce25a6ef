// Scales an image row by row, from the top down:
//
//     for each source row:
//         ScaleImg_PutScan(scaler, row);                       // unread when ScaleImg_DontCare
//         while (ScaleImg_DataReady(scaler)) ScaleImg_GetScan(scaler, scaled), ...
//
// Failures are raised in section "ScalQImg"; ScaleImg_scimError tells that there was one.
#pragma once

#include "base/Owned.h"
#include "image/ScalQImg.h"

#include <cstdint>

enum class ScaleImgError : std::uint8_t { None = 0, RowPending = 1, NoRow = 2, Other = 5 };
extern ScaleImgError ScaleImg_scimError;

struct ScaleImg;
void Free(ScaleImg* scaler) noexcept;

Owned<ScaleImg> ScaleImg_Create(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t targetWidth,
                                std::int32_t targetHeight, std::int32_t channels, ScalQImgMethod method);
void ScaleImg_Destroy(Owned<ScaleImg>& scaler);

bool ScaleImg_DontCare(const ScaleImg& scaler);
void ScaleImg_PutScan(ScaleImg& scaler, const SScan& scan);
bool ScaleImg_DataReady(const ScaleImg& scaler);
void ScaleImg_GetScan(ScaleImg& scaler, SScan& scan);

#include "image/ScaleImg.h"

#include "image/SScan.h"

#include <algorithm>

constinit ScaleImgError ScaleImg_scimError = ScaleImgError::None;

// A stage, and the scaler for what it leaves to do.
struct ScaleImg {
    Owned<ScalQImg> stage{};
    Owned<ScaleImg> next{};
    Owned<SScan> between{};
};

namespace {

constexpr std::int64_t factorOfStage = 31;

// Where the first stage on the way to the target ends.
std::int32_t FirstStop(std::int32_t source, std::int32_t target) {
    const std::int64_t smallest = (source + factorOfStage - 1) / factorOfStage;
    const std::int64_t largest = source * factorOfStage;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(target, smallest, std::max(smallest, largest)));
}

void NoteError() {
    switch (ScalQImg_scimError) {
    case ScalQImgError::None:
        break;
    case ScalQImgError::RowPending:
        ScaleImg_scimError = ScaleImgError::RowPending;
        break;
    case ScalQImgError::NoRow:
        ScaleImg_scimError = ScaleImgError::NoRow;
        break;
    default:
        ScaleImg_scimError = ScaleImgError::Other;
    }
}

void Put(ScaleImg& scaler, const SScan& scan);

void PassOn(ScaleImg& scaler) {
    while (scaler.next && ScalQImg_DataReady(*scaler.stage) && !ScaleImg_DataReady(*scaler.next)) {
        ScalQImg_GetScan(*scaler.stage, *scaler.between);
        Put(*scaler.next, *scaler.between);
    }
}

void Put(ScaleImg& scaler, const SScan& scan) {
    ScalQImg_PutScan(*scaler.stage, scan);
    NoteError();
    PassOn(scaler);
}

void Get(ScaleImg& scaler, SScan& scan) {
    if (scaler.next) {
        Get(*scaler.next, scan);
        PassOn(scaler);
    } else {
        ScalQImg_GetScan(*scaler.stage, scan);
        NoteError();
    }
}

} // namespace

void Free(ScaleImg* scaler) noexcept {
    FreeRecord(scaler);
}

Owned<ScaleImg> ScaleImg_Create(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t targetWidth,
                                std::int32_t targetHeight, std::int32_t channels, ScalQImgMethod method) {
    ScaleImg_scimError = ScaleImgError::None;
    const bool smooth = method == ScalQImgMethod::Smooth;
    const std::int32_t width = smooth ? FirstStop(sourceWidth, targetWidth) : targetWidth;
    const std::int32_t height = smooth ? FirstStop(sourceHeight, targetHeight) : targetHeight;
    auto scaler = MakeOwned<ScaleImg>();
    scaler->stage = ScalQImg_Create(sourceWidth, sourceHeight, width, height, channels, method);
    NoteError();
    if (!scaler->stage) return nullptr;
    if (width == targetWidth && height == targetHeight) return scaler;

    scaler->next = ScaleImg_Create(width, height, targetWidth, targetHeight, channels, method);
    scaler->between = SScan_Create(channels, static_cast<std::size_t>(width), false);
    return scaler->next && scaler->between ? std::move(scaler) : nullptr;
}

void ScaleImg_Destroy(Owned<ScaleImg>& scaler) {
    scaler = nullptr;
}

bool ScaleImg_DontCare(const ScaleImg& scaler) {
    return scaler.next ? ScaleImg_DontCare(*scaler.next) : ScalQImg_DontCare(*scaler.stage);
}

void ScaleImg_PutScan(ScaleImg& scaler, const SScan& scan) {
    ScaleImg_scimError = ScaleImgError::None;
    Put(scaler, scan);
}

bool ScaleImg_DataReady(const ScaleImg& scaler) {
    return scaler.next ? ScaleImg_DataReady(*scaler.next) : ScalQImg_DataReady(*scaler.stage);
}

void ScaleImg_GetScan(ScaleImg& scaler, SScan& scan) {
    ScaleImg_scimError = ScaleImgError::None;
    Get(scaler, scan);
}

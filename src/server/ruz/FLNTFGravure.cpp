// What a job learns from its QGF files.
#include "server/ruz/FLNTFHandle.h"

#include "base/messages/Messages.h"
#include "server/qgf/SQGF.h"

#include <string>

namespace {

bool ReadParams(const FLNTFHandle* ruz, std::int32_t qgfNumber, SQGFParams& params) {
    std::string name;
    FLNTF_GetQGFFilename(ruz, qgfNumber, name);
    ErrorLevel level; // a file that isn't there yet says nothing
    Owned<SQGF> qgf = SQGF_Open(name, SQGFAccess::Read, SQGFOrder::FirstToLast);
    if (!qgf) return false;
    SQGF_GetParams(qgf, params);
    SQGF_Close(qgf);
    return true;
}

} // namespace

FLEngraveKindSet FLNTF_EngraveKindSet(const FLNTFHandle* ruz) {
    if (!ruz) return {};
    FLEngraveKindSet kinds = ruz->engraveKindSet;
    if (!kinds.empty()) return kinds;
    for (std::int32_t i = 1; i <= ruz->qgfCount; ++i) {
        SQGFParams params;
        if (!ReadParams(ruz, i, params)) continue;
        if (params.coding == SQGFCoding::Bilevel) kinds.add(FLEngraveKind::Kind2D);
        if (params.coding == SQGFCoding::Greyscale)
            kinds |= {FLEngraveKind::Kind3D, FLEngraveKind::Kind3DGradation};
    }
    return kinds;
}

Owned<FLNTFArea> FLNTF_RebuildArea(const FLNTFHandle* ruz, std::int32_t qgfNumber) {
    SQGFParams file;
    if (!ruz || !ReadParams(ruz, qgfNumber, file)) return nullptr;
    auto area = FLNTF_CreateArea();
    area->QGFNumber = qgfNumber;
    area->Layers = ruz->params.layer;
    area->tracksToEngrave = FLNTF_Limited(std::int64_t{file.lines} * file.axialRepeat);
    FLNTFAreaParams& params = area->params;
    params.mirrorX = ruz->params.MirrorX;
    params.positionX = params.mirrorX ? -file.axialPosition : file.axialPosition; // as the server does
    params.positionY = file.circumferencePosition;
    params.focusOffset = file.focusOffset;
    params.inverse = file.inverse;
    params.width = area->tracksToEngrave * file.axialAdvance;
    params.engraveKindSet.add(file.coding == SQGFCoding::Bilevel ? FLEngraveKind::Kind2D
                                                                 : FLEngraveKind::Kind3D);
    return area;
}

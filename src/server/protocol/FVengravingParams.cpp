#include "server/protocol/FVbase.h"

void FVbase_InitEngravingParams(FVengravingParams& params) {
    params = FVengravingParams();
    FLNTF_SetDefaultParams(params.job, 0.0);
}

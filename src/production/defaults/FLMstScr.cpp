#include "production/defaults/FLMstScr.h"

#include "containers/text/SDataIO.h"

SScreen FLMstScr_NewDefaultRaster() {
    SScreen screen;
    SScreen_SetScreenClass(screen, SScreenClass::MasterScreen);
    return screen;
}

void FLMstScr_Parse(SScreen& screen) {
    SDataIO_ReadSub(SDataIO_UnknownAttribute);
    screen = FLMstScr_NewDefaultRaster();
    auto& record = std::get<SMstScrScreen>(screen.record);
    record.frequency /= SMstScr_GetMasterScreenFactor(record.screenType);
}

std::uint8_t FLMstScr_GetScreenType(std::uint32_t oldDotShape, SMstScrAngleType angleType) {
    constexpr std::uint8_t at30[] = {0, 1, 2, 7, 8, 5, 6};
    constexpr std::uint8_t atOthers[] = {0, 3, 4, 7, 8, 5, 6};
    if (oldDotShape >= std::size(at30)) return 0;
    return (angleType == SMstScrAngleType::Deg30 ? at30 : atOthers)[oldDotShape];
}

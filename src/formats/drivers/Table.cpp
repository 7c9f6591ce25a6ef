// Which driver serves which format.
#include "formats/drivers/Drivers.h"
#include "image/SImageNames.h"

const SImageFormat* SImage_FormatOf(SImageFormatCode code) {
    using enum SImageFormatCode;
    switch (code) {
    case Rgb:
        return &SIrgb_format;
    case Qif:
        return &SIqif_format;
    case Qlf:
        return &SIqlf_format;
    case Window:
        return &SIwindow_format;
    case Tf:
        return &SItf_format;
    case Rla:
        return &SIrla_format;
    case Tga:
        return &SItga_format;
    case Pixmap:
        return &SIpixmap_format;
    case Rn6:
        return &SI6rn_format;
    case Tiff:
        return &SItiff_format;
    case Eps:
    case Ps:
        return &SIps_format;
    case Shut:
        return &SIshut_format;
    case Pcx:
        return &SIpcx_format;
    case Dras:
        return &SIdras_format;
    case Stork:
        return &SIstork_format;
    case Pipe:
        return &SIpipe_format;
    case Yade:
        return &SIyade_format;
    case NullDevice:
        return &SInull_format;
    case NgsCT:
        return nullptr; // &SIngsct_format
    case NgsPC:
        return nullptr; // &SIngspc_format
    case NgsLW:
        return nullptr; // &SIngslw_format
    case SciFP:
        return nullptr; // &SIsciFP_format
    case UfsFP:
        return nullptr; // &SIufsFP_format
    case SciCT:
        return nullptr; // &SIsciCT_format
    case SciLW:
    case SciExtendedLW:
        return nullptr; // &SIsciLW_format
    case UfsCT:
        return nullptr; // &SIufsCT_format
    case UfsLW:
    case UfsExtendedLW:
        return nullptr; // &SIufsLW_format
    case NativeCT:
        return nullptr; // &SInatiCT_format
    case Extern:
        return &SIextern_format;
    case TitCT:
        return &SITitCT_format;
    case TitLW:
        return &SITitLW_format;
    case TitHC:
        return &SITitHC_format;
    case TitFP:
        return &SITitFP_format;
    case QhfR:
        return &SIqhfR_format;
    case QhfX:
        return &SIqhfX_format;
    case Cnt:
        return &SIcntR_format;
    case Qgf:
        return &SIqgf_format;
    case Qtf:
        return &SIqtf_format;
    case Ldf:
        return &SIldf_format;
    case C2net:
        return &SIc2net_format;
    case Len:
        return &SIlen_format;
    case OeeCT:
        return &SIoeeCT_format;
    case OeeLW:
        return &SIoeeLW_format;
    case Prf:
        return &SIprf_format;
    case PrfS:
        return &SIprfS_format;
    case Multi:
        return &SImulti_format;
    case Osocks:
        return &SIosocks_format;
    case Bitmap:
        return &SIbitmap_format;
    case Ppf:
        return &SIppf_format;
    case Pmf:
        return &SIpmf_format;
    default:
        const SImageDriver* driver = SImage_GetDriver(code);
        return driver ? &driver->format : nullptr;
    }
}

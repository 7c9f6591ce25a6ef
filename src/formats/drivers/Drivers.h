// The drivers of all formats. Each is defined in the source of its name; what else a driver offers is
// declared in a header beside that.
#pragma once

#include "image/SImageFormat.h"

extern const SImageFormat SI6rn_format;
extern const SImageFormat SIbitmap_format;
extern const SImageFormat SIc2net_format;
extern const SImageFormat SIcntR_format;
extern const SImageFormat SIdras_format;
extern const SImageFormat SIextern_format;
extern const SImageFormat SIldf_format;
extern const SImageFormat SIlen_format;
extern const SImageFormat SImulti_format;
extern const SImageFormat
    SInatiCT_format; // the options of its open are the byte offset that the name's block number gives
extern const SImageFormat SIngsct_format;
extern const SImageFormat SIngslw_format;
extern const SImageFormat SIngspc_format;
extern const SImageFormat SInull_format;
extern const SImageFormat SIoeeCT_format;
extern const SImageFormat SIoeeLW_format;
extern const SImageFormat SIosocks_format;
extern const SImageFormat SIpcx_format;
extern const SImageFormat SIpipe_format;
extern const SImageFormat SIpixmap_format;
extern const SImageFormat SIpmf_format;
extern const SImageFormat SIppf_format;
extern const SImageFormat SIprf_format;
extern const SImageFormat SIprfS_format;
extern const SImageFormat SIps_format; // EPS, too
extern const SImageFormat SIqgf_format;
extern const SImageFormat SIqhfR_format;
extern const SImageFormat SIqhfX_format;
extern const SImageFormat SIqif_format;
extern const SImageFormat SIqlf_format;
extern const SImageFormat SIqtf_format;
extern const SImageFormat SIrgb_format;
extern const SImageFormat SIrla_format;
extern const SImageFormat SIsciCT_format;
extern const SImageFormat SIsciFP_format;
extern const SImageFormat
    SIsciLW_format; // opened without options; the record's format tells the extended form
extern const SImageFormat SIshut_format;
extern const SImageFormat SIstork_format;
extern const SImageFormat SItf_format;
extern const SImageFormat SItga_format;
extern const SImageFormat SItiff_format;
extern const SImageFormat SITitCT_format;
extern const SImageFormat SITitFP_format;
extern const SImageFormat SITitHC_format;
extern const SImageFormat SITitLW_format;
extern const SImageFormat SIufsCT_format;
extern const SImageFormat SIufsFP_format;
extern const SImageFormat SIufsLW_format; // the record's format tells the extended form
extern const SImageFormat SIwindow_format;
extern const SImageFormat SIyade_format;

#include "production/FLConfigFile.h"

#include "base/texts/SPrintf.h"

#include <algorithm>

namespace {

constexpr std::string_view irregularScreenModes[] = {"default_style", "old_style", "new_style",
                                                     "plus_new_style"};
constexpr std::string_view opaqueWhiteModes[] = {"always", "never", "dependingOnUserSetting"};

// Values that the file holds as a text, or as a keyword.
template <class Write, class Read> struct TextForm {
    Write write; // into a TextOut
    Read read;
};
template <class Write, class Read> TextForm(Write, Read) -> TextForm<Write, Read>;

template <class Enum> struct Names {
    Enum& value;
    SDataIOKeywords keywords;
};
template <class Enum> Names(Enum&, SDataIOKeywords) -> Names<Enum>;

bool Field(SDataIOFields& io, std::string_view key, auto& value) {
    return io(key, value);
}

template <class Enum> bool Field(SDataIOFields& io, std::string_view key, Names<Enum>& names) {
    return io(key, names.value, names.keywords);
}

template <class Write, class Read>
bool Field(SDataIOFields& io, std::string_view key, TextForm<Write, Read>& form) {
    std::string text;
    if (io.writing()) form.write(TextOut(text));
    if (!io(key, text)) return false;
    form.read(std::string_view(text).substr(0, 255));
    return true;
}

// A list of fields in which the comments on a key follow its value.
struct Commented {
    SDataIOFields& io;

    bool operator()(std::string_view key, auto&& value, auto... comments) const {
        if (io.writing() && sizeof...(comments) > 0) SDataIO_WriteEmptyLine();
        (io.comment(comments), ...);
        return Field(io, key, value);
    }
};

} // namespace

void FLConfig_Fields(SDataIOFields& fields, FLConfigFile& file) {
    fields.comment("Configuration file containing global settings valid in the Reziz software.");
    fields.comment("'true' enables a feature, 'false' disables it.");
    fields.comment("If you make changes to this file, restart the Reziz software.");
    const Commented io{fields};
    FLConfigSettings& s = file.settings;
    io("VERSION", file.version, "Version of this configuration file (for internal use only):");
    io("ANILOX", s.anilox, "Enable anilox engraving in machine control frontend:");
    io("TRACKREPEAT", s.trackRepeat, "Enable track repeat for engraving:");
    io("TRACKREPEAT_BY_MULTICHANNEL", s.trackRepeatByMultiChannel,
       "Enable track repeat by multi beams for standard engravings (requires new Fotravo software):");
    io("SHIFTEDTRACKREPEAT", s.shiftedTrackRepeat,
       "Enable shifted track repeat for engraving (by 2-beam-imaging):");
    io("TRACKREPEATBRUSH", s.trackRepeatBrush,
       "Enable activation of brush on return for engravings using track repeat");
    io("BLUEBOX", s.blueBox,
       "Enable blue box color sampling in the layout application to set transparencies for color intervals:");
    io("AREAOPTIMIZE", s.areaOptimize,
       "Optimize areas (separations) using the same resolution if they are placed above each other. So that "
       "they can be engraved in one step:");
    io("REPEATOPTIMIZE", s.repeatOptimize,
       "Optimize generation of engraving data if there are horizontally repeated columns in the layout:");
    io("WHITEOPTIMIZE", s.whiteOptimize,
       "Optimize generation of engraving data if there are white tracks (vertical scan lines):");
    io("COMPOSEBYFILTER", s.composeByFilter,
       "Use new compose filter instead of old renderer if it is faster because of repeated elements:");
    io("MAXVERTPIXEL", s.maxVertPixel,
       "Max number of pixels in one track. Depends on the controlling software of the engraving machine:");
    io("MIN_VERT_OFFSET_PIXEL", s.minVertOffsetPixel,
       "Min number of pixels to shift the circumferential start position. Depends on the controlling "
       "software of the engraving machine:");
    io("MAXLASERLAMPCURRENT", s.maxLaserLampCurrent, "Max current of laser lamp (ampere):");
    io("PRINTINGMETHOD",
       TextForm{[&](TextOut text) { FLConfig_GeneratePrintingMethodStr(s.printingMethods, text); },
                [&](std::string_view text) {
                    FLConfig_ParsePrintingMethodStr(text, s.printingMethods);
                    if (!s.printingMethods.has(s.defaultPrintingMethod))
                        s.defaultPrintingMethod = FLTypes_FirstPrintingMethod(s.printingMethods);
                }},
       "Used printing methods ('All', 'Reziz', 'Gravure', 'Embossing' or a combination separated by space):");
    io("FLEXOPLATES", s.flexoPlates, "Enable reziz plate selection in create dialog for cylinder layouts:");
    io("SHOWCYLINDERDIAMETER", s.showCylinderDiameter,
       "Show cylinder diameter instead of cylinder circumference first:");
    io("ORDER_TABLE_COLUMNS",
       TextForm{[&](TextOut text) { FLConfig_TableDefToString(file.orderTable, text); },
                [&](std::string_view text) { FLConfig_StringToTableDef(text, file.orderTable); }},
       "Order table columns to show in order management:",
       "Possible columns are: NAME, NUMBER, DESSIN and DESCRIPTION.",
       "Several columns can be marked as sortable, e.g. 'NAME(sortable)'.");
    io("SCALEATSCREENING", s.scaleAtScreening,
       "Scale parts during screening instead of during rendering. This should be faster, especially if high "
       "resolution data (QHF) is used:");
    io("DISTORTBYADAPTINGRESOLUTION", s.distortByAdaptingResolution,
       "Do vertical scaling by adapting the vertical resolution if possible:");
    io("ARCHIVEDIR", s.archiveDir,
       "Base directory for (daily) automatically backuped archives. \"\" disables automatic backup.");
    io("DELETEARCHIVESAFTER", s.deleteArchivesAfter,
       "Delete archives N days after deletion of original data:");
    io(
        "INFOPRINT",
        [&](SDataIOFields& sub) {
            sub("SKETCH", s.infoPrint.sketch);
            sub("ORDERINFOS", s.infoPrint.orderInfos);
            sub("ONEUPINFOS", s.infoPrint.oneupInfos);
            sub("REPEATVALUES", s.infoPrint.repeatValues);
            sub("SOFTWAREVERSIONS", s.infoPrint.softwareVersions);
        },
        "Some configurations of the info print:");
    io("FOCUSORIGINATAXIS", s.focusOriginAtAxis,
       "The origin of the focus position is at the axis of ths cylinder:");
    io("SHOWSCREENFREQUENCYINDPI", s.showScreenFrequencyInDpi,
       "Show screen frequency in dpi instead of l/cm:");
    io("SCREENANGLEPRECISION", s.screenAnglePrecision,
       "Angle precision of irregular screens (absolute value) :");
    io("SCREENFREQUENCYPRECISION", s.screenFrequencyPrecision,
       "Frequency precision of irregular screens (absolute value) :");
    io("MAXSUPERCELLSIZE", s.maxSupercellSize,
       "Maximum size of a screen supercell (pixels in one dimension) :");
    io("IRREGULARSCREENMODE", Names{s.irregularScreenMode, irregularScreenModes},
       "Generation algorithm for irregular screens ('old_style', 'new_style' or 'plus_new_style') :");
    io("ALLSCREENRANGESSEAMLESS", s.allScreenRangesSeamless,
       "Enable feature to make all screen ranges seamless :");
    io("MDC_LASER_GRADATIONFOLDER", s.mdcLaserGradationFolder, "Folder of MDC-Laserstar gradations:");
    io("MDC_RTI_GRADATIONFOLDER", s.mdcRtiGradationFolder, "Folder of MDC-Gravostar (7xx/8xx) gradations:");
    if (Text<1024> both; fields.old("MDCGRADATIONFOLDER", both))
        s.mdcLaserGradationFolder = s.mdcRtiGradationFolder = both;
    io("POSITIVESCREENANGLE", s.positiveScreenAngle,
       "Positive screen angles in engraving data and screen preview:");
    io("DOTGAIN_GRADATION", s.dotGainGradation, "Enable second gradation to compensate dot gain:");
    io(
        "ENGRAVING_PARAMETER",
        [&](SDataIOFields& sub) {
            sub("DIODE_CURRENT", s.engravingParameter.diodeCurrent);
            sub("MODE_APERTURE", s.engravingParameter.modeAperture);
            sub("CHECK_VACUUM_PUMP", s.engravingParameter.checkVacuumPump);
            sub("BALANCE_CYLINDER", s.engravingParameter.balanceCylinder);
        },
        "Visible engraving/imaging parameters:");
    io(
        "ENGRAVING_FAILED_MAIL",
        [&](SDataIOFields& sub) {
            sub("TO", s.engravingFailedMail.to);
            sub("CC", s.engravingFailedMail.cc);
            sub("SMTP_SERVER", s.engravingFailedMail.smtpServer);
        },
        "Send a mail if an engraving has failed.",
        "Activate this feature by entering a SMTP_SERVER and a TO address.",
        "Several addresses have to be separated by comma.",
        "SMTP_SERVER can be used instead of environment variable QL_SMTPMAILER:");
    io("ROTATION_SPEED_TEST", s.rotationSpeedTest, "Enable rotation speed test:");
    io("CROWNING", s.crowning, "Enable crowning (Bombage cylinders). Requires new Fotravo software.",
       "Convex cylinders whose middle diameter is bigger than then outside one:");
    io("LAYEREDSCREEN", s.layeredScreen, "Enable layered screens:");
    io("ENGRAVE3D", s.engrave3D, "Enable 3D direct engraving:");
    io("DIRECT3D_IS_DEFAULT", s.direct3DIsDefault,
       "Use 3D direct engraving by default (instead of 2D screened): ");
    io("SCREEN3D_PRESERVE_WHITE", s.screen3DPreserveWhite,
       "Preserve white pixels (no shoulders) in 3D screen:");
    io("GREYOUTLINES", s.greyOutlines, "Enable grey outlines for 2D screened engraving:");
    io("BLACKLASERS3D", s.blackLasers3D,
       "Full laser power during 3D engraving/exposure on black or white pixels:");
    io("NEW_INVERSE_STYLE", s.newInverseStyle,
       "Use 'black lasers' instead of 'inverse engraving' in dialogs:");
    io("RIGHTLEFTENGRAVING", s.rightLeftEngraving, "Enable engraving/exposure from right to left:");
    io("PULSEDENGRAVING", s.pulsedEngraving, "Enable pulsed engraving/exposure:");
    io("PULSEDBYVORMD", s.pulsedByVormd, "Pulsed engraving/exposure will be done by vormd.exe:");
    io("BASEINTENSITY", s.baseIntensity, "Enable base intensity for engraving/exposure:");
    io("ENGRAVINGWIDTHADJUSTMENT", s.engravingWidthAdjustment,
       "Enable adjustment of engraving/exposure width:");
    io("TWINBEAMPARAMETER", s.twinBeamParameter,
       "Enable twin beam parameters in engraver control frontend (beam distance, beam intensity etc):");
    io("HELIXCOMPENSATION", s.helixCompensation,
       "Compensation of helix engraving (0=off, 2=twin beam, 4=four beams):");
    io("RANDOMIZE_HELIXCOMPENSATION", [&](SDataIOFields& sub) {
        sub("CIRCUMFERENCE_PART", s.randomizeHelixCompensation.circumferencePart);
        sub("STRIP_WIDTH", s.randomizeHelixCompensation.stripWidth);
    });
    for (const std::size_t beams : {2u, 3u, 4u, 6u, 8u}) {
        FLBeamShift& shift = file.beamShifts[beams - 1];
        io("BEAMSHIFT" + std::to_string(beams),
           TextForm{[&](TextOut text) { FLConfig_BeamShiftToString(shift, beams, text); },
                    [&](std::string_view text) { FLConfig_StringToBeamShift(text, beams, shift); }},
           SPrintf_Format("Circumferential beam shifts in %d-beam-mode (%d offsets in \xB5m separated by "
                          "space):",
                          beams, beams));
    }
    io("LASER_CONTROL_SOFTWARE",
       TextForm{
           [&](TextOut text) { FLConfig_FotravoSoftwareToString(s.laserControlSoftware, text); },
           [&](std::string_view text) { FLConfig_StringToFotravoSoftware(text, s.laserControlSoftware); }},
       "Kind of laser control software ('unknown', 'Quelor vormd' or 'Quelor Fotravo')");
    io("BEAMDISTANCE", s.beamDistance,
       "Axial distance (in \xB5m) between beams in multi-beam-mode, 0 for unknown/variable:");
    io("HEADCOUNT", s.headCount, "Number of engraving heads:");
    io("HEADDISTANCE", s.headDistance, "Distance between engraving heads (in \xB5m):");
    io("DOTCHECK", s.dotCheck, "Enable dot check:");
    io("IMPORTMODE",
       TextForm{[&](TextOut text) { FLTypes_ImportModeToString(s.importMode, text); },
                [&](std::string_view text) { s.importMode = FLTypes_StringToImportMode(text); }},
       "Import mode for automation (Possible values 'Taverlind', 'Taverlind-2'.):");
    io("PRINTING_SIDE_MIRRORING",
       TextForm{[&](TextOut text) { FLConfig_PrintingSideMirroringToString(s.printingSideMirroring, text); },
                [&](std::string_view text) {
                    FLConfig_StringToPrintingSideMirroring(text, s.printingSideMirroring);
                }},
       "Conversion of printing side (face side, back side) into mirroring",
       "(Possible values 'Standard', 'Taverlind-Verpackung'.):");
    io(
        "PROOFEXPORT",
        [&](SDataIOFields& sub) {
            auto& mode = s.proofExport.mode;
            Commented{sub}(
                "MODE",
                TextForm{[&](TextOut text) { FLTypes_ProofExportModeToString(mode, text); },
                         [&](std::string_view text) { mode = FLTypes_StringToProofExportMode(text); }});
            sub("DESTINATIONPATH", s.proofExport.destinationPath);
        },
        "Bitmap proof export:");
    io(
        "MISEXPORT",
        [&](SDataIOFields& sub) {
            auto& mode = s.misExport.mode;
            Commented{sub}(
                "MODE", TextForm{[&](TextOut text) { FLTypes_MISExportModeToString(mode, text); },
                                 [&](std::string_view text) { mode = FLTypes_StringToMISExportMode(text); }});
            sub("DESTINATIONPATH", s.misExport.destinationPath);
        },
        "MIS export:");
    if (io("MAXORDERNAMELENGTH", s.maxOrderNameLength, "Maximum length of order names:"))
        s.maxOrderNameLength = std::clamp(s.maxOrderNameLength, 8, 32);
    io("MAXOUTLINERANGES", s.maxOutlineRanges, "Maximum number of outline ranges (0, 1, 2 or 4):");
    io("READYFILESPATH", s.readyFilesPath,
       "Path to generate a text file after a successful export (depends on IMPORTMODE):");
    io("CHECKOUTPATH", s.checkOutPath, "Path to check out data from a database system:");
    io("CHECKINPATH", s.checkInPath, "Path to check in data to a database system:");
    io("IMPORTHOTFOLDER", s.importHotfolder, "Hotfolder for import in import mode 'Taverlind-2':");
    io("INFOPRINTARCHIVEPATH", s.infoPrintArchivePath, "Path to copy info prints to:");
    io("ORDERIMPORTPATH", s.orderImportPath, "Path to import orders from:");
    io("ORDEREXPORTPATH", s.orderExportPath, "Path to export orders to:");
    io("NAME_ORDER_ARCHIVE_AFTER_DESSIN", s.nameOrderArchiveAfterDessin,
       "Name exported archive after order name or dessin:");
    io("REMOVEARCHIVEAFTERIMPORT", s.removeArchiveAfterImport, "Remove imported archive files:");
    io("REMOVEONEUPAFTERINPUT", s.removeOneupAfterInput,
       "Remove oneup files (e.g. PS/PDF/TIFF) when imported successfully:");
    io("FORCEREMOVEAFTEREXPORT", s.forceRemoveAfterExport, "Force order removal after successful export:");
    io("QGFVERSION", s.qgfVersion, "Version for QGF files (2, 3, 4 or 5). Negative numbers (e.g. -2)",
       "disable automatic update during connection to engraver:");

    bool correct = s.correctOpaqueWhiteMode != FLOpaqueWhiteMode::Never;
    if (io("CORRECTOPAQUEWHITE", correct, "Correct grey values on export (1 --> 0 and 254 --> 255):") &&
        !file.opaqueWhiteModeRead)
        s.correctOpaqueWhiteMode = correct ? FLOpaqueWhiteMode::Always : FLOpaqueWhiteMode::Never;
    fields.comment("CORRECTOPAQUEWHITE IS NOT USED ANYMORE SINCE VERSION 47.");
    fields.comment("Please use CORRECTOPAQUEWHITEMODE instead.");
    fields.comment("Possible values are: always, never or dependingOnUserSetting.");
    if (io("CORRECTOPAQUEWHITEMODE", Names{s.correctOpaqueWhiteMode, opaqueWhiteModes}))
        file.opaqueWhiteModeRead = true;

    io("RESERVE_LASER_ENGINE", s.reserveLaserEngine, "Avoid multiple engine control frontends:");
    io("MODAL_ENGRAVING", s.modalEngraving,
       "Disable other applications while engine control frontend is running:");
    io("GLOBAL_IMAGING_LOG", s.globalImagingLog, "Log file of all engravings/imagings:");
}

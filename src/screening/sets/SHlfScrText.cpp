// The text form of a set. The misspelt keywords are those of the stored files.
#include "containers/text/SDataIOFields.h"
#include "screening/sets/SHlfScrParts.h"

namespace {

constexpr std::string_view pointShapes[] = {"circle",
                                            "elipse",
                                            "square",
                                            "line",
                                            "other",
                                            "user_defined",
                                            "hexagon",
                                            "hexagon_Circle",
                                            "rounded_Square",
                                            "",
                                            "",
                                            "",
                                            "",
                                            "",
                                            "",
                                            "file"};
constexpr auto shapeOfAFile = static_cast<SHlfGenShape>(15);
constexpr std::string_view rasterForms[] = {"irregular", "regular", "symmetric", "irregular_plus"};
constexpr std::string_view seamlessTypes[] = {"not_seamless", "adjust_resolution", "add_pixels",
                                              "all_ranges_seamless"};
constexpr std::string_view rasterKinds[] = {"standard", "threshold", "analogOutput"};
constexpr std::string_view maskTypes[] = {"noMask", "hexagon30", "hexagon60", "square45"};
constexpr std::string_view varioModes[] = {"none", "hybrid", "vario", "fillup", "fillupGradually"};
constexpr std::string_view smallDotModes[] = {"all_layers_default", "all_layers_full_size",
                                              "all_layers_engrave"};

void VarioFields(SDataIOFields& io, SHlfGenVario& v) {
    io("MODE", v.mode, varioModes);
    io("VANISH_DOTSIZE", v.vanishDotSize);
    io("MINDOTSIZE", v.minDotSize);
    io("MINDOTSIZE2", v.minDotSize2);
    io("MIN_DOT_MIX", v.minDotMix);
    io("FILL_STARTSIZE", v.fillStartSize);
    io("MIN_FILL_DOTSIZE", v.minFillDotSize);
    io("MAX_FILL_DOTSIZE", v.maxFillDotSize);
    io("START_FILL_RATE", v.startFillRate);
    io("END_FILL_RATE", v.endFillRate);
    io.old("FILL_DOTSIZE", v.minFillDotSize);
}

void RangeFields(SDataIOFields& io, SHlfScrRange& range) {
    SHlfScrDescriptor& d = range.descriptor;
    io("FIRST", range.first);
    io("LAST", range.last);
    io("ISMASTER", d.isMaster);
    io("ISREMAINING", d.isRemaining);
    io("ISFILERASTER", d.isFileRaster);
    // The dots of a screen file may have a shape without a keyword.
    const bool nameless = io.writing() && d.isFileRaster && d.pointShape > SHlfGenShape::RoundedSquare;
    if (SHlfGenShape shape = nameless ? shapeOfAFile : d.pointShape; io("POINTSHAPE", shape, pointShapes)) {
        d.pointShape = shape == shapeOfAFile ? SHlfGenShape::Circle : shape;
        d.isFileRaster = d.isFileRaster || shape == shapeOfAFile;
    }
    io("RASTERFORM", d.rasterForm, rasterForms);
    io("FREQUENCY", d.frequency);
    io("ANGLE", d.angle);
    io("ANGLEPRECISION", d.anglePrecision);
    if (io.when(d.hasWallWidth) && io("WALLWIDTH", d.wallWidth)) d.hasWallWidth = true;
    io("SCREENFILE", d.screenFile);
    io("NAME", d.name);
    io("GRADATION", d.gradation);
    const bool dotgain = SHlfScr_settings.useDotgainGradation;
    if (!dotgain && SHlfScr_settings.keepUnused)
        io.each("DOTGAIN_GRADATION", d.keptDotgain);
    else if (io.when(dotgain) && io("DOTGAIN_GRADATION", d.dotgainGradation) && !dotgain)
        d.dotgainGradation.clear();
    if (io.when(d.isHybrid)) {
        if (io("HYBRIDLEVEL", d.hybridLevel)) d.isHybrid = true;
        io("MINDOTSIZE", d.minDotSize);
    }
    if (io.when(d.vario.mode != SHlfGenVarioMode::None)) io("VARIO", d.vario, VarioFields);
    if (io.when(d.dontRaster)) {
        io("DONTRASTER", d.dontRaster);
        io("THRESHOLD", d.threshold);
        if (io.when(d.greyValue >= 0)) io("GREYVALUE", d.greyValue);
    }
    if (io.when(d.isFileRaster && d.inheritSizeFrom >= 0)) io("INHERIT_SIZE_FROM", d.inheritSizeFrom);

    io.old("SCREENFREQUENCY", d.frequency);
    io.old("SCREENANGLE", d.angle);
    io.old("PRECISION", d.anglePrecision);
    if (double precision = 0; io.old("FREQUENCYPRECISION", precision))
        d.rasterForm = precision == 0 ? SHlfGenForm::Irregular : SHlfGenForm::Regular;
    for (const std::string_view ignored : {"SIZEX", "SIZEY", "SUBCELLSIZE"}) io.old(ignored, std::int32_t{});
}

void DotFields(SDataIOFields& io, SHlfScrDotDescription& d) {
    io("TABLEAURADIUS", d.tableauRadius);
    io("FLORRADIUS_LW", d.floorRadiusLW);
    io("FLORDEPTH", d.floorDepth);
    io("FLORDEPTH_50", d.floorDepth50);
    io("SLOPESTARTDEPTH", d.slopeStartDepth);
    io("MAXUNDERCUT", d.maxUndercut);
    io("CT_UNDERCUT_THRESHOLD", d.ctUndercutThreshold);
    io("CT_UNDERCUT_GRADATION", d.ctUndercutGradation);
    io("LW_UNDERCUT_THICKNESS", d.lwUndercutThickness);
    io("ISOLATE_LW", d.isolateLW);
    io("COMPLETE_DOTS", d.completeDots);
    io.old("UNDERCUTTHRESHOLD", d.ctUndercutThreshold);
}

void GenerateDot(SIdPoolId key, const SHlfScrDotDescription& dot) {
    SDataIO_Generate(key, dot, DotFields);
}

// Older files have one depth for all tones.
void ParseDot(SHlfScrDotDescription& dot) {
    dot.floorDepth50 = 0;
    SDataIO_Parse(dot, DotFields);
    if (dot.floorDepth50 == 0) dot.floorDepth50 = dot.floorDepth;
}

void MaskFields(SDataIOFields& io, SHlfScrMaskDescription& mask) {
    io("TYPE", mask.type, maskTypes);
    io("FREQUENCY", mask.frequency);
    io("WITDH", mask.width);
}

void Fields3D(SDataIOFields& io, SHlfScr3DDescription& d) {
    if (io("GRADATION", d.gradation) && SHlfScr_settings.ignore3DGradation) d.gradation.clear();
    io("DOTDESCRIPTION", d.dot, ParseDot, GenerateDot);
    if (io.when(d.mask.type != SHlfScrMaskType::None)) io("MASKDESCRIPTION", d.mask, MaskFields);
}

void SolidsFields(SDataIOFields& io, SHlfScrPatternedSolids& solids) {
    io("START_LEVEL", solids.startLevel);
    io("SCREENFILE", solids.screenFile);
    io("SCREEN_LEVEL", solids.screenLevel);
    io("OUTLINE_WIDTH", solids.outlineWidth);
}

void LayerFields(SDataIOFields& io, SHlfScrLayer& layer) {
    io("COUNT", layer.count);
    io("SMALL_DOT_MODE", layer.smallDotMode, smallDotModes);
}

void SetFields(SDataIOFields& io, SHlfScrSetDescriptor& d) {
    io("DPCMX", d.resolution.x);
    io("DPCMY", d.resolution.y);
    if (io.when(d.outputResFactor != 1)) io("OUTPUTRESFACTOR", d.outputResFactor);
    io("NAME", d.name);
    io("SEAMLESSSCREEN", d.seamless, seamlessTypes);
    io("DONTRASTER", d.dontRaster);
    io("THRESHOLD", d.threshold);
    const bool perSet = SHlfScr_settings.opaqueWhiteMode == SHlfScrOpaqueWhiteMode::PerSet;
    if (!perSet && SHlfScr_settings.keepUnused)
        io.each("CORRECT_OPAQUE_WHITE", d.keptOpaqueWhite);
    else if (io.when(perSet))
        io("CORRECT_OPAQUE_WHITE", d.correctOpaqueWhite);
    if (io.when(d.scrambleRadius != 0)) io("SCRAMBLE_RADIUS", d.scrambleRadius);
    if (io.when(d.engrave3D) && io("ENGRAVE3D", d.description3D, Fields3D)) d.engrave3D = true;
    if (io.when(d.patternedSolids.startLevel != 0)) io("PATTERNED_SOLIDS", d.patternedSolids, SolidsFields);
    if (io.when(d.layer.count > 1)) io("LAYER", d.layer, LayerFields);
}

// Collects the ranges as they come, the newest in front.
struct Reader {
    SHlfScr& set;
    bool oldLayout = false; // the fields of the one range stand among the set's
    bool kindRead = false;

    void OwnFields(SDataIOFields& io) {
        using enum SHlfScrSeamless;
        SHlfScrSetDescriptor& d = set.descriptor;
        if (std::int32_t code = 0; oldLayout && io.old("SEAMLESSSCREEN", code))
            d.seamless = code == 1 ? AddPixels : code == 2 ? AdjustResolution : No;
        if (std::size_t kind = npos; io.old("RASTERKIND", kind, rasterKinds) && kind != npos) {
            d.dontRaster = kind >= 1;
            d.engrave3D = kind == 2;
            kindRead = true;
        }
        SetFields(io, d);
        if (!io.reads("RASTER")) return;
        SHlfScrRange range = SHlfScr_NewRaster(*SHlfScr_defaultDescriptor);
        SDataIO_Parse(range, RangeFields);
        if (range.descriptor.isRemaining)
            set.remaining = range;
        else
            set.ranges.insert(set.ranges.begin(), range);
    }

    void Read(SIdPoolId key) {
        if (SDataIO_TryField(key, [&](SDataIOFields& io) { OwnFields(io); })) return;
        SHlfScrRange only = SHlfScr_NewRaster(*SHlfScr_defaultDescriptor);
        SHlfScrRange& range = set.ranges.empty() ? only : set.ranges.front();
        if (!SDataIO_TryField(key, [&](SDataIOFields& io) { RangeFields(io, range); })) {
            SDataIO_UnknownAttribute(key);
        } else if (set.ranges.empty()) {
            set.ranges.push_back(only);
            oldLayout = true;
        }
    }
};

} // namespace

void SHlfScr_Generate(SIdPoolId key, const SHlfScr& set) {
    SDataIO_Generate(key, set, [](SDataIOFields& io, SHlfScr& s) {
        if (s.empty()) return;
        SetFields(io, s.descriptor);
        io.each("RASTER", s.ranges, RangeFields);
        io.each("RASTER", s.remaining, RangeFields);
    });
}

void SHlfScr_Parse(SHlfScr& set) {
    const SHlfScrSetDescriptor& preset = *SHlfScr_defaultSetDescriptor;
    set = {.descriptor = {.resolution = {0, 0},
                          .scrambleRadius = preset.scrambleRadius,
                          .correctOpaqueWhite = preset.correctOpaqueWhite,
                          .description3D = preset.description3D,
                          .patternedSolids = preset.patternedSolids,
                          .layer = preset.layer}};
    Reader reader{set};
    SDataIO_ReadSub([&](SIdPoolId key) { reader.Read(key); });

    SHlfScrSetDescriptor& d = set.descriptor;
    if (SHlfScr_settings.opaqueWhiteMode < SHlfScrOpaqueWhiteMode::PerSet)
        d.correctOpaqueWhite = SHlfScr_settings.opaqueWhiteMode == SHlfScrOpaqueWhiteMode::Always;
    // Files with a raster kind kept the laser's gradation in the range.
    if (reader.kindRead && d.dontRaster && d.engrave3D && !set.ranges.empty()) {
        std::string& gradation = set.ranges.front().descriptor.gradation;
        if (!SHlfScr_settings.ignore3DGradation) d.description3D.gradation = gradation;
        gradation.clear();
    }
    SHlfScr_SetRasterSetValues(set, d);
}

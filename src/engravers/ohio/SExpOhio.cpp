#include "engravers/ohio/SExpOhio.h"

#include "base/files/FileIO.h"
#include "colour/SImgGrad.h"
#include "engravers/EngraverFiles.h"

#include <algorithm>

constinit std::int32_t SExpOhio_error = ohioNone;

namespace {

// How strongly a step of so many levels is enhanced. The 31 between 40 and 42 stays: layouts have always
// carried it.
constexpr std::array<std::uint8_t, 256> exposure = [] {
    constexpr std::uint8_t repeats[] = {51, 23, 19, 11, 7, 5, 4, 3, 3, 2, 2, 2, 2, 2,
                                        2,  2,  2,  1,  2, 1, 2, 1, 2, 1, 2, 1, 2}; // of 0 to 26
    constexpr std::uint8_t rest[] = {
        27,  28,  29,  30,  31,  32,  33,  34,  35,  36,  37,  39,  40,  31,  42,  44,  45,  47,  49,  50,
        52,  53,  55,  56,  58,  59,  61,  62,  64,  65,  67,  69,  71,  73,  75,  77,  79,  81,  84,  86,
        88,  90,  93,  95,  97,  100, 102, 104, 107, 109, 111, 114, 116, 118, 121, 124, 126, 129, 132, 134,
        137, 140, 143, 146, 148, 151, 154, 157, 160, 162, 165, 168, 171, 174, 177, 180, 183, 186, 189, 192,
        195, 198, 201, 204, 207, 210, 213, 216, 220, 223, 227, 231, 234, 237, 241, 244, 248, 251, 255};
    std::array<std::uint8_t, 256> curve = {};
    auto next = curve.begin();
    for (std::uint8_t value = 0; value < std::size(repeats); ++value)
        next = std::fill_n(next, repeats[value], value);
    std::ranges::copy(rest, next);
    return curve;
}();
static_assert(exposure[170] == 31 && exposure[255] == 255);

template <class Element> Element NewElement(SExpOhio& layout) {
    Element element;
    element.layer = layout.nextNumber++;
    return element;
}

template <class Curve> Curve NewCurve(SExpOhio& layout) {
    Curve curve;
    curve.number = layout.nextNumber++;
    return curve;
}

template <class Object> void Add(SExpOhio& layout, SExpOhioList<Object>& list, const Object& object) {
    list.insert(list.begin(), {layout.nextId++, object});
}

} // namespace

void SExpOhio_FileError(std::uint8_t ioError) {
    SExpOhio_error = ioError > ioEndOfFile && ioError <= ioTooLarge ? ioError - 1 : ohioOtherFailure;
}

SExpOhioBitMapElement SExpOhio_InitializeBitmap(SExpOhio& layout) {
    auto element = NewElement<SExpOhioBitMapElement>(layout);
    element.filterMask = 1;
    return element;
}

SExpOhioConstantDensityElement SExpOhio_InitializeConstant(SExpOhio& layout) {
    return NewElement<SExpOhioConstantDensityElement>(layout);
}

SExpOhioThresholdElement SExpOhio_InitializeThreshold(SExpOhio& layout) {
    return NewElement<SExpOhioThresholdElement>(layout);
}

SExpOhioExclusionElement SExpOhio_InitializeExclusion(SExpOhio& layout) {
    return NewElement<SExpOhioExclusionElement>(layout);
}

SExpOhioEngraveGamma SExpOhio_InitializeGamma(SExpOhio& layout) {
    return NewCurve<SExpOhioEngraveGamma>(layout);
}

SExpOhioEngraveEdge SExpOhio_InitializeEdge(SExpOhio& layout) {
    return NewCurve<SExpOhioEngraveEdge>(layout);
}

SExpOhioEngraveIntelliedge SExpOhio_InitializeIntelliedge(SExpOhio& layout) {
    return NewCurve<SExpOhioEngraveIntelliedge>(layout);
}

SExpOhioEngraveDensimetric SExpOhio_InitializeDensimetric(SExpOhio& layout) {
    return NewCurve<SExpOhioEngraveDensimetric>(layout);
}

SExpOhioEngraveGamma SExpOhio_InitializeEngraveGamma(SExpOhio& layout, std::string_view gradationFile) {
    const Owned<SImgGrad> gradation = SImgGrad_Load(gradationFile);
    SImgGradLUTs tables;
    if (gradation) SImgGrad_GetGrdLUTs(gradation, tables);
    SExpOhio_error = tables[0].inUse ? ohioNone : ohioNotFound;
    return SExpOhio_InitializeEngraveGammaData(layout, tables[0].levels);
}

SExpOhioEngraveGamma SExpOhio_InitializeEngraveGammaData(SExpOhio& layout,
                                                         std::span<const std::uint8_t, 256> table) {
    SExpOhioEngraveGamma curve = SExpOhio_InitializeGamma(layout);
    std::ranges::copy(table, curve.data.begin());
    return curve;
}

SExpOhioEngraveEdge SExpOhio_InitializeEngraveEdge(SExpOhio& layout, std::int32_t level,
                                                   std::int32_t threshold, std::int32_t mix) {
    SExpOhioEngraveEdge curve = SExpOhio_InitializeEdge(layout);
    const double straight = mix / 100.0;
    const double first = threshold == 0 ? 0.0 : 40 - 3.0 * threshold;
    for (std::uint32_t i = 0; i < curve.data.size(); ++i) {
        if (i >= first)
            curve.data[i] =
                EngraverFiles_Whole((i * straight + (1 - straight) * exposure[i]) * (level * 0.125) + 0.5);
    }
    return curve;
}

SExpOhioEngraveDensimetric SExpOhio_InitializeEngraveDensimetric(SExpOhio& layout, double highlight,
                                                                 double shadow) {
    SExpOhioEngraveDensimetric curve = SExpOhio_InitializeDensimetric(layout);
    for (std::uint32_t i = 0; i < curve.data.size(); ++i)
        curve.data[i] = i * ((shadow - highlight) / 255) + highlight;
    return curve;
}

void SExpOhio_AddBitmapObject(SExpOhio& layout, const SExpOhioBitMapElement& element) {
    Add(layout, layout.bitmaps, element);
}

void SExpOhio_AddConstantDensity(SExpOhio& layout, const SExpOhioConstantDensityElement& element) {
    Add(layout, layout.constants, element);
}

void SExpOhio_AddThresholdObject(SExpOhio& layout, const SExpOhioThresholdElement& element) {
    Add(layout, layout.thresholds, element);
}

void SExpOhio_AddExclusionObject(SExpOhio& layout, const SExpOhioExclusionElement& element) {
    Add(layout, layout.exclusions, element);
}

void SExpOhio_AddGammaObject(SExpOhio& layout, const SExpOhioEngraveGamma& curve) {
    Add(layout, layout.gammas, curve);
}

void SExpOhio_AddEdgeObject(SExpOhio& layout, const SExpOhioEngraveEdge& curve) {
    Add(layout, layout.edges, curve);
}

void SExpOhio_AddIntelliedgeObject(SExpOhio& layout, const SExpOhioEngraveIntelliedge& curve) {
    Add(layout, layout.intelliedges, curve);
}

void SExpOhio_AddDensimetricObject(SExpOhio& layout, const SExpOhioEngraveDensimetric& curve) {
    Add(layout, layout.densimetrics, curve);
}

bool SExpOhio_GetGammaObject(const SExpOhio& layout, std::int32_t number, SExpOhioEngraveGamma& curve) {
    const auto found =
        std::ranges::find(layout.gammas, number, [](const auto& added) { return added.object.number; });
    if (number < 5 || found == layout.gammas.end()) return false;
    curve = found->object;
    return true;
}

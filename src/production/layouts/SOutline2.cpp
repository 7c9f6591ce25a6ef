#include "production/layouts/SOutline2.h"

#include "containers/text/SDataIOFields.h"

#include <algorithm>

namespace {

auto SubOutlines(auto& parameter) {
    return std::span(parameter.subOutlines.data(),
                     std::min<std::size_t>(parameter.subOutlineCount, parameter.subOutlines.size()));
}

void OutlineFields(SDataIOFields& io, SOutline2Outline& outline) {
    io("WIDTH", outline.width);
    io("HEIGHT", outline.height);
    io("VALUE", outline.value);
    io("BLACK_THRESHOLD", outline.blackThreshold);
}

void Fields(SDataIOFields& io, SOutline2Parameter& p) {
    io("WHITE_THRESHOLD", p.whiteThreshold);
    io("INSIDE_VALUE", p.insideValue);
    if (io.when(!SOutline2_IsNullOutline(p.narrowing))) io("NARROWING", p.narrowing, OutlineFields);
    if (io.when(!SOutline2_IsNullOutline(p.mainOutline))) io("MAIN_OUTLINE", p.mainOutline, OutlineFields);
    if (io.writing()) {
        for (SOutline2Outline& outline : SubOutlines(p)) io("SUB_OUTLINE", outline, OutlineFields);
    } else if (p.subOutlineCount < p.subOutlines.size() &&
               io("SUB_OUTLINE", p.subOutlines[p.subOutlineCount], OutlineFields)) {
        ++p.subOutlineCount;
    }
}

} // namespace

SOutline2Outline SOutline2_InitOutline(SOutline2Kind kind) {
    constexpr SOutline2Outline byKind[] = {{0, 0, 255, 0}, {0, 0, 2, 0}, {0, 0, 0, 0},
                                           {0, 0, 5, 2},   {0, 0, 8, 5}, {0, 0, 11, 8}};
    const auto index = static_cast<std::size_t>(kind);
    return index < std::size(byKind) ? byKind[index] : SOutline2Outline{};
}

bool SOutline2_IsNullOutline(const SOutline2Outline& outline) {
    return outline.width <= 0 && outline.height <= 0;
}

bool SOutline2_IsNull(const SOutline2Parameter& parameter) {
    return SOutline2_IsNullOutline(parameter.mainOutline) && SOutline2_IsNullOutline(parameter.narrowing) &&
           std::ranges::all_of(SubOutlines(parameter), SOutline2_IsNullOutline);
}

void SOutline2_SwapOutlineDimensions(SOutline2Outline& outline) {
    std::swap(outline.width, outline.height);
}

void SOutline2_SwapDimensions(SOutline2Parameter& parameter) {
    SOutline2_SwapOutlineDimensions(parameter.mainOutline);
    SOutline2_SwapOutlineDimensions(parameter.narrowing);
    std::ranges::for_each(SubOutlines(parameter), SOutline2_SwapOutlineDimensions);
}

void SOutline2_Parse(SOutline2Parameter& parameter) {
    SDataIO_Parse(parameter = {}, Fields);
}

void SOutline2_Generate(SIdPoolId key, const SOutline2Parameter& parameter) {
    if (!SOutline2_IsNull(parameter)) SDataIO_Generate(key, parameter, Fields);
}

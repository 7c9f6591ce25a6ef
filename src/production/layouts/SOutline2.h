// The outlines that are engraved around the solids of a separation.
#pragma once

#include "containers/tables/SIdPool.h"

#include <array>
#include <cstdint>

struct SOutline2Outline {
    double width = 0;
    double height = 0;
    std::uint8_t value = 8;
    std::uint8_t blackThreshold = 5;
    bool operator==(const SOutline2Outline&) const = default;
};

enum class SOutline2Kind : std::uint8_t { Narrowing = 0, Main = 1, Sub1, Sub2, Sub3, Sub4 };
SOutline2Outline SOutline2_InitOutline(SOutline2Kind kind);

struct SOutline2Parameter {
    std::uint8_t whiteThreshold = 254;
    std::uint8_t insideValue = 3;
    SOutline2Outline narrowing = SOutline2_InitOutline(SOutline2Kind::Narrowing);
    SOutline2Outline mainOutline = SOutline2_InitOutline(SOutline2Kind::Main);
    std::array<SOutline2Outline, 4> subOutlines = {
        SOutline2_InitOutline(SOutline2Kind::Sub1), SOutline2_InitOutline(SOutline2Kind::Sub2),
        SOutline2_InitOutline(SOutline2Kind::Sub3), SOutline2_InitOutline(SOutline2Kind::Sub4)};
    std::uint32_t subOutlineCount = 0; // those behind it keep their values
    bool operator==(const SOutline2Parameter&) const = default;
};

bool SOutline2_IsNullOutline(const SOutline2Outline& outline); // has neither width nor height
bool SOutline2_IsNull(const SOutline2Parameter& parameter);

// Width for height.
void SOutline2_SwapOutlineDimensions(SOutline2Outline& outline);
void SOutline2_SwapDimensions(SOutline2Parameter& parameter);

void SOutline2_Parse(SOutline2Parameter& parameter);                         // skips a fifth sub-outline
void SOutline2_Generate(SIdPoolId key, const SOutline2Parameter& parameter); // nothing when it is null

// Equality of short vectors of numbers, for tables that take a procedure to compare with.
//
// The numbered forms join that many elements, as the bytes of one number: only 0 to 255 are told apart.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

using SEqVecNumbers = std::span<const std::int32_t>;

bool SEqVec_IEqual(SEqVecNumbers a, SEqVecNumbers b, std::size_t count);
bool SEqVec_IEqual1(SEqVecNumbers a, SEqVecNumbers b);
bool SEqVec_IEqual2(SEqVecNumbers a, SEqVecNumbers b);
bool SEqVec_IEqual3(SEqVecNumbers a, SEqVecNumbers b);
bool SEqVec_IEqual4(SEqVecNumbers a, SEqVecNumbers b);

// The same for tables of unsigned numbers.
inline constexpr auto SEqVec_CEqual = SEqVec_IEqual;
inline constexpr auto SEqVec_CEqual1 = SEqVec_IEqual1;
inline constexpr auto SEqVec_CEqual2 = SEqVec_IEqual2;
inline constexpr auto SEqVec_CEqual3 = SEqVec_IEqual3;
inline constexpr auto SEqVec_CEqual4 = SEqVec_IEqual4;

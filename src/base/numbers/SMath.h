// Rounding, angles and approximations of reals.
#pragma once

#include <cstdint>

extern std::uint32_t SMath_error; // 1: infinite tangent
void SMath_Error(std::uint32_t code);

// To the nearest integer. Values within a ten-thousandth of a half are all rounded as the first one met there
// in this process, so that neighbouring coordinates never part.
std::int32_t SMath_DRou(double x);

// To 0 to 4 places, halves away from 0; large values stay as they are.
double SMath_Round(std::uint32_t places, double x);

double SMath_SQR(double x);
double SMath_CubeRoot(double x);
double SMath_Log(double x); // to base 10
double SMath_TenPower(double x);
double SMath_Tan(double x);
double SMath_ArcCos(double x);
double SMath_Angle(double x, double y); // of a vector, from 0 to below 2 pi

// The largest number that both are multiples of, within the tolerance; -1 when it would be below the minimum.
double SMath_GCDreal(double a, double b, double tolerance, double minimum);
void SMath_DecimalToFraction(double x, std::int32_t& numerator, std::int32_t& denominator);

// Random numbers: the minimal-standard generator, whose sequences only depend on the seed.
#pragma once

#include "base/Owned.h"

#include <cstdint>

struct SRandom_Generator {
    std::int32_t state = 0;
};
void Free(SRandom_Generator* generator) noexcept;

// Seed 0 takes one from the clock.
Owned<SRandom_Generator> SRandom_CreateGenerator(std::int32_t seed);
void SRandom_DestroyGenerator(Owned<SRandom_Generator>& generator);
void SRandom_SetSeed(SRandom_Generator& generator, std::int32_t seed);
double SRandom_GenerateRandom(SRandom_Generator& generator); // between 0 and 1, without both

// The program's own generator.
void SRandom_Seed(std::int32_t seed);
double SRandom_Random();
double SRandom_NRandom(double mean, double deviation); // normally distributed

std::uint32_t SRandom_GenerateSeed(); // from the clock

// The system library's generator. Nothing secret is made from either: see Authoriz_FillRandom.
void SRandom_SRand(std::uint32_t seed);
int SRandom_Rand();

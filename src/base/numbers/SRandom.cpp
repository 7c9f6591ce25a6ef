#include "base/numbers/SRandom.h"

#include "base/process/Utility.h"

#include <cstdlib>

namespace {

constexpr std::int32_t modulus = 2147483647;

constinit SRandom_Generator common; // seeded at first use
constinit bool librarySeeded = false;

SRandom_Generator& Common() {
    if (common.state == 0) SRandom_SetSeed(common, 0);
    return common;
}

} // namespace

void Free(SRandom_Generator* generator) noexcept {
    FreeRecord(generator);
}

Owned<SRandom_Generator> SRandom_CreateGenerator(std::int32_t seed) {
    Owned<SRandom_Generator> generator = MakeOwned<SRandom_Generator>();
    SRandom_SetSeed(*generator, seed);
    return generator;
}

void SRandom_DestroyGenerator(Owned<SRandom_Generator>& generator) {
    generator = nullptr;
}

void SRandom_SetSeed(SRandom_Generator& generator, std::int32_t seed) {
    if (seed == 0) {
        DateRec date;
        TimeRec time;
        Utility_GetSysDateTime(date, time);
        seed = static_cast<std::int32_t>(time.hour + 100 * time.minute + 10000 * time.second +
                                         1000000 * time.millisecond);
    }
    generator.state = seed % modulus == 0 ? 1 : seed; // from a multiple the sequence would never leave
}

double SRandom_GenerateRandom(SRandom_Generator& generator) {
    const std::int32_t next = 48271 * (generator.state % 44488) - 3399 * (generator.state / 44488);
    generator.state = next > 0 ? next : next + modulus;
    return generator.state * 4.656612875245797e-10;
}

void SRandom_Seed(std::int32_t seed) {
    SRandom_SetSeed(common, seed);
}

double SRandom_Random() {
    return SRandom_GenerateRandom(Common());
}

double SRandom_NRandom(double mean, double deviation) {
    double sum = 0;
    for (int i = 0; i < 12; ++i) sum += SRandom_Random();
    return mean + deviation * (sum - 6);
}

std::uint32_t SRandom_GenerateSeed() {
    return static_cast<std::uint32_t>(Utility_CurrentTimeMicros() / 1000);
}

void SRandom_SRand(std::uint32_t seed) {
    librarySeeded = true;
    std::srand(seed);
}

int SRandom_Rand() {
    if (!librarySeeded) SRandom_SRand(SRandom_GenerateSeed());
    return std::rand();
}

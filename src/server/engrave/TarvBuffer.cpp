#include "server/engrave/TarvBuffer.h"

#include "server/board/TarvBox.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "std/base/libbase/Memory.h"
#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <span>
#include <utility>
#include <vector>

namespace {

constexpr std::size_t slots = TarvNumBeams; // bytes of a pixel
static_assert(slots == 8);

// Where the line goes that is read as n-th of a rotation.
struct Track {
    std::int32_t slot = -1;
    std::size_t buffer = 0; // rotations that it waits
    std::size_t begin = 0;  // its first pixel; the drum's pixels: the first of the next rotation
};

// Beams side by side weaken each other's effect on the power they need.
struct Compensation {
    using Levels = std::array<std::uint8_t, 256>;
    Levels singleFirst, singleSecond, bothFirst, bothSecond;
};

// Bilevel data have one power for each slot besides 0, so that no pixel needs looking up.
struct Power {
    std::uint8_t given = 0;
    std::uint8_t single = 0, both = 0; // what it becomes while its neighbour is off, and on

    // A beam's state is 0 or 255.
    std::uint8_t Weakened(std::uint8_t on, std::uint8_t neighbour) const {
        return on & ((neighbour & both) | (~neighbour & single));
    }
};
using Powers = std::array<Power, slots>;

} // namespace

struct TarvBuffer {
    std::size_t pixels = 0;
    std::vector<std::vector<std::uint8_t>> rotations; // the lines of all slots, one behind the other
    std::vector<std::uint8_t> buffer;                 // the front one as the board wants it, pixel by pixel
    std::size_t front = 0;
    bool handedOver = false;    // the front one; it stays there for a repetition
    bool uncompensated = false; // the front one, and wants to be
    bool helix = false;
    std::int32_t revolutionsBefore = 0;
    std::int32_t revolutionsAfter = 0;
    std::array<Track, TarvNumBeams> tracks;
    Compensation compensation;
    std::vector<std::size_t> pairs; // first slots of neighbours to compensate
    Powers powers;                  // as they were last seen
};

namespace {

Owned<FVmessage> Error(std::string_view text) {
    return FVmessage_Create(FVmessageCategory::Error, "TarvBuffer", FVmessage_noNumber, text);
}

Compensation::Levels Scaled(double factor) {
    Compensation::Levels levels;
    for (std::size_t v = 0; v < levels.size(); ++v)
        levels[v] = static_cast<std::uint8_t>(static_cast<double>(v) * factor + 0.5);
    return levels;
}

void PrepareCompensation(TarvBuffer& ring, const TarvBufferParameters& parameters) {
    double single1 = 1, single2 = 1, both1 = 1, both2 = 1;
    if (parameters.beamCount < 2 || !parameters.bilevel ||
        !FVconfiguration_GetMultiBeamIntensityCompensation(single1, single2, both1, both2))
        return;
    ring.compensation.singleFirst = Scaled(single1);
    ring.compensation.singleSecond = Scaled(single2);
    ring.compensation.bothFirst = Scaled(both1);
    ring.compensation.bothSecond = Scaled(both2);
    std::array<bool, slots> used = {};
    for (std::size_t beam = 0; beam < parameters.beamCount; ++beam)
        if (const std::int32_t slot = parameters.beamMapping[beam]; slot >= 0)
            used[static_cast<std::size_t>(slot)] = true;
    for (std::size_t slot = 0; slot < slots; slot += 2)
        if (used[slot] && used[slot + 1]) ring.pairs.push_back(slot);
}

Owned<FVmessage> ShiftTooLarge(double shift, std::size_t pixels) {
    auto message = Error("TarvBuffer.Create(): circumference shift %s >= circumference pixel %s");
    FVmessage_AddTextReal(message, 0, std::abs(shift));
    FVmessage_AddTextCard(message, static_cast<std::uint32_t>(pixels));
    return message;
}

// The first pixel of each beam. On a helix a line that begins before the zero of the drum begins in the
// rotation before; the lines of the other beams then wait for the second buffer, too.
bool PlaceBeams(TarvBuffer& ring, const TarvBufferParameters& parameters,
                std::array<std::size_t, TarvNumBeams>& begins, Owned<FVmessage>& message) {
    std::array<double, TarvNumBeams> shifts = {};
    if (parameters.beamCount < 2 || !FVconfiguration_GetBeamShift(shifts)) shifts = {};
    double smallest = 0, largest = 0;
    const auto pixels = static_cast<double>(ring.pixels);
    for (double& shift : shifts) {
        shift = parameters.circumferenceOffset +
                std::floor(shift / 10000 * parameters.circumferenceResolution + 0.5);
        if (!(std::abs(shift) < pixels)) {
            message = ShiftTooLarge(shift, ring.pixels);
            return false;
        }
        smallest = std::min(smallest, shift);
        largest = std::max(largest, shift);
    }
    double zero = 0; // of the drum, in pixels of the first buffer
    if (ring.helix) {
        if (largest > 0) {
            for (double& shift : shifts) shift -= smallest;
            largest -= smallest;
            if (!(largest < pixels)) {
                message = ShiftTooLarge(largest, ring.pixels);
                return false;
            }
            ++ring.revolutionsAfter;
        } else if (smallest < 0) {
            ++ring.revolutionsBefore;
            zero = pixels;
        }
    }
    for (std::size_t beam = 0; beam < begins.size(); ++beam) {
        double begin = shifts[beam] + zero;
        if (begin < 0) begin += pixels;
        begins[beam] = static_cast<std::size_t>(begin);
    }
    return true;
}

// Interleaved beams lie several tracks apart, so that the n-th line of a rotation is engraved by the beam
// that comes to it in one of the next rotations.
void InterleaveHead(std::span<Track> tracks, std::span<const Track> beams, std::size_t interleave) {
    std::size_t track = 0, wait = interleave - 1;
    for (const Track& beam : beams) {
        tracks[track] = beam;
        tracks[track].buffer = wait;
        for (track += interleave; track >= beams.size(); track -= beams.size()) --wait;
    }
}

// The first half of the shifts belongs to the first head, whichever of the two reads first.
std::size_t ShiftOfBeam(const TarvBufferParameters& parameters, std::size_t beam) {
    const std::size_t ofHead = parameters.beamCount / 2;
    if (!parameters.twinHeadMode || ofHead == 0) return beam;
    return beam % ofHead + (parameters.beamMapping[beam] >= TarvNumBeams / 2 ? ofHead : 0);
}

bool PlaceTracks(TarvBuffer& ring, const TarvBufferParameters& parameters, Owned<FVmessage>& message) {
    std::array<std::size_t, TarvNumBeams> begins;
    if (!PlaceBeams(ring, parameters, begins, message)) return false;
    std::array<Track, TarvNumBeams> beams;
    for (std::size_t beam = 0; beam < parameters.beamCount; ++beam)
        beams[beam] = {parameters.beamMapping[beam], 0, begins[ShiftOfBeam(parameters, beam)]};
    ring.tracks = beams;
    if (parameters.interleave < 2) return true;
    const std::size_t heads = parameters.twinHeadMode ? 2 : 1, count = parameters.beamCount / heads;
    for (std::size_t first = 0; first < heads * count; first += count)
        InterleaveHead(std::span(ring.tracks).subspan(first, count), std::span(beams).subspan(first, count),
                       parameters.interleave);
    return true;
}

// A track's pixels in the ring: `write` gets where a stretch of them goes, where it begins in the line, and
// its length.
template <class Write> void WriteTrack(TarvBuffer& ring, std::size_t track, Write write) {
    const Track& to = ring.tracks[track];
    if (to.slot < 0) {
        FVlog_LogMessage(FVlog_log,
                         FVmessage_With(Error("Internal error: negative beam index for track index %s"),
                                        static_cast<std::uint32_t>(track)));
        return;
    }
    if (ring.handedOver) {
        ring.front = (ring.front + 1) % ring.rotations.size();
        ring.handedOver = false;
    }
    const std::size_t line = static_cast<std::size_t>(to.slot) * ring.pixels;
    const std::size_t first = (ring.front + to.buffer) % ring.rotations.size();
    const std::size_t second = ring.helix ? (first + 1) % ring.rotations.size() : first;
    const std::size_t rest = ring.pixels - to.begin;
    if (rest > 0) write(&ring.rotations[first][line + to.begin], 0, rest);
    if (to.begin > 0) write(&ring.rotations[second][line], rest, to.begin);
}

// Compensates and interleaves in one pass. FALSE, with nothing of use in the buffer, when a slot has another
// power than expected.
WIDE_VECTORS bool ComposeWithPowers(const Powers powers, const std::uint8_t* lines, std::size_t distance,
                                    std::uint8_t* __restrict buffer, std::size_t count) {
    std::uint8_t unexpected = 0;
    for (std::size_t i = 0; i < count; ++i) {
#pragma GCC unroll 4 // makes it vector code
        for (std::size_t slot = 0; slot < slots; slot += 2) {
            const Power &first = powers[slot], &second = powers[slot + 1];
            const std::uint8_t level1 = lines[slot * distance + i], level2 = lines[(slot + 1) * distance + i];
            const std::uint8_t on1 = level1 ? 255 : 0, on2 = level2 ? 255 : 0;
            unexpected |= (level1 ^ (on1 & first.given)) | (level2 ^ (on2 & second.given));
            StorePair(&buffer[i * slots + slot], first.Weakened(on1, on2), second.Weakened(on2, on1));
        }
    }
    return unexpected == 0;
}

void LearnPowers(TarvBuffer& ring, const std::uint8_t* lines, std::size_t count) {
    for (std::size_t slot = 0; slot < slots; ++slot) {
        const std::uint8_t power = std::ranges::max(std::span(&lines[slot * ring.pixels], count));
        if (power > 0) ring.powers[slot] = {power, power, power};
    }
    const Compensation& levels = ring.compensation;
    for (const std::size_t slot : ring.pairs) {
        Power &first = ring.powers[slot], &second = ring.powers[slot + 1];
        first = {first.given, levels.singleFirst[first.given], levels.bothFirst[first.given]};
        second = {second.given, levels.singleSecond[second.given], levels.bothSecond[second.given]};
    }
}

void Compensate(const Compensation& levels, std::uint8_t* first, std::uint8_t* second, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
        const std::uint8_t level1 = first[i], level2 = second[i];
        first[i] = (level2 ? levels.bothFirst : levels.singleFirst)[level1];
        second[i] = (level1 ? levels.bothSecond : levels.singleSecond)[level2];
    }
}

// The front lines, pixel by pixel and a portion at a time: where one has new powers, only its own pixels are
// looked up.
void Compose(TarvBuffer& ring) {
    constexpr std::size_t portion = 8192;
    const bool compensating = std::exchange(ring.uncompensated, false) && !ring.pairs.empty();
    for (std::size_t at = 0; at < ring.pixels; at += portion) {
        const std::size_t count = std::min(portion, ring.pixels - at);
        std::uint8_t* lines = &ring.rotations[ring.front][at];
        std::uint8_t* buffer = &ring.buffer[at * slots];
        if (compensating) {
            if (ComposeWithPowers(ring.powers, lines, ring.pixels, buffer, count)) continue;
            LearnPowers(ring, lines, count);
            for (const std::size_t slot : ring.pairs)
                Compensate(ring.compensation, &lines[slot * ring.pixels], &lines[(slot + 1) * ring.pixels],
                           count);
        }
        ComposeEight(lines, ring.pixels, buffer, count);
    }
}

} // namespace

void Free(TarvBuffer* ring) noexcept {
    FreeRecord(ring);
}

Owned<TarvBuffer> TarvBuffer_Create(const TarvBufferParameters& parameters, Owned<FVmessage>& message) {
    message = nullptr;
    if (parameters.size == 0) {
        message = Error("TarvBuffer.Create(): size = 0");
        return nullptr;
    }
    auto ring = MakeOwned<TarvBuffer>();
    ring->pixels = parameters.size / slots;
    ring->helix = parameters.helix;
    ring->revolutionsAfter =
        parameters.interleave < 2 ? 0 : static_cast<std::int32_t>(parameters.interleave - 1);
    PrepareCompensation(*ring, parameters);
    if (!PlaceTracks(*ring, parameters, message)) return nullptr;
    try {
        ring->buffer.resize(parameters.size);
        ring->rotations.assign(static_cast<std::size_t>(ring->revolutionsBefore + ring->revolutionsAfter + 1),
                               ring->buffer);
    } catch (const std::bad_alloc&) {
        message = Error("Not enough memory for the buffers of a rotation");
        return nullptr;
    }
    return ring;
}

void TarvBuffer_Destroy(Owned<TarvBuffer>& ring) {
    ring = nullptr;
}

void TarvBuffer_GetAdditionalRevolutions(const TarvBuffer* ring, std::int32_t& before, std::int32_t& after) {
    before = ring ? ring->revolutionsBefore : 0;
    after = ring ? ring->revolutionsAfter : 0;
}

void TarvBuffer_Fill(TarvBuffer* ring, std::size_t track, BytesIn line) {
    if (!ring || line.size() != ring->pixels) return;
    WriteTrack(*ring, track, [line](std::uint8_t* to, std::size_t from, std::size_t count) {
        std::memcpy(to, &line[from], count);
    });
}

void TarvBuffer_FillZero(TarvBuffer* ring, std::size_t track) {
    if (!ring) return;
    WriteTrack(*ring, track,
               [](std::uint8_t* to, std::size_t, std::size_t count) { std::memset(to, 0, count); });
}

void TarvBuffer_CompensateBeamIntensities(TarvBuffer* ring) {
    if (ring) ring->uncompensated = true;
}

bool TarvBuffer_FillTarvBoxBuffer(TarvBox* box, TarvBuffer* ring, bool blockDone) {
    if (!ring) return false;
    if (!ring->handedOver) Compose(*ring);
    ring->handedOver = true;
    return TarvBox_FillNextBuffer(box, ring->buffer, blockDone);
}

#include "server/engrave/TarvQGF.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/SRandom.h"
#include "containers/streams/InputStream.h"
#include "image/SScan.h"
#include "server/engrave/TarvLineBuffer.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "server/qgf/SQGF.h"
#include "std/base/libbase/Memory.h"
#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <vector>

namespace {

constexpr std::int64_t endless = std::numeric_limits<std::int32_t>::max();

struct Levels {
    std::array<std::uint8_t, 256> table = {};
    bool set = false;
    bool neutral = true;
};

// Helix compensation: a line is spread over several tracks, so that it stays straight while the head moves
// on.
struct Shear {
    struct Segment {
        std::size_t start = 0, length = 0;
    };
    bool backwards = false; // from the end of the line to its start
    bool random = false;    // segments of varying length, so that their ends form no pattern
    double variation = 0;   // part of a segment's length
    std::int32_t strip = 1; // lines with the same segments
    SRandom_Generator generator{763949944};
    std::vector<Owned<SScan>> lines; // the last ones, oldest first; none: no compensation
    std::vector<Segment> segments;   // of each line

    std::int32_t Tracks() const { return lines.empty() ? 0 : static_cast<std::int32_t>(lines.size() - 1); }
};

// Beams that engrave lines again that others have read.
struct Repetition {
    std::size_t readingBeams = 0, beams = 0;
    std::int32_t delay = 0;                             // of the last beam
    std::array<std::size_t, TarvNumBeams> indexes = {}; // of the beams' lines in the buffer
    Owned<TarvLineBuffer> buffer;                       // null: nothing is engraved again
};

} // namespace

struct TarvQGF {
    Owned<InputStream> stream; // null: a file
    Owned<SQGF> sqgf;          // reads the stream
    std::string sourceName;
    SQGFParams params;
    bool inverse = false;
    std::array<Levels, TarvNumBeams> luts;
    std::int32_t currentLine = 0;    // repeats along the cylinder included
    Owned<TarvLineBuffer> firstCopy; // when there are more along the cylinder
    Owned<SScan> blank;              // a line for the buffers
    Shear shear;
    Repetition repetition;
};

namespace {

Owned<FVmessage> Message(FVmessageCategory category, std::uint32_t number, std::string_view text) {
    return FVmessage_Create(category, "TarvQGF", number, text);
}

Owned<FVmessage> FileError(const TarvQGF& qgf, std::uint32_t number, std::string_view text) {
    auto message = FVmessage_With(Message(FVmessageCategory::Error, number, text), qgf.sourceName);
    if (SQGF_error != qgfNone) {
        const std::string reason = "SQGF error " + std::to_string(SQGF_error);
        FVmessage_AddMessage(message, FVmessage_Create(FVmessageCategory::Error, "SQGF", SQGF_error, reason));
    } else {
        message = FVmessage_With(std::move(message), "the file is missing or unreadable");
    }
    return message;
}

std::size_t Width(const TarvQGF& qgf) {
    return static_cast<std::size_t>(qgf.params.bytesPerLine);
}

Owned<SScan> NewLine(const TarvQGF& qgf, Owned<FVmessage>& message) {
    const ErrorLevel level;
    auto line = SScan_Create(1, Width(qgf), false);
    if (!line)
        message =
            Message(FVmessageCategory::Error, FVmessage_noNumber, "Not enough memory for a line of the data");
    return line;
}

std::int32_t DataLines(const TarvQGF& qgf) {
    return qgf.params.lines * qgf.params.axialRepeat;
}

void FillBlank(const TarvQGF& qgf, SScan& scan) {
    std::memset(scan.channels[0], TarvQGF_LaserOffColor(&qgf), Width(qgf));
    scan.uniChannels.add(0);
}

// What was read before the first line.
void ClearShear(TarvQGF& qgf) {
    for (const auto& line : qgf.shear.lines) FillBlank(qgf, *line);
}

// ---- Opening -------------------------------------------------------------------------------------

std::string_view Implausible(const SQGFParams& params) {
    const auto positive = [](double value) { return value > 0 && std::isfinite(value); };
    const auto fits = [](std::int64_t count, std::int64_t repeat) {
        return count >= 1 && repeat >= 1 && count * repeat < 2'000'000'000;
    };
    if (!fits(params.lines, params.axialRepeat)) return "number of lines";
    if (!fits(params.bytesPerLine, params.circumferenceRepeat)) return "length of lines";
    if (!positive(params.axialAdvance)) return "advance";
    if (!positive(params.linesCMx) || !positive(params.linesCMy)) return "resolution";
    return "";
}

bool ReadHeader(TarvQGF& qgf, Owned<FVmessage>& message) {
    constexpr std::string_view cannotOpen = "Cannot open QGF file: %s (%s)";
    if (!qgf.sqgf) {
        message = FileError(qgf, 1, cannotOpen);
        return false;
    }
    SQGF_GetParams(qgf.sqgf, qgf.params);
    if (const std::string_view what = Implausible(qgf.params); !what.empty()) {
        message = FVmessage_With(Message(FVmessageCategory::Error, 1, cannotOpen), qgf.sourceName,
                                 "implausible " + std::string(what));
        return false;
    }
    if (!(std::abs(qgf.params.focusAdvance) <= 1e-8)) {
        message = FVmessage_With(Message(FVmessageCategory::Error, 2, "Focus advance not supported yet: %s"),
                                 qgf.sourceName);
        return false;
    }
    return true;
}

Owned<TarvQGF> Prepare(Owned<TarvQGF> qgf, Owned<FVmessage>& message) {
    if (!ReadHeader(*qgf, message)) return nullptr;
    for (Levels& levels : qgf->luts)
        for (std::size_t v = 0; v < levels.table.size(); ++v) levels.table[v] = static_cast<std::uint8_t>(v);
    qgf->blank = NewLine(*qgf, message);
    if (!qgf->blank) return nullptr;
    if (qgf->params.axialRepeat > 1) {
        qgf->firstCopy =
            TarvLineBuffer_Create(Width(*qgf), static_cast<std::size_t>(qgf->params.lines), message);
        if (!qgf->firstCopy) return nullptr;
    }
    return qgf;
}

// ---- Helix compensation --------------------------------------------------------------------------

void PlaceSegments(Shear& shear, std::size_t width, bool random) {
    const std::size_t count = shear.segments.size();
    std::size_t done = 0;
    for (std::size_t i = 0; i < count; ++i) {
        std::size_t length = (i + 1) * width / count - i * width / count;
        if (random) {
            const double most = static_cast<double>(length) * shear.variation;
            const double change = std::trunc(SRandom_GenerateRandom(shear.generator) * 2 * most - most);
            length = static_cast<std::size_t>(
                std::clamp(static_cast<double>(length) + change, 0.0, static_cast<double>(width - done)));
        }
        if (i + 1 == count) length = width - done;
        shear.segments[i] = {shear.backwards ? width - done - length : done, length};
        done += length;
    }
}

// ---- Reading -------------------------------------------------------------------------------------

bool ReadLine(TarvQGF& qgf, SScan* scan, Owned<FVmessage>& message) {
    if (qgf.currentLine >= DataLines(qgf)) {
        FillBlank(qgf, *scan);
    } else if (qgf.currentLine < qgf.params.lines) {
        const ErrorLevel level;
        if (!SQGF_ReadScan(qgf.sqgf, scan)) {
            message = FileError(qgf, 3, "Cannot read scan line: %s (%s). Current line = %s");
            FVmessage_AddTextInt(message, qgf.currentLine);
            return false;
        }
        if (qgf.firstCopy &&
            !TarvLineBuffer_PutLine(qgf.firstCopy, static_cast<std::size_t>(qgf.currentLine), scan, message))
            return false;
    } else {
        const auto line = static_cast<std::size_t>(qgf.currentLine % qgf.params.lines);
        if (!TarvLineBuffer_GetLine(qgf.firstCopy, line, scan, message)) return false;
    }
    ++qgf.currentLine;
    return true;
}

bool ReadShearedLine(TarvQGF& qgf, SScan* scan, Owned<FVmessage>& message) {
    Shear& shear = qgf.shear;
    if (shear.lines.empty()) return ReadLine(qgf, scan, message);
    if (shear.random && qgf.currentLine % shear.strip == 0) PlaceSegments(shear, Width(qgf), true);
    std::ranges::rotate(shear.lines, shear.lines.begin() + 1);
    if (!ReadLine(qgf, shear.lines.back(), message)) return false;

    std::uint8_t* pixels = scan->channels[0];
    const std::uint8_t* oldest = shear.lines.front()->channels[0];
    bool uniform = true;
    for (std::size_t i = 0; i < shear.lines.size(); ++i) {
        const SScan& line = *shear.lines[i];
        const std::uint8_t* from = line.channels[0];
        const auto [start, length] = shear.segments[i];
        std::memcpy(pixels + start, from + start, length);
        uniform = uniform && line.uniChannels.has(0) && from[0] == oldest[0];
    }
    if (uniform) {
        scan->uniChannels.add(0);
    } else {
        scan->uniChannels.remove(0);
    }
    return true;
}

WIDE_VECTORS void ConvertBilevel(std::uint8_t* pixels, std::size_t count, std::uint8_t black,
                                 std::uint8_t white) {
    for (std::size_t i = 0; i < count; ++i) pixels[i] = pixels[i] ? white : black;
}

// To what the beam's laser gets, and all around the cylinder.
void Convert(const TarvQGF& qgf, std::size_t beam, const SScan& scan) {
    std::uint8_t* pixels = scan.channels[0];
    const std::size_t width = Width(qgf);
    const Levels& levels = qgf.luts[beam];
    if (scan.uniChannels.has(0)) {
        const std::uint8_t value = levels.set ? levels.table[pixels[0]] : pixels[0] ^ (qgf.inverse ? 255 : 0);
        std::memset(pixels, value, width);
    } else if (!levels.set) {
        if (qgf.inverse) Invert(pixels, width);
    } else if (TarvQGF_IsBilevel(&qgf)) {
        ConvertBilevel(pixels, width, levels.table[0], levels.table[255]);
    } else if (!levels.neutral) {
        for (std::size_t i = 0; i < width; ++i) pixels[i] = levels.table[pixels[i]];
    }
    for (std::int32_t i = 1; i < qgf.params.circumferenceRepeat; ++i)
        std::memcpy(pixels + static_cast<std::size_t>(i) * width, pixels, width);
}

// ---- Blank lines ---------------------------------------------------------------------------------

bool IsOff(const TarvQGF& qgf, std::uint8_t color) {
    return TarvQGF_IsLaserOff(&qgf, color, 0) &&
           (!qgf.repetition.buffer || TarvQGF_IsLaserOff(&qgf, color, qgf.repetition.beams - 1));
}

std::int64_t BlankDataLines(TarvQGF& qgf, std::uint8_t off) {
    const std::int64_t end = DataLines(qgf), line = qgf.currentLine;
    if (line >= end) return std::max<std::int64_t>(end + qgf.repetition.delay - line, 0);
    if (line < qgf.params.lines) {
        const ErrorLevel level;
        std::int32_t count = 0;
        return SQGF_SkipPending(qgf.sqgf, off == 255, count) ? std::abs(std::int64_t{count}) : 0;
    }
    for (std::int32_t i = 0; i < qgf.params.lines; ++i) {
        const auto copied = static_cast<std::size_t>((line + i) % qgf.params.lines);
        if (!TarvLineBuffer_IsUniColorLine(qgf.firstCopy, copied, off))
            return std::min(end - line, std::int64_t{i});
    }
    return end - line;
}

// How long the repeating beams have nothing to engrave, when only blank lines are read from now on.
std::int64_t BlankRepeatedLines(const Repetition& repetition, std::uint8_t off) {
    const std::size_t lines = TarvLineBuffer_Lines(repetition.buffer), step = repetition.readingBeams;
    for (std::size_t age = step; age < lines; age += step)
        for (std::size_t beam = step; beam < repetition.beams; ++beam)
            if (repetition.indexes[beam] >= age &&
                !TarvLineBuffer_IsUniColorLine(repetition.buffer, repetition.indexes[beam] - age, off))
                return static_cast<std::int64_t>(age - step);
    return endless;
}

bool IsShearBlank(const TarvQGF& qgf) {
    return std::ranges::all_of(qgf.shear.lines, [&qgf](const Owned<SScan>& line) {
        return line->uniChannels.has(0) && IsOff(qgf, *line->channels[0]);
    });
}

// As if the skipped lines had been read by the beams.
bool AgeRepeatedLines(TarvQGF& qgf, std::size_t count, Owned<FVmessage>& message) {
    const Repetition& repetition = qgf.repetition;
    std::uint8_t color = 0;
    if (TarvLineBuffer_IsUniColor(repetition.buffer, color) && color == *qgf.blank->channels[0]) return true;
    const std::size_t step = repetition.readingBeams;
    const std::size_t rotations = std::min(count, TarvLineBuffer_Lines(repetition.buffer) + step - 1) / step;
    for (std::size_t i = 0; i < rotations; ++i) {
        TarvLineBuffer_ShiftLines(repetition.buffer, step);
        for (std::size_t beam = 0; beam < step; ++beam)
            if (!TarvLineBuffer_PutLine(repetition.buffer, repetition.indexes[beam], qgf.blank, message))
                return false;
    }
    return true;
}

} // namespace

void Free(TarvQGF* qgf) noexcept {
    {
        const ErrorLevel level; // a copy that could not be written is missed by the pass that opens it
        SQGF_Close(qgf->sqgf);
    }
    FreeRecord(qgf);
}

Owned<TarvQGF> TarvQGF_Open(Owned<InputStream> stream, std::string_view copyName, Owned<FVmessage>& message) {
    message = nullptr;
    if (!stream) return nullptr;
    auto qgf = MakeOwned<TarvQGF>();
    qgf->stream = std::move(stream);
    InputStream_GetSourceURI(qgf->stream, qgf->sourceName);
    {
        const ErrorLevel level;
        qgf->sqgf = SQGF_OpenFromStream(qgf->stream, copyName);
    }
    return Prepare(std::move(qgf), message);
}

Owned<TarvQGF> TarvQGF_OpenFile(std::string_view name, bool mirrored, Owned<FVmessage>& message) {
    message = nullptr;
    if (name.empty()) return nullptr;
    auto qgf = MakeOwned<TarvQGF>();
    qgf->sourceName = "file://localhost" + std::string(name);
    {
        const ErrorLevel level;
        qgf->sqgf =
            SQGF_Open(name, SQGFAccess::Read, mirrored ? SQGFOrder::LastToFirst : SQGFOrder::FirstToLast);
    }
    return Prepare(std::move(qgf), message);
}

void TarvQGF_Close(Owned<TarvQGF>& qgf) {
    qgf = nullptr;
}

// ---- Data ----------------------------------------------------------------------------------------

bool TarvQGF_IsBilevel(const TarvQGF* qgf) {
    return qgf && qgf->params.coding == SQGFCoding::Bilevel;
}

bool TarvQGF_IsInverse(const TarvQGF* qgf) {
    return qgf && qgf->inverse;
}

std::int32_t TarvQGF_AxialPixel(const TarvQGF* qgf) {
    return qgf ? DataLines(*qgf) + qgf->shear.Tracks() : 0;
}

std::int32_t TarvQGF_CircumferencePixel(const TarvQGF* qgf) {
    return qgf ? qgf->params.bytesPerLine * qgf->params.circumferenceRepeat : 0;
}

double TarvQGF_AxialAdvance(const TarvQGF* qgf) {
    return qgf ? qgf->params.axialAdvance : 0;
}

double TarvQGF_AxialPosition(const TarvQGF* qgf) {
    return qgf ? qgf->params.axialPosition : 0;
}

double TarvQGF_CircumferencePosition(const TarvQGF* qgf) {
    return qgf ? qgf->params.circumferencePosition : 0;
}

double TarvQGF_FocusOffset(const TarvQGF* qgf) {
    return qgf ? qgf->params.focusOffset : 0;
}

double TarvQGF_LaserIntensityFactor(const TarvQGF* qgf) {
    return qgf ? qgf->params.laserIntensityFactor : 1.0;
}

void TarvQGF_GetResolution(const TarvQGF* qgf, double& axial, double& circumference) {
    axial = qgf ? qgf->params.linesCMx : 1000.0;
    circumference = qgf ? qgf->params.linesCMy : 1000.0;
}

void TarvQGF_GetName(const TarvQGF* qgf, TextOut name) {
    std::string directory, file;
    if (qgf) DirAcces_ExcludePath(qgf->params.name, directory, file);
    name.set(file);
}

// ---- Settings ------------------------------------------------------------------------------------

void TarvQGF_SetInverse(TarvQGF* qgf, bool notInverse) {
    if (!qgf) return;
    qgf->inverse = notInverse == TarvQGF_IsBilevel(qgf);
    ClearShear(*qgf);
}

void TarvQGF_SetLUT(TarvQGF* qgf, std::size_t beam, const FLNTFLut& lut) {
    if (!qgf || beam >= qgf->luts.size()) return;
    Levels& levels = qgf->luts[beam];
    for (std::size_t v = 0; v < lut.size(); ++v)
        levels.table[TarvQGF_IsBilevel(qgf) ? v : 255 - v] =
            static_cast<std::uint8_t>(std::clamp(lut[v], 0, 255));
    levels.set = levels.neutral = true;
    for (std::size_t v = 0; v < levels.table.size(); ++v)
        levels.neutral = levels.neutral && levels.table[v] == v;
    ClearShear(*qgf);
}

bool TarvQGF_SetShear(TarvQGF* qgf, std::int32_t lines, bool randomize, Owned<FVmessage>& message) {
    message = nullptr;
    if (!qgf || lines == 0) return true;
    Shear& shear = qgf->shear;
    shear.backwards = lines > 0;
    shear.random = randomize;
    FVconfiguration_GetRandomHelixCompensation(shear.variation, shear.strip);
    shear.strip = std::max(shear.strip, 1);
    const auto count = static_cast<std::size_t>(std::abs(lines)) + 1;
    shear.lines.clear();
    while (shear.lines.size() < count) {
        shear.lines.push_back(NewLine(*qgf, message));
        if (message) return false;
    }
    shear.segments.resize(count);
    PlaceSegments(shear, Width(*qgf), false);
    ClearShear(*qgf);
    return true;
}

bool TarvQGF_SetTrackRepeat(TarvQGF* qgf, const TarvTrackRepeat& repeat, Owned<FVmessage>& message) {
    message = nullptr;
    if (!qgf || repeat.trackRepeat < 2) return true;
    Repetition& repetition = qgf->repetition;
    repetition.readingBeams = static_cast<std::size_t>(repeat.readingBeams);
    repetition.beams = static_cast<std::size_t>(repeat.beamCount);
    const double advance = qgf->params.axialAdvance, rotation = advance * repeat.readingBeams;
    for (std::size_t beam = 0; beam < repetition.beams; ++beam) {
        // Each repeating beam follows a reading one, by whole rotations.
        const std::size_t leader = beam % repetition.readingBeams;
        const double distance = repeat.positions[beam], ahead = repeat.positions[leader];
        const double rotations = std::floor((distance - ahead) / rotation + 0.5);
        if (!(rotations >= 0 && rotations * repeat.readingBeams < 1e8)) {
            message = Message(FVmessageCategory::Error, FVmessage_noNumber,
                              "Beam %s cannot engrave again what another one has engraved");
            FVmessage_AddTextInt(message, repeat.beamMapping[beam] + 1);
            return false;
        }
        const std::int32_t delay = static_cast<std::int32_t>(rotations) * repeat.readingBeams;
        repetition.delay = std::max(repetition.delay, delay);
        repetition.indexes[beam] = leader + static_cast<std::size_t>(delay);

        const double effective = ahead + delay * advance;
        if (repeat.repeatIndex == 0 && std::abs(effective - distance) > 0.01 * advance) {
            const auto warning = Message(FVmessageCategory::Warning, 5,
                                         "Beam %s: deviation %s \xb5m (distance from first beam (physical / "
                                         "effective): %s / %s \xb5m)");
            FVmessage_AddTextInt(warning, repeat.beamMapping[beam] + 1);
            for (const double value : {effective - distance, distance, effective})
                FVmessage_AddTextReal(warning, 1, value);
            FVlog_LogMessage(FVlog_log, warning);
        }
    }
    repetition.buffer = TarvLineBuffer_Create(
        Width(*qgf), repetition.readingBeams + static_cast<std::size_t>(repetition.delay), message);
    return bool(repetition.buffer);
}

std::int32_t TarvQGF_RepeatDelay(const TarvQGF* qgf) {
    return qgf ? qgf->repetition.delay : 0;
}

// ---- Lines ---------------------------------------------------------------------------------------

bool TarvQGF_ReadScan(TarvQGF* qgf, std::size_t beam, SScan* scan, Owned<FVmessage>& message) {
    message = nullptr;
    if (!qgf || !ReadShearedLine(*qgf, scan, message)) return false;
    const Repetition& repetition = qgf->repetition;
    if (repetition.buffer && beam < repetition.readingBeams) {
        if (beam == 0) TarvLineBuffer_ShiftLines(repetition.buffer, repetition.readingBeams);
        if (!TarvLineBuffer_PutLine(repetition.buffer, repetition.indexes[beam], scan, message)) return false;
    }
    Convert(*qgf, beam, *scan);
    return true;
}

bool TarvQGF_ReadRepeatedScan(TarvQGF* qgf, std::size_t beam, SScan* scan, Owned<FVmessage>& message) {
    message = nullptr;
    if (!qgf) return false;
    const Repetition& repetition = qgf->repetition;
    if (!repetition.buffer) {
        message = Message(FVmessageCategory::Error, FVmessage_noNumber,
                          "Internal error: TarvQGF.ReadRepeatedScan() without line buffer");
        return false;
    }
    if (beam < repetition.readingBeams) {
        message = Message(FVmessageCategory::Error, FVmessage_noNumber,
                          "Internal error: TarvQGF.ReadRepeatedScan() called for non repeated beam");
        return false;
    }
    if (TarvLineBuffer_GetLine(repetition.buffer, repetition.indexes[beam], scan, message)) {
        Convert(*qgf, beam, *scan);
        return true;
    }
    if (message) return false;
    std::memset(scan->channels[0], 0, static_cast<std::size_t>(TarvQGF_CircumferencePixel(qgf)));
    scan->uniChannels.add(0);
    return true;
}

bool TarvQGF_SkipPending(TarvQGF* qgf, std::int32_t& count) {
    count = 0;
    if (!qgf) return false;
    const std::uint8_t off = TarvQGF_LaserOffColor(qgf);
    if (!IsOff(*qgf, off) || !IsShearBlank(*qgf)) return false;
    std::int64_t lines = BlankDataLines(*qgf, off);
    if (lines > 0 && qgf->repetition.buffer)
        lines = std::min(lines, BlankRepeatedLines(qgf->repetition, off));
    count = static_cast<std::int32_t>(lines);
    return count > 0;
}

bool TarvQGF_SkipScans(TarvQGF* qgf, std::int32_t count, Owned<FVmessage>& message) {
    message = nullptr;
    if (!qgf || count < 1) return true;
    const std::int32_t first = qgf->currentLine;
    const auto end = static_cast<std::int32_t>(std::min(std::int64_t{first} + count, endless));
    const std::int32_t stored = std::min(qgf->params.lines, end);
    if (first < stored) {
        const ErrorLevel level;
        if (!SQGF_SkipScans(qgf->sqgf, stored - first)) {
            message = FileError(*qgf, 3, "Cannot read scan line: %s (%s). Current line = %s");
            FVmessage_AddTextInt(message, first);
            return false;
        }
    }
    FillBlank(*qgf, *qgf->blank);
    for (std::int32_t line = first; qgf->firstCopy && line < stored; ++line)
        if (!TarvLineBuffer_PutLine(qgf->firstCopy, static_cast<std::size_t>(line), qgf->blank, message))
            return false;
    if (qgf->repetition.buffer && !AgeRepeatedLines(*qgf, static_cast<std::size_t>(count), message))
        return false;

    // Reading would have drawn these numbers, too.
    Shear& shear = qgf->shear;
    for (std::int32_t line = first; shear.random && line < end; ++line)
        if (line % shear.strip == 0) PlaceSegments(shear, Width(*qgf), true);
    qgf->currentLine = end;
    return true;
}

bool TarvQGF_IsLaserOff(const TarvQGF* qgf, std::uint8_t value, std::size_t beam) {
    if (!qgf || beam >= qgf->luts.size()) return false;
    const Levels& levels = qgf->luts[beam];
    return levels.set ? levels.table[value] == 0 : value == (qgf->inverse ? 255 : 0);
}

std::uint8_t TarvQGF_LaserOffColor(const TarvQGF* qgf) {
    if (!qgf) return 0;
    const Levels& levels = qgf->luts[0];
    if (!levels.set) return qgf->inverse ? 255 : 0;
    return levels.table[255] <= levels.table[0] ? 255 : 0; // at least the weaker one
}

#include "server/ruz/FLNTFHandle.h"

#include "base/Bytes.h"
#include "containers/streams/InputStream.h"
#include "containers/streams/OutputStream.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <string>

// Every record has a fixed size and is read and written in one piece. Its fields are listed once, in the
// order in which they are stored, for both directions: integers with the most significant byte first, reals
// with the least significant one.
namespace {

constexpr std::size_t textSize = 256;
constexpr std::size_t lutEntrySize = 2048;

class Decoder {
public:
    explicit Decoder(BytesIn record) : next_(record.data()) {}

    void integer(std::int32_t& value) { value = LoadNumber<std::int32_t>(take(4), ByteOrder::BigEndian); }
    void byte(std::uint8_t& value) { value = std::to_integer<std::uint8_t>(*take(1)); }
    void flag(bool& value) { value = *take(1) != std::byte{0}; }
    void real(double& value) {
        const double read =
            std::bit_cast<double>(LoadNumber<std::uint64_t>(take(8), ByteOrder::LittleEndian));
        sound_ = sound_ && std::isfinite(read);
        value = read + 0.0; // no negative zero
    }
    void kinds(FLEngraveKindSet& value) {
        value = FLEngraveKindSet::fromBits(std::to_integer<std::uint8_t>(take(4)[3] & std::byte{0x7F}));
    }
    void text(Text<textSize>& value) { value.set({reinterpret_cast<const char*>(take(textSize)), textSize}); }
    template <class Enum> void choice(Enum& value, Enum highest) {
        std::uint8_t ordinal = 0;
        byte(ordinal);
        value = ordinal > static_cast<std::uint8_t>(highest) ? Enum{} : static_cast<Enum>(ordinal);
    }
    bool sound() const { return sound_; } // no number is infinite, or none at all

private:
    const std::byte* take(std::size_t count) {
        next_ += count;
        return next_ - count;
    }
    const std::byte* next_;
    bool sound_ = true;
};

class Encoder {
public:
    explicit Encoder(BytesOut record) : next_(record.data()) {
        std::fill(record.begin(), record.end(), std::byte{0});
    }

    void integer(std::int32_t value) { StoreNumber(take(4), value, ByteOrder::BigEndian); }
    void byte(std::uint8_t value) { *take(1) = std::byte{value}; }
    void flag(bool value) { byte(value ? 0xFF : 0); }
    void real(double value) {
        StoreNumber(take(8), std::bit_cast<std::uint64_t>(value + 0.0), ByteOrder::LittleEndian);
    }
    void kinds(FLEngraveKindSet value) { integer(value.bits()); }
    void text(const Text<textSize>& value) {
        const std::string_view text = value;
        std::memcpy(take(textSize), text.data(), text.size());
    }
    template <class Enum> void choice(Enum value, Enum) { byte(static_cast<std::uint8_t>(value)); }

private:
    std::byte* take(std::size_t count) {
        next_ += count;
        return next_ - count;
    }
    std::byte* next_;
};

// What the header holds in another form than the job in memory.
struct HeaderForms {
    std::int32_t tracks = 0; // of all passes
    std::uint8_t helixCompensation = 0;
    FLBrushMode brushMode = FLBrushMode::Off; // of the extra passes, if the job has layers
    bool slowBrushing = false;
};

template <class Fields> void HeaderFields(Fields& fields, FLNTFHandle& ruz, HeaderForms& forms) {
    FLNTFParams& p = ruz.params;
    fields.integer(ruz.magic);
    fields.integer(ruz.version);
    fields.integer(ruz.qgfCount);
    fields.choice(p.AdvanceMode, FLAdvanceMode::Block);
    fields.flag(p.AdvanceModeOverride);
    fields.flag(p.DoBalance);
    fields.flag(p.CheckVacuum);
    fields.flag(p.WeekendMode);
    fields.flag(p.NotInverse);
    fields.flag(p.InverseOverride);
    fields.byte(p.MultiChannel);
    fields.flag(p.MirrorX);
    fields.flag(p.MirrorY);
    fields.flag(p.MirrorRotation);
    fields.choice(p.ReturnMode, FLReturnMode::ToImagingStart);
    fields.integer(p.Material);
    fields.real(p.LaserIntensity);
    fields.real(p.RotationSpeed);
    fields.real(p.CylinderRadius);
    fields.real(p.OffsetX);
    fields.real(p.OffsetY);
    fields.real(p.FocusOffset);
    fields.text(p.Description);
    fields.real(p.LaserLampCurrent);
    fields.real(p.BeamWidth);
    fields.flag(p.BeamWidthOverride);
    fields.integer(forms.tracks);
    fields.integer(ruz.areaCount);
    fields.integer(ruz.areaDirOffset);
    fields.real(p.BeamDistance);
    fields.real(p.BeamIntensFacb0);
    fields.real(p.BeamIntensFaca1);
    fields.integer(p.TrackRepeat);
    fields.flag(p.TrackRepeatOverride);
    fields.byte(forms.helixCompensation);
    fields.byte(p.BeamShiftCount);
    fields.flag(p.NoFastAdvance);
    fields.integer(p.InterruptAfterTrack);
    fields.integer(p.TrackOverlay);
    fields.flag(p.TrackOverlayOverride);
    fields.flag(p.NewAdvanceMode);
    fields.choice(p.EngravingMode, std::uint8_t{1});
    fields.choice(p.Channel2Signal, std::uint8_t{2});
    fields.flag(p.Pulsed);
    fields.byte(p.BaseIntensity);
    fields.integer(ruz.lutCount);
    fields.integer(ruz.lutDirOffset);
    fields.kinds(ruz.engraveKindSet);
    fields.real(ruz.engravingWidth);
    fields.real(p.ScaleX);
    fields.integer(ruz.unlayeredAreaCount);
    fields.integer(p.layer.layerCount);
    fields.real(p.layer.focusAdjust);
    fields.integer(p.layer.interruptAfter);
    fields.flag(p.NoFocusReturn);
    fields.integer(p.layer.firstLayer);
    fields.integer(p.layer.lastLayer);
    fields.flag(p.layer.alternateDirection);
    fields.integer(p.layer.extraPassInterval);
    fields.real(p.layer.extraPassFocusOffset);
    fields.choice(forms.brushMode, FLBrushMode::Both);
    fields.flag(p.RandomizeHelixComp);
    fields.flag(p.layer.cleanExhauster);
    fields.byte(p.ShiftedTrackRepeatMode);
    fields.flag(p.layer.reverseLayers);
    fields.flag(p.QGFMultiSend);
    fields.choice(p.TrackRepeatMode, FLTrackRepeatMode::TrackMultiChannel);
    fields.flag(forms.slowBrushing);
    fields.flag(p.layer.returnFocusOnInterrupt);
    fields.choice(p.HelixCompensationMode, FLHelixCompensationMode::Randomized);
    fields.real(p.FocusTracking);
    fields.real(p.CrowningRadiusDelta);
}

template <class Fields>
void AreaFields(Fields& fields, FLNTFArea& area, std::int32_t& layerCount, std::int32_t version) {
    FLNTFAreaParams& p = area.params;
    fields.integer(area.QGFNumber);
    fields.real(p.positionX);
    fields.real(p.positionY);
    if (version < 2) return;
    fields.real(p.beamDistance);
    fields.real(p.beamIntensFacb0);
    fields.real(p.beamIntensFaca1);
    if (version < 3) return;
    fields.real(p.focusOffset);
    fields.real(p.laserIntensFac);
    fields.choice(p.interruptMode, FLInterruptMode::BeforeArea);
    fields.integer(area.jobId);
    fields.flag(p.cleanExhauster);
    fields.kinds(p.engraveKindSet);
    fields.real(p.width);
    if (version < 4) return;
    fields.flag(p.inverse);
    fields.flag(p.mirrorX);
    fields.integer(area.LutEntry);
    fields.integer(area.tracksToEngrave);
    fields.integer(layerCount);
    if (version < 5) return;
    fields.choice(p.brushMode, FLBrushMode::Both);
    fields.integer(area.layerNumber);
    fields.flag(area.imageMirrorX);
    fields.flag(p.returnFocusOnInterrupt);
    fields.real(p.rotationSpeedDelta);
}

template <class Fields> void LutFields(Fields& fields, FLNTFLutEntry& entry) {
    for (std::int32_t& level : entry.Lut) fields.integer(level);
    fields.text(entry.params.Gradation);
    fields.flag(entry.params.Inverse);
    fields.byte(entry.params.BaseIntensity);
    fields.integer(entry.params.IntensityRange.first);
    fields.integer(entry.params.IntensityRange.last);
    fields.real(entry.params.IntensityFactor);
}

// Negative values lie above the positive ones: -1 is stored as 128.
std::uint8_t EncodeCompensation(std::int32_t value) {
    value = std::clamp(value, -128, 127);
    return static_cast<std::uint8_t>(value >= 0 ? value : 127 - value);
}

std::int32_t DecodeCompensation(std::uint8_t byte) {
    return byte < 128 ? byte : 127 - byte;
}

std::size_t AreaEntrySize(std::int32_t version) {
    return version < 2 ? 20 : version < 5 ? 92 : 256;
}

bool PossibleCount(std::int32_t count) {
    return count >= 0 && count <= FLNTF_maxAreas;
}

// The counts that decide how much is read and stored.
bool DecodeHeader(BytesIn header, FLNTFHandle& ruz, HeaderForms& forms) {
    Decoder fields(header);
    HeaderFields(fields, ruz, forms);
    if (ruz.areaCount == 0) ruz.areaCount = ruz.qgfCount;
    return fields.sound() && PossibleCount(ruz.qgfCount) && PossibleCount(ruz.areaCount) &&
           (ruz.lutDirOffset <= 0 || PossibleCount(ruz.lutCount));
}

// An entry that names no file of the job leaves its slot empty.
bool DecodeArea(BytesIn entry, FLNTFHandle& ruz, Owned<FLNTFArea>& slot) {
    auto area = FLNTF_CreateArea();
    std::int32_t layerCount = 0;
    Decoder fields(entry);
    AreaFields(fields, *area, layerCount, ruz.version);
    if (area->QGFNumber < 1 || area->QGFNumber > ruz.qgfCount) return true;
    if (!fields.sound()) return false;

    FLNTFAreaParams& params = area->params;
    if (ruz.version < 4) {
        params.inverse = !ruz.params.NotInverse;
        params.mirrorX = ruz.params.MirrorX;
    } else {
        area->IsFirstLayer = layerCount >= 0;
        layerCount = std::max(layerCount, -std::numeric_limits<std::int32_t>::max());
        area->Layers.layerCount = area->Layers.lastLayer = std::abs(layerCount);
        area->Layers.firstLayer = 1;
    }
    if (ruz.version < 5) params.brushMode = ruz.params.brush.brushMode;
    if (params.engraveKindSet.has(FLEngraveKind::LayeredScreen))
        params.LayeredScreenLayers = area->Layers.layerCount;
    if (ruz.params.AreaInterruptMode == FLInterruptMode::Off)
        ruz.params.AreaInterruptMode = params.interruptMode;
    if (area->layerNumber >= 1 && area->layerNumber <= FLTypes_maxLayers)
        ruz.params.layer.layers[area->layerNumber - 1].brushMode = params.brushMode;
    slot = std::move(area);
    return true;
}

} // namespace

std::size_t FLNTF_AnnouncedSize(BytesIn begin) {
    FLNTFHandle ruz;
    HeaderForms forms;
    if (begin.size() < FLNTF_headerSize || !DecodeHeader(begin, ruz, forms) || ruz.magic != FLNTF_magic ||
        ruz.version > FLNTF_maxVersion)
        return FLNTF_headerSize;
    std::size_t size = FLNTF_headerSize;
    if (ruz.areaDirOffset > 0) size += static_cast<std::size_t>(ruz.areaCount) * AreaEntrySize(ruz.version);
    if (ruz.lutDirOffset > 0) size += static_cast<std::size_t>(ruz.lutCount) * lutEntrySize;
    return size;
}

std::size_t FLNTF_AreaDirEntrySize(const FLNTFHandle* ruz) {
    return ruz ? AreaEntrySize(ruz->version) : 0;
}

std::size_t FLNTF_AreaDirSize(const FLNTFHandle* ruz) {
    return ruz && ruz->areaDir ? AreaEntrySize(ruz->version) * static_cast<std::size_t>(ruz->areaCount) : 0;
}

bool FLNTF_ReadHeader(FLNTFHandle* ruz, InputStream* stream) {
    const auto fail = [](FLNTFError code) {
        FLNTF_Error(code);
        return false;
    };
    if (!ruz) return fail(ntfNoHandle);

    std::array<std::byte, FLNTF_headerSize> header;
    const std::span all(header);
    // What isn't a job is refused by its first bytes, however few there are.
    if (!InputStream_Read(stream, all.first(4))) return fail(ntfReadError);
    if (LoadNumber<std::int32_t>(&header[0], ByteOrder::BigEndian) != FLNTF_magic) return fail(ntfNoRuzFile);
    if (!InputStream_Read(stream, all.subspan(4, 4))) return fail(ntfReadError);
    if (LoadNumber<std::int32_t>(&header[4], ByteOrder::BigEndian) > FLNTF_maxVersion)
        return fail(ntfVersion);

    FLNTFParams& params = ruz->params;
    FLTypes_InitBrushParams(params.brush);
    FLTypes_InitLayerParams(params.layer);
    HeaderForms forms;
    if (!InputStream_Read(stream, all.subspan(8)) || !DecodeHeader(header, *ruz, forms))
        return fail(ntfReadError);

    params.HelixCompensation = DecodeCompensation(forms.helixCompensation);
    params.brush.slowBrushing = forms.slowBrushing;
    (FLNTF_HasLayers(ruz) ? params.layer.extraPassBrushMode : params.brush.brushMode) = forms.brushMode;
    if (std::abs(params.ScaleX) < 1e-7) params.ScaleX = 1.0;
    if (ruz->unlayeredAreaCount < 1 || ruz->unlayeredAreaCount > ruz->areaCount)
        ruz->unlayeredAreaCount = ruz->areaCount;
    if (params.layer.firstLayer < 1) params.layer.firstLayer = 1;
    if (params.layer.lastLayer < 1) params.layer.lastLayer = params.layer.layerCount;
    params.AreaInterruptMode = FLInterruptMode::Off;
    params.LaserGradation = {};

    if (ruz->areaDirOffset > 0 && !FLNTF_ReadAreaDir(ruz, stream)) return fail(ntfReadError);
    if (ruz->lutDirOffset > 0 && !FLNTF_ReadLutDir(ruz, stream)) return fail(ntfReadError);
    if (ruz->writable && !FLNTF_Restore(*ruz)) return fail(ntfReadError);
    ruz->tracksToEngrave = forms.tracks;
    ruz->tracksToEngrave = FLNTF_CalcUnlayeredTracksToEngrave(ruz);
    ruz->modified = false;
    return true;
}

bool FLNTF_ReadAreaDir(FLNTFHandle* ruz, InputStream* stream) {
    if (!ruz->areaDir) ruz->areaDir = FLNTF_CreateAreaDir();
    std::array<std::byte, 256> buffer;
    const std::span entry = std::span(buffer).first(AreaEntrySize(ruz->version));
    for (std::int32_t i = 0; i < ruz->areaCount; ++i)
        if (!InputStream_Read(stream, entry) ||
            !DecodeArea(entry, *ruz, (*ruz->areaDir)[static_cast<std::size_t>(i)]))
            return false;
    return true;
}

bool FLNTF_ReadLutDir(FLNTFHandle* ruz, InputStream* stream) {
    ruz->lutDir = std::make_unique<std::vector<FLNTFLutEntry>>();
    const auto inLayers = [](const FLNTFArea& area) { return area.Layers.layerCount > 0; };
    const bool layers = FLNTF_HasLayers(ruz) || (ruz->writable && FLNTF_AnyArea(*ruz, inLayers));
    std::array<std::byte, lutEntrySize> buffer;
    for (std::int32_t i = 0; i < ruz->lutCount; ++i) {
        if (!InputStream_Read(stream, buffer)) return false;
        FLNTFLutEntry& entry = ruz->lutDir->emplace_back();
        Decoder fields(buffer);
        LutFields(fields, entry);
        if (!fields.sound()) return false;
        if (entry.params.IntensityFactor == 0)
            entry.params.IntensityFactor = ruz->params.LaserIntensity / 100;
        FLNTFRange& range = entry.params.IntensityRange;
        if (!layers) FLNTF_InitRange(range);
        // Whoever only engraves the job does without it.
        if (ruz->writable && (range.first < 0 || range.first > range.last || range.last > 255)) return false;
    }
    if (!ruz->lutDir->empty()) ruz->params.LaserGradation = ruz->lutDir->front().params.Gradation;
    return true;
}

bool FLNTF_WriteHeader(FLNTFHandle* ruz, OutputStream* stream) {
    if (!ruz) {
        FLNTF_Error(ntfNoHandle);
        return false;
    }
    const bool areas = ruz->areaDir && FLNTF_HasAreaDirectory(ruz);
    const std::size_t directories = FLNTF_headerSize + (areas ? FLNTF_AreaDirSize(ruz) : 0);
    ruz->areaDirOffset = areas ? FLNTF_headerSize : 0;
    ruz->lutDirOffset = ruz->lutDir ? static_cast<std::int32_t>(directories) : 0;
    ruz->lutCount = ruz->lutDir ? static_cast<std::int32_t>(ruz->lutDir->size()) : 0;

    const FLNTFParams& params = ruz->params;
    const bool layers = FLNTF_HasLayers(ruz);
    HeaderForms forms{.tracks = FLNTF_CalcLayeredTracksToEngrave(ruz),
                      .helixCompensation = EncodeCompensation(params.HelixCompensation),
                      .brushMode = layers ? params.layer.extraPassBrushMode : params.brush.brushMode,
                      .slowBrushing = !layers && params.brush.slowBrushing};
    std::array<std::byte, FLNTF_headerSize> header;
    Encoder fields(header);
    HeaderFields(fields, *ruz, forms);

    const bool written = OutputStream_Write(stream, header) && (!areas || FLNTF_WriteAreaDir(ruz, stream)) &&
                         (!ruz->lutDir || FLNTF_WriteLutDir(ruz, stream));
    if (!written && FLNTF_error == ntfNone) FLNTF_Error(ntfWriteError);
    return written;
}

bool FLNTF_WriteAreaDir(FLNTFHandle* ruz, OutputStream* stream) {
    FLNTFArea empty;
    empty.QGFNumber = -1;
    std::array<std::byte, 256> buffer;
    for (std::int32_t i = 0; i < ruz->areaCount; ++i) {
        FLNTFArea* area = (*ruz->areaDir)[static_cast<std::size_t>(i)];
        if (!area) area = &empty;
        std::int32_t layerCount = area->IsFirstLayer ? area->Layers.layerCount : -area->Layers.layerCount;
        Encoder fields(buffer);
        AreaFields(fields, *area, layerCount, ruz->version);
        if (!OutputStream_Write(stream, std::span(buffer).first(AreaEntrySize(ruz->version)))) return false;
    }
    return true;
}

bool FLNTF_WriteLutDir(FLNTFHandle* ruz, OutputStream* stream) {
    std::array<std::byte, lutEntrySize> buffer;
    for (FLNTFLutEntry& entry : *ruz->lutDir) {
        Encoder fields(buffer);
        LutFields(fields, entry);
        if (!OutputStream_Write(stream, buffer)) return false;
    }
    return true;
}

"""Job files: engraving parameters, the areas on the cylinder and their laser tables."""
import io
import struct

from .records import (BOOL, CHAR, INT, REAL, SET, TABLE, TEXT, Field, FormatError, Kind, Layout,
                      enum, read_exactly)

MAGIC = 0x00170699
HEADER_SIZE = 1024
LUT_SIZE = 2048
MAX_AREAS = 65536
KINDS = ("2D", "3D", "3D+Gradation", "3Dscreen", "3Dmasterscreen", "3Doutline", "layeredScreen")
KIND_2D, KIND_3D, KIND_LAYERED_SCREEN = 1, 2, 64
HELIX, BLOCK = 0, 1
REPEAT_FILE, REPEAT_TRACK, REPEAT_TRACK_MULTI_CHANNEL = 1, 2, 3

# Negative values lie above the positive ones: -1 is stored as 128.
_COMPENSATION = Kind(">B", 0, lambda value: value if value >= 0 else 127 - value,
                     lambda value: value if value < 128 else 127 - value)

HEADER = Layout(
    "RUZ header",
    Field("magic", INT, MAGIC),
    Field("version", INT, 6),
    Field("qgfCount", INT),
    Field("AdvanceMode", enum(1)),
    Field("AdvanceModeOverride", BOOL),
    Field("DoBalance", BOOL),
    Field("CheckVacuum", BOOL),
    Field("WeekendMode", BOOL),
    Field("NotInverse", BOOL),
    Field("InverseOverride", BOOL),
    Field("MultiChannel", CHAR),
    Field("MirrorX", BOOL),
    Field("MirrorY", BOOL),
    Field("MirrorRotation", BOOL),
    Field("ReturnMode", enum(3)),
    Field("Material", INT),
    Field("LaserIntensity", REAL, 100.0, "%"),
    Field("RotationSpeed", REAL, 600.0, "rpm"),
    Field("CylinderRadius", REAL, 50000.0, "µm"),
    Field("OffsetX", REAL, 0.0, "µm"),
    Field("OffsetY", REAL, 0.0, "µm"),
    Field("FocusOffset", REAL, 0.0, "µm"),
    Field("Description", TEXT),
    Field("LaserLampCurrent", REAL, 0.0, "A"),
    Field("BeamWidth", REAL, 0.0, "µm"),
    Field("BeamWidthOverride", BOOL),
    Field("tracksToEngrave", INT),
    Field("areaCount", INT),
    Field("areaDirectory", INT),
    Field("BeamDistance", REAL, 0.0, "µm"),
    Field("BeamIntensFacb0", REAL, 1.0),
    Field("BeamIntensFaca1", REAL, 1.0),
    Field("TrackRepeat", INT),
    Field("TrackRepeatOverride", BOOL),
    Field("HelixCompensation", _COMPENSATION),
    Field("BeamShiftCount", CHAR),
    Field("NoFastAdvance", BOOL),
    Field("InterruptAfterTrack", INT),
    Field("TrackOverlay", INT),
    Field("TrackOverlayOverride", BOOL),
    Field("NewAdvanceMode", BOOL),
    Field("EngravingMode", enum(1)),
    Field("Channel2Signal", enum(2)),
    Field("Pulsed", BOOL),
    Field("BaseIntensity", CHAR),
    Field("lutCount", INT),
    Field("lutDirectory", INT),
    Field("EngraveKindSet", SET),
    Field("EngravingWidth", REAL, 0.0, "µm"),
    Field("ScaleX", REAL, 1.0),
    Field("unlayeredAreaCount", INT),
    Field("LayerCount", INT),
    Field("LayerFocusAdjust", REAL, 0.0, "µm"),
    Field("LayerInterruptAfter", INT),
    Field("NoFocusReturn", BOOL),
    Field("FirstLayer", INT),
    Field("LastLayer", INT),
    Field("AlternateDirection", BOOL),
    Field("ExtraPassInterval", INT),
    Field("ExtraPassFocusOffset", REAL, 0.0, "µm"),
    Field("BrushMode", enum(3)),
    Field("RandomizeHelixComp", BOOL),
    Field("LayerCleanExhauster", BOOL),
    Field("ShiftedTrackRepeatMode", CHAR),
    Field("ReverseLayers", BOOL),
    Field("QGFMultiSend", BOOL),
    Field("TrackRepeatMode", enum(3)),
    Field("SlowBrushing", BOOL),
    Field("LayerReturnFocus", BOOL),
    Field("HelixCompensationMode", enum(2)),
    Field("FocusTracking", REAL, 0.0, "µm"),
    Field("CrowningRadiusDelta", REAL, 0.0, "µm"),
)

AREA = Layout(
    "RUZ area",
    Field("QGFNumber", INT, 1),
    Field("positionX", REAL, 0.0, "µm"),
    Field("positionY", REAL, 0.0, "µm"),
    Field("beamDistance", REAL, 0.0, "µm", since=2),
    Field("beamIntensFacb0", REAL, 1.0, since=2),
    Field("beamIntensFaca1", REAL, 1.0, since=2),
    Field("focusOffset", REAL, 0.0, "µm", since=3),
    Field("laserIntensFac", REAL, 1.0, since=3),
    Field("interruptMode", enum(2), since=3),
    Field("jobId", INT, since=3),
    Field("cleanExhauster", BOOL, since=3),
    Field("engraveKindSet", SET, since=3),
    Field("width", REAL, 0.0, "µm", since=3),
    Field("inverse", BOOL, since=4),
    Field("mirrorX", BOOL, since=4),
    Field("LutEntry", INT, since=4),
    Field("tracksToEngrave", INT, since=4),
    Field("layerCount", INT, since=4),  # negative in the copies for later layers
    Field("brushMode", enum(3), since=5),
    Field("layerNumber", INT, since=5),
    Field("imageMirrorX", BOOL, since=5),
    Field("returnFocusOnInterrupt", BOOL, since=5),
    Field("rotationSpeedDelta", REAL, 0.0, "rpm", since=5),
)

LUT = Layout(
    "RUZ laser table",
    Field("Lut", TABLE),
    Field("Gradation", TEXT),
    Field("Inverse", BOOL),
    Field("BaseIntensity", CHAR),
    Field("firstGrey", INT),
    Field("lastGrey", INT, 255),
    Field("IntensityFactor", REAL, 1.0),
)


def area_size(version):
    return 20 if version < 2 else 92 if version < 5 else 256


class Ruz:
    """A job in memory; an area that is None is an empty slot."""

    def __init__(self, areas=(), luts=(), **header):
        self.header = HEADER.new(**header)
        self.areas = list(areas)
        self.luts = list(luts)

    def add_area(self, **values):
        area = AREA.new(**values)
        self.areas.append(area)
        return area

    def add_lut(self, table, **values):
        """Gives the number under which areas name the table."""
        self.luts.append(LUT.new(Lut=tuple(table), **values))
        return len(self.luts)

    def pack(self):
        header = HEADER.new(**self.header.values())
        version = max(header.version, 0)
        header.areaCount = len(self.areas) or header.areaCount or header.qgfCount
        header.lutCount = len(self.luts)
        header.areaDirectory = HEADER_SIZE if self.areas else 0
        header.lutDirectory = HEADER_SIZE + len(self.areas) * area_size(version) if self.luts else 0
        parts = [HEADER.pack(header, HEADER_SIZE)]
        for area in self.areas:
            parts.append(AREA.pack(area or AREA.new(QGFNumber=-1), area_size(version), version))
        parts += [LUT.pack(lut, LUT_SIZE) for lut in self.luts]
        return b"".join(parts)

    def kinds(self):
        return [name for bit, name in enumerate(KINDS) if self.header.EngraveKindSet >> bit & 1]


def read_stream(source):
    """Reads a job, and not one byte more, from a file or connection."""
    ruz = Ruz()
    data = read_exactly(source, HEADER_SIZE)
    ruz.header = header = HEADER.unpack(data)
    if header.magic != MAGIC:
        raise FormatError(f'not a job: it begins with {data[:4].hex(" ")}')
    if header.version > 6:
        raise FormatError(f"a job of version {header.version}, known are those up to 6")
    header.areaCount = header.areaCount or header.qgfCount
    if not (0 <= header.qgfCount <= MAX_AREAS and 0 <= header.areaCount <= MAX_AREAS
            and 0 <= header.lutCount <= MAX_AREAS):
        raise FormatError(f"a job of {header.qgfCount} files, {header.areaCount} areas, "
                          f"{header.lutCount} tables")
    if header.areaDirectory > 0:
        size = area_size(header.version)
        for _ in range(header.areaCount):
            area = AREA.unpack(read_exactly(source, size), max(header.version, 0))
            if header.version < 4:
                area.inverse, area.mirrorX = not header.NotInverse, header.MirrorX
            if header.version < 5:
                area.brushMode = header.BrushMode
            ruz.areas.append(area if 1 <= area.QGFNumber <= header.qgfCount else None)
    if header.lutDirectory > 0:
        ruz.luts = [LUT.unpack(read_exactly(source, LUT_SIZE)) for _ in range(header.lutCount)]
    return ruz


def load(path):
    with open(path, "rb") as source:
        data = source.read()
    source = io.BytesIO(data)
    ruz = read_stream(source)
    if source.read(1):
        raise FormatError(f"{path}: {len(data) - source.tell() + 1} bytes follow the job")
    return ruz

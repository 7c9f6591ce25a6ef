"""Jobs for the tests, made and read by an implementation that shares nothing with the server's.

make FOLDER     writes NAME.ruz and NAME.values for every version, with random values in every field
layers FOLDER   writes NAME.ruz, jobs with layers, and NAME.expanded, the same with an area for each pass
show FILE...    prints the values of each job
"""
import pathlib
import random
import sys

from standins.job import layers, ruz
from standins.job.records import CHAR, INT, REAL, SET, TABLE, TEXT

SCREEN = ruz.KIND_LAYERED_SCREEN


def fill(noise, record, **values):
    for field in record.layout.fields:
        if field.name in values:
            value = values[field.name]
        elif field.kind is REAL:
            value = noise.uniform(-1e6, 1e6)
        elif field.kind is TEXT:
            value = "".join(noise.choices("abc: ./\xe4", k=noise.choice((0, 17, 255, 256))))
        elif field.kind is INT:
            value = noise.randint(-2**31, 2**31 - 1)
        elif field.kind is SET:
            value = noise.randrange(64)  # no layered screen
        elif field.kind is CHAR:
            value = noise.randrange(256)
        elif field.kind is TABLE:
            value = tuple(noise.randint(-9, 999) for _ in range(256))
        elif isinstance(field.default, bool):
            value = noise.random() < 0.5
        elif field.name == "HelixCompensation":
            value = noise.randint(-128, 127)
        else:  # an enumeration: its highest value is the last one that isn't taken as 0
            value = noise.choice([i for i in range(4) if i == 0 or field.kind.decode(i)])
        setattr(record, field.name, value)
    return record


def make_job(noise, version, kinds, layers):
    """Layers 2 to 6 with an extra pass behind 3 and 6: seven passes."""
    counts = {"LayerCount": 9 if layers else 0, "FirstLayer": 2, "LastLayer": 6, "ExtraPassInterval": 3}
    tracks = 7 * 1234 if layers and kinds != SCREEN else 1234
    job = ruz.Ruz()
    areas = [(1, 5), (2, 5), (2, -5), None, (1, 0)]
    if kinds == SCREEN:
        tracks = 100 * 5 + 100 * 5 + 100
    fill(noise, job.header, magic=ruz.MAGIC, version=version, qgfCount=2, EngraveKindSet=kinds,
         unlayeredAreaCount=3, tracksToEngrave=tracks, **counts)
    if layers or kinds == SCREEN:
        job.header.SlowBrushing = False
    if kinds == SCREEN:
        job.header.BrushMode = 0  # read as that of the job, written as that of the extra passes
    for area in areas:
        if area:
            job.areas.append(fill(noise, ruz.AREA.new(), QGFNumber=area[0], layerCount=area[1],
                                  tracksToEngrave=100, layerNumber=noise.randrange(1000)))
        else:
            job.areas.append(None)
    for _ in range(2):
        slices = {} if layers or kinds == SCREEN else {"firstGrey": 0, "lastGrey": 255}
        job.luts.append(fill(noise, ruz.LUT.new(), **slices))
    return job


def show(job):
    def line(name, value):
        if isinstance(value, tuple):
            value = " ".join(map(str, value))
        elif isinstance(value, float):
            value = f"{value:.17g}"
        elif isinstance(value, bool):
            value = int(value)
        return f"{name}={value}\n"

    lines = [line(name, value) for name, value in job.header.values().items()]
    for number, area in enumerate(job.areas, 1):
        if area:
            used = [field.name for field in ruz.AREA.fields if field.since <= max(job.header.version, 0)]
            lines += [line(f"{number}.{name}", getattr(area, name)) for name in used]
    lines += [line(f"lut{number}", lut.Lut) for number, lut in enumerate(job.luts, 1)]
    return "".join(lines)


def make(folder):
    noise = random.Random(1)
    for version in range(-1, 7):
        for name, kinds, layers in (("plain", 2, False), ("layers", 3, True), ("screen", SCREEN, False)):
            if name == "screen" and version < 4:
                continue  # without layers of areas
            for number in range(4):
                job = make_job(noise, version, kinds, layers)
                base = folder / f"v{version}-{name}-{number}"
                base.with_suffix(".ruz").write_bytes(job.pack())
                base.with_suffix(".values").write_text(show(ruz.load(base.with_suffix(".ruz"))), "latin-1")


class Layered:
    """Two files in three areas, engraved in layers."""

    def __init__(self, **header):
        self.ruz = job = ruz.Ruz(version=5, qgfCount=2, EngraveKindSet=ruz.KIND_3D,
                                 ShiftedTrackRepeatMode=1, **header)
        for number, factor in ((1, 1.0), (2, 1.5), (1, 1.0)):
            job.add_area(QGFNumber=number, positionX=1000.0 * len(job.areas), laserIntensFac=factor,
                         inverse=number == 2, engraveKindSet=ruz.KIND_3D, tracksToEngrave=100)
        last = job.header.LastLayer or job.header.LayerCount
        first, interval = max(job.header.FirstLayer, 1), job.header.ExtraPassInterval
        passes = sum(2 if interval and layer % interval == 0 else 1 for layer in range(first, last + 1))
        job.header.tracksToEngrave = 300 * passes
        job.header.unlayeredAreaCount = 3


def make_layers(folder):
    extra = {"ExtraPassInterval": 2, "ExtraPassFocusOffset": 7.5, "BrushMode": 2}
    jobs = {
        "plain": {"LayerCount": 3},
        "back": {"LayerCount": 3, "AlternateDirection": True, "ReverseLayers": True, "LayerFocusAdjust": 12.5},
        "extra": {"LayerCount": 5, **extra, "LayerCleanExhauster": True, "LaserIntensity": 80.0},
        "both": {"LayerCount": 4, **extra, "AlternateDirection": True, "LayerInterruptAfter": 2,
                 "LayerReturnFocus": True, "BaseIntensity": 40},
        "some": {"LayerCount": 10, "FirstLayer": 4, "LastLayer": 7, "AlternateDirection": True},
        "one": {"LayerCount": 1, "BaseIntensity": 40},
    }
    for name, header in jobs.items():
        job = Layered(**header)
        (folder / f"{name}.ruz").write_bytes(job.ruz.pack())
        layers.expand(job)
        (folder / f"{name}.expanded").write_bytes(job.ruz.pack())


if __name__ == "__main__":
    for argument in map(pathlib.Path, sys.argv[2:]):
        if sys.argv[1] == "make":
            make(argument)
        elif sys.argv[1] == "layers":
            make_layers(argument)
        else:
            sys.stdout.reconfigure(encoding="latin-1")
            print(show(ruz.load(argument)), end="")

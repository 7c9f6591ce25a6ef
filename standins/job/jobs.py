"""A whole job: its job file and the gravure data that its areas engrave."""
import copy
import math
import os

from . import layers
from . import qgf as qgf_format
from . import ruz as ruz_format
from .ruz import REPEAT_FILE, REPEAT_TRACK_MULTI_CHANNEL


class Job:
    def __init__(self, files, name="demo", **parameters):
        self.files = list(files)
        self.ruz = ruz_format.Ruz(Description=f"localhost:{name}.ruz", qgfCount=len(self.files),
                                  **parameters)

    def finish(self):
        """Fills the counts that follow from files and areas."""
        header, areas = self.ruz.header, [area for area in self.ruz.areas if area]
        for area in areas:
            qgf = self.files[area.QGFNumber - 1].header
            area.tracksToEngrave = area.tracksToEngrave or qgf.lines * qgf.axialRepeat
            area.width = area.width or area.tracksToEngrave * qgf.axialAdvance
            area.engraveKindSet = area.engraveKindSet or 1 << qgf.coding
        tracks = [qgf.header.lines * qgf.header.axialRepeat for qgf in self.files]
        header.tracksToEngrave = sum(area.tracksToEngrave for area in areas) if areas else sum(tracks)
        header.areaCount = len(self.ruz.areas) or len(self.files)
        header.unlayeredAreaCount = header.unlayeredAreaCount or header.areaCount
        for qgf in self.files:
            header.EngraveKindSet |= 1 << qgf.header.coding
        header.EngravingWidth = max([area.positionX + area.width for area in areas] or [0.0])
        return self

    def add_area(self, QGFNumber=1, **values):
        return self.ruz.add_area(QGFNumber=QGFNumber, **values)

    def passes(self):
        """How often each area is engraved."""
        header = self.ruz.header
        beams, repeat, mode = header.MultiChannel or 1, header.TrackRepeat, header.TrackRepeatMode
        passes = 1
        if mode == REPEAT_FILE and repeat >= 2:
            passes = repeat
        elif mode == REPEAT_TRACK_MULTI_CHANNEL and repeat > beams:
            passes = -(-repeat // beams)
        return (passes + 1) // 2 if header.ShiftedTrackRepeatMode else passes

    def area_files(self):
        """The file number of each area in the order of engraving."""
        if self.ruz.areas:
            return [area.QGFNumber for area in self.ruz.areas if area]
        return list(range(1, len(self.files) + 1))

    def stream(self, **options):
        """What a sender writes to the data connection, in pieces.

        Each file is sent once, when the first area needs it, or with
        QGFMultiSend again for every pass, and mirrored where the area wants that.
        """
        yield self.ruz.pack()
        if not self.ruz.header.QGFMultiSend:
            for number in dict.fromkeys(self.area_files()):
                yield from self.files[number - 1].stream(**options)
            return
        mirrored = [area.imageMirrorX for area in self.ruz.areas if area] or [False] * len(self.files)
        for number, backwards in zip(self.area_files(), mirrored):
            qgf = copy.copy(self.files[number - 1])
            qgf.lines = qgf.lines[::-1 if backwards else 1]
            for _ in range(self.passes()):
                yield from qgf.stream(**options)

    def save(self, path, **options):
        """Writes the job and, beside it, its files "_1.qgf" and so on; gives all paths."""
        base = os.path.splitext(path)[0]
        paths = [f"{base}.ruz"]
        with open(paths[0], "wb") as out:
            out.write(self.ruz.pack())
        for number, qgf in enumerate(self.files, 1):
            paths.append(f"{base}_{number}.qgf")
            qgf.save(paths[-1], **options)
        return paths


def from_picture(image, name="chart", resolution=100.0, radius=None, engrave="black", grey=False,
                 version=3, areas=(), **parameters):
    """Builds a job that engraves a Picture; the dark or the light parts get the laser.

    Without a radius the picture just fits around the drum. Areas are given by
    their values; a LayerCount among the parameters makes copies for the layers.
    """
    qgf = qgf_format.Qgf(image.columns(), version=version, coding=int(grey), linesCMx=resolution,
                         linesCMy=resolution, axialAdvance=10000 / resolution, name=f"{name}_1.qgf")
    if radius is None:
        radius = math.ceil(image.height / resolution * 1.04 / math.tau * 100) * 100.0
    job = Job([qgf], name, **{"CylinderRadius": radius, "OffsetX": 10000.0,
                              "NotInverse": engrave == "black", **parameters})
    layered = job.ruz.header.LayerCount > 0
    for area in areas or ([{}] if layered else []):
        # Grey layers have laser tables, and these know only the inverse flag of the area.
        job.add_area(**{"inverse": layered and grey and engrave == "black", **area})
    job.finish()
    return layers.expand(job).finish() if layered else job


def load(path):
    """Reads a job with the gravure data that lie beside it."""
    ruz = ruz_format.load(path)
    base = os.path.splitext(path)[0]
    job = Job([qgf_format.load(f"{base}_{number}.qgf")
               for number in range(1, ruz.header.qgfCount + 1)])
    job.ruz = ruz
    return job


def read_stream(source):
    """Reads what a sender wrote to the data connection."""
    ruz = ruz_format.read_stream(source)
    job = Job([None] * ruz.header.qgfCount)
    job.ruz = ruz
    for number in job.area_files():
        if job.files[number - 1] is None or ruz.header.QGFMultiSend:
            for _ in range(job.passes() if ruz.header.QGFMultiSend else 1):
                job.files[number - 1] = qgf_format.read_stream(source)
    return job

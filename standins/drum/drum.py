"""The drum after an engraving, and what a job should leave on it.

Both sides are sets of tracks: the axial position in µm at which a beam stood
halfway round the drum, and the intensity of each pixel from where the picture
begins. They are found in different ways. The recorded side only knows the
machine: the beams lie side by side, beam 0 foremost, and each burns what its
buffers say. The expected side only knows the job: line after line, one advance
apart.
"""
import math
from collections import namedtuple

from ..job.coding import COMPLEMENT
from ..job.picture import Picture
from ..job.ruz import AREA, BLOCK, REPEAT_TRACK_MULTI_CHANNEL
from .record import FRACTION

Track = namedtuple("Track", "position pixels")


class NotCovered(Exception):
    """The job uses something that is not computed here."""


class Layout:
    """Where one pass over an area lies on the drum.

    first      position of the first line, in µm, when the rotation begins that burns it
    beams      beams in use; `copies` of them burn each line
    distance   between neighbouring beams, in µm
    direction  1 when the head moves away from the origin, else -1
    begin      pixel of the drum at which the lines begin, for each beam
    window     pixels that stay blank before the data of a line
    shear      lines over which one line of the data is spread
    """

    def __init__(self, job, area, number, machine):
        self.job, self.area = job, area
        self.qgf = job.files[area.QGFNumber - 1]
        header = job.ruz.header
        if header.ShiftedTrackRepeatMode:
            raise NotCovered("a second head")
        if header.HelixCompensationMode == 2 or abs(header.ScaleX - 1) > 1e-7:
            raise NotCovered("randomly sheared or stretched lines")
        if any(machine["multiBeamIntensityFac" + name] < 1 for name in ("Single1", "Single2", "Both1", "Both2")):
            raise NotCovered("beams that weaken their neighbours")
        self.spiral = header.AdvanceMode != BLOCK
        self.direction = -1 if area.mirrorX else 1
        self._use_beams(number, machine["beamDistance"])
        self._place_around(machine)
        self._place_along()

    def _use_beams(self, number, distance):
        """Shares the lines out among the beams, in the pass of this number."""
        header, self.advance = self.job.ruz.header, self.qgf.header.axialAdvance
        self.distance = distance if distance > 1e-8 else self.advance
        self.beams, self.copies = header.MultiChannel or 1, 1
        repeated = header.TrackRepeat > 1 and header.TrackRepeatMode == REPEAT_TRACK_MULTI_CHANNEL
        if repeated:
            self.beams = self.copies = min(self.beams, header.TrackRepeat - number * self.beams)
        elif self.beams > 1 and int(self.distance / self.advance + 0.5) > 1 and self.beams % 2 == 0:
            self.beams += -1 if self.beams == 8 else 1      # even beams would meet on one track
        self.turn = self.beams // self.copies * self.advance
        # Beam 0 goes first where the head moves away from the origin.
        self.order = list(range(self.beams))
        if repeated == (self.direction < 0):
            self.order.reverse()
        self.shear = self.beams // self.copies - 1 if self.spiral and header.HelixCompensationMode else 0

    def _place_around(self, machine):
        header, gravure = self.job.ruz.header, self.qgf.header
        circumference = header.CylinderRadius / 10000 * math.tau
        resolution = gravure.linesCMy
        self.pixels = max(int(circumference * resolution + 0.5),
                          gravure.bytesPerLine * gravure.circumferenceRepeat)
        self.window = int(gravure.circumferencePosition / 10000 * resolution + 0.5)
        offset = header.OffsetY / 10000 + (circumference if header.OffsetY < 0 else 0)
        offset = int(offset * resolution + 0.5)
        if offset >= 1 and self.window >= 1:
            if self.window < offset:
                offset, self.window = self.window + self.pixels - offset, 0
            else:
                offset, self.window = 0, self.window - offset
        shifts = [offset] * 8
        if self.beams > 1:
            shifts = [offset + math.floor(shift / 10000 * resolution + 0.5)
                      for shift in machine.get("beamShift", [0] * 8)]
        if self.spiral and min(shifts) < 0 < max(shifts):
            shifts = [shift - min(shifts) for shift in shifts]
        self.offset = offset
        self.begin = dict(zip(self.order, shifts))

    def _place_along(self):
        header, area = self.job.ruz.header, self.area
        self.first = header.OffsetX + area.positionX
        if self.job.ruz.areas and area.mirrorX != header.MirrorX:
            self.first += area.width
        if self.spiral:
            self.first += self.direction * self.turn * self.offset / self.pixels
        self.first -= self.order[0] * self.distance

    def halfway(self, position):
        """A position at the start of a rotation, moved to its middle."""
        return position + (self.direction * self.turn / 2 if self.spiral else 0)

    def position(self, line):
        return self.halfway(self.first + self.direction * line * self.advance)


def layouts(job, machine):
    """The layout of each pass in the order of engraving."""
    header = job.ruz.header
    areas = [area for area in job.ruz.areas if area]
    if not job.ruz.areas:
        for number, qgf in enumerate(job.files, 1):
            position = qgf.header.axialPosition * (-1 if header.MirrorX else 1)
            areas.append(AREA.new(QGFNumber=number, positionX=position, mirrorX=header.MirrorX))
    return [Layout(job, area, number, machine) for area in areas for number in range(job.passes())]


def intensities(job, layout):
    """The intensity that each pixel value gets."""
    header, area = job.ruz.header, layout.area
    if area.LutEntry >= 1:
        table = job.ruz.luts[area.LutEntry - 1].Lut
        if layout.qgf.grey:
            table = table[::-1]
    else:
        table = [int(value * header.LaserIntensity / 100 + 0.5) for value in range(256)]
        if header.NotInverse != area.inverse:
            table.reverse()
    return bytes(max(0, min(255, value)) for value in table)


def sheared(lines, layout, off):
    """Spreads each line over neighbouring tracks, so that the spiral leaves it straight."""
    parts, width = layout.shear + 1, len(lines[0])
    ends = [width * part // parts for part in range(parts)] + [width]
    lines = [b"\xff" * width] * layout.shear + lines + [bytes((off,)) * width] * layout.shear
    if layout.direction < 0:
        ends = [width - end for end in reversed(ends)]
    for first in range(len(lines) - layout.shear):
        group = lines[first:first + parts][::layout.direction]
        yield b"".join(line[ends[part]:ends[part + 1]] for part, line in enumerate(group))


def expected_tracks(job, layout):
    """What the laser should burn in one pass: the tracks with at least one burnt pixel."""
    gravure, table = layout.qgf.header, intensities(job, layout)
    lines = layout.qgf.lines * gravure.axialRepeat
    if layout.area.imageMirrorX:
        lines = lines[::-1]
    if layout.shear:
        lines = sheared(lines, layout, 0 if table[0] == 0 else 255)
    tracks = []
    for number, line in enumerate(lines):
        pixels = line.translate(table)
        if pixels.count(0) < len(pixels):
            pixels = bytes(layout.window) + pixels * gravure.circumferenceRepeat
            tracks += [Track(layout.position(number), pixels.ljust(layout.pixels, b"\0"))] * layout.copies
    return sorted(tracks)


def recorded_tracks(engraving, layout, machine):
    """What the laser burnt in one pass."""
    found = {}
    turn = engraving.advance if engraving.spiral else 0

    def add(position, beam, at, pixels):
        if pixels.count(0) < len(pixels):
            track = found.setdefault((position, beam), bytearray(engraving.pixels))
            track[at:at + len(pixels)] = pixels

    for rotation in engraving.rotations:
        for beam, pixels in rotation.beams.items():
            begin = layout.begin.get(beam, 0)
            if begin >= 0:      # what lies before it ends the line that began a rotation earlier
                add(rotation.position, beam, 0, pixels[begin:])
                add(rotation.position - turn, beam, engraving.pixels - begin, pixels[:begin])
            else:
                add(rotation.position, beam, -begin, pixels[:begin])
                add(rotation.position + turn, beam, 0, pixels[begin:])

    def place(position, beam):
        steps = position / FRACTION - machine["advanceOriginOffset"]
        return layout.halfway(steps * machine["advanceStepSize"] - beam * layout.distance)
    return sorted(Track(place(*key), bytes(pixels)) for key, pixels in found.items())


def compare(engravings, job, machine):
    """Yields one line of text for each difference between the drum and the job."""
    expected = [(layout, expected_tracks(job, layout)) for layout in layouts(job, machine)]
    expected = [(layout, tracks) for layout, tracks in expected if tracks]
    burnt = [engraving for engraving in engravings if any(rotation.beams for rotation in engraving.rotations)]
    if len(burnt) != len(expected):
        yield f"{len(burnt)} passes in place of {len(expected)}"
    for number, (engraving, (layout, tracks)) in enumerate(zip(burnt, expected), 1):
        if engraving.end != "finished":
            yield f"pass {number}: {engraving.end} after {len(engraving.rotations)} rotations"
        if engraving.pixels != layout.pixels:
            yield f"pass {number}: {engraving.pixels} pixels around the drum in place of {layout.pixels}"
            continue
        found = recorded_tracks(engraving, layout, machine)
        yield from (f"pass {number}: {text}" for text in _compare_tracks(found, tracks, machine["advanceStepSize"]))


def _compare_tracks(found, wanted, tolerance):
    found, wanted = list(found), list(wanted)
    while found or wanted:
        distance = found[0].position - wanted[0].position if found and wanted else 0
        if not wanted or distance < -tolerance:
            yield f"burnt without reason at {found.pop(0).position / 1000:.3f} mm"
        elif not found or distance > tolerance:
            yield f"nothing burnt at {wanted.pop(0).position / 1000:.3f} mm"
        else:
            (position, burnt), (_, pixels) = found.pop(0), wanted.pop(0)
            if burnt != pixels:
                wrong = [pixel for pixel, pair in enumerate(zip(burnt, pixels)) if pair[0] != pair[1]]
                yield (f"at {position / 1000:.3f} mm {len(wrong)} pixels differ, the first is {wrong[0]}: "
                       f"{burnt[wrong[0]]} in place of {pixels[wrong[0]]}")


def picture(engravings, job, machine):
    """The unrolled drum; the laser leaves dark traces, several passes their mean."""
    plan = [layout for layout in layouts(job, machine) if expected_tracks(job, layout)]
    pitch = min(layout.advance for layout in plan)
    ends = [layout.position(line) for layout in plan
            for line in (0, layout.qgf.header.lines * layout.qgf.header.axialRepeat - 1)]
    origin, columns = min(ends), {}
    burnt = [engraving for engraving in engravings if any(rotation.beams for rotation in engraving.rotations)]
    for engraving, layout in zip(burnt, plan):
        for position, pixels in recorded_tracks(engraving, layout, machine):
            columns.setdefault(round((position - origin) / pitch), []).append(pixels)
    first, last = min([0, *columns]), max([round((max(ends) - origin) / pitch), *columns])
    height = max(engraving.pixels for engraving in burnt) if burnt else plan[0].pixels
    blank = bytes(height)
    return Picture.from_columns(_mean(columns.get(number, [blank]), height).translate(COMPLEMENT)
                                for number in range(first, last + 1))


def _mean(tracks, height):
    if len(tracks) > 1:
        tracks = [bytes(sum(values) // len(tracks) for values in zip(*tracks))]
    return tracks[0].ljust(height, b"\0")

"""The drum after an engraving, and what a job should leave on it.

Both sides are sets of tracks: the axial position in µm at which a beam stood
halfway round the drum, and the intensity of each pixel from where the picture
begins. They are found in different ways. The recorded side only knows the
machine: the beams lie side by side, beam 0 foremost, a second head behind the
first, and each burns what its buffers say. The expected side only knows the job: line after line, one advance
apart.
"""
import itertools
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
    order      beams in the order in which a line comes to them; `copies` of them burn each line
    distances  of all beams from beam 0, in µm
    direction  1 when the head moves away from the origin, else -1
    begin      pixel of the drum at which the lines begin, for each beam
    window     pixels that stay blank before the data of a line
    shear      lines over which one line of the data is spread
    """

    def __init__(self, job, area, number, machine):
        self.job, self.area = job, area
        self.qgf = job.files[area.QGFNumber - 1]
        header = job.ruz.header
        if abs(header.ScaleX - 1) > 1e-7 and header.MultiChannel > 1:
            raise NotCovered("stretched lines of several beams")
        if any(machine["multiBeamIntensityFac" + name] < 1 for name in ("Single1", "Single2", "Both1", "Both2")):
            raise NotCovered("beams that weaken their neighbours")
        self.spiral = header.AdvanceMode != BLOCK
        self.direction = -1 if area.mirrorX else 1
        self._use_beams(number, machine)
        self._place_around(machine)
        self._place_along()

    def _use_beams(self, number, machine):
        """Shares the lines out among the beams, in the pass of this number."""
        header = self.job.ruz.header
        self.advance = self.qgf.header.axialAdvance * header.ScaleX
        distance = machine["beamDistance"] if machine["beamDistance"] > 1e-8 else self.advance
        heads = 2 if header.ShiftedTrackRepeatMode else 1
        most = 8 // heads
        beams, self.copies = header.MultiChannel or 1, heads        # of one head
        repeated = header.TrackRepeat > 1 and header.TrackRepeatMode == REPEAT_TRACK_MULTI_CHANNEL
        if repeated:
            beams = min(beams, -(-(header.TrackRepeat - number * beams * heads) // heads))
            self.copies = beams * heads
        elif beams > 1 and int(distance / self.advance + 0.5) > 1 and beams % 2 == 0:
            beams += -1 if beams == most else 1     # even beams would meet on one track
        self.turn = beams * heads // self.copies * self.advance
        # Beam 0 goes first where the head moves away from the origin, and so does the first head.
        self.order = list(range(beams))
        if repeated == (self.direction < 0):
            self.order = [(beams if heads == 1 else most) - 1 - beam for beam in self.order]
        self.distances = [beam % most * distance for beam in range(8)]
        if heads == 2:
            self.distances[most:] = [each + machine["shiftedTrackRepeatOffset"] for each in self.distances[most:]]
            self.order += [beam + most for beam in self.order]
            if self.direction < 0:
                self.order = self.order[beams:] + self.order[:beams]
        # Passes with fewer beams meet the tracks of the others.
        self.origin = self.distances[(header.MultiChannel or 1) - 1 if repeated and heads == 1 and
                                     self.direction < 0 else self.order[0] % most]
        self.shear = 0
        if self.spiral and header.HelixCompensationMode:
            self.shear = beams * heads // self.copies - (header.HelixCompensationMode == 1)
        self.variation = 0.0
        if header.HelixCompensationMode == 2:
            self.variation = machine["randomHelixCompensation.circumferenceFraction"]
        self.strip = max(machine["randomHelixCompensation.stripWidth"], 1)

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
        if len(self.order) > 1:
            shifts = [offset + math.floor(shift / 10000 * resolution + 0.5)
                      for shift in machine.get("beamShift", [0] * 8)]
        if self.spiral and min(shifts) < 0 < max(shifts):
            shifts = [shift - min(shifts) for shift in shifts]
        self.offset = offset
        # The first head has the first shifts, also where it comes second.
        per_head = 4 if header.ShiftedTrackRepeatMode else 8
        self.begin = dict(zip(sorted(self.order, key=lambda beam: beam // per_head), shifts))

    def _place_along(self):
        header, area, gravure = self.job.ruz.header, self.area, self.qgf.header
        self.first = header.OffsetX + area.positionX
        if self.job.ruz.areas and area.mirrorX != header.MirrorX:
            width = area.width
            if header.ScaleX != 1 and (area.mirrorX or area.imageMirrorX):  # not the way there in an older file
                width = gravure.lines * gravure.axialRepeat * self.advance
            self.first += -width if header.MirrorX and area.imageMirrorX else width
        if self.spiral:     # the rotation before the first line begins as far away as without a scale
            self.first += self.direction * (self.advance - gravure.axialAdvance)
            # the head has moved on when the line begins; jobs that run forwards lie there twice
            moved = self.turn * self.offset / self.pixels
            self.first += (0 if header.MirrorX else 2 * moved) - self.direction * moved
        self.first -= self.origin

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
    if header.ShiftedTrackRepeatMode == 3 and header.LayerCount > 1:    # two layers at once
        count = sum(area.layerNumber == areas[0].layerNumber for area in areas)
        areas = [area for number, area in enumerate(areas) if number // count % 2 == 0]
    return [Layout(job, area, number, machine) for area in areas for number in range(job.passes())]


def intensities(job, layout):
    """The intensity that each pixel value gets, for each of the beams that burn a line."""
    header, area = job.ruz.header, layout.area
    if area.LutEntry >= 1:
        tables = [lut.Lut[::-1] if layout.qgf.grey else lut.Lut
                  for lut in job.ruz.luts[area.LutEntry - 1:area.LutEntry + 1]]
    else:
        table = [int(value * header.LaserIntensity / 100 + 0.5) for value in range(256)]
        if header.NotInverse != area.inverse:
            table.reverse()
        tables = [table]
    if header.ShiftedTrackRepeatMode != 3 or area.LutEntry < 1:
        tables[1:] = tables[:1]
    elif len(tables) < 2:
        tables.append([0] * 256)        # no layer is left for the second head
    tables = [bytes(max(0, min(255, value)) for value in table) for table in tables]
    first = layout.copies // 2
    return tables[:1] * first + tables[1:] * (layout.copies - first)


def parts_of_a_line(width, count, variation, noise):
    """The lengths of the parts; each varies by up to this fraction of it, and the last one is what is left."""
    lengths = [width * (part + 1) // count - width * part // count for part in range(count)]
    if variation:
        lengths = [length + int((next(noise) * 2 - 1) * length * variation) for length in lengths]
    return lengths[:-1] + [width - sum(lengths[:-1])]


def noise_from_0_to_1(state=763949944):
    while True:
        state = state * 48271 % 0x7FFFFFFF
        yield state / 0x7FFFFFFF


def sheared(lines, layout, off):
    """Spreads each line over neighbouring tracks, so that the spiral leaves it straight; around them all is off."""
    width, noise = len(lines[0]), noise_from_0_to_1()
    blank = [bytes((off,)) * width] * layout.shear
    lines = blank + lines + blank
    for first in range(len(lines) - layout.shear):
        if first % layout.strip == 0:
            lengths = parts_of_a_line(width, layout.shear + 1, layout.variation, noise)
        ends = [0, *itertools.accumulate(lengths)]
        parts = [line[::layout.direction][begin:end]
                 for line, begin, end in zip(lines[first:], ends, ends[1:])]
        yield b"".join(parts)[::layout.direction]


def expected_tracks(job, layout):
    """What the laser should burn in one pass: the tracks with at least one burnt pixel."""
    gravure, tables = layout.qgf.header, intensities(job, layout)
    lines = layout.qgf.lines * gravure.axialRepeat
    if layout.area.imageMirrorX:
        lines = lines[::-1]
    if layout.shear:
        lines = sheared(lines, layout, 255 if tables[0][255] == 0 else 0)
    tracks = []
    for number, line in enumerate(lines):
        for table in tables:
            pixels = line.translate(table)
            if pixels.count(0) < len(pixels):
                pixels = bytes(layout.window) + pixels * gravure.circumferenceRepeat
                tracks.append(Track(round(layout.position(number), 3), pixels.ljust(layout.pixels, b"\0")))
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
        steps = (position + turn / 2) / FRACTION - machine["advanceOriginOffset"]
        return round(steps * machine["advanceStepSize"] - layout.distances[beam], 3)
    return sorted(Track(place(*key), bytes(pixels)) for key, pixels in found.items())


def compare(engravings, job, machine):
    """Yields one line of text for each difference between the drum and the job."""
    expected = [(layout, expected_tracks(job, layout)) for layout in layouts(job, machine)]
    expected = [(layout, tracks) for layout, tracks in expected if tracks]
    burnt = [engraving for engraving in engravings if any(rotation.beams for rotation in engraving.rotations)]
    if len(burnt) != len(expected):
        yield (f"{len(burnt)} passes in place of {len(expected)}; "
               "the record holds every job since the server's start")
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

"""Jobs that show how areas are engraved, and what each of them has to leave on the drum.

make NAME      writes job.ruz with its data, job.stream as a sender sends it, and machine.txt
check RECORD   compares what the machine recorded with the job; prints nothing when they agree
layers RECORD  the same for a job that got two layers since it was made: each holds all of it
"""
import functools
import itertools
import math
import random
import sys

from standins.drum import drum, record
from standins.frontend import configuration
from standins.job import jobs, layers, qgf
from standins.job.ruz import BLOCK, HELIX, REPEAT_FILE, REPEAT_TRACK, REPEAT_TRACK_MULTI_CHANNEL

PIXELS = 64         # around the drum
WIDTH = 60          # of a line


def noise(*stretches, width=WIDTH, grey=False, off=0):
    """Lines that all differ, without a blank one; negative numbers are blank stretches."""
    source, lines = random.Random(1), []
    for stretch in stretches:
        for _ in range(stretch):
            values = source.choices(range(256) if grey else (0, 255), k=width - 2)
            lines.append(bytes((0, *values, 255)))
        lines += [bytes((off,)) * width] * -stretch
    return lines


def build(lines, header=(), areas=(), **parameters):
    data = qgf.Qgf(lines, **{"version": 3, "linesCMx": 1000.0, "linesCMy": 1000.0, **dict(header)})
    job = jobs.Job([data], "area", **{"CylinderRadius": (PIXELS + 0.25) * 10 / math.tau, "OffsetX": 5000.0,
                                      **parameters})
    for area in areas or [{}] * (job.ruz.header.LayerCount > 0):
        if area is None:
            job.ruz.areas.append(None)
        else:
            job.add_area(**area)
    job.finish()
    return layers.expand(job).finish() if job.ruz.header.LayerCount else job


BANDS = (5, -100, 1, -7, 9, -150)
THREE = {"MultiChannel": 3}
INTERLEAVED = {"beamDistance": 20.0}        # two tracks
LAYERS = {"LayerCount": 3, "AlternateDirection": True, "OffsetX": 8000.0}


def shifts(*pixels):
    return {"beamShift": [10.0 * pixel for pixel in pixels] + [0.0] * (8 - len(pixels)), **INTERLEAVED}


def make(*arguments, **parameters):
    return functools.partial(build, *arguments, **parameters)


# name: (how to build the job, changes of the machine)
JOBS = {
    "OneBeam": (make(noise(*BANDS)), {}),
    "OneBeamInverse": (make(noise(*BANDS, off=255), NotInverse=True), {}),
    "OneBeamBlocks": (make(noise(*BANDS), AdvanceMode=BLOCK), {}),
    "OneBeamWithoutJumps": (make(noise(*BANDS), NoFastAdvance=True), {}),
    "ThreeBeams": (make(noise(*BANDS), **THREE), {}),
    "ThreeInterleavedBeams": (make(noise(*BANDS), **THREE), INTERLEAVED),
    "InterleavedBlocks": (make(noise(*BANDS), **THREE, AdvanceMode=BLOCK), INTERLEAVED),
    "FourBeamsBecomeFive": (make(noise(*BANDS), MultiChannel=4), {"beamDistance": 30.0}),
    "Mirrored": (make(noise(*BANDS), **THREE, MirrorX=True), INTERLEAVED),
    "MirroredApart": (make(noise(*BANDS), {"axialPosition": 400.0}, **THREE, MirrorX=True), {}),
    "MirroredLayers": (make(noise(*BANDS), **THREE, **LAYERS, MirrorX=True), {}),
    "OldMirroredLayers": (make(noise(*BANDS), areas=({}, {"mirrorX": True, "imageMirrorX": True}), **THREE,
                               MirrorX=True), {}),
    "TwoAreas": (make(noise(*BANDS), areas=({}, {"positionX": 500.0, "mirrorX": True}), **THREE), INTERLEAVED),
    "Layers": (make(noise(*BANDS), **THREE, **LAYERS), {}),
    "StretchedLayers": (make(noise(*BANDS), **LAYERS, ScaleX=1.3), {}),
    "StretchedMirroredLayers": (make(noise(*BANDS), areas=({"mirrorX": True}, {"imageMirrorX": True}, {}),
                                     MirrorX=True, ScaleX=1.3), {}),
    "ShrunkLayers": (make(noise(*BANDS), areas=({"width": 2720 * 0.7},), **LAYERS, ScaleX=0.7), {}),
    "InterleavedLayers": (make(noise(-90, *BANDS), **THREE, **LAYERS), INTERLEAVED),
    "GreyLayers": (make(noise(*BANDS, grey=True, off=255), {"coding": 1}, ({"inverse": True},), **THREE, **LAYERS),
                   INTERLEAVED),

    "Repeated": (make(noise(20, -130), {"axialRepeat": 3}, **THREE), INTERLEAVED),
    "RepeatedAround": (make(noise(20, -40, width=20), {"axialRepeat": 2, "circumferenceRepeat": 3}), {}),
    "FileRepeated": (make(noise(*BANDS), **THREE, TrackRepeat=2, TrackRepeatMode=REPEAT_FILE), {}),
    "TracksRepeated": (make(noise(*BANDS), **THREE, AdvanceMode=BLOCK, TrackRepeat=3,
                            TrackRepeatMode=REPEAT_TRACK), INTERLEAVED),
    "TracksShared": (make(noise(*BANDS), **THREE, TrackRepeat=5, TrackRepeatMode=REPEAT_TRACK_MULTI_CHANNEL), {}),
    "DistantTracksShared": (make(noise(*BANDS), **THREE, TrackRepeat=4, TrackRepeatMode=REPEAT_TRACK_MULTI_CHANNEL,
                                 MirrorX=True), {"beamDistance": 250.0}),

    "TwoHeads": (make(noise(*BANDS), **THREE, ShiftedTrackRepeatMode=2),
                 {"shiftedTrackRepeatOffset": 600.0, **INTERLEAVED}),
    "TwoHeadsOfOneBeam": (make(noise(*BANDS), ShiftedTrackRepeatMode=2), {"shiftedTrackRepeatOffset": 600.0}),
    "TwoHeadsBackwards": (make(noise(*BANDS), **THREE, MirrorX=True, ShiftedTrackRepeatMode=2),
                          {"shiftedTrackRepeatOffset": 600.0}),
    "TwoHeadsShare": (make(noise(*BANDS), MultiChannel=2, ShiftedTrackRepeatMode=2, TrackRepeat=6,
                           TrackRepeatMode=REPEAT_TRACK_MULTI_CHANNEL), {"shiftedTrackRepeatOffset": 600.0}),
    "TwoHeadsTwoLayers": (make(noise(*BANDS, grey=True), {"coding": 1}, **THREE, **LAYERS,
                               ShiftedTrackRepeatMode=3), {"shiftedTrackRepeatOffset": 600.0}),

    "TwoHeadsShifted": (make(noise(*BANDS), ShiftedTrackRepeatMode=2, **LAYERS),
                        {**shifts(0, 3), "shiftedTrackRepeatOffset": 600.0}),
    "TwoHeadsShiftedBackwards": (make(noise(*BANDS), **THREE, MirrorX=True, ShiftedTrackRepeatMode=2),
                                 {**shifts(1, 0, 2, 5, 7, 4), "shiftedTrackRepeatOffset": 600.0}),

    "SentForEachPass": (make(noise(*BANDS), **THREE, **LAYERS, QGFMultiSend=True, TrackRepeat=2,
                             TrackRepeatMode=REPEAT_FILE), {}),

    "ShiftedForwards": (make(noise(*BANDS), **THREE), shifts(3, 0, 7)),
    "ShiftedBackwards": (make(noise(*BANDS), **THREE), shifts(-3, 0, -7)),
    "ShiftedBothWays": (make(noise(*BANDS), **THREE), shifts(3, -2, 0)),
    "ShiftedBlocks": (make(noise(*BANDS), **THREE, AdvanceMode=BLOCK), shifts(3, -2, 0)),
    "ShiftedLayers": (make(noise(*BANDS), **THREE, **LAYERS), shifts(-3, 0, -7)),
    "Offset": (make(noise(*BANDS), **THREE, OffsetY=-150.0), INTERLEAVED),
    "OffsetLayers": (make(noise(*BANDS), **LAYERS, OffsetY=300.0), {}),
    "Window": (make(noise(*BANDS, width=30), {"circumferencePosition": 200.0}, OffsetY=100.0), {}),

    "Straightened": (make(noise(*BANDS), **THREE, HelixCompensationMode=1), {}),
    "StraightenedInverse": (make(noise(*BANDS, off=255), NotInverse=True, **THREE, HelixCompensationMode=1), {}),
    "StraightenedLayers": (make(noise(-90, *BANDS), **THREE, **LAYERS, HelixCompensationMode=1), INTERLEAVED),
    "StraightenedAtRandom": (make(noise(90, -100, 9), **THREE, **LAYERS, HelixCompensationMode=2),
                             {"randomHelixCompensation.circumferenceFraction": 0.4}),

    "Blank": (make(noise(-300), areas=({}, {"positionX": 4000.0})), {}),
    "BlankWithoutJumps": (make(noise(-30), NoFastAdvance=True, **THREE), {}),
}

REFUSED = {
    "TooFewBeams": (make(noise(5), **THREE), {"beamDistance": 30.0}),
    "TooManyBeams": (make(noise(5), MultiChannel=9), {}),
    "ThickCylinder": (make(noise(5), {"linesCMy": 1.0}, CylinderRadius=300010.0), {}),
    "NoLaserTable": (make(noise(5), areas=({"LutEntry": 2},)), {}),
    "AlreadyStraightened": (make(noise(5), HelixCompensation=1), {}),
    "AlreadyShifted": (make(noise(5), BeamShiftCount=3), {}),
    "BeyondTheCylinder": (make(noise(5), {"circumferencePosition": 50.0}), {}),
    "OffsetBeyondTheCylinder": (make(noise(5), OffsetY=700.0), {}),
    "NoAdvance": (make(noise(5), ScaleX=-1.0), {}),
    "NoData": (make(noise(5), areas=(None,)), {}),
    "NoRepeat": (make(noise(5), {"circumferenceRepeat": 0}), {}),
    "FocusMoves": (make(noise(5), {"focusAdvance": 0.1}), {}),
    "MirroredFirst": (make(noise(5), areas=({"imageMirrorX": True}, {})), {}),
}


def load():
    with open("name.txt", encoding="ascii") as source:
        job, changes = {**JOBS, **REFUSED}[source.read()]
    return job(), configuration.load(**{name: " ".join(map(str, value)) if isinstance(value, list) else str(value)
                                      for name, value in changes.items()})


def main(command, *arguments):
    if command == "make":
        name, = arguments
        job, changes = {**JOBS, **REFUSED}[name]
        job = job()
        with open("name.txt", "w", encoding="ascii") as out:
            out.write(name)
        with open("machine.txt", "w", encoding="ascii") as out:
            for field, value in changes.items():
                print(field, *(value if isinstance(value, list) else [value]), file=out)
        job.save("job.ruz")
        with open("job.stream", "wb") as out:
            out.writelines(job.stream())
    elif command == "check":
        job, machine = load()
        print(*itertools.islice(drum.compare(record.passes(arguments[0]), job, machine), 10), sep="\n", end="")
    elif command == "layers":
        job, machine = load()
        first, second = record.passes(arguments[0])
        print(*drum.compare([first], job, machine), *drum.compare([second], job, machine), sep="\n", end="")


if __name__ == "__main__":
    main(*sys.argv[1:])

"""Jobs that show how areas are engraved, and what each of them has to leave on the drum.

make NAME      writes job.ruz with its data, job.stream as a sender sends it, and machine.txt
check RECORD   compares what the machine recorded with the job; prints nothing when they agree
"""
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


def make(lines, header=(), areas=(), **parameters):
    data = qgf.Qgf(lines, version=3, linesCMx=1000.0, linesCMy=1000.0, **dict(header))
    job = jobs.Job([data], "area", **{"CylinderRadius": (PIXELS + 0.25) * 10 / math.tau, "OffsetX": 5000.0,
                                      **parameters})
    for area in areas:
        job.add_area(**area)
    job.finish()
    return layers.expand(job).finish() if job.ruz.header.LayerCount else job


BANDS = (5, -100, 1, -7, 9, -150)
MIRRORED = ({"positionX": 300.0}, {"positionX": 500.0, "mirrorX": True})

# name: (job, changes of the machine)
JOBS = {
    "OneBeam": (make(noise(*BANDS)), {}),
    "OneBeamInverse": (make(noise(*BANDS, off=255), NotInverse=True), {}),
    "OneBeamBlocks": (make(noise(*BANDS), AdvanceMode=BLOCK), {}),
    "OneBeamWithoutJumps": (make(noise(*BANDS), NoFastAdvance=True), {}),
    "ThreeBeams": (make(noise(*BANDS), MultiChannel=3), {}),
    "ThreeInterleavedBeams": (make(noise(*BANDS), MultiChannel=3), {"beamDistance": 20.0}),
}


def load():
    with open("name.txt", encoding="ascii") as source:
        job, changes = JOBS[source.read()]
    return job, configuration.load(**{name: " ".join(map(str, value)) if isinstance(value, list) else str(value)
                                      for name, value in changes.items()})


def main(command, *arguments):
    if command == "make":
        name, = arguments
        job, changes = JOBS[name]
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


if __name__ == "__main__":
    main(*sys.argv[1:])

"""What the emulated machine wrote down while it engraved."""
import struct
from collections import namedtuple

HEADER = struct.Struct("<4sIQ6q")
FRACTION = 1 << 32      # parts of a step in which positions are stored

Event = namedtuple("Event", "kind time values data")


def events(path):
    """Yields every whole event of a record."""
    with open(path, "rb") as source:
        while len(header := source.read(HEADER.size)) == HEADER.size:
            kind, size, time, *values = HEADER.unpack(header)
            data = source.read(size)
            if len(data) < size:
                return
            yield Event(kind.decode("latin-1"), time, values, data)


class Rotation:
    """One turn of the drum: where the advance began, and the pixels of each beam that burnt."""

    def __init__(self, position, beams):
        self.position = position
        self.beams = beams


class Pass:
    """What the machine engraved between one preparation and the next."""

    def __init__(self, pixels, flags, advance):
        self.pixels = pixels
        self.spiral = bool(flags & 2)
        self.advance = advance
        self.rotations = []
        self.jumps = []
        self.end = "unfinished"


def passes(path):
    """Reads the engravings of a record."""
    result = []
    for event in events(path):
        if event.kind == "PREP":
            result.append(Pass(*event.values[:3]))
        elif event.kind == "ROTA":
            beams = {}
            for beam in range(8):
                pixels = event.data[beam::8]
                if pixels.count(0) < len(pixels):
                    beams[beam] = pixels.ljust(result[-1].pixels, b"\0")
            result[-1].rotations.append(Rotation(event.values[2], beams))
        elif event.kind == "JUMP":
            result[-1].jumps.append(tuple(event.values[:2]))
        elif event.kind in ("DONE", "UNDR") or event.kind == "STOP" and event.values[0]:
            result[-1].end = {"DONE": "finished", "UNDR": "out of data", "STOP": "stopped"}[event.kind]
    return [each for each in result if each.rotations]

"""How the pixels of one line are stored."""
import re
from array import array
from itertools import accumulate
from operator import sub

from .records import FormatError

LOW_BYTE = slice(None, None, 4) if array("I", [1]).tobytes()[0] else slice(3, None, 4)
COMPLEMENT = bytes(range(255, -1, -1))
BILEVEL = bytes([0] + [255] * 255)

# A byte below 128 is a run of off pixels, one from 128 on a run of on pixels.
_RUNS = [b"\0" * (code + 1) for code in range(128)] + [b"\xff" * (code + 1) for code in range(128)]
_RUN_CODES = {run: code for code, run in enumerate(_RUNS)}
_BILEVEL_RUN = re.compile(rb"\0{1,128}|\xff{1,128}")
_GREY_RUN = re.compile(rb"(.)\1{0,254}", re.DOTALL)


def bilevel_encode(line):
    return bytes(map(_RUN_CODES.__getitem__, _BILEVEL_RUN.findall(line.translate(BILEVEL))))


def bilevel_decode(data):
    return b"".join(map(_RUNS.__getitem__, data))


def grey_runs_encode(line):
    """Pairs of a run's length and its complemented value."""
    return b"".join(bytes((run.end() - run.start(), 255 - line[run.start()]))
                    for run in _GREY_RUN.finditer(line))


def grey_runs_decode(data):
    return b"".join(bytes((255 - value,)) * count for count, value in zip(data[::2], data[1::2]))


def delta_encode(line):
    """The first byte is the complement of the first pixel, each further one the step down."""
    return array("i", map(sub, b"\xff" + line, line)).tobytes()[LOW_BYTE]


def delta_decode(data):
    return array("I", accumulate(data)).tobytes()[LOW_BYTE].translate(COMPLEMENT)


def read_runs(source, width, grey):
    """Reads a line without a stored length: asks for no byte behind its end."""
    parts, missing = [], width
    while missing > 0:
        if grey:
            part = grey_runs_decode(source(2 * -(-missing // 255)))
        else:
            part = bilevel_decode(source(-(-missing // 128)))
        if not part:
            raise FormatError("a run of no pixels")
        parts.append(part)
        missing -= len(part)
    if missing:
        raise FormatError(f"the runs of a line pass its end by {-missing} pixels")
    return b"".join(parts)

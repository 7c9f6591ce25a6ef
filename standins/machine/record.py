"""Reads what the machine did (Record.h tells what the events mean)."""

import struct
from collections.abc import Iterator
from typing import NamedTuple

HEADER = struct.Struct("<4sIQ6q")


class Event(NamedTuple):
    kind: str
    time: int  # microseconds since 1970
    values: tuple[int, ...]
    data: bytes


def read(path: str) -> Iterator[Event]:
    """Yields the events of a record, up to one that is still incomplete."""
    with open(path, "rb") as file:
        while len(header := file.read(HEADER.size)) == HEADER.size:
            kind, size, time, *values = HEADER.unpack(header)
            if len(data := file.read(size)) < size:
                return
            yield Event(kind.decode(), time, tuple(values), data)

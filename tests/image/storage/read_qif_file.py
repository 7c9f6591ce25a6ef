#!/usr/bin/env python3
"""Read a QIF file and write its pixels to standard output, or its tags.

usage: read_qif_file.py pixels|tags FILE

All rows of the first channel come first, from the bottom row upwards. Tags are lines: name, "=", data as a
Python literal. Written from the description of the format alone, to check what the program writes.
"""
import struct
import sys


def tags(data, at):
    while at + 2 <= len(data):
        (size,) = struct.unpack_from("<H", data, at)
        if size == 0:
            break
        name = data[at + 2 : at + 130].rstrip(b"\0")
        value = data[at + 130 : at + 130 + size]
        assert len(value) == size
        yield name.decode("latin-1"), value
        at += 130 + size


def main():
    what, name = sys.argv[1:]
    data = open(name, "rb").read()
    magic, version, width, height, across, down, tile_width, tile_height, channels = struct.unpack_from("<9H", data)
    tag_offset, data_offset = struct.unpack_from("<2I", data, 18)
    assert (magic, version, tile_width, tile_height) == (25892, 1, 128, 48)
    assert (across, down) == (-(-width // 128), -(-height // 48))
    assert data_offset == 1024 and tag_offset == 1024 + across * down * channels * 6144
    if what == "tags":
        for name, value in tags(data, tag_offset):
            print(f"{name}={value!r}")
        return
    for channel in range(channels):
        for y in range(height):
            row = bytearray()
            for tile in range(across):
                page = (y // 48 * across + tile) * channels + channel
                start = data_offset + page * 6144 + y % 48 * 128
                row += data[start : start + 128]
            sys.stdout.buffer.write(row[:width])


if __name__ == "__main__":
    main()

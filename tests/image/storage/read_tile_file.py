#!/usr/bin/env python3
"""Read a part of a tile file and write its pixels to standard output.

usage: read_tile_file.py FILE X Y WIDTH HEIGHT

All rows of the first channel come first, from row Y upwards (row 0 is the bottom row). Indexed images give
their colours. Written from the description of the format alone, to check what the program writes.
"""
import struct
import sys
import zlib


class BlockFile:
    def __init__(self, name):
        self.data = open(name, "rb").read()
        assert self.data[:4] == b"qTf\n"
        (self.version,) = struct.unpack_from(">I", self.data, 4)
        if self.version < 4:
            table, self.header_size, start = struct.unpack_from(">I", self.data, 8)[0], 28, 32
            entry = ">Ii"
        else:
            table, self.header_size, start = struct.unpack_from(">Q", self.data, 8)[0], 40, 44
            entry = ">Qi"
        (size,) = struct.unpack_from(">I", self.data, self.header_size)
        self.header = self.data[start : start + size]
        self.blocks = []
        if table:
            (count,) = struct.unpack_from(">i", self.data, table)
            width = struct.calcsize(entry)
            self.blocks = [struct.unpack_from(entry, self.data, table + 4 + i * width) for i in range(count)]

    def block(self, number):
        offset, size = self.blocks[number] if number < len(self.blocks) else (0, 0)
        if size >= 0:
            return self.data[offset : offset + size]
        length, zero = struct.unpack_from(">II", self.data, offset)
        block = zlib.decompress(self.data[offset + 8 : offset - size])
        assert zero == 0 and len(block) == length
        return block


def channel(data, at, pixels, background):
    """The pixels of one record and the place behind it."""
    kind, at = data[at], at + 1
    if kind == 0:
        return bytes([background]) * pixels, at
    if kind == 255:
        return bytes([data[at]]) * pixels, at + 1
    if kind == 3:
        return data[at : at + pixels], at + pixels
    out = bytearray()
    if kind == 1:
        while len(out) < pixels:
            run, at = data[at], at + 1
            out += b"\xff" * (run + 1) if run < 128 else b"\0" * (run - 127)
    elif kind == 2:
        while len(out) < pixels:
            out += bytes([data[at + 1]]) * (data[at] + 1)
            at += 2
    elif kind == 4:
        value = 0
        for difference in data[at : at + pixels]:
            value = (value + difference) % 256
            out.append(value)
        at += pixels
    else:
        raise ValueError(f"record {kind}")
    return bytes(out[:pixels]), at


class TileFile:
    def __init__(self, name):
        self.file = BlockFile(name)
        header = self.file.header
        self.version, self.width, self.height = struct.unpack_from(">iii", header)
        self.resolution = struct.unpack_from("<ff", header, 12)
        self.flags, self.channels, size, self.coding, lut, self.tags = struct.unpack_from(">IBBBii", header, 20)
        self.side = 64 << size
        self.across = -(-self.width // self.side)
        self.down = -(-self.height // self.side)
        self.colours = None
        if lut > 0:
            block = self.file.block(lut)
            (count,) = struct.unpack_from(">i", block)
            self.colours = [block[4 + i * self.channels : 4 + (i + 1) * self.channels] for i in range(count)]
            assert len(block) == 4 + count * self.channels
        self.cache = {}

    def tile(self, number):
        """The pixels of each stored channel."""
        if number in self.cache:
            return self.cache[number]
        pixels = self.side * self.side
        background = 255 if self.colours is None else 0
        stored = self.channels if self.colours is None else 1
        tiles = self.across * self.down
        result = []
        if self.version == 2:
            for c in range(stored):
                block = self.file.block(c * tiles + number)
                result.append(channel(block, 4, pixels, background)[0] if block else bytes([background]) * pixels)
                assert not block or channel(block, 4, pixels, background)[1] == len(block)
        else:
            block, at = self.file.block(number), 20
            for _ in range(stored):
                if block:
                    values, at = channel(block, at, pixels, background)
                    result.append(values)
                else:
                    result.append(bytes([background]) * pixels)
            assert not block or at == len(block)
        self.cache[number] = result
        return result

    def row(self, channel, x, y, width):
        line = self.height - 1 - y
        result = bytearray()
        while width > 0:
            tile = self.tile(line // self.side * self.across + x // self.side)
            count = min(width, self.side - x % self.side)
            start = line % self.side * self.side + x % self.side
            values = tile[channel if self.colours is None else 0][start : start + count]
            if self.colours is not None:
                values = bytes(self.colours[v][channel] for v in values)
            result += values
            x += count
            width -= count
        return result


def main():
    x, y, width, height = map(int, sys.argv[2:])
    image = TileFile(sys.argv[1])
    for c in range(image.channels):
        for row in range(y, y + height):
            sys.stdout.buffer.write(image.row(c, x, row, width))


if __name__ == "__main__":
    main()

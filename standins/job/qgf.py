"""Gravure data: the lines of one area as a file or as a stream on a connection."""
import io
import struct
import zlib

from . import coding
from .records import (BOOL, CHAR, INT, INT64, REAL, TEXT, Field, FormatError, Layout, enum,
                      read_exactly)

MAGIC = 0x00070499
HEADER_SIZE = 1024
BILEVEL, GREYSCALE = 0, 1
MAX_LINES = 10_000_000

HEADER = Layout(
    "QGF header",
    Field("magic", INT, MAGIC),
    Field("version", INT, 2),
    Field("lines", INT),
    Field("bytesPerLine", INT),
    Field("linesCMx", REAL, 1000.0, "lines/cm"),
    Field("linesCMy", REAL, 1000.0, "pixels/cm"),
    Field("lineDirectory32", INT),
    Field("data32", INT, HEADER_SIZE),
    Field("tagList32", INT),
    Field("auxChar", CHAR),
    Field("inverse", BOOL),
    Field("coding", enum(1)),
    Field("reserved", CHAR),
    Field("laserIntensityFactor", REAL, 1.0),
    Field("auxInt1", INT),
    Field("auxInt2", INT),
    Field("auxInt3", INT),
    Field("auxInt4", INT),
    Field("axialAdvance", REAL, 10.0, "µm"),
    Field("auxReal1", REAL, 10.0),
    Field("focusAdvance", REAL, 0.0, "µm"),
    Field("axialPosition", REAL, 0.0, "µm"),
    Field("circumferencePosition", REAL, 0.0, "µm"),
    Field("focusOffset", REAL, 0.0, "µm"),
    Field("name", TEXT),
    Field("auxReal2", REAL, 10.0),
    Field("auxInt5", INT, 1),
    Field("axialRepeat", INT, 1),
    Field("circumferenceRepeat", INT, 1),
)
OFFSETS = ("lineDirectory", "data", "tagList", "greyDirectory")
OFFSETS_AT = 396


class Qgf:
    """Gravure data in memory: header, lines of one byte per pixel, tags.

    `records` tells how each line was stored: ('white' or 'black', lines
    covered), ('data', stored bytes) or ('raw', stored bytes).
    """

    def __init__(self, lines=(), **header):
        self.header = HEADER.new(**header)
        self.lines = list(lines)
        self.tags = {}
        self.records = []
        self.offsets = dict.fromkeys(OFFSETS, 0)
        if self.lines:
            self.header.lines = len(self.lines)
            self.header.bytesPerLine = len(self.lines[0])
            if any(len(line) != self.header.bytesPerLine for line in self.lines):
                raise ValueError("all lines need the same length")

    @property
    def grey(self):
        return self.header.coding == GREYSCALE

    def pack_header(self, **offsets):
        """The 1024 bytes; a stream leaves out the offsets that only a file can know."""
        header, version = HEADER.new(**self.header.values()), self.header.version
        offsets = {name: offsets.get(name, 0) for name in OFFSETS}
        offsets["data"] = HEADER_SIZE
        header.data32 = HEADER_SIZE
        wide = version >= 4
        header.lineDirectory32 = 0 if wide else offsets["lineDirectory"]
        header.tagList32 = 0 if wide else offsets["tagList"]
        data = HEADER.pack(header, OFFSETS_AT)
        if wide:
            data += struct.pack(">4q", *offsets.values())
        elif version == 3:
            data += struct.pack(">i", offsets["greyDirectory"])
        return data.ljust(HEADER_SIZE, b"\0")

    def encode_line(self, line, level=-1):
        """The record of a line that is stored with its data."""
        if not self.grey:
            data = coding.bilevel_encode(line)
        elif self.header.version < 3:
            data = coding.grey_runs_encode(line)
        else:
            data = coding.delta_encode(line)
        if self.header.version < 3:
            return bytes(4) + data
        data = zlib.compress(data, level)
        if self.header.version >= 5 and self.grey and len(data) > len(line) // 4:
            return struct.pack(">ii", 0, -len(line)) + line.translate(coding.COMPLEMENT)
        return struct.pack(">ii", 0, len(data)) + data

    def encode(self, skips=True, longest_skip=65536, level=-1):
        """Yields (record, lines covered) from the first line to the last."""
        width, code = self.header.bytesPerLine, 0
        uniform = {bytes(width): -1, b"\xff" * width: 1} if skips else {}
        for line in self.lines:
            sign = uniform.get(line if self.grey else line.translate(coding.BILEVEL), 0)
            if code and (sign * code <= 0 or abs(code) >= longest_skip):
                yield struct.pack(">i", code), abs(code)
                code = 0
            if sign:
                code += sign
            else:
                yield self.encode_line(line, level), 1
        if code:
            yield struct.pack(">i", code), abs(code)

    def stream(self, skips=True, longest_skip=1024, level=-1):
        """What a sender writes to the data connection, in pieces."""
        yield self.pack_header()
        for record, _ in self.encode(skips, longest_skip, level):
            yield record

    def save(self, path, skips=True, level=-1):
        """Writes a file with its line directory, grey levels and tags."""
        wide = self.header.version >= 4
        tags = {**self._statistics(), **self.tags}
        with open(path, "wb") as out:
            out.write(self.pack_header())
            at, directory = HEADER_SIZE, []
            for record, covered in self.encode(skips, 65536, level):
                out.write(record)
                directory += [at] * covered
                at += len(record)
            offsets = {"lineDirectory": at}
            at += out.write(struct.pack(f'>{len(directory)}{"q" if wide else "i"}', *directory))
            if self.grey and self.header.version >= 3:
                offsets["greyDirectory"] = at
                at += out.write(b"".join(map(_grey_levels, self.lines)))
            offsets["tagList"] = at
            for name, value in sorted(tags.items()):
                name, value = name.encode("latin-1") + b"\0", value.encode("latin-1")[:4095] + b"\0"
                out.write(struct.pack(">hh", len(name), len(value)) + name + value)
            out.write(bytes(4))
            out.seek(0)
            out.write(self.pack_header(**offsets))

    def _statistics(self):
        if self.grey:
            counts = [0] * 256
            for line in self.lines:
                for value in set(line):
                    counts[255 - value] += line.count(value)
        else:
            black = sum(line.count(0) for line in self.lines)
            counts = [len(self.lines) * self.header.bytesPerLine - black, black]
        return {"CREATOR": "standins/job", "GREYSTATISTICS": " ".join(map(str, counts))}


def _grey_levels(line):
    """32 bytes with one bit for each complemented value that occurs, value 0 in the last byte."""
    levels = 0
    for value in set(line):
        levels |= 1 << (255 - value)
    return levels.to_bytes(32, "big")


def read_header(source):
    """Reads the 1024 bytes and gives a Qgf without lines."""
    data = read_exactly(source, HEADER_SIZE)
    qgf = Qgf()
    qgf.header = header = HEADER.unpack(data[:OFFSETS_AT])
    if header.magic != MAGIC:
        raise FormatError(f'not gravure data: they begin with {data[:4].hex(" ")}')
    if header.version > 5:
        raise FormatError(f"gravure data of version {header.version}, known are those up to 5")
    if not 0 <= header.lines <= MAX_LINES or header.bytesPerLine < 0:
        raise FormatError(f"gravure data of {header.lines} lines of {header.bytesPerLine} pixels")
    qgf.offsets.update(lineDirectory=header.lineDirectory32, data=header.data32,
                       tagList=header.tagList32)
    if header.version >= 4:
        qgf.offsets.update(zip(OFFSETS, struct.unpack_from(">4q", data, OFFSETS_AT)))
    elif header.version == 3:
        qgf.offsets["greyDirectory"] = INT.unpack(data, OFFSETS_AT)
    return qgf


def read_stream(source):
    """Reads header and lines, and not one byte more, from a file or connection."""
    qgf = read_header(source)
    header, width = qgf.header, qgf.header.bytesPerLine
    uniform = {1: (b"\xff" * width, "white"), -1: (bytes(width), "black")}
    while len(qgf.lines) < header.lines:
        code = INT.unpack(read_exactly(source, 4), 0)
        if code:
            line, name = uniform[1 if code > 0 else -1]
            if abs(code) > header.lines - len(qgf.lines):
                raise FormatError(f"line {len(qgf.lines)}: a run of {abs(code)} lines passes the end")
            qgf.lines += [line] * abs(code)
            qgf.records.append((name, abs(code)))
            continue
        try:
            line, record = _read_line(source, qgf)
        except (FormatError, zlib.error) as error:
            raise FormatError(f"line {len(qgf.lines)}: {error}") from None
        if len(line) != width:
            raise FormatError(f"line {len(qgf.lines)}: {len(line)} pixels in place of {width}")
        qgf.lines.append(line)
        qgf.records.append(record)
    return qgf


def _read_line(source, qgf):
    width = qgf.header.bytesPerLine
    if qgf.header.version < 3:
        stored = 0

        def take(count):
            nonlocal stored
            stored += count
            return read_exactly(source, count)
        return coding.read_runs(take, width, qgf.grey), ("data", stored)
    size = INT.unpack(read_exactly(source, 4), 0)
    if size < 0:
        if size != -width or not qgf.grey or qgf.header.version < 5:
            raise FormatError(f"a data size of {size}")
        return read_exactly(source, width).translate(coding.COMPLEMENT), ("raw", width)
    if size > 2 * width + 1024:
        raise FormatError(f"{size} bytes for {width} pixels")
    data = zlib.decompress(read_exactly(source, size))
    decode = coding.delta_decode if qgf.grey else coding.bilevel_decode
    return decode(data), ("data", size)


def load(path):
    """Reads a file and checks its directories and tags against its lines."""
    with open(path, "rb") as source:
        data = source.read()
    source = io.BytesIO(data)
    qgf = read_stream(source)
    end, wide = source.tell(), qgf.header.version >= 4
    if qgf.offsets["data"] != HEADER_SIZE or qgf.offsets["lineDirectory"] != end:
        raise FormatError(f"the data end at {end}, the header says otherwise: {qgf.offsets}")
    at, count = end, qgf.header.lines
    directory = struct.unpack_from(f'>{count}{"q" if wide else "i"}', data, at)
    expected, position = [], HEADER_SIZE
    for kind, amount in qgf.records:
        if kind in ("white", "black"):
            expected += [position] * amount
            position += 4
        else:
            expected.append(position)
            position += amount + (8 if qgf.header.version >= 3 else 4)
    if list(directory) != expected:
        line = next(i for i, pair in enumerate(zip(directory, expected)) if pair[0] != pair[1])
        raise FormatError(f"the directory has line {line} at {directory[line]}, it is at {expected[line]}")
    at += count * (8 if wide else 4)
    if qgf.offsets["greyDirectory"]:
        levels = b"".join(map(_grey_levels, qgf.lines))
        if qgf.offsets["greyDirectory"] != at or data[at:at + len(levels)] != levels:
            raise FormatError("the grey-level directory does not fit the lines")
        at += len(levels)
    if qgf.offsets["tagList"] != at:
        raise FormatError(f'the tags should be at {at}, the header says {qgf.offsets["tagList"]}')
    while at + 4 <= len(data):
        name_size, value_size = struct.unpack_from(">hh", data, at)
        if not (1 <= name_size <= 128 and 1 <= value_size <= 4096):
            break
        name, value = data[at + 4:at + 4 + name_size], data[at + 4 + name_size:][:value_size]
        qgf.tags[name[:-1].decode("latin-1")] = value[:-1].decode("latin-1")
        at += 4 + name_size + value_size
    return qgf

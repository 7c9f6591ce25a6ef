"""Grey pictures, one byte per pixel, and their PNG files.

The x axis runs along the cylinder and the y axis around it, so that one
column of a picture is one track of the engraving.
"""
import struct
import zlib

SIGNATURE = b"\x89PNG\r\n\x1a\n"


class Picture:
    def __init__(self, width, height, pixels=None, fill=255):
        self.width = width
        self.height = height
        self.pixels = bytearray(pixels) if pixels is not None else bytearray((fill,)) * (width * height)
        if len(self.pixels) != width * height:
            raise ValueError(f"{len(self.pixels)} bytes for {width} x {height} pixels")

    @classmethod
    def from_columns(cls, columns):
        columns = list(columns)
        picture = cls(len(columns), len(columns[0]) if columns else 0)
        for x, column in enumerate(columns):
            picture.pixels[x::picture.width] = column
        return picture

    def row(self, y):
        return bytes(self.pixels[y * self.width:(y + 1) * self.width])

    def column(self, x):
        return bytes(self.pixels[x::self.width])

    def columns(self):
        return [self.column(x) for x in range(self.width)]

    def __eq__(self, other):
        return (self.width, self.height, self.pixels) == (other.width, other.height, other.pixels)

    def save(self, path):
        """Writes a PNG file, with one bit per pixel when the picture is black and white."""
        bilevel = self.pixels.count(0) + self.pixels.count(255) == len(self.pixels)
        if bilevel:
            digits, stride = self.pixels.translate(_BITS), (self.width + 7) // 8
            rows = (int(digits[at:at + self.width], 2) << (-self.width % 8)
                    for at in range(0, len(digits), self.width or 1))
            data = b"".join(b"\0" + row.to_bytes(stride, "big") for row in rows)
        else:
            data = b"".join(b"\0" + self.row(y) for y in range(self.height))
        header = struct.pack(">IIBBBBB", self.width, self.height, 1 if bilevel else 8, 0, 0, 0, 0)
        with open(path, "wb") as out:
            out.write(SIGNATURE + _chunk(b"IHDR", header) + _chunk(b"IDAT", zlib.compress(data, 6))
                      + _chunk(b"IEND", b""))


_BITS = b"0" + b"1" * 255


def _chunk(kind, data):
    return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))


def load(path):
    """Reads a PNG file; colours become grey, and what is transparent shows white paper."""
    with open(path, "rb") as source:
        data = source.read()
    if not data.startswith(SIGNATURE):
        raise ValueError(f"{path} is no PNG file")
    try:
        return _decode(path, data)
    except (struct.error, zlib.error, LookupError):
        raise ValueError(f"{path} is damaged") from None


def _decode(path, data):
    width, height, depth, colour, _, _, interlaced = struct.unpack_from(">IIBBBBB", data, len(SIGNATURE) + 8)
    at, packed, palette, alpha = len(SIGNATURE), b"", b"", b""
    while at + 8 <= len(data):
        size, kind = struct.unpack_from(">I4s", data, at)
        body = data[at + 8:at + 8 + size]
        if kind == b"PLTE":
            palette = body
        elif kind == b"tRNS":
            alpha = body
        elif kind == b"IDAT":
            packed += body
        at += size + 12
    if interlaced or depth == 16:
        raise ValueError(f"{path}: interlaced or 16-bit PNG files are not read")
    if colour == 3:
        palette = _on_paper(palette, b"".join(bytes((value,)) * 3 for value in alpha.ljust(256, b"\xff")))
    # Grey pictures and those in colours may name one colour that is transparent.
    clear = bytes(value * 255 // ((1 << depth) - 1) for value in alpha[1::2]) if colour in (0, 2) else b""
    samples = {0: 1, 2: 3, 3: 1, 4: 2, 6: 4}[colour]
    stride, step = (width * samples * depth + 7) // 8, max(1, samples * depth // 8)
    raw, above, rows = zlib.decompress(packed), bytes(stride), []
    for y in range(height):
        start = y * (stride + 1)
        above = _unfilter(raw[start], bytearray(raw[start + 1:start + 1 + stride]), above, step)
        rows.append(_to_grey(above, width, depth, colour, palette, clear))
    return Picture(width, height, b"".join(rows))


def _unfilter(kind, row, above, step):
    if kind == 2:
        return bytes((value + up) & 255 for value, up in zip(row, above))
    if kind:
        for i, value in enumerate(row):
            left = row[i - step] if i >= step else 0
            corner = above[i - step] if i >= step else 0
            if kind == 1:
                guess = left
            elif kind == 3:
                guess = (left + above[i]) // 2
            else:
                distances = (abs(above[i] - corner), abs(left - corner),
                             abs(left + above[i] - 2 * corner))
                guess = (left, above[i], corner)[distances.index(min(distances))]
            row[i] = (value + guess) & 255
    return bytes(row)


def _to_grey(row, width, depth, colour, palette, clear):
    if depth < 8:
        values = int.from_bytes(row, "big")
        total, mask = len(row) * 8, (1 << depth) - 1
        row = bytes(values >> total - (x + 1) * depth & mask for x in range(width)) if depth > 1 \
            else f"{values:0{total}b}"[:width].encode().translate(_FROM_DIGIT)
        if colour == 0 and depth > 1:
            row = bytes(value * 255 // mask for value in row)
        elif colour == 3 and depth == 1:
            row = row.replace(b"\xff", b"\1")
    if colour == 3:
        reds, greens, blues = (row.translate(palette[i::3].ljust(256, b"\0")) for i in range(3))
    elif colour in (2, 6):
        step = 3 if colour == 2 else 4
        reds, greens, blues = row[0::step], row[1::step], row[2::step]
    elif colour == 4:
        return _on_paper(row[::2], row[1::2])
    else:
        return row.replace(clear, b"\xff") if clear else row
    grey = bytes((299 * r + 587 * g + 114 * b + 500) // 1000 for r, g, b in zip(reds, greens, blues))
    if clear:
        return bytes(255 if row[3 * x:3 * x + 3] == clear else level for x, level in enumerate(grey))
    return _on_paper(grey, row[3::4]) if colour == 6 else grey


def _on_paper(levels, alpha):
    return bytes(255 - (255 - level) * cover // 255 for level, cover in zip(levels, alpha))


_FROM_DIGIT = bytes(255 if value == ord("1") else 0 for value in range(256))

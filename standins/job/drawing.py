"""Crisp shapes, engraved lettering and halftone screens on a Picture.

Coordinates are pixels; a pixel is painted when its centre lies inside.
"""
import math
import re

BLACK, WHITE = 0, 255

# Letters as the path of an engraving tool: cap height 7, baseline at 7, the
# small letters begin at 2. M moves, L draws a line, C a Bezier curve; v and h
# draw a quarter of an ellipse that sets off upright or level.
GLYPHS = {
    "A": "M0,7 L2.4,0 L4.8,7 M.8,4.8 L4,4.8",
    "B": "M0,3.4 L2.5,3.4 M2.5,3.4 h4.2,1.7 v2.5,0 L0,0 L0,7 L2.5,7 h4.5,5.2 v2.5,3.4",
    "C": "M4.4,1.9 v2.2,0 h0,2.4 L0,4.6 v2.2,7 h4.4,5.1",
    "D": "M0,0 L2,0 h4.6,2.6 L4.6,4.4 v2,7 L0,7 L0,0",
    "E": "M4,0 L0,0 L0,7 L4,7 M0,3.4 L3.5,3.4",
    "F": "M4,0 L0,0 L0,7 M0,3.5 L3.5,3.5",
    "G": "M4.4,1.9 v2.2,0 h0,2.4 L0,4.6 v2.2,7 h4.4,4.8 L4.4,3.7 L2.6,3.7",
    "H": "M0,0 L0,7 M4.5,0 L4.5,7 M0,3.4 L4.5,3.4",
    "I": "M0,0 L0,7",
    "J": "M3,0 L3,5.3 v1.5,7 h0,5.6",
    "K": "M0,0 L0,7 M4.3,0 L0,4.4 M1.6,2.8 L4.6,7",
    "L": "M0,0 L0,7 L3.8,7",
    "M": "M0,7 L0,0 L2.8,4.6 L5.6,0 L5.6,7",
    "N": "M0,7 L0,0 L4.5,7 L4.5,0",
    "O": "M0,2.5 v2.3,0 h4.6,2.5 L4.6,4.5 v2.3,7 h0,4.5 L0,2.5",
    "P": "M0,7 L0,0 L2.4,0 h4.4,2 v2.4,4 L0,4",
    "Q": "M0,2.5 v2.3,0 h4.6,2.5 L4.6,4.5 v2.3,7 h0,4.5 L0,2.5 M2.9,5.3 L4.8,7.4",
    "R": "M0,7 L0,0 L2.4,0 h4.4,2 v2.4,4 L0,4 M2.3,4 L4.6,7",
    "S": "M4.2,1.7 v2.2,0 h.1,1.75 v2.2,3.4 h4.4,5.2 v2.2,7 h0,5.3",
    "T": "M0,0 L4.6,0 M2.3,0 L2.3,7",
    "U": "M0,0 L0,4.6 v2.25,7 h4.5,4.6 L4.5,0",
    "V": "M0,0 L2.4,7 L4.8,0",
    "W": "M0,0 L1.7,7 L3.5,1 L5.3,7 L7,0",
    "X": "M0,0 L4.6,7 M4.6,0 L0,7",
    "Y": "M0,0 L2.35,3.6 L4.7,0 M2.35,3.6 L2.35,7",
    "Z": "M0,0 L4.4,0 L0,7 L4.4,7",
    "a": "M3.9,2 L3.9,7 M3.9,4.5 v1.95,2 h0,4.5 v1.95,7 h3.9,4.5",
    "b": "M0,0 L0,7 M0,4.5 v1.95,2 h3.9,4.5 v1.95,7 h0,4.5",
    "c": "M3.6,3.1 C3.2,2.4 2.6,2 1.95,2 h0,4.5 v1.95,7 C2.6,7 3.2,6.6 3.6,5.9",
    "d": "M3.9,0 L3.9,7 M3.9,4.5 v1.95,2 h0,4.5 v1.95,7 h3.9,4.5",
    "e": "M0,4.5 L3.8,4.5 v1.95,2 h0,4.5 v1.95,7 C2.7,7 3.3,6.6 3.6,5.9",
    "f": "M2.6,0 C1.4,-.1 .9,.5 .9,1.6 L.9,7 M0,2.3 L2.4,2.3",
    "g": "M3.9,2 L3.9,6.9 v1.95,9 C1.2,9 .7,8.8 .3,8.3 M3.9,4.5 v1.95,2 h0,4.5 v1.95,7 h3.9,4.5",
    "h": "M0,0 L0,7 M0,4.2 v1.85,2 h3.7,4.2 L3.7,7",
    "i": "M0,2 L0,7 M0,0 L0,.1",
    "j": "M1,2 L1,7.6 C1,8.6 .6,9 -.2,9 M1,0 L1,.1",
    "k": "M0,0 L0,7 M3.4,2 L0,5.2 M1.2,4.1 L3.6,7",
    "l": "M0,0 L0,7",
    "m": "M0,2 L0,7 M0,3.9 v1.5,2 h3,3.9 L3,7 M3,3.9 v4.5,2 h6,3.9 L6,7",
    "n": "M0,2 L0,7 M0,4.2 v1.85,2 h3.7,4.2 L3.7,7",
    "o": "M0,4.5 v1.95,2 h3.9,4.5 v1.95,7 h0,4.5",
    "p": "M0,2 L0,9 M0,4.5 v1.95,2 h3.9,4.5 v1.95,7 h0,4.5",
    "q": "M3.9,2 L3.9,9 M3.9,4.5 v1.95,2 h0,4.5 v1.95,7 h3.9,4.5",
    "r": "M0,2 L0,7 M0,4 C0,2.7 .8,2 2.3,2.1",
    "s": "M3.2,3 C2.9,2.3 2.4,2 1.7,2 h.2,3.3 C.2,4.3 1,4.3 1.8,4.5 C2.8,4.7 3.4,5 3.4,5.7 "
         "v1.7,7 C.9,7 .3,6.6 0,5.9",
    "t": "M.9,.6 L.9,5.6 C.9,6.7 1.4,7 2.5,7 M0,2.3 L2.4,2.3",
    "u": "M0,2 L0,4.8 v1.85,7 h3.7,4.8 M3.7,2 L3.7,7",
    "v": "M0,2 L1.9,7 L3.8,2",
    "w": "M0,2 L1.5,7 L3,2.8 L4.5,7 L6,2",
    "x": "M0,2 L3.6,7 M3.6,2 L0,7",
    "y": "M0,2 L1.95,6.9 M3.9,2 L1.2,9",
    "z": "M0,2 L3.4,2 L0,7 L3.5,7",
    "0": "M0,2.3 v2.1,0 h4.2,2.3 L4.2,4.7 v2.1,7 h0,4.7 L0,2.3",
    "1": "M0,1.7 L1.9,0 L1.9,7",
    "2": "M.1,1.9 v2.1,0 h4.1,1.95 C4.1,3.5 1.8,4.7 0,7 L4.2,7",
    "3": "M.1,0 L4,0 L1.9,2.7 h4.2,4.85 v2,7 h0,5.6",
    "4": "M2.6,0 L0,5.2 L4.4,5.2 M3.3,3.4 L3.3,7",
    "5": "M3.9,0 L.5,0 L.3,3.1 C.9,2.6 1.5,2.45 2.1,2.45 h4.2,4.7 v2,7 h0,5.7",
    "6": "M3.2,0 C1.6,2 0,3.4 0,4.8 v2.1,7 h4.2,4.8 v2.1,2.6 h0,4.8",
    "7": "M0,0 L4.1,0 L1.4,7",
    "8": "M2.1,3.3 h.3,1.65 v2.1,0 h3.9,1.65 v2.1,3.3 h4.2,5.15 v2.1,7 h0,5.15 v2.1,3.3",
    "9": "M1,7 C2.6,5 4.2,3.6 4.2,2.2 v2.1,0 h0,2.2 v2.1,4.4 h4.2,2.2",
    ".": "M0,6.9 L0,7", ",": "M.4,6.9 L0,8", ":": "M0,3.4 L0,3.5 M0,6.9 L0,7",
    "-": "M0,4 L2.6,4", "+": "M0,4 L3.6,4 M1.8,2.2 L1.8,5.8", "/": "M3,0 L0,7",
    "%": "M4.9,0 L.9,7 M0,1.5 v1.1,0 h2.2,1.5 v1.1,3 h0,1.5 M3.6,5.5 v4.7,4 h5.8,5.5 v4.7,7 h3.6,5.5",
    "&": "M4.7,7 L1.2,2.5 C.2,1.2 .9,0 2.1,0 C3.3,0 3.9,1.4 2.8,2.4 C1.6,3.4 0,3.9 0,5.2 "
         "v1.9,7 C3.2,7 4.3,5.9 4.4,4.2",
    "×": "M.3,2.5 L3.3,5.5 M3.3,2.5 L.3,5.5", "µ": "M0,2 L0,9 M0,4.8 v1.85,7 h3.7,4.8 M3.7,2 L3.7,7",
    "(": "M1.4,-.6 C-.4,1.8 -.4,5.4 1.4,7.8", ")": "M0,-.6 C1.8,1.8 1.8,5.4 0,7.8",
}

KERNING = {("T", "a"): 1.5, ("r", "v"): 0.5, ("r", "a"): 0.5, ("v", "B"): 0.2}


def _quarter(start, end, upright, steps=10):
    """A quarter of an ellipse whose axes lie along x and y."""
    (x0, y0), (x1, y1) = start, end
    for step in range(1, steps + 1):
        angle = math.pi / 2 * step / steps
        slow, fast = 1 - math.cos(angle), math.sin(angle)
        yield (x0 + (x1 - x0) * (slow if upright else fast),
               y0 + (y1 - y0) * (fast if upright else slow))


def _bezier(p0, p1, p2, p3, steps=14):
    for step in range(1, steps + 1):
        t = step / steps
        s = 1 - t
        yield tuple(s * s * s * a + 3 * s * s * t * b + 3 * s * t * t * c + t * t * t * d
                    for a, b, c, d in zip(p0, p1, p2, p3))


def _parse(path):
    strokes, curve = [], []
    for letter, x, y in re.findall(r"([MLCvh]?)([-.\d]+),([-.\d]+)", path):
        point = float(x), float(y)
        if letter == "M":
            strokes.append([point])
        elif letter == "L":
            strokes[-1].append(point)
        elif letter and letter in "vh":
            strokes[-1] += _quarter(strokes[-1][-1], point, letter == "v")
        else:
            curve.append(point)
            if len(curve) == 3:
                strokes[-1] += _bezier(strokes[-1][-1], *curve)
                curve = []
    return strokes, max(x for stroke in strokes for x, _ in stroke)


_parsed = {}


def glyph(letter):
    if letter not in _parsed:
        _parsed[letter] = _parse(GLYPHS[letter])
    return _parsed[letter]


def text_width(text, height, weight=0.8, spacing=1.3):
    """The width of a text whose capitals have the given height."""
    total = sum(3.2 if letter == " " else glyph(letter)[1] + weight + spacing for letter in text)
    total -= sum(KERNING.get(pair, 0) for pair in zip(text, text[1:]))
    return (total - spacing) * height / (7 + weight)


class Canvas:
    """Paints on a Picture."""

    def __init__(self, picture):
        self.picture = picture

    def span(self, y, left, right, colour):
        picture = self.picture
        if 0 <= y < picture.height:
            left, right = max(0, math.ceil(left - 0.5)), min(picture.width, math.ceil(right - 0.5))
            if left < right:
                at = y * picture.width
                picture.pixels[at + left:at + right] = bytes((colour,)) * (right - left)

    def polygon(self, points, colour=BLACK):
        """Fills a polygon; where its outline overlaps itself the inside alternates."""
        first = max(0, math.ceil(min(y for _, y in points) - 0.5))
        last = min(self.picture.height, math.ceil(max(y for _, y in points) - 0.5))
        if last <= first:
            return
        crossings = [[] for _ in range(last - first)]
        x0, y0 = points[-1]
        for x1, y1 in points:
            if y0 != y1:
                (top_x, top), (low_x, low) = ((x0, y0), (x1, y1)) if y0 < y1 else ((x1, y1), (x0, y0))
                slope = (low_x - top_x) / (low - top)
                for y in range(max(first, math.ceil(top - 0.5)), min(last, math.ceil(low - 0.5))):
                    crossings[y - first].append(top_x + (y + 0.5 - top) * slope)
            x0, y0 = x1, y1
        for y, xs in enumerate(crossings, first):
            xs.sort()
            for left, right in zip(xs[::2], xs[1::2]):
                self.span(y, left, right, colour)

    def rectangle(self, x, y, width, height, colour=BLACK):
        for row in range(math.ceil(y - 0.5), math.ceil(y + height - 0.5)):
            self.span(row, x, x + width, colour)

    def frame(self, x, y, width, height, line, colour=BLACK):
        self.rectangle(x, y, width, line, colour)
        self.rectangle(x, y + height - line, width, line, colour)
        self.rectangle(x, y, line, height, colour)
        self.rectangle(x + width - line, y, line, height, colour)

    def disc(self, x, y, radius, colour=BLACK):
        for row in range(math.ceil(y - radius - 0.5), math.ceil(y + radius - 0.5)):
            half = math.sqrt(max(0.0, radius * radius - (row + 0.5 - y) ** 2))
            self.span(row, x - half, x + half, colour)

    def ring(self, x, y, radius, line, colour=BLACK):
        inner = radius - line
        for row in range(math.ceil(y - radius - 0.5), math.ceil(y + radius - 0.5)):
            distance = (row + 0.5 - y) ** 2
            half = math.sqrt(max(0.0, radius * radius - distance))
            hole = math.sqrt(max(0.0, inner * inner - distance))
            self.span(row, x - half, x - hole, colour)
            self.span(row, x + hole, x + half, colour)

    def stroke(self, points, width, colour=BLACK):
        """Draws a line of the given width with round corners and ends."""
        half, fine = width / 2, width <= 2
        for (x0, y0), (x1, y1) in zip(points, points[1:]):
            length = math.hypot(x1 - x0, y1 - y0)
            if length:
                dx, dy = (x1 - x0) * half / length, (y1 - y0) * half / length
                if fine:    # a square end does for a round one
                    x0, y0, x1, y1 = x0 - dx, y0 - dy, x1 + dx, y1 + dy
                self.polygon([(x0 - dy, y0 + dx), (x1 - dy, y1 + dx),
                              (x1 + dy, y1 - dx), (x0 + dy, y0 - dx)], colour)
        if not fine:
            for x, y in points:
                self.disc(x, y, half, colour)

    def text(self, text, x, y, height, colour=BLACK, weight=0.8, spacing=1.3, align="left"):
        """Draws a text with its upper edge at y; gives the x at its end."""
        scale, width = height / (7 + weight), text_width(text, height, weight, spacing)
        x -= {"left": 0, "centre": width / 2, "right": width}[align]
        start = x
        for letter, following in zip(text, text[1:] + " "):
            if letter == " ":
                x += 3.2 * scale
                continue
            strokes, advance = glyph(letter)
            for stroke in strokes:
                self.stroke([(x + (px + weight / 2) * scale, y + (py + weight / 2) * scale)
                             for px, py in stroke], max(1.0, weight * scale), colour)
            x += (advance + weight + spacing - KERNING.get((letter, following), 0)) * scale
        return start + width


class Screen:
    """A halftone cell that repeats in both directions.

    The cell is turned by the angle whose tangent is b / a; the pattern comes
    back after a² + b² pixels. The spot function is highest where a dot begins.
    """

    def __init__(self, a, b, spot):
        self.period = a * a + b * b
        values = []
        for y in range(self.period):
            for x in range(self.period):
                u, v = (a * x + b * y) / self.period, (a * y - b * x) / self.period
                values.append((spot((u % 1 - 0.5) * 2, (v % 1 - 0.5) * 2), (x * 7 + y * 3) % 11, x, y))
        self.rows = [[None] * self.period for _ in range(self.period)]
        for rank, (_, _, x, y) in enumerate(sorted(values)):
            black_below = 1 + rank * 255 // len(values)
            self.rows[y][x] = bytes(black_below) + b"\xff" * (256 - black_below)

    def apply(self, tones, x, y):
        """Turns one row of tones that begins at pixel x, y into black and white."""
        row, tables = bytearray(len(tones)), self.rows[y % self.period]
        for phase in range(min(self.period, len(tones))):
            row[phase::self.period] = tones[phase::self.period].translate(
                tables[(x + phase) % self.period])
        return row


def round_dot(u, v):
    """Dots that grow round, meet at half tone and leave round holes."""
    return math.cos(math.pi * u) + math.cos(math.pi * v)


def line_dot(u, v):
    return 0.02 * abs(u) - abs(v)


def diffuse(rows, width):
    """Turns rows of tones into black and white without a visible screen.

    The error of each pixel goes to its neighbours, in turns from the left and
    from the right.
    """
    errors = [0] * (width + 2)
    for number, row in enumerate(rows):
        result, carried, below = bytearray(width), 0, [0] * (width + 2)
        order = range(width) if number % 2 == 0 else range(width - 1, -1, -1)
        ahead = 1 if number % 2 == 0 else -1
        for x in order:
            value = row[x] + (errors[x + 1] + carried) // 16
            if value > 127:
                result[x] = 255
                value -= 255
            carried = value * 7
            below[x + 1 - ahead] += value * 3
            below[x + 1] += value * 5
            below[x + 1 + ahead] += value
        errors = below
        yield result

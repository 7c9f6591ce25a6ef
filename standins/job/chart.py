"""The test chart: what a new engraving machine shows first.

It is drawn for a given height in pixels, every line and letter anew, so that
it is crisp at each size.
"""
import math

from .drawing import BLACK, WHITE, Canvas, Screen, diffuse, line_dot, round_dot, text_width
from .landscape import landscape
from .picture import Picture

WIDTH, HEIGHT = 1500, 1000      # units of the design; one unit is one pixel at 1000 pixels


def chart(height=1000, screened=True, resolution=None):
    """Gives the picture; without screens its tints and its photograph keep their grey tones."""
    return _Chart(height, screened, resolution).draw()


class _Chart:
    def __init__(self, height, screened, resolution):
        self.unit = height / HEIGHT
        self.picture = Picture(round(WIDTH * self.unit), height)
        self.canvas = Canvas(self.picture)
        self.screened = screened
        self.resolution = resolution
        cell = max(1, round(2 * self.unit))
        self.screens = {"round": Screen(2 * cell, 2 * cell, round_dot),
                        "lines": Screen(3 * cell, 0, line_dot)}

    def draw(self):
        self.marks()
        self.title(70, 62)
        self.ribbon(950, 62, 480, 84)
        self.photograph(70, 190, 850, 530)
        self.star(1095, 335, 145)
        self.rosettes(1280, 190, 150, 290)
        self.gratings(950, 508, 480)
        self.letters(950, 588, 480, 132)
        self.tints(70, 760, 1360)
        return self.picture

    # Shapes in units of the design

    def box(self, x, y, width, height, colour=BLACK):
        """A rectangle on whole pixels, at least one wide and high."""
        u = self.unit
        left, top = round(x * u), round(y * u)
        self.canvas.rectangle(left, top, max(1, round((x + width) * u) - left),
                              max(1, round((y + height) * u) - top), colour)

    def text(self, text, x, y, height, colour=BLACK, weight=0.8, align="left", spacing=1.3):
        u = self.unit
        return self.canvas.text(text, x * u, y * u, height * u, colour, weight, spacing, align) / u

    def tones(self, x, y, width, height, rows, screen=None):
        """Places rows of grey tones, stretched to the box, through a halftone screen."""
        u, picture = self.unit, self.picture
        left, top = round(x * u), round(y * u)
        count, lines = round((x + width) * u) - left, round((y + height) * u) - top
        columns = [i * len(rows[0]) // count for i in range(count)]
        stretched = [bytes(map(row.__getitem__, columns)) for row in rows]
        result = [stretched[line * len(rows) // lines] for line in range(lines)]
        if self.screened:
            if screen:
                result = [self.screens[screen].apply(row, left, line)
                          for line, row in enumerate(result, top)]
            else:
                result = diffuse(result, count)
        for line, row in enumerate(result, top):
            at = line * picture.width + left
            picture.pixels[at:at + count] = row

    # The parts of the chart

    def marks(self):
        """Register marks in the corners and a scale along two edges."""
        for x in (30, WIDTH - 30):
            for y in (30, HEIGHT - 30):
                self.box(x - 18, y - 0.5, 36, 1)
                self.box(x - 0.5, y - 18, 1, 36)
                self.canvas.ring(x * self.unit, y * self.unit, 10 * self.unit, max(1, 1.2 * self.unit))
        for tick in range(0, 1361, 10):
            self.box(70 + tick, HEIGHT - 38, 1, 14 if tick % 100 == 0 else 9 if tick % 50 == 0 else 5)

    def title(self, x, y):
        end = self.text("TarvBox", x, y, 84, weight=1.25, spacing=1.1)
        self.box(end + 30, y + 1, 2, 82)
        self.text("Engraving test chart", end + 52, y + 2, 27, weight=0.75)
        size = f"{self.picture.width} tracks × {self.picture.height} pixels"
        if self.resolution:
            size += f", {self.resolution:g} per cm"
        self.text(size, end + 52, y + 59, 17, weight=0.75)

    def photograph(self, x, y, width, height):
        scale = min(1.0, self.unit)
        rows = landscape(round(width * scale), round(height * scale))
        self.tones(x, y, width, height, rows)

    def star(self, x, y, radius):
        """A Siemens star: where its wedges melt together the resolution ends."""
        u, wedges = self.unit, 36
        for wedge in range(wedges):
            angles = [math.tau * (wedge + half / 2) / wedges for half in (0, 1)]
            self.canvas.polygon([(x * u, y * u)] + [(u * (x + radius * math.cos(angle)),
                                                     u * (y + radius * math.sin(angle)))
                                                    for angle in angles])
        for part in (0.25, 0.5):
            self.canvas.ring(x * u, y * u, radius * part * u, 1.5 * u, WHITE)

    def guilloche(self, points, colour):
        self.canvas.stroke([(x * self.unit, y * self.unit) for x, y in points],
                           max(1.0, 0.9 * self.unit), colour)

    def ribbon(self, x, y, width, height):
        """A band of waves that cross, as on a share certificate."""
        for line in range(16):
            phase = math.tau * line / 16
            points = []
            for step in range(0, width + 1, 2):
                angle = math.tau * step / width
                swing = 0.62 + 0.38 * math.cos(3 * angle)
                points.append((x + step, y + height / 2 * (1 + swing * math.sin(6 * angle + phase))))
            self.guilloche(points, BLACK)

    def rosettes(self, x, y, width, height):
        """White lines on black, as on a bank note."""
        self.box(x, y, width, height)
        radius = width / 2 - 8
        for middle, petals, depth in ((y + width / 2, 9, 0.30), (y + height - width / 2, 5, 0.42)):
            for turn in range(14):
                phase, points = math.tau * turn / 14, []
                for step in range(0, 361, 2):
                    angle = math.tau * step / 360
                    reach = radius * (1 - depth + depth * math.sin(petals * angle + phase))
                    points.append((x + width / 2 + reach * math.cos(angle),
                                   middle + reach * math.sin(angle)))
                self.guilloche(points, WHITE)

    def gratings(self, x, y, width):
        """Lines and gaps of whole pixels in both directions."""
        step = (width - 84) / 4
        for number, pixels in enumerate((1, 2, 3, 4, 6)):
            left, top = round((x + number * step) * self.unit), round(y * self.unit)
            lines = max(1, round(38 * self.unit / (2 * pixels)))
            side = (2 * lines - 1) * pixels
            for offset in range(0, side, 2 * pixels):
                self.canvas.rectangle(left + offset, top, pixels, side)
                self.canvas.rectangle(left + round(46 * self.unit), top + offset, side, pixels)
            self.text(f"{pixels} px", x + number * step, y + 47, 11)

    def letters(self, x, y, width, height):
        """The same letters from small to large, black on white and white on black."""
        half = (width - 20) / 2
        self.box(x + half + 20, y, half, height)
        for left, colour in ((x, BLACK), (x + half + 32, WHITE)):
            top = y + 9
            for size in (5, 7, 9, 12, 16, 20):
                words = "Sphinx of black quartz, judge my vow 0123456789"
                while text_width(words, size) > half - 24:
                    words = words.rsplit(" ", 1)[0]
                self.text(words, left, top, size, colour)
                top += size * 1.3 + 6

    def tints(self, x, y, width):
        """Steps of ten per cent, and the same range without steps."""
        step = width / 11
        for number in range(11):
            tone = round(255 * (1 - number / 10))
            left = x + number * step
            self.tones(left, y, step, 62, [bytes((tone,))], "round")
            self.text(f"{number * 10}%", left + step / 2, y + 72, 15, align="centre")
        u = self.unit
        self.canvas.frame(round(x * u), round(y * u), round(width * u), round(62 * u), max(1, round(u)))
        ramp = bytes(255 - 255 * i // 1023 for i in range(1024))
        self.tones(x, y + 104, width, 34, [ramp], "round")
        self.tones(x, y + 142, width, 34, [ramp[::-1]], "lines")

"""A computed picture: mountains above a lake in the evening sun."""
import math
import random

SIZE = 256      # samples of the land in each direction; it repeats
RELIEF = 34.0   # height of the land in samples
WATER = 0.16    # level of the lake, as a part of that


def _land(generator):
    """Heights from 0 to 1: ridges of ever smaller scale, the valleys smoother than the peaks."""
    heights = [[0.0] * SIZE for _ in range(SIZE)]
    amplitude, step = 1.0, 64
    while step >= 2:
        cells = SIZE // step
        lattice = [[generator.uniform(-1, 1) for _ in range(cells)] for _ in range(cells)]
        smooth = [(3 - 2 * t) * t * t for t in (i / step for i in range(step))]
        for y in range(SIZE):
            upper, lower = lattice[y // step], lattice[(y // step + 1) % cells]
            weight, row = smooth[y % step], heights[y]
            column = [a + (b - a) * weight for a, b in zip(upper, lower)]
            for cell in range(cells):
                left, right = column[cell], column[(cell + 1) % cells]
                for i, t in enumerate(smooth, cell * step):
                    ridge = 1 - abs(left + (right - left) * t) * 1.9
                    row[i] += amplitude * ridge * (0.3 + 0.7 * min(1.0, max(0.0, row[i])) if step < 64 else 1)
        amplitude *= 0.55
        step //= 2
    low, high = min(map(min, heights)), max(map(max, heights))
    return [[((value - low) / (high - low)) ** 1.35 for value in row] for row in heights]


def _light(heights):
    """Brightness of the ground in a low sun from the left, with the shadows that ridges throw."""
    light = []
    for y, row in enumerate(heights):
        below, shade, result = heights[(y + 1) % SIZE], 0.0, [0.0] * SIZE
        for x in range(-SIZE, SIZE):        # once around first, for the shadows from the left
            height = row[x] * RELIEF
            shade = max(shade - 0.3, height)
            if x >= 0:
                east = (row[(x + 1) % SIZE] - row[x - 1]) * RELIEF / 2
                south = (below[x] - row[x]) * RELIEF
                facing = (0.85 * east + 0.35 * south + 0.42) / math.sqrt(1 + east * east + south * south)
                shadow = min(1.0, max(0.0, 1 - (shade - height) * 0.8))
                result[x] = 0.07 + 1.25 * max(0.0, facing) * (0.25 + 0.75 * shadow)
        light.append(result)
    return light


def landscape(width, height, seed=3):
    """Gives the picture's rows as bytes, 0 black to 255 white."""
    land = _land(random.Random(seed))
    light = _light(land)
    horizon = int(height * 0.44)
    columns = _sky(width, height, horizon, land)
    for x, column in enumerate(columns):
        _ground(column, (x / width - 0.5) * 1.15, horizon, land, light)
    _water(columns, width, height)
    print_tones = bytes(max(0, min(255, int(330 * (tone / 255) ** 0.95 - 38))) for tone in range(256))
    return [bytes(column[y] for column in columns).translate(print_tones) for y in range(height)]


def _sky(width, height, horizon, land):
    """Columns with the sun, its glow and thin clouds above the horizon."""
    sun_x, sun_y = width * 0.27, height * 0.27
    clouds = [[sum(land[int(y * 1.7 * k) % SIZE][int(x * k * 0.45) % SIZE] / k for k in (1, 2, 4)) - 0.85
               for x in range(SIZE)] for y in range(64)]
    columns = []
    for x in range(width):
        column = bytearray(height)
        for y in range(horizon):
            rise = 1 - y / horizon
            distance = math.hypot(x - sun_x, (y - sun_y) * 1.1) / height
            tone = 0.74 - 0.5 * rise ** 0.9 + 0.42 * math.exp(-distance * 5)
            tone += 0.6 if distance < 0.045 else 0
            tone += clouds[int(63 * rise)][x * 250 // width] * 0.28 * math.sin(math.pi * min(1.0, rise * 1.1))
            column[y] = _grey(tone)
        columns.append(column)
    return columns


def _ground(column, slope, horizon, land, light):
    """Draws what a ray into the land meets, from near to far; water stays 0."""
    focus, eye = len(column) * 1.15, WATER * RELIEF + 2.2
    lowest, depth, step, previous = len(column), 5.0, 0.35, 0.0
    while depth < 200 and lowest > 0:
        x, y = 128 + slope * depth, 100 - depth
        ground = _at(land, x, y) * min(1.0, max(0.0, (depth - 34) / 30))     # the lake in front
        haze = 1 - math.exp(-depth / 170)
        tone = _at(light, x, y) * (1 - haze) + 0.72 * haze
        top = max(0, horizon + int((eye - max(ground, WATER) * RELIEF) / depth * focus))
        for pixel in range(top, lowest):
            mix = (pixel - top + 1) / (lowest - top) if lowest - top > 1 else 0
            column[pixel] = 0 if ground < WATER else _grey(tone + (previous - tone) * mix)
        lowest, previous = min(lowest, top), tone
        depth += step
        step *= 1.012


def _at(field, x, y):
    """The value between four samples."""
    column, row = math.floor(x), math.floor(y)
    x, y = x - column, y - row
    upper, lower = field[row % SIZE], field[(row + 1) % SIZE]
    left, right = column % SIZE, (column + 1) % SIZE
    return (upper[left] * (1 - x) + upper[right] * x) * (1 - y) + (lower[left] * (1 - x) + lower[right] * x) * y


def _grey(tone):
    """A byte from 1 on; the lights do not burn out but approach white."""
    if tone > 0.7:
        tone = 0.7 + 0.3 * math.sin(min(1.0, (tone - 0.7) / 0.9) * math.pi / 2)
    return max(1, min(255, int(tone * 255)))


def _water(columns, width, height):
    """Fills the water with what stands above its far shore, stirred by small waves."""
    for x, column in enumerate(columns):
        shore = None
        for y in range(height):
            if column[y]:
                shore = None
                continue
            if shore is None:
                shore = y
            near = (y - shore) / height
            wave = (math.sin(42 * math.log(1 + near * 14) + 2.2 * math.sin(x / width * 19))
                    + math.sin(95 * math.log(1 + near * 9) + 3.1 * math.sin(x / width * 31 + 1)))
            shift = wave * near * height * 0.06
            mirrored = max(0, int(shore - 1 - (y - shore) * 0.92 - shift))
            other = columns[min(width - 1, max(0, int(x + shift * 0.7)))]
            column[y] = max(1, int(other[mirrored] * (0.74 + 0.05 * wave)))

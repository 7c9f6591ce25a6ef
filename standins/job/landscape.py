"""A computed picture: mountains above a lake in the evening sun."""
import math
import random

SIZE = 256      # samples of the land in each direction; it repeats
WATER = 0.16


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


def _light(heights, relief, sun_rise):
    """Brightness of the ground in a low sun from the left, with the shadows that ridges throw."""
    light = []
    for y, row in enumerate(heights):
        below, shade, result = heights[(y + 1) % SIZE], 0.0, [0.0] * SIZE
        for x in range(-SIZE, SIZE):        # once around first, for the shadows from the left
            height = row[x] * relief
            shade = max(shade - sun_rise, height)
            if x >= 0:
                east = (row[(x + 1) % SIZE] - row[x - 1]) * relief / 2
                south = (below[x] - row[x]) * relief
                facing = (0.85 * east + 0.35 * south + 0.42) / math.sqrt(1 + east * east + south * south)
                shadow = min(1.0, max(0.0, 1 - (shade - height) * 0.8))
                result[x] = 0.07 + 1.25 * max(0.0, facing) * (0.25 + 0.75 * shadow)
        light.append(result)
    return light


def landscape(width, height, seed=3):
    """Gives the picture's rows as bytes, 0 black to 255 white."""
    generator = random.Random(seed)
    heights = _land(generator)
    light = _light(heights, 34.0, 0.30)
    horizon, sun = int(height * 0.44), (width * 0.27, height * 0.27)
    columns = []
    sky = []
    clouds = [[sum(heights[int(y * 1.7 * k) % SIZE][int(x * k * 0.45) % SIZE] / k for k in (1, 2, 4))
               for x in range(SIZE)] for y in range(64)]
    for x in range(width):
        column = bytearray(height)
        for y in range(height):
            rise = 1 - y / horizon if y < horizon else 0.0
            distance = math.hypot(x - sun[0], (y - sun[1]) * 1.1) / height
            tone = 0.74 - 0.5 * rise ** 0.9 + 0.42 * math.exp(-distance * 5)
            tone += 0.6 if distance < 0.045 else 0
            band = clouds[int(63 * min(1.0, rise))][int(x * 250 / width) % SIZE]
            tone += (band - 0.85) * 0.28 * math.sin(math.pi * min(1.0, rise * 1.1))
            column[y] = max(1, min(255, int(_soft(tone) * 255)))
        sky.append(column)
    relief, focus = 34.0, height * 1.15
    eye = WATER * relief + 2.2
    for x in range(width):
        column, lowest = bytearray(sky[x]), height
        slope = (x / width - 0.5) * 1.15
        depth, step = 5.0, 0.35
        previous = 0.0
        while depth < 200 and lowest > 0:
            gx, gy = 128 + slope * depth, 100 - depth
            ix, iy = math.floor(gx), math.floor(gy)
            fx, fy = gx - ix, gy - iy
            ix, iy, jx, jy = ix % SIZE, iy % SIZE, (ix + 1) % SIZE, (iy + 1) % SIZE
            up, low = heights[iy], heights[jy]
            ground = ((up[ix] * (1 - fx) + up[jx] * fx) * (1 - fy)
                      + (low[ix] * (1 - fx) + low[jx] * fx) * fy)
            up, low = light[iy], light[jy]
            bright = ((up[ix] * (1 - fx) + up[jx] * fx) * (1 - fy)
                      + (low[ix] * (1 - fx) + low[jx] * fx) * fy)
            ground *= min(1.0, max(0.0, (depth - 34) / 30))     # the lake in front
            fog = 1 - math.exp(-depth / 170)
            tone = _soft(bright * (1 - fog) + 0.72 * fog)
            water = ground < WATER
            top = horizon + int((eye - max(ground, WATER) * relief) / depth * focus)
            if top < lowest:
                top = max(0, top)
                if water:
                    for y in range(top, lowest):
                        column[y] = 0
                else:
                    span = lowest - top
                    for y in range(top, lowest):
                        mix = (y - top + 1) / span if span > 1 else 0
                        column[y] = max(1, min(255, int((tone + (previous - tone) * mix) * 255)))
                lowest = top
            previous = tone
            depth += step
            step *= 1.012
        columns.append(column)
    return _rows(columns, width, height)


def _soft(value):
    """Keeps the lights from burning out: 1 becomes 0.86, and white is reached at 1.6."""
    return value if value < 0.7 else 0.7 + 0.3 * math.sin(min(1.0, (value - 0.7) / 0.9) * math.pi / 2)


def _rows(columns, width, height):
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
    print_tones = bytes(max(0, min(255, int(330 * (tone / 255) ** 0.95 - 38))) for tone in range(256))
    return [bytes(column[y] for column in columns).translate(print_tones) for y in range(height)]

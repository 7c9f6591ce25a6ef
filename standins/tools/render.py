"""The first page of a PostScript or PDF file as a grey QIF image of 120 lines per cm: render.py SOURCE TARGET."""
import re
import struct
import subprocess
import sys

TILE_WIDTH, TILE_HEIGHT, FIRST_PAGE = 128, 48, 1024


def main():
    source, target = sys.argv[1:]
    command = ["gs", "-q", "-dSAFER", "-dEPSCrop", "-dLastPage=1", "-sDEVICE=pgmraw", "-r304.8", "-o", "-", "-f", source]
    page = subprocess.run(command, stdout=subprocess.PIPE, check=True).stdout
    header = re.match(rb"P5\s(?:#.*\n)*(\d+) (\d+)\s255\s", page)
    width, height = int(header[1]), int(header[2])
    across, down = -(-width // TILE_WIDTH), -(-height // TILE_HEIGHT)
    starts = (header.end() + y * width for y in reversed(range(height)))
    rows = [page[start : start + width] for start in starts] + [b""] * (down * TILE_HEIGHT - height)
    tags = FIRST_PAGE + across * down * TILE_WIDTH * TILE_HEIGHT
    fields = 25892, 1, width, height, across, down, TILE_WIDTH, TILE_HEIGHT, 1, tags, FIRST_PAGE
    with open(target, "wb") as file:
        file.write(struct.pack("<9H2I", *fields).ljust(FIRST_PAGE, b"\0"))
        for y in range(0, len(rows), TILE_HEIGHT):
            for x in range(0, width, TILE_WIDTH):
                file.writelines(row[x : x + TILE_WIDTH].ljust(TILE_WIDTH, b"\0") for row in rows[y : y + TILE_HEIGHT])
        file.write(b"\0\0")  # no tags


if __name__ == "__main__":
    main()

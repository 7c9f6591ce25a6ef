"""Gravure data for the tests, made and read by an implementation that shares nothing with the server's.

make FOLDER     writes NAME.qgf, NAME.stream and NAME.pixels for every version and coding
check FILE...   reads each file or stream and writes its pixels beside it
"""
import pathlib
import random
import sys

from standins.job import qgf

WIDTH = 700


def lines(grey):
    white, black = b"\xff" * WIDTH, bytes(WIDTH)
    noise = random.Random(1)
    if grey:
        ramp = bytes(i // 30 + 9 for i in range(WIDTH))
        some = [bytes(noise.choices(range(256), k=WIDTH)), ramp, ramp, b"\x80" * WIDTH]
    else:
        some = [bytes(noise.choices((0, 255), k=WIDTH)), bytes(300) + b"\xff" * 400, b"\xff" * 130 + bytes(570)]
    return [white] * 3 + some + [black] * 2 + [white] * 4 + some[::-1] + [white] * 1500 + [black]


def make(folder):
    for version in (2, 3, 4, 5):
        for grey in (False, True):
            data = qgf.Qgf(lines(grey), version=version, coding=int(grey), axialAdvance=12.5, linesCMy=800.0,
                           inverse=True, auxInt3=-7, auxChar=65, circumferenceRepeat=3, name="//host/a.qgf")
            base = folder / f'v{version}-{"grey" if grey else "bilevel"}'
            data.save(f"{base}.qgf")
            with open(f"{base}.stream", "wb") as out:
                out.writelines(data.stream())
                out.write(b"next")
            pathlib.Path(f"{base}.pixels").write_bytes(b"".join(data.lines))


def check(path):
    if path.suffix == ".stream":
        with open(path, "rb") as source:
            data = qgf.read_stream(source)
            if source.read(1):
                raise qgf.FormatError(f"{path}: something follows the lines")
    else:
        data = qgf.load(path)
    path.with_suffix(".read").write_bytes(b"".join(data.lines))


if __name__ == "__main__":
    for argument in sys.argv[2:]:
        {"make": make, "check": check}[sys.argv[1]](pathlib.Path(argument))

"""Job and gravure files: exact bytes, every coding, and what a broken file is told."""
import io
import os
import pathlib
import random
import struct
import subprocess
import sys
import tempfile
import unittest
import zlib

from standins.job import coding, jobs, layers, picture, qgf, ruz
from standins.job.chart import chart
from standins.job.records import FormatError

ROOT = pathlib.Path(__file__).parents[2]


def noise(width, values=range(256), seed=1):
    return bytes(random.Random(seed).choices(values, k=width))


class Coding(unittest.TestCase):
    def test_known_lines(self):
        cases = (
            (coding.bilevel_encode, coding.bilevel_decode, bytes(300) + b"\xff" * 10, "7f7f2b89"),
            (coding.bilevel_encode, coding.bilevel_decode, b"\xff" * 129 + b"\0", "ff8000"),
            (coding.grey_runs_encode, coding.grey_runs_decode, b"\x0a" * 600, "fff5fff55af5"),
            (coding.delta_encode, coding.delta_decode, b"\x0a\x0a\x0c\x09", "f500fe03"),
        )
        for encode, decode, line, data in cases:
            self.assertEqual(encode(line).hex(), data)
            self.assertEqual(decode(bytes.fromhex(data)), line)

    def test_small_job_byte_by_byte(self):
        line = bytes(1500) + b"\xff" * 1500
        gravure = qgf.Qgf([line] * 40, linesCMy=100.0)
        job = jobs.Job([gravure], OffsetX=10000.0)
        job.ruz.header.version, job.ruz.header.tracksToEngrave = 1, 40
        data = b"".join(job.stream())
        self.assertEqual(len(data), 3168)
        expected = {0: "00170699 00000001 00000001", 28: "0000000000005940", 36: "0000000000c08240",
                    44: "00000000006ae840", 52: "000000000088c340", 76: b"localhost:demo.ruz\0".hex(),
                    349: "00000028 00000001 00000000",
                    1024: "00070499 00000002 00000028 00000bb8 0000000000408f40 0000000000005940",
                    1024 + 32: "00000000 00000400 00000000", 1024 + 48: "000000000000f03f",
                    1024 + 72: "0000000000002440", 1024 + 388: "00000001 00000001",
                    2048: "00000000" + "7f" * 11 + "5b" + "ff" * 11 + "db"}
        for at, text in expected.items():
            wanted = bytes.fromhex(text)
            self.assertEqual(data[at:at + len(wanted)], wanted, f"at {at}")


class Gravure(unittest.TestCase):
    def test_every_version_and_coding(self):
        white, black = b"\xff" * 700, bytes(700)
        bilevel = [white] * 3 + [noise(700, (0, 255), seed) for seed in range(4)] + [black] * 2 + [white]
        grey = [noise(700), white, white, black] + [bytes(i // 30 + 9 for i in range(700))] * 2 + [b"\x80" * 700]
        with tempfile.TemporaryDirectory() as folder:
            path = os.path.join(folder, "a.qgf")
            for version in (2, 3, 4, 5):
                for code, lines in ((qgf.BILEVEL, bilevel), (qgf.GREYSCALE, grey)):
                    with self.subTest(version=version, coding=code):
                        gravure = qgf.Qgf(lines, version=version, coding=code, axialAdvance=12.5)
                        source = io.BytesIO(b"".join(gravure.stream()) + b"next")
                        back = qgf.read_stream(source)
                        self.assertEqual(back.lines, lines)
                        self.assertEqual(source.read(), b"next")
                        gravure.save(path)
                        back = qgf.load(path)   # checks its directories, too
                        self.assertEqual((back.lines, back.header.axialAdvance), (lines, 12.5))
                        self.assertIn("GREYSTATISTICS", back.tags)
                        kinds = [kind for kind, _ in back.records]
                        self.assertEqual("raw" in kinds, version == 5 and code == qgf.GREYSCALE)

    def test_long_runs_are_split_on_a_connection(self):
        gravure = qgf.Qgf([b"\xff"] * 2100 + [b"\0"])
        codes = b"".join(gravure.stream())[1024:]
        self.assertEqual(struct.unpack(">4i", codes), (1024, 1024, 52, -1))

    def test_broken_data(self):
        good = b"".join(qgf.Qgf([noise(90, (0, 255))] * 3, version=3).stream())

        def patched(at, value):
            return good[:at] + struct.pack(">i", value) + good[at + 4:]
        cases = ((good[:-1], "end too early"), (patched(0, ruz.MAGIC), "not gravure data"),
                 (patched(4, 6), "version 6"), (patched(8, -1), "-1 lines"),
                 (patched(1024, 4), "passes the end"), (patched(1028, 1 << 30), "1073741824 bytes"),
                 (patched(1028, -90), "data size of -90"))
        for data, message in cases:
            with self.subTest(message), self.assertRaisesRegex(FormatError, message):
                qgf.read_stream(io.BytesIO(data))


class Job(unittest.TestCase):
    def test_areas_and_tables_in_every_version(self):
        for version, size in ((1, 20), (3, 92), (6, 256)):
            job = ruz.Ruz(version=version, qgfCount=2, HelixCompensation=-1, MirrorX=True)
            job.add_area(QGFNumber=2, positionX=100.0, mirrorX=True, inverse=True)
            job.areas.append(None)
            job.add_area(QGFNumber=1, positionY=-7.0, mirrorX=True, inverse=True)
            job.add_lut(range(255, -1, -1), Inverse=True)
            data = job.pack()
            self.assertEqual(len(data), 1024 + 3 * size + 2048)
            self.assertEqual(data[390], 128)
            back = ruz.read_stream(io.BytesIO(data))
            self.assertEqual(back.areas, job.areas)
            self.assertEqual(back.luts, job.luts)
            self.assertEqual(back.header.HelixCompensation, -1)

    def test_a_stream_holds_each_file_when_it_is_first_needed(self):
        files = [qgf.Qgf([bytes((value,)) * 9], coding=1) for value in (1, 2)]
        for again, expected in ((False, [2, 1]), (True, [2, 1, 2])):
            job = jobs.Job(files, QGFMultiSend=again)
            for number in (2, 1, 2):
                job.add_area(number)
            source = io.BytesIO(b"".join(job.finish().stream()))
            ruz.read_stream(source)
            self.assertEqual([qgf.read_stream(source).lines[0][0] for _ in expected], expected)
            self.assertEqual(source.read(), b"")


    def test_layers(self):
        job = jobs.Job([qgf.Qgf([bytes(9)], coding=qgf.GREYSCALE)], LayerCount=3, AlternateDirection=True,
                       LayerFocusAdjust=5.0, LayerInterruptAfter=2, ExtraPassInterval=3)
        job.add_area(jobId=1)
        job.add_area(jobId=2, positionX=10.0)
        layers.expand(job.finish()).finish()
        copies = [(area.jobId, area.layerNumber, area.layerCount, area.mirrorX, area.focusOffset,
                   area.interruptMode, area.LutEntry) for area in job.ruz.areas]
        self.assertEqual(copies, [
            (1, 1, 3, False, 0, 0, 1), (2, 1, 3, False, 0, 0, 1),
            (2, 2, -3, True, -5, 0, 2), (1, 2, -3, True, -5, 1, 2),
            (1, 3, -3, False, -10, 0, 3), (2, 3, -3, False, -10, 0, 3),
            (2, 0, -3, True, -10, 0, 3), (1, 0, -3, True, -10, 0, 3)])
        self.assertEqual([(lut.firstGrey, lut.lastGrey) for lut in job.ruz.luts], [(0, 85), (85, 170), (170, 255)])
        self.assertEqual([job.ruz.luts[1].Lut[255 - level] for level in (84, 85, 127, 170, 171)],
                         [0, 0, 126, 255, 255])
        self.assertEqual((job.ruz.header.unlayeredAreaCount, job.ruz.header.tracksToEngrave), (2, 8))


class Png(unittest.TestCase):
    def test_what_is_transparent_shows_white_paper(self):
        half_black_and_clear = ((4, b"\0\x80\0\0", []), (6, b"\0\0\0\x80\0\0\0\0", []),
                                (3, b"\1\0", [(b"PLTE", bytes(6)), (b"tRNS", b"\0\x80")]),
                                (0, b"\x7f\0", [(b"tRNS", bytes(2))]),
                                (2, b"\x7f\x7f\x7f\0\0\0", [(b"tRNS", bytes(6))]))
        with tempfile.TemporaryDirectory() as folder:
            path = pathlib.Path(folder, "a.png")
            for colour, row, chunks in half_black_and_clear:
                header = struct.pack(">IIBBBBB", 2, 1, 8, colour, 0, 0, 0)
                chunks = [(b"IHDR", header), *chunks, (b"IDAT", zlib.compress(b"\0" + row)), (b"IEND", b"")]
                data = picture.SIGNATURE + b"".join(
                    struct.pack(">I", len(body)) + kind + body + bytes(4) for kind, body in chunks)
                path.write_bytes(data)
                self.assertEqual(picture.load(path).pixels, b"\x7f\xff", colour)
                for size in range(8, len(data) - 24):
                    path.write_bytes(data[:size])
                    with self.assertRaisesRegex(ValueError, "is damaged"):
                        picture.load(path)


class Tool(unittest.TestCase):
    def run_tool(self, *arguments):
        return subprocess.run([sys.executable, "standins/job", *arguments], cwd=ROOT,
                              capture_output=True, text=True, timeout=60)

    def test_make_and_show(self):
        with tempfile.TemporaryDirectory() as folder:
            base = os.path.join(folder, "demo")
            made = self.run_tool("make", base, "--height", "200", "--set", "MultiChannel=3")
            self.assertEqual((made.returncode, made.stderr), (0, ""))
            shown = self.run_tool("show", f"{base}_1.qgf", "--picture", f"{base}.png")
            self.assertIn("300 lines of 200 pixels, bilevel", shown.stdout)
            self.assertEqual(picture.load(f"{base}.png"), chart(200, True, 100.0))
            self.assertIn("MultiChannel            3", self.run_tool("show", f"{base}.ruz").stdout)
            failed = self.run_tool("show", f"{base}.png")
            self.assertEqual(failed.returncode, 1)
            self.assertRegex(failed.stderr, "^job: neither a job nor gravure data")


if __name__ == "__main__":
    unittest.main()

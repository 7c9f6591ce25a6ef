"""The virtual drum: where the beams of a machine burn, and every way in which that can differ from a job."""
import contextlib
import io
import os
import tempfile
import unittest
from unittest import mock

from standins.drum import __main__ as program
from standins.drum import drum, record
from standins.frontend import configuration
from standins.job import jobs, picture, qgf

PIXELS = 20
LINES = [bytes(255 * (pixel % (line + 2) == 0) for pixel in range(PIXELS)) for line in range(6)]


class Drum(unittest.TestCase):
    def setUp(self):
        self.folder = self.enterContext(tempfile.TemporaryDirectory())
        self.path = os.path.join(self.folder, "record")
        self.machine = configuration.load()

    def job(self, **parameters):
        gravure = qgf.Qgf(LINES, linesCMy=100.0)
        return jobs.Job([gravure], OffsetX=5000.0, CylinderRadius=PIXELS * 100 / 6.2831853, **parameters)

    def record(self, rotations, advance, spiral=True, end="DONE"):
        """Appends one engraving: (position in µm, {beam: pixels}) for each rotation."""
        events = [("PREP", (PIXELS, 2 * spiral, advance << 32), b"")]
        for position, beams in rotations:
            data = bytearray(8 * PIXELS)
            for beam, pixels in beams.items():
                data[beam::8] = pixels
            steps = position + self.machine["advanceOriginOffset"]
            events.append(("ROTA", (steps, 0, steps << 32, 0), data))
        with open(self.path, "ab") as out:
            for kind, values, data in events + [(end, (1,), b"")]:
                values = (*values, 0, 0, 0, 0, 0, 0)[:6]
                out.write(record.HEADER.pack(kind.encode(), len(data), 0, *values) + data)

    def differences(self, job):
        return list(drum.compare(record.passes(self.path), job, self.machine))

    def test_one_beam_and_what_can_go_wrong(self):
        right = [(5000 + 10 * number, {0: line}) for number, line in enumerate(LINES)]
        wrong_line = right[:2] + [(5020, {0: LINES[3]})] + right[3:]
        cases = (
            (right, "DONE", []),
            (right[:5], "STOP", ["stopped after 5 rotations", "nothing burnt at 5.055 mm"]),
            (right[:1] + right[2:], "DONE", ["nothing burnt at 5.015 mm"]),
            (right + [(5060, {0: LINES[0]})], "DONE", ["burnt without reason at 5.065 mm"]),
            (wrong_line, "DONE", ["at 5.025 mm 7 pixels differ, the first is 4: 0 in place of 255"]),
        )
        for rotations, end, expected in cases:
            with self.subTest(expected):
                self.record(rotations, 10, end=end)
                self.assertEqual(self.differences(self.job()), [f"pass 1: {text}" for text in expected])
                os.remove(self.path)

    def test_three_interleaved_beams(self):
        self.machine["beamDistance"] = 20.0
        rotations = []
        for turn in range(4):       # lines 3n and 3n + 2 wait for one rotation, 3n + 1 does not
            lines = {2: 3 * turn - 3, 1: 3 * turn - 1, 0: 3 * turn + 1}
            rotations.append((4970 + 30 * turn,
                              {beam: LINES[line] for beam, line in lines.items() if 0 <= line < 6}))
        self.record(rotations, 30)
        self.assertEqual(self.differences(self.job(MultiChannel=3)), [])

    def test_a_mirrored_area_and_lines_that_begin_elsewhere(self):
        job = self.job(OffsetY=500.0, AdvanceMode=1)
        job.add_area()
        job.add_area(positionX=1000.0, mirrorX=True)
        job.finish()
        turned = [line[-5:] + line[:-5] for line in LINES]
        self.record([(5000 + 10 * number, {0: line}) for number, line in enumerate(turned)], 10, spiral=False)
        self.record([(6060 - 10 * number, {0: line}) for number, line in enumerate(turned)], -10, spiral=False)
        self.assertEqual(self.differences(job), [])

    def test_sheared_lines(self):
        lines = [bytes((value,)) * 100 for value in (1, 2, 3)]
        for direction, third in ((1, b"\1" * 33 + b"\2" * 33 + b"\3" * 34),
                                 (-1, b"\3" * 34 + b"\2" * 33 + b"\1" * 33)):
            spread = list(drum.sheared(lines, mock.Mock(shear=2, direction=direction, variation=0, strip=8), 0))
            self.assertEqual(len(spread), 5)
            self.assertEqual(spread[2], third)

    def test_program_and_its_picture(self):
        job_path, picture_path = (os.path.join(self.folder, name) for name in ("demo.ruz", "drum.png"))
        self.job(NotInverse=True).finish().save(job_path)
        burnt = [bytes(255 - value for value in line) for line in LINES]
        self.record([(5000 + 10 * number, {0: line}) for number, line in enumerate(burnt)], 10)
        output = io.StringIO()
        with contextlib.redirect_stdout(output):
            status = program.main([self.path, job_path, "--picture", picture_path])
        self.assertEqual((status, output.getvalue()),
                         (0, "The drum is exactly as the job wants it: 6 rotations, every pixel right.\n"))
        self.assertEqual(picture.load(picture_path), picture.Picture.from_columns(LINES))


if __name__ == "__main__":
    unittest.main()

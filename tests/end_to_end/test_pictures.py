"""Whatever a job asks for, the drum receives exactly that."""
import glob
import os
import struct
import subprocess
import sys
import unittest

from plant import ORDERLY, Plant

from area_jobs import JOBS, PIXELS, REFUSED, WIDTH, build, noise
from standins.job import jobs
from standins.job.chart import chart
from standins.job.ruz import REPEAT_FILE

TWICE = {"TrackRepeat": 2, "TrackRepeatMode": REPEAT_FILE}
TILE_READER = os.path.join(os.path.dirname(os.path.abspath(__file__)), "..", "image", "storage", "read_tile_file.py")


def blank_before_a_picture(**parameters):
    """Two areas on blank data, in a job where 0 is laser off, and one with lines."""
    job = build(noise(-200), areas=({}, {"positionX": 2500.0}), **parameters)
    job.files.append(build(noise(10)).files[0])
    job.ruz.header.qgfCount = 2
    job.add_area(QGFNumber=2, positionX=5000.0)
    return job.finish()


class Pictures(unittest.TestCase):
    def test_the_debug_image_shows_the_lines_and_goes_with_a_stop(self):
        lines = noise(5, -100, 7, grey=True)
        with Plant(rpm=60, environment={"QL_FOTRAVO_DEBUG": "1"}) as plant:
            self.assertTrue(plant.engrave(build(lines, {"coding": 1})))
            (image,) = glob.glob(plant.path("tmp", "fotravo.debug", "*"))
            self.assertIn(image, plant.log())
            height = len(lines) + 1     # the first rotation only gets up to speed
            pixels = subprocess.check_output([sys.executable, TILE_READER, image, "0", "0", str(PIXELS), str(height)])
            rows = [bytes(255 - value for value in pixels[row * PIXELS:][:WIDTH]) for row in range(height)]
            self.assertEqual(rows[::-1], [bytes(WIDTH), *lines])
            plant.front_end.start_job(build(noise(3000)).stream())
            plant.wait_for_state("running")
            plant.front_end.stop()
            self.assertFalse(plant.finish())
            self.assertEqual((os.listdir(os.path.dirname(image)), plant.output()), ([], ""))

    def test_every_kind_of_job(self):
        cases = {**JOBS, **REFUSED, "Chart": (lambda: jobs.from_picture(chart(150, True), MultiChannel=2), {}),
                 "BlankBeforeAPicture": (blank_before_a_picture, {}),
                 "BlankSentForEachPass": (lambda: blank_before_a_picture(QGFMultiSend=True, **TWICE), {})}
        with Plant() as plant:
            for name, (make, changes) in cases.items():
                with self.subTest(name):
                    job, since, messages = make(), len(plant.passes()), len(plant.front_end.messages)
                    plant.configure(**changes)
                    self.assertEqual(plant.engrave(job), name not in REFUSED)
                    errors = plant.front_end.errors(messages)
                    if name in REFUSED:
                        self.assertEqual((len(errors), plant.passes()[since:]), (1, []))
                    else:
                        self.assertEqual((errors, plant.differences(job, since)), ([], []))
            self.assertEqual(plant.terminate(), ORDERLY)

    def test_a_last_skip_code_that_is_too_long(self):
        job = build(noise(5, -3), LayerCount=2, AlternateDirection=True)
        *pieces, last = job.stream()
        self.assertEqual(last, struct.pack(">i", -3))
        with Plant() as plant:
            plant.front_end.start_job([*pieces, struct.pack(">i", -1024)])
            self.assertTrue(plant.finish())
            self.assertEqual(plant.differences(job), [])

    def test_fewer_tracks_than_lines(self):
        with Plant() as plant:
            for again in (False, True):
                with self.subTest(QGFMultiSend=again):
                    job, since = build(noise(20), EngravingMode=1, QGFMultiSend=again, **TWICE), len(plant.passes())
                    job.ruz.header.tracksToEngrave = 10
                    self.assertTrue(plant.engrave(job))
                    self.assertEqual(plant.differences(build(noise(10), **TWICE), since), [])

    def test_the_first_head_has_the_first_shifts_in_both_directions(self):
        with Plant(changes={"shiftedTrackRepeatOffset": 600.0, "beamShift": [0.0, 30.0] + [0.0] * 6}) as plant:
            for backwards in (False, True):
                self.assertTrue(plant.engrave(build([b"\0\xff" + bytes(58)], ShiftedTrackRepeatMode=2,
                                                    MirrorX=backwards)))
                dots = {slot // 4: pixels.index(max(pixels)) for rotation in plant.passes()[-1].rotations
                        for slot, pixels in rotation.beams.items() if any(pixels)}
                self.assertEqual(dots, {0: 1, 1: 4})


if __name__ == "__main__":
    unittest.main()

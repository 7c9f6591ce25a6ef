"""A sender that stalls in the middle of a job, on a drum that doesn't wait."""
import itertools
import socket
import time
import unittest

from ftp_server import FTPServer
from plant import PATIENCE, Plant

from area_jobs import build, noise

HALF = 66       # rotations: just over half of the board's buffers


class Stalls(unittest.TestCase):
    """Ten rotations a second, so that half of the buffers last 6.5 s."""

    def setUp(self):
        self.plant = self.enterContext(Plant(speed=100, rpm=6, patient=False))
        self.front_end = self.plant.front_end

    def start(self, job):
        """Sends half of the buffers when the machine is ready; the rest comes when `late` is cleared."""
        self.late = True
        self.front_end.start_job(self.pieces(job))

    def is_ready(self):
        return self.front_end.focus_position and not self.front_end.tasks

    def pieces(self, job):
        for number, piece in enumerate(job.stream()):
            while number == 20 and not self.is_ready():
                yield 0.02
            while number == HALF + 2 and self.late:     # behind two headers
                yield 0.02
            yield piece

    def test_the_board_pauses_and_goes_on_by_itself(self):
        job = build(noise(2 * HALF + 4))
        self.start(job)
        self.plant.wait(lambda: "PAUS" in self.plant.events())
        self.assertEqual(self.front_end.state(), "running")
        self.late = False
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.plant.differences(job), [])
        self.assertEqual([kind for kind in self.plant.events() if kind in ("PAUS", "RESU", "UNDR")], ["PAUS", "RESU"])
        self.assertIn("paused shortly because not enough data", self.plant.log())
        self.assertIn("Resuming paused engraving", self.plant.log())

    def test_an_ftp_server_that_stalls(self):
        job = build(noise(HALF + 30))
        job.ruz.header.Description = "plant:/late.ruz"
        job.save(self.plant.path("projects", "late"))
        ends = list(itertools.accumulate(map(len, job.files[0].stream())))

        def stalls(sent):
            return sent > ends[20] and not self.is_ready() or sent > ends[HALF + 5] and self.late

        self.late = True
        with FTPServer(self.plant.path("projects"), stalls):
            self.front_end.start_uri("//127.0.0.1/late.ruz")
            self.plant.wait(lambda: "PAUS" in self.plant.events())
            self.late = False
            self.assertTrue(self.front_end.finish_job(PATIENCE))
        self.assertEqual(self.plant.differences(job), [])

    def test_a_job_that_the_operator_paused_waits_for_him(self):
        job = build(noise(HALF + 5))
        self.start(job)
        self.plant.wait(lambda: "PAUS" in self.plant.events())
        self.front_end.send("pauseEngraving")
        self.plant.wait_for_state("suspended")
        self.late = False
        self.front_end.wait(timeout=1)
        self.assertEqual((self.front_end.state(), "RESU" in self.plant.events()), ("suspended", False))
        self.front_end.send("resumeEngraving")
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.plant.differences(job), [])

    def test_a_sender_that_vanishes(self):
        self.start(build(noise(HALF + 5)))
        self.plant.wait_for_state("running")
        self.front_end.sender.connection.shutdown(socket.SHUT_WR)
        self.assertFalse(self.plant.finish())
        self.assertIn("STOP", self.plant.events())
        self.assertIn("Cannot read scan line", self.front_end.errors()[0])

    def test_an_emergency_stop_while_data_are_missing(self):
        self.start(build(noise(HALF + 5)))
        self.plant.wait_for_state("running")
        self.front_end.wait(timeout=0.5)        # the server waits for a line now
        began = time.monotonic()
        self.front_end.stop(emergency=True)
        self.plant.wait(lambda: self.plant.events()[-1] in ("STOP", "HALT"))
        self.assertLess(time.monotonic() - began, 1)
        self.assertFalse(self.plant.finish())


if __name__ == "__main__":
    unittest.main()

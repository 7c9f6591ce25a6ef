"""A sender that stalls in the middle of a job, on a drum that doesn't wait."""
import contextlib
import itertools
import socket
import threading
import time
import unittest

from ftp_server import FTPServer
from plant import PATIENCE, Plant

from area_jobs import build, noise
from standins.frontend.frontend import DATA_PORT

HALF = 66       # rotations: just over half of the board's buffers


class Stalling(unittest.TestCase):
    """Ten rotations a second, so that half of the buffers last 6.5 s."""

    simulated = False
    faults = "refuse:0x505:*2:0xC000"

    def setUp(self):
        self.plant = self.enterContext(Plant(speed=100, rpm=6, patient=False, simulated=self.simulated,
                                             environment={"EMULATED_BOARD_FAULTS": self.faults}))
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

    def check_that_the_board_pauses_and_goes_on(self):
        job = build(noise(2 * HALF + 4))
        self.start(job)
        self.plant.wait(lambda: {"PAUS", "UNDR"} & set(self.plant.events()))
        for _ in range(6):      # the board refuses every other one, and says so when it is asked for its buffers
            self.front_end.send("moveFocus", delta=0.0, slow=False)
            self.front_end.wait(timeout=0.1)
        self.assertEqual(self.front_end.state(), "running")
        self.late = False
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.plant.differences(job), [])
        self.assertEqual([kind for kind in self.plant.events() if kind in ("PAUS", "RESU", "UNDR")], ["PAUS", "RESU"])
        self.assertIn("paused shortly because not enough data", self.plant.log())
        self.assertIn("Resuming paused engraving", self.plant.log())


class StallsOfTheSimulator(Stalling):
    simulated = True

    def test_the_board_pauses_and_goes_on_by_itself(self):
        self.check_that_the_board_pauses_and_goes_on()


class Stalls(Stalling):
    def test_the_board_pauses_and_goes_on_by_itself(self):
        self.check_that_the_board_pauses_and_goes_on()
        self.assertIn("FocusMove failed", self.plant.log())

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
        began = self.plant.clock()
        self.front_end.stop(emergency=True)
        self.plant.wait(lambda: self.plant.events()[-1] in ("STOP", "HALT"))
        self.assertLess(self.plant.clock() - began, 1)
        self.assertFalse(self.plant.finish())
        # The board would have refused one more buffer.
        self.assertEqual(self.front_end.errors(), ["Canceling engraving...", "Engraving part failed"])


class StallsOfABoardThatDoesNotShowItsPause(Stalling):
    faults = "answer:0x311:*1:2"

    def test_it_is_not_called_suspended(self):
        job = build(noise(2 * HALF + 4))
        self.start(job)
        self.plant.wait_for_message("paused shortly")
        self.front_end.send("pauseEngraving")
        self.plant.wait(lambda: self.front_end.state() == "suspended" or "has not paused" in self.plant.log())
        self.assertNotEqual(self.front_end.state(), "suspended")
        self.late = False
        self.assertTrue(self.plant.finish())        # nor was it resumed before its data had come
        self.assertEqual(self.plant.differences(job), [])


class Trickles(unittest.TestCase):
    """One byte every 2 ms of a line that takes minutes so: a stop is served long before its end."""

    def setUp(self):
        self.plant = self.enterContext(Plant())
        self.job = build(noise(2, width=60000, grey=True), {"coding": 1})
        self.job.ruz.header.Description = "plant:/slow.ruz"
        self.sent = 0

    def check_the_stop(self):
        def stopped():
            events = self.plant.events()
            return "STOP" in events[events.index("PREP"):]
        self.plant.wait(lambda: "PREP" in self.plant.events())
        begun = self.sent
        self.plant.wait(lambda: self.sent > begun + 100)
        self.plant.front_end.stop(emergency=True)
        asked = self.plant.clock()
        self.plant.wait(lambda: stopped() or self.plant.clock() > asked + 1)
        self.assertTrue(stopped())

    def test_a_sender(self):
        data, ended = b"".join(self.job.stream()), threading.Event()

        def trickle():
            with socket.create_connection(("localhost", DATA_PORT)) as sender, contextlib.suppress(OSError):
                sender.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
                self.sent = 2100        # the two headers, and the beginning of a line
                sender.sendall(data[:self.sent])
                while not ended.wait(0.002):
                    self.sent += sender.send(data[self.sent:self.sent + 1])
        thread = threading.Thread(target=trickle)
        thread.start()
        self.addCleanup(thread.join)
        self.addCleanup(ended.set)
        self.check_the_stop()

    def test_an_ftp_server(self):
        def trickle(sent):
            self.sent = sent
            if sent > 1100:
                time.sleep(0.002)
        self.job.save(self.plant.path("projects", "slow"))
        with FTPServer(self.plant.path("projects"), trickle, portion=1):
            self.plant.front_end.start_uri("//127.0.0.1/slow.ruz")
            self.check_the_stop()


if __name__ == "__main__":
    unittest.main()

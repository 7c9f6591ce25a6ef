"""What comes from the network and is no job and no request: told in a message, and nothing else happens."""
import contextlib
import random
import re
import socket
import struct
import time
import unittest

from plant import ORDERLY, PATIENCE, Plant

from area_jobs import build, noise
from standins.frontend.frontend import DATA_PORT, PORT
from standins.frontend.requests import frame

JOB = b"".join(build(noise(20)).stream())
RUZ = 1024                                      # bytes of its job file


def changed(at, number, data=JOB):
    """The job with another whole number at a position."""
    return data[:at] + struct.pack(">i", number) + data[at + 4:]


# name: (bytes that are sent before the connection ends, what the server says of them)
NO_JOBS = {
    "RandomBytes": (random.Random(1).randbytes(100_000), "cannot open file"),
    "PartOfAHeader": (JOB[:700], "dropped after 700 bytes"),
    "HeaderOnly": (JOB[:RUZ], "Cannot open QGF file"),
    "NewVersion": (changed(4, 99), "cannot open file"),
    "TooManyFiles": (changed(8, 1 << 30), "cannot open file"),
    "NoFile": (changed(8, 0), "has no QGF file"),
    "TooManyAreas": (changed(353, 1 << 30, changed(357, RUZ)), "cannot open file"),
    "OtherData": (JOB[:RUZ] + bytes(4096), "Cannot open QGF file"),
    "EndlessLines": (changed(RUZ + 8, 0x7FFFFFFF), "Cannot open QGF file"),
    "NoLines": (changed(RUZ + 8, -5), "Cannot open QGF file"),
    "WideLines": (changed(RUZ + 12, 0x7FFFFFFF), "Cannot open QGF file"),
    "OversizedLine": (changed(2 * RUZ + 4, 0x7FFFFFF0), "Cannot read scan line"),
    "Truncated": (JOB[:-100], "Cannot read scan line"),
}
CUT_OFF_LATE = ("OversizedLine", "Truncated")   # the machine prepares itself meanwhile
NO_REQUESTS = {
    "RandomBytes": random.Random(2).randbytes(10_000),
    "AbsurdLength": struct.pack(">I", 0xFFFFFFF0) + b"pauseEngraving",
    "NoText": struct.pack(">I", 0),
    "Nonsense": struct.pack(">I", 20) + b"stopAdvance e=Q1\0\xff =",
    "NestedArrays": struct.pack(">I", 300_016) + b"calibrate toCal=" + b"A1 " * 100_000,
    "HugeText": frame("startEngraving", {"ruzURI": "//" + "x" * 1_000_000}),
    "WrongTypes": frame("calibrate", {"toCalibrate": 1.0}) + frame("moveAdvance", {"delta": "far", "slow": 0.0}),
    "Unknown": frame("selfDestruct", {}) * 100,
    "AbsurdMoves": b"".join(frame("setAdvancePosition", {"position": position}) for position in (-1e9, 1e300)),
}


class Intruders(unittest.TestCase):
    def setUp(self):
        self.plant = self.enterContext(Plant(rpm=60))

    def check_the_next_job(self):
        job = build(noise(20))
        self.assertTrue(self.plant.engrave(job))
        self.assertEqual(self.plant.differences(job, -1), [])
        self.assertEqual(self.plant.terminate(), ORDERLY)

    def connect(self, port, data):
        connection = self.enterContext(socket.create_connection(("localhost", port)))
        with contextlib.suppress(OSError):      # the server may refuse the rest
            connection.sendall(data)
        return connection

    def test_data_that_are_no_job(self):
        for data in (b"", b"", JOB[:100]):      # they stay, and say no more
            self.connect(DATA_PORT, data)
        front_end, events = self.plant.front_end, self.plant.events()
        for name, (data, text) in NO_JOBS.items():
            with self.subTest(name):
                since = len(front_end.messages)
                self.connect(DATA_PORT, data).close()
                self.plant.wait(lambda: any(text in message for _, message in front_end.messages[since:]))
                self.plant.wait_for_state("idle", "error")
                if name in CUT_OFF_LATE:
                    self.assertNotIn("STRT", self.plant.events())
                else:
                    self.assertEqual((self.plant.events(), front_end.started, front_end.signals), (events, 0, {}))
        self.check_the_next_job()

    def test_requests_that_are_none(self):
        front_end = self.plant.front_end
        events = self.plant.events()
        front_end.close()
        for name, data in NO_REQUESTS.items():
            with self.subTest(name):
                since = len(self.plant.log())
                self.connect(PORT, data).close()
                deadline = time.monotonic() + PATIENCE
                refusal = re.compile("(?i)cannot|unknown|missing|illegal|failed|error")
                while not refusal.search(self.plant.log(), since) and time.monotonic() < deadline:
                    time.sleep(0.01)
                self.assertLess(time.monotonic(), deadline)
        self.plant.replace_front_end()
        self.assertEqual(self.plant.events(), events)
        self.check_the_next_job()

    def test_a_flood_of_requests_during_a_job(self):
        front_end, job, progress = self.plant.front_end, build(noise(400)), set()
        front_end.start_job(job.stream())
        self.plant.wait_for_state("running")
        front_end.connection.sendall(frame("selfDestruct", {}) * 5000)
        front_end.listener = lambda *_: progress.add(front_end.status["engravingAreaDonePercent"])
        self.assertTrue(self.plant.finish())
        self.assertGreater(len(progress), 10)
        self.assertEqual(self.plant.differences(job), [])
        self.check_the_next_job()


if __name__ == "__main__":
    unittest.main()

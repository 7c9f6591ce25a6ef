"""Whatever happens in whatever order, the machine comes to rest, and the next job is exact.

SEED and RUNS in the environment choose other sequences, and more of them.
"""
import contextlib
import os
import random
import socket
import unittest

from plant import AT_REST, ORDERLY, Plant

from area_jobs import JOBS, build, noise
from standins.frontend.frontend import DATA_PORT

SEED, RUNS = int(os.environ.get("SEED", 1)), int(os.environ.get("RUNS", 2))
STEPS = 150


class Chance:
    """Operators and senders without a plan."""

    def __init__(self, plant, seed):
        self.plant, self.random, self.senders = plant, random.Random(seed), []
        self.done = []

    def step(self):
        action = self.random.choice((self.request, self.request, self.request, self.job, self.hang_up, self.tasks))
        with contextlib.suppress(BlockingIOError):
            action()
        self.plant.front_end.wait(timeout=self.random.choice((0, 0.01, 0.05, 0.2)))

    def request(self):
        chance = self.random.random
        name, parameters = self.random.choice((
            ("pauseEngraving", {"external": chance() < 0.5}), ("resumeEngraving", {}), ("resumeEngraving", {}),
            ("stopEngraving", {"emergency": chance() < 0.5}), ("calibrate", {"toCalibrate": "[ADVANCE,FOCUS]"}),
            ("setLaserBeamsDirect", {"levels": [chance() for _ in range(self.random.randrange(10))]}),
            ("endLaserBeamsDirectMode", {}), ("moveAdvance", {"delta": 5000 * chance() - 1000, "slow": False}),
            ("stopFocus", {"emergency": chance() < 0.5})))
        self.done.append(name)
        self.plant.front_end.send(name, **parameters)

    def job(self):
        name = self.random.choice(sorted(JOBS))
        data = b"".join(JOBS[name][0]().stream())
        if self.random.random() < 0.2:
            data = data[:self.random.randrange(len(data))]
        self.done.append(f"{len(data)} bytes of {name}")
        self.senders.append(socket.create_connection(("localhost", DATA_PORT)))
        self.senders[-1].setblocking(False)
        self.senders[-1].send(data)

    def hang_up(self):
        if self.senders:
            self.senders.pop(self.random.randrange(len(self.senders))).close()
        elif self.random.random() < 0.3:
            self.done.append("another front-end")
            self.plant.replace_front_end()

    def tasks(self):
        front_end = self.plant.front_end
        kind = {self.random.choice(sorted(front_end.TASKS))}
        front_end.hold, front_end.refuse = self.random.choice(((set(), set()), (kind, set()), (set(), kind)))
        self.done.append(f"holds {front_end.hold}, refuses {front_end.refuse}")

    def come_to_rest(self):
        front_end = self.plant.front_end
        front_end.hold = front_end.refuse = set()
        for sender in self.senders:
            sender.close()
        while True:     # one job after the other that still waits
            for request in ("stopEngraving", "endLaserBeamsDirectMode", "stopAdvance", "stopFocus"):
                front_end.send(request)
            self.plant.wait_for_state(*AT_REST)
            if not front_end.wait(lambda: front_end.state() not in AT_REST, 0.5):
                return


class Operation(unittest.TestCase):
    def test_at_random(self):
        for seed in range(SEED, SEED + RUNS):
            with self.subTest(seed), Plant(rpm=(6, 60, 600)[seed % 3], patient=seed % 2 > 0) as plant:
                chance = Chance(plant, seed)
                for _ in range(STEPS):
                    chance.step()
                chance.come_to_rest()
                self.assertEqual(plant.beams(), [])
                self.assertTrue(plant.front_end.calibrate(), chance.done)
                job, since = build(noise(20)), len(plant.passes())
                self.assertTrue(plant.engrave(job), chance.done)
                self.assertEqual(plant.differences(job, since), [])
                self.assertEqual(plant.terminate(), ORDERLY)


if __name__ == "__main__":
    unittest.main()

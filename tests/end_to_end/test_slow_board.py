"""A board that takes its time with every command, and an operator without a plan.

SEED and RUNS in the environment choose other sequences, and more of them.
"""
import os
import random
import time
import unittest

from plant import Plant

from area_jobs import build, noise
from standins.drum import record

SEED, RUNS = int(os.environ.get("SEED", 1)), int(os.environ.get("RUNS", 1))
JOBS = 15       # in a run


class SlowBoard(unittest.TestCase):
    def watch(self, front_end):
        self.front_end = front_end
        self.stands_since = None        # number of events
        front_end.listener = self.listen
        self.send, front_end.send = front_end.send, self.send_and_watch

    def listen(self, name, _):
        if name == "pauseEngraving":
            self.stands_since = len(self.plant.events())

    def send_and_watch(self, name, /, **parameters):
        if name == "setTaskStatus" and parameters["id"].startswith("resumeEngraving"):
            self.check_that_it_stood()
        self.send(name, **parameters)

    def check_that_it_stood(self):
        if self.stands_since is not None:
            self.assertNotIn("ROTA", self.plant.events()[self.stands_since:], self.done)
            self.stands_since = None

    def move(self):
        drive, most = self.random.choice((("Advance", 40000.0), ("Focus", 20000.0)))
        self.front_end.send(f"move{drive}", delta=self.random.uniform(0, most), slow=self.random.random() < 0.3)

    def step(self):
        action = self.random.choice(("pauseEngraving", "resumeEngraving", "resumeEngraving", "move", "wait"))
        self.done.append(action)
        if action == "move":
            for _ in range(self.random.randrange(1, 4)):
                self.move()
        elif action != "wait":
            self.front_end.send(action)

    def engrave(self):
        """Under random requests; one half of the jobs is ended early."""
        ends, passes = len(self.front_end.results), len(self.plant.passes())
        job = build(noise(self.random.randrange(5, 200)), areas=({}, {"positionX": 3000.0})[:self.random.randrange(3)],
                    ReturnMode=self.random.randrange(4))
        emergency = self.random.choice((None, None, False, True))
        stop_at = time.monotonic() + self.random.uniform(0, 3)
        self.done, stopped = [emergency], None
        self.front_end.start_job(job.stream())
        while len(self.front_end.results) == ends and stopped is None:
            self.step()
            if emergency is not None and time.monotonic() > stop_at:
                stopped = self.stop(emergency)
            self.front_end.wait(lambda: len(self.front_end.results) > ends, self.random.choice((0, 0.01, 0.05, 0.2)))
        if self.plant.finish() or stopped is None:
            self.assertTrue(self.front_end.results[-1], self.done)
            self.assertEqual(self.plant.differences(job, passes), [], self.done)
        if stopped is not None:
            self.check_the_stop(stopped, emergency)

    def stop(self, emergency):
        """In the middle of a move. Gives the number of events before it."""
        since = len(self.plant.events())
        self.move()
        self.front_end.stop(emergency)
        return since

    def check_the_stop(self, since, emergency):
        def events():
            return list(record.events(self.plant.record))[since:]

        def drives_stopped():
            last = {event.values[0]: event.kind for event in events()
                    if event.kind in ("MOVE", "REFR", "HALT", "RSET")}
            return len(last) == 2 and set(last.values()) <= {"HALT", "RSET"}

        self.front_end.wait(timeout=0.3)        # in which the moves begin that were on their way
        if emergency:
            self.plant.wait(drives_stopped)
        kinds = [event.kind for event in events()]
        stop = kinds.index("STOP") if "STOP" in kinds else 0    # nothing runs before the beginning or behind the end
        self.assertFalse({"STRT", "RESU", "JUMP", "ROTA"} & set(kinds[stop:]), self.done)

    def test_at_random(self):
        for seed in range(SEED, SEED + RUNS):
            self.random = random.Random(seed)
            with (self.subTest(seed), Plant(speed=100, rpm=60, patient=seed % 2 > 0,    # a hundred rotations a second
                                            environment={"EMULATED_BOARD_LATE": str(seed)}) as self.plant):
                self.watch(self.plant.front_end)
                for _ in range(JOBS):
                    self.engrave()
                    self.check_that_it_stood()
                    self.check_the_stop(self.stop(emergency=True), emergency=True)      # at rest, too


if __name__ == "__main__":
    unittest.main()

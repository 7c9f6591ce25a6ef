"""Many small jobs in a row leave nothing behind. JOBS sets their number; try 1000 with the release build."""
import os
import re
import unittest

from plant import ORDERLY, Plant

from area_jobs import build, noise

JOBS = int(os.environ.get("JOBS", 60))


class Endurance(unittest.TestCase):
    def measure(self):
        """Resident memory in kB and open files."""
        process = f"/proc/{self.plant.process.pid}"
        with open(f"{process}/status", encoding="ascii") as status:
            memory = int(re.search(r"VmRSS:\s+(\d+)", status.read())[1])
        return memory, len(os.listdir(f"{process}/fd"))

    def test_memory_and_files_stay_flat(self):
        # Freed memory that the sanitizer keeps for a while would look like a leak.
        self.plant = self.enterContext(Plant(speed=10000, simulated=True,
                                             environment={"ASAN_OPTIONS": "quarantine_size_mb=1"}))
        jobs = [build(noise(5)), build(noise(5), areas=({}, {"imageMirrorX": True}), MultiChannel=2),
                build(noise(5), areas=(None,))]     # the last one is refused
        measures = []
        for number in range(JOBS):
            self.assertEqual(self.plant.engrave(jobs[number % 3]), number % 3 < 2)
            if number % (JOBS // 4) == JOBS // 4 - 1:
                measures.append(self.measure())
        first, last = measures[0], measures[-1]
        self.assertEqual(first[1], last[1])
        self.assertLess(last[0], first[0] * 1.1, measures)
        self.assertEqual(self.plant.terminate(), ORDERLY)


if __name__ == "__main__":
    unittest.main()

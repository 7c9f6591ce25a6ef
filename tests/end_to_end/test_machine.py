"""What the machine does around the picture: focus, pauses between areas, the exhauster, calibration."""
import unittest

from plant import ORDERLY, Plant

from area_jobs import build, noise
from standins.drum import record
from standins.job.ruz import BLOCK

LINES = 300
WIDTH = LINES * 10.0        # µm
FOCUS = 1                   # the drive's number in the record


class Machine(unittest.TestCase):
    def start_plant(self, **options):
        self.plant = self.enterContext(Plant(**options))
        self.front_end = self.plant.front_end
        self.requests = []
        self.front_end.listener = lambda *request: self.requests.append(request)

    def tasks(self, kind):
        return [parameters for name, parameters in self.requests if name == kind]

    def test_the_focus_follows_a_crowned_cylinder(self):
        self.start_plant(rpm=6, buffers=8)      # so few that the drum waits for a busy server
        for delta in (60.0, -60.0):
            with self.subTest(delta):
                job = build(noise(LINES), areas=({},), CrowningRadiusDelta=delta)
                events = len(self.plant.events())
                self.assertTrue(self.plant.engrave(job))
                self.assertEqual(self.plant.differences(job, -1), [])
                machine, header, offsets, place = self.front_end.values, job.ruz.header, [], None
                for event in list(record.events(self.plant.record))[events:]:
                    if event.kind == "ROTA":
                        place = (event.values[0] - machine["advanceOriginOffset"] - header.OffsetX) / WIDTH
                    elif event.kind == "MOVE" and event.values[0] == FOCUS and event.values[3] and place is not None:
                        focus = (event.values[2] - machine["focusOriginOffset"]) * machine["focusStepSize"]
                        offsets.append(machine["focusDistance"] - header.CylinderRadius - focus)
                        self.assertAlmostEqual(offsets[-1], delta * (1 - (2 * place - 1) ** 2), delta=10)
                self.assertGreater(len(offsets), 12)
                # The drive doesn't move for less than a step, and stops at whole ones.
                self.assertAlmostEqual(max(offsets, key=abs), delta, delta=1.5 * machine["focusStepSize"])

    def test_pauses_that_the_job_asks_for(self):
        self.start_plant(rpm=6)
        job = build(noise(20), areas=({"interruptMode": 1}, {"positionX": 500.0},
                                      {"positionX": 1000.0, "interruptMode": 2}), InterruptAfterTrack=30)
        self.front_end.start_job(job.stream())
        for passes in (1, 2, 2):
            self.plant.wait_for_state("suspended")
            self.front_end.wait(timeout=0.2)
            self.assertEqual((self.front_end.state(), len(self.plant.passes())), ("suspended", passes))
            self.front_end.send("resumeEngraving")
            self.plant.wait(lambda: self.front_end.state() != "suspended")
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.plant.differences(job), [])

    def test_a_resumed_area_turns_as_fast_as_before(self):
        self.start_plant()
        job = build(noise(5), areas=({"rotationSpeedDelta": -200.0, "interruptMode": 1}, {"interruptMode": 1}))
        self.front_end.start_job(job.stream())
        for _ in job.ruz.areas:
            self.plant.wait_for_state("suspended")
            self.front_end.send("resumeEngraving")
            self.plant.wait(lambda: self.front_end.state() != "suspended")
        self.assertTrue(self.plant.finish())
        for task in ("prepareEngraving", "resumeEngraving"):
            self.assertEqual([parameters["rotations"] for parameters in self.tasks(task)], [400.0, 600.0])

    def test_a_pause_in_the_last_rotation_of_an_area(self):
        """An area has eleven tracks, the first one to get up to speed."""
        for simulated in (False, True):
            with self.subTest(simulated=simulated), Plant(speed=100, rpm=6, simulated=simulated) as plant:
                names = []
                plant.front_end.listener = lambda name, _: names.append(name)
                for track, areas in ((10, 1), (11, 1), (21, 2), (22, 2)):
                    job = build(noise(10), areas=({}, {"positionX": 500.0}), InterruptAfterTrack=track)
                    since = len(plant.passes())
                    names.clear()
                    plant.front_end.start_job(job.stream())
                    plant.wait(lambda: plant.front_end.state() == "suspended" or "followUpEngraving" in names)
                    plant.front_end.send("moveAdvance", delta=90000.0, slow=False)      # the board moves it back
                    plant.front_end.wait(timeout=0.3)
                    self.assertEqual((plant.front_end.state(), names.count("prepareEngraving"),
                                      "followUpEngraving" in names), ("suspended", areas, False), track)
                    plant.front_end.send("resumeEngraving")
                    self.assertTrue(plant.finish())
                    self.assertEqual((plant.front_end.errors(), plant.differences(job, since)), ([], []))

    def test_a_reference_run_in_a_pause_in_the_last_rotation_of_an_area(self):
        self.start_plant(speed=10)
        self.front_end.start_job((job := build(noise(10), areas=({}, {"positionX": 500.0}),
                                               InterruptAfterTrack=10)).stream())
        self.plant.wait_for_state("suspended")
        self.front_end.send("moveAdvance", delta=20000.0, slow=False)
        self.plant.wait(lambda: self.front_end.status["advancePositionSteps"] > 20000
                        and self.front_end.status["advanceStatus"] == "idle")
        self.front_end.send("calibrate", toCalibrate="[ADVANCE]")
        self.front_end.send("resumeEngraving")
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.plant.differences(job), [])

    def test_a_pause_while_the_next_area_is_waited_for(self):
        self.start_plant()
        job = build(noise(5), areas=({}, {"positionX": 500.0}), QGFMultiSend=True)
        pieces, late = list(job.stream()), [True]

        def send():
            yield from pieces[:7]       # the job file, and the first area's header and lines
            while late:
                yield 0.02
            yield from pieces[7:]
        self.front_end.start_job(send())
        self.plant.wait_for_message("Engraving part finished")
        self.front_end.send("pauseEngraving")
        self.plant.wait_for_state("suspended")
        late.clear()
        self.front_end.wait(timeout=0.5)
        self.assertEqual((self.front_end.state(), len(self.tasks("prepareEngraving"))), ("suspended", 1))
        self.front_end.send("resumeEngraving")
        self.assertTrue(self.plant.finish())
        self.assertEqual((self.front_end.errors(), self.plant.differences(job)), ([], []))

    def test_the_exhauster_is_cleaned_before_the_next_area_starts(self):
        self.start_plant()
        areas = [{"positionX": 500.0 * number, "cleanExhauster": number != 1} for number in range(4)]
        for changes, cleanings in (({"cleanExhausterTimeout": 1000}, 3),
                                   ({"cleanExhausterTimeout": 1000, "alwaysCleanExhauster": "yes"}, 4),
                                   ({"cleanExhausterTimeout": 1000, "minCleanExhausterTimeLag": 600000}, 1),
                                   ({}, 0)):
            with self.subTest(changes):
                job, since = build(noise(5), areas=areas), len(self.plant.passes())
                self.requests.clear()
                self.plant.configure(**changes)
                self.front_end.hold = {"cleanExhauster"}
                self.front_end.start_job(job.stream())
                if cleanings:
                    self.plant.wait(lambda: self.tasks("cleanExhauster"))
                    self.front_end.wait(timeout=0.3)
                    self.assertEqual(len(self.plant.passes()) - since, 1)
                self.front_end.hold = set()
                self.assertTrue(self.plant.finish())
                self.assertEqual(len(self.tasks("cleanExhauster")), cleanings)
                self.assertEqual(self.plant.differences(job, since), [])

    def test_a_clock_that_is_set(self):
        """A day on while the advance looks for its origin, or back between two areas."""
        with Plant(speed=1, environment={"EMULATED_BOARD_FAULTS": "clock:0x504:1:86400"}):
            pass        # it was calibrated
        self.start_plant(environment={"EMULATED_BOARD_FAULTS": "clock:0x302:2:-86400"})
        job = build(noise(5), areas=[{"positionX": 500.0 * number, "cleanExhauster": True} for number in range(3)])
        for lag, cleanings in ((1, 3), (2**31 - 1, 1)):     # ms; longer than the computer has run
            self.requests.clear()
            self.plant.configure(cleanExhausterTimeout=1000, minCleanExhausterTimeLag=lag)
            self.assertTrue(self.plant.engrave(job))
            self.assertEqual(len(self.tasks("cleanExhauster")), cleanings)

    def test_a_task_that_fails_ends_the_job(self):
        self.start_plant(rpm=60)
        job = build(noise(200), areas=({"cleanExhauster": True}, {"positionX": 2500.0}))
        for task in ("prepareEngraving", "pauseEngraving", "resumeEngraving", "cleanExhauster", "followUpEngraving"):
            with self.subTest(task):
                self.plant.configure(cleanExhausterTimeout=1000)
                self.front_end.refuse = {task}
                self.front_end.start_job(job.stream())
                if task in ("pauseEngraving", "resumeEngraving"):
                    self.plant.wait_for_state("running")
                    self.front_end.send("pauseEngraving")
                if task == "resumeEngraving":
                    self.plant.wait_for_state("suspended")
                    self.front_end.send("resumeEngraving")
                self.assertFalse(self.plant.finish())
                self.assertTrue(self.front_end.signals["55_SIGNAL_TOWER_RED"])
                self.assertEqual(self.front_end.state(), "error")
        self.front_end.refuse = set()
        self.assertTrue(self.plant.engrave(job))
        self.assertFalse(self.front_end.signals["55_SIGNAL_TOWER_RED"])

    def test_the_advance_returns_where_the_job_wants_it(self):
        self.start_plant()
        for mode, advance in ((0, 5060), (1, 5000), (2, 0), (3, 1234)):
            with self.subTest(mode):
                self.front_end.send("setAdvancePosition", position=1234.0)
                self.plant.wait(lambda: self.front_end.status["advancePositionSteps"] == 1234)
                job = build(noise(6), areas=({"positionX": 500.0}, {}), ReturnMode=mode, AdvanceMode=BLOCK)
                halts = self.plant.events().count("HALT")
                self.assertTrue(self.plant.engrave(job))
                self.assertEqual(self.plant.events().count("HALT") - halts, int(mode != 0))     # only for the return
                self.assertEqual(self.front_end.status["advancePositionSteps"], advance)

    def test_calibration(self):
        self.start_plant(calibrated=False, environment={"EMULATED_BOARD_FAULTS": "stuck:advance:2:0"})
        self.plant.wait_for_state("initializing")
        self.front_end.start_job(build(noise(5)).stream())
        self.plant.wait(lambda: self.front_end.sender.ended)
        self.assertEqual((self.plant.passes(), len(self.front_end.errors())), ([], 1))
        self.assertTrue(self.front_end.calibrate())
        self.assertIn(("D", "VINI0 active after advance calibration. Trying again (try 3)..."), self.front_end.messages)
        self.assertNotIn(("D", "VINI0 active after advance calibration. Trying again (try 4)..."),
                         self.front_end.messages)
        self.assertEqual(self.front_end.status["advancePositionSteps"], 0)
        self.front_end.send("calibrate", toCalibrate="[ROLLER]")
        self.plant.wait_for_message("Cannot calibrate roller drive")
        self.front_end.send("calibrate", toCalibrate="[WHEEL]")
        self.plant.wait_for_message("unknown drive enum set: [WHEEL]")
        self.assertEqual(self.plant.terminate(), ORDERLY)


if __name__ == "__main__":
    unittest.main()

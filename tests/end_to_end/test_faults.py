"""Stops and failures that come at the worst moment."""
import os
import signal
import socket
import time
import unittest

from plant import PATIENCE, Plant

from area_jobs import build, noise
from standins.drum import record
from standins.frontend.frontend import DATA_PORT
from standins.job.ruz import REPEAT_FILE


class Faults(unittest.TestCase):
    def start_plant(self, fault="", **options):
        self.plant = self.enterContext(Plant(environment={"EMULATED_BOARD_FAULTS": fault}, **options))
        self.front_end = self.plant.front_end
        self.requests = []
        self.front_end.listener = lambda name, parameters: self.requests.append((name, parameters))

    def test_an_emergency_stop_just_before_the_machine_is_prepared(self):
        self.start_plant("delay:0x302:1:300")

        def stop(name, _):
            self.requests.append(name)
            if name == "logEngravingStart":
                self.front_end.send("stopEngraving", emergency=True)
        self.front_end.listener = stop
        self.assertFalse(self.plant.engrave(build(noise(20))))
        self.assertIn("followUpEngraving", self.requests)
        self.assertNotIn("prepareEngraving", self.requests)

    def test_an_emergency_stop_while_a_drive_looks_for_its_origin(self):
        self.start_plant(speed=10)

        def calibrate(name, _):
            if name == "prepareEngraving":
                self.front_end.send("calibrate", toCalibrate="[FOCUS]")
                self.front_end.send("stopEngraving", emergency=True)
        self.front_end.listener = calibrate
        self.assertFalse(self.plant.engrave(build(noise(20))))
        self.plant.wait_for_message("Focus calibration failed")

    def names(self):
        return [name for name, _ in self.requests]

    def start(self, job):
        self.front_end.start_job(job.stream())
        self.plant.wait_for_state("running")

    def test_no_waiting_job_starts_after_an_emergency(self):
        self.start_plant(rpm=6)
        data = b"".join(build(noise(5)).stream())
        for name, emergency in {
                "stop": lambda: self.front_end.stop(emergency=True),
                "drive error": lambda: self.front_end.send("moveFocus", delta=-400000.0, slow=False)}.items():
            with self.subTest(name):
                self.requests.clear()
                self.front_end.messages.clear()
                collected = self.enterContext(socket.create_connection(("localhost", DATA_PORT), PATIENCE))
                collected.sendall(data[:100])
                self.start(build(noise(3000)))
                collected.sendall(data[100:])
                self.enterContext(socket.create_connection(("localhost", DATA_PORT))).sendall(data)
                emergency()
                self.assertFalse(self.plant.finish())
                self.front_end.wait(timeout=0.5)
                self.assertEqual(self.names().count("logEngravingStart"), 1)
                self.assertEqual([kind for kind, text in self.front_end.messages if "Waiting job" in text], ["W", "W"])
                self.assertTrue(self.front_end.signals["55_SIGNAL_TOWER_RED"])
                self.assertIn(self.plant.events()[-1], ("STOP", "HALT"))
                follow_up = dict(self.requests)["followUpEngraving"]
                self.assertFalse(follow_up["returnAdvance"] or follow_up["returnFocus"])
                self.assertTrue(self.front_end.calibrate())
                self.assertTrue(self.plant.engrave(build(noise(5))))        # who comes later is served

    def test_jogs_of_a_busy_drive_while_a_job_runs(self):
        jogs = range(2, 6)      # behind the move to the origin
        self.start_plant("delay:0x505:2:3 " + " ".join(f"refuse:0x505:{jog}:0xC000" for jog in jogs), rpm=60)
        self.start(job := build(noise(200)))
        for _ in jogs:
            self.front_end.send("moveFocus", delta=5.0, slow=False)
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.front_end.errors(),
                         ["TarvBox 0: TarvBox command FocusMove failed (focus busy)!"] * len(jogs))
        self.assertEqual(self.plant.differences(job), [])

    def test_a_jog_just_behind_a_reference_run(self):
        # A jog that comes too late for the first run stands behind its repetition.
        self.start_plant("stuck:advance:1:0 delay:0x605:1:300", speed=100, calibrated=False)
        self.front_end.send("calibrate", toCalibrate="[ADVANCE,FOCUS]")
        self.front_end.send("moveAdvance", delta=7e6, slow=False)
        self.plant.wait_for_message("Advance calibration failed")
        self.front_end.send("stopAdvance")
        self.plant.wait(self.front_end.calibrated)
        self.assertTrue(self.plant.engrave(job := build(noise(20))))
        self.assertEqual(self.plant.differences(job), [])

    def test_a_pause_or_a_resume_that_the_board_refuses(self):
        self.start_plant("refuse:0x30F:1:0x9000 refuse:0x310:1:0x9000", rpm=6)
        self.start(job := build(noise(500)))
        self.front_end.send("pauseEngraving")
        self.plant.wait_for_message("PlotStopAndInspect failed")
        self.front_end.wait(timeout=0.2)
        self.assertEqual((self.front_end.state(), "pauseEngraving" in self.names()), ("running", False))
        self.front_end.send("pauseEngraving")
        self.plant.wait_for_state("suspended")
        self.front_end.send("resumeEngraving")
        self.plant.wait_for_message("PlotContinue failed")
        self.front_end.wait(timeout=0.2)
        self.assertEqual(self.front_end.state(), "suspended")
        self.front_end.send("resumeEngraving")
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.plant.differences(job), [])

    def test_a_board_that_takes_a_pause_and_does_not_show_it(self):
        self.start_plant("answer:0x311:*1:2", rpm=6)
        self.start(job := build(noise(200)))
        self.front_end.send("pauseEngraving")
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.front_end.errors(), ["The TarvBox has not paused the engraving (plot state = 2)"])
        self.assertNotIn("pauseEngraving", self.names())
        self.assertEqual(self.plant.differences(job), [])

    def test_beams_behind_a_jog_that_holds_the_board_up(self):
        """For twelve seconds it carries out no other command, or takes none."""
        for fault in ("delay", "full"):
            for end in ("endLaserBeamsDirectMode", "stopEngraving", None):
                with self.subTest(fault, end=end):
                    self.start_plant(f"{fault}:0x505:2:12000")
                    self.front_end.send("setLaserBeamsDirect", levels=[1.0] * 8)
                    self.plant.wait(lambda: self.plant.beams() == [4095] * 8)
                    self.front_end.send("moveFocus", delta=10.0, slow=False)
                    self.front_end.send("setLaserBeamsDirect", levels=[0.5] * 8)
                    self.front_end.wait(timeout=0.3)    # the server is about to set them
                    began = self.plant.clock()
                    if end:
                        self.front_end.send(end, emergency=True)
                        self.plant.wait_for_message("DirectAccess deactivated")
                        self.assertLess(self.plant.clock() - began, 6)
                        self.assertEqual(self.plant.beams(), [])
                    self.plant.kill()       # puts them out itself
                    self.assertEqual(self.plant.beams(), [])

    def test_an_emergency_stop_that_the_board_has_no_room_for(self):
        for lit in (False, True):
            with self.subTest(lit=lit):
                self.start_plant("full:0x507:1:7000 full:0x505:2:7000", speed=10, rpm=6)
                if lit:
                    self.front_end.send("setLaserBeamsDirect", levels=[1.0] * 8)
                    self.plant.wait(lambda: self.plant.beams() == [4095] * 8)
                else:
                    self.start(build(noise(3000)))
                self.front_end.send("moveFocus", delta=0.0, slow=False)
                self.front_end.send("stopFocus", emergency=True)
                self.front_end.send("stopEngraving", emergency=True)
                self.plant.wait_for_message("Timeout waiting for TarvBox to finish processing of priority host command")
                self.plant.wait(lambda: self.plant.events()[-1] == "STOP")
                self.assertEqual(self.plant.beams(), [])
                self.plant.kill()

    def test_nobody_is_told_that_nothing_runs_before_the_beams_are_off(self):
        self.start_plant("full:0x507:1:5000", speed=10, rpm=6)
        self.start(build(noise(3000)))
        self.front_end.send("stopFocus", emergency=True)
        self.front_end.send("stopEngraving", emergency=True)
        self.plant.wait_for_state("error")

        def told():
            return any("no engraving to stop" in text for _, text in self.front_end.messages)
        while not told():       # he presses again and again
            self.front_end.send("stopEngraving", emergency=True)
            self.front_end.wait(told, 1)
        self.assertEqual(self.plant.events()[-1], "STOP")

    def test_a_freeze_when_the_board_has_no_room_for_a_stop(self):
        self.start_plant("full:0x507:1:4000", speed=10, rpm=6)
        self.start(build(noise(3000)))
        self.front_end.send("stopFocus", emergency=True)
        self.plant.wait(lambda: "HALT" in self.plant.events())
        self.plant.process.send_signal(signal.SIGTSTP)
        self.plant.wait(lambda: os.waitid(os.P_PID, self.plant.process.pid, os.WSTOPPED | os.WNOHANG))
        self.assertEqual(self.plant.events()[-1], "STOP")

    def test_a_drive_error_stops_the_other_drive(self):
        for failing, other, fault in (("focus", "advance", ""), ("advance", "focus", ""),
                                      ("focus", "advance", "full:0x505:2:6000")):    # no drive can be read then
            with self.subTest(failing, fault=fault):
                self.start_plant(fault, speed=1)
                self.front_end.hold = {"prepareEngraving"}
                self.front_end.start_job(build(noise(5)).stream())
                self.plant.wait(lambda: self.front_end.tasks)
                self.front_end.tasks.clear()        # the front-end stops nothing
                self.front_end.send(f"move{other.capitalize()}", delta=1e6, slow=False)
                self.front_end.send(f"move{failing.capitalize()}", delta=-2000.0, slow=False)
                self.plant.wait(lambda: self.front_end.status[f"{failing}Status"].startswith("error"))
                self.plant.wait(lambda: "HALT" in self.plant.events(), 10)
                self.plant.wait(lambda: self.front_end.status[f"{other}Status"] == "idle", 10)
                halts = [event.values[0] for event in record.events(self.plant.record) if event.kind == "HALT"]
                self.assertEqual(halts, [("advance", "focus").index(other)])
                self.plant.kill()

    def test_a_start_that_the_board_refuses(self):
        self.start_plant(" ".join(f"refuse:0x306:{count}:0x9003" for count in (1, 2, 3, 4))
                         + " delay:0x306:3:800 delay:0x306:4:800")
        for lines in (20, 300) * 2:     # with all of its buffers, and with a full ring; at once, and late
            self.front_end.messages.clear()
            self.assertFalse(self.plant.engrave(build(noise(lines))))
            self.assertIn("PlotStart failed", " ".join(self.front_end.errors()))
        self.assertTrue(self.plant.engrave(build(noise(20))))

    def test_a_reference_run_that_takes_too_long(self):
        self.start_plant(speed=0.001, calibrated=False,      # it is given a second and a half
                         changes={"advanceStepper.max_steps": 10000, "advanceStepper.max_steps_from_INI0": 100})
        self.front_end.send("calibrate", toCalibrate="[ADVANCE]")
        self.plant.wait_for_message("Advance calibration failed")
        self.assertEqual(self.front_end.errors(),
                         ["Advance calibration timed out. Cancelled.", "Advance calibration failed"])
        self.plant.wait(lambda: self.front_end.status["advanceStatus"] == "idle")
        self.assertFalse(self.front_end.status["advanceCalibrated"])

    def test_a_started_job_without_its_data(self):
        self.start_plant()
        ruz, data = build(noise(5)).save(self.plant.path("projects", "job"))
        os.remove(data)
        self.assertFalse(self.plant.engrave_uri(ruz))
        self.assertEqual((self.front_end.started, self.front_end.results), (1, [False]))
        self.assertTrue(self.front_end.signals["55_SIGNAL_TOWER_RED"] and self.front_end.signals["42_UNKNOWN_SIGNAL"])

    def test_a_job_that_is_repeated_for_ever(self):
        self.start_plant()
        self.front_end.start_job(build(noise(5), areas=({}, {"positionX": 500.0}), TrackRepeat=0x7FFFFFFF,
                                       TrackRepeatMode=REPEAT_FILE).stream())
        self.plant.wait(lambda: self.plant.events().count("DONE") > 1)
        self.front_end.stop()
        self.assertFalse(self.plant.finish())

    def test_the_last_rotation_is_refused(self):
        self.start_plant("refuse:0x305:21:0x9007")     # behind the one with which the head gets up to speed
        self.assertFalse(self.plant.engrave(build(noise(20))))
        self.assertIn("PlotRegisterBufferEntry failed (plot buffer underrun)", self.plant.log())

    def test_an_emergency_stop_by_the_next_front_end(self):
        """The drives must not return then, though the job before had ended well."""
        self.start_plant()
        self.front_end.start_job(build(noise(300), ReturnMode=2).stream())
        self.plant.wait(lambda: self.front_end.sender.finished and self.front_end.state() == "running")
        self.front_end.connection.close()
        while "DONE" not in self.plant.events():
            time.sleep(0.01)
        self.front_end.connect()
        self.front_end.send("stopEngraving", emergency=True)
        self.assertFalse(self.plant.finish())
        self.assertEqual([each for each in self.requests if each[0] == "followUpEngraving"], [])


if __name__ == "__main__":
    unittest.main()

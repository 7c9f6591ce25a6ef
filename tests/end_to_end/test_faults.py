"""Stops and failures that come at the worst moment."""
import time
import unittest

from plant import Plant

from area_jobs import build, noise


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

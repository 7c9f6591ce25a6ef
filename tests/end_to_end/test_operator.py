"""Operators pause, stop, leave and come back, in every state of the server."""
import contextlib
import os
import signal
import socket
import time
import unittest

from plant import CRASHED, ORDERLY, PATIENCE, Plant

from area_jobs import build, noise
from standins.frontend.frontend import DATA_PORT

LONG = 3000     # lines; half a minute at this speed
MOTION = {"STRT", "RESU", "ROTA", "JUMP", "MOVE", "REFR"}
BEAMS = [0.5, 0.0, 1.0]


def crash_by(number):
    """A server's environment: the signal comes when the board gets the first command to stop the focus."""
    return {"EMULATED_BOARD_FAULTS": f"crash:0x507:1:{number:d}"}


@contextlib.contextmanager
def full_pipe():
    """Gives a pipe that nobody reads, and what fills it."""
    reader, writer = os.pipe2(os.O_NONBLOCK)

    def fill():
        while pipe.write(b"x"):
            pass
        os.set_blocking(writer, True)
    with open(reader, "rb"), open(writer, "wb", buffering=0) as pipe:
        yield pipe, fill


class Operator(unittest.TestCase):
    def start_plant(self, **options):
        """A hundred rotations a second."""
        self.plant = self.enterContext(Plant(speed=1000, rpm=6, **options))
        self.front_end = self.plant.front_end

    def start(self, lines=LONG, state="running", **parameters):
        """Begins a job and waits until it is in a state; tasks that are held keep it there."""
        job = build(noise(lines), NoFastAdvance=True, **parameters)
        self.front_end.start_job(job.stream())
        task = {"preparing": "prepareEngraving", "interrupting": "pauseEngraving", "ending": "followUpEngraving",
                "resuming": "resumeEngraving"}.get(state)
        self.front_end.hold = {task} if task else set()
        if state in ("interrupting", "suspended", "resuming"):
            self.plant.wait_for_state("running")
            self.front_end.send("pauseEngraving")
        if state == "resuming":
            self.plant.wait_for_state("suspended")
            self.front_end.send("resumeEngraving")
        if task:
            self.plant.wait(lambda: any(each.kind == task for each in self.front_end.tasks.values()))
        else:
            self.plant.wait_for_state(state)
        return job

    def test_an_emergency_stop_in_every_state(self):
        self.start_plant()
        for state in ("preparing", "running", "interrupting", "suspended", "resuming"):
            with self.subTest(state):
                self.start(state=state)
                stops = self.plant.events().count("STOP")
                began = self.plant.clock()
                self.front_end.stop(emergency=True)
                self.plant.wait(lambda: self.plant.events().count("STOP") > stops)
                self.assertLess(self.plant.clock() - began, 1)
                self.assertFalse(self.plant.finish())
                after = self.plant.events()[::-1]
                self.assertFalse(MOTION & set(after[:after.index("STOP")]))
        self.assertTrue(self.plant.engrave(job := build(noise(9))))
        self.assertEqual(self.plant.differences(job, -1), [])

    def test_pausing_and_resuming_in_every_state(self):
        self.start_plant()
        job = self.start(300, "preparing")
        for request in ("pauseEngraving", "resumeEngraving"):       # there is nothing to pause yet
            self.front_end.send(request)
        self.front_end.hold = {"pauseEngraving", "resumeEngraving"}
        self.plant.wait_for_state("running")
        for request, state, before in (("pauseEngraving", "suspended", "interrupting"),
                                       ("resumeEngraving", "running", "suspended")):
            for _ in range(2):
                self.front_end.send("resumeEngraving" if before == "interrupting" else "pauseEngraving")
                self.front_end.send(request)
            self.plant.wait(lambda: self.front_end.tasks)
            self.front_end.wait(timeout=0.2)
            self.assertEqual((self.front_end.state(), len(self.front_end.tasks)), (before, 1))
            self.front_end.hold.remove(request)
            self.plant.wait_for_state(state)
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.plant.differences(job), [])
        self.assertEqual([kind for kind in self.plant.events() if kind in ("PAUS", "RESU")], ["PAUS", "RESU"])

    def test_a_pause_behind_a_move_that_the_board_refuses(self):
        self.start_plant()
        job = self.start(200)
        for delta in (-3000.0, 10.0):       # the focus is still busy with the first one
            self.front_end.send("moveFocus", delta=delta, slow=False)
        self.front_end.send("pauseEngraving")
        self.plant.wait_for_state("suspended")
        self.front_end.send("resumeEngraving")
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.plant.differences(job), [])

    def test_another_front_end_takes_over(self):
        self.start_plant()
        for state in ("preparing", "running", "interrupting", "suspended", "resuming", "ending"):
            with self.subTest(state):
                job = self.start(100, state)
                requests = []
                self.front_end = self.plant.replace_front_end(lambda *request: requests.append(request))
                self.plant.wait(lambda: requests)
                self.assertEqual((requests[0][0], len(requests[0][1])), ("setStatus", 20))
                if state in ("preparing", "interrupting", "resuming"):      # the task has gone with the old one
                    self.front_end.wait(timeout=0.5)
                    self.assertEqual([name for name, _ in requests if name in self.front_end.TASKS], [])
                    self.front_end.stop()
                    self.assertFalse(self.plant.finish())
                    continue
                if state == "suspended":
                    self.plant.wait_for_state("suspended")
                    self.front_end.send("resumeEngraving")
                self.assertTrue(self.plant.finish())
                self.assertEqual(self.plant.differences(job, -1), [])

    def test_a_front_end_that_only_reconnects_finishes_its_task(self):
        self.start_plant()
        job = self.start(100, "resuming")
        self.front_end.connection.close()
        self.front_end.received = b""
        self.front_end.connect()
        self.front_end.hold = set()
        self.assertTrue(self.plant.finish())
        self.assertEqual(self.plant.differences(job), [])

    def test_a_resume_whose_task_never_reached_its_front_end(self):
        """That one reads nothing, until there is no room for the task, and then it is gone."""
        self.start_plant()
        self.start(300, "suspended")
        # Each is answered with its id. They are few: after ten seconds without room the server ends the connection.
        for task, count in (("x" * 20000, 300), ("x", 1000)):
            for _ in range(count):
                self.front_end.send("setTaskStatus", id=task, status="failed")
        self.front_end.send("resumeEngraving")
        deadline = time.monotonic() + PATIENCE
        while "Resuming engraving" not in self.plant.log() and time.monotonic() < deadline:
            time.sleep(0.1)
        self.front_end = self.plant.replace_front_end()
        self.plant.wait(self.front_end.state)
        self.front_end.wait(timeout=0.5)
        self.assertEqual((self.front_end.state(), "RESU" in self.plant.events()), ("suspended", False))

    def test_a_job_waits_for_a_front_end(self):
        self.start_plant()
        self.front_end.close()
        job, events, requests = build(noise(5), LaserLampCurrent=21.0), self.plant.events(), []
        with socket.create_connection(("localhost", DATA_PORT)) as sender:
            sender.sendall(b"".join(job.stream()))
        time.sleep(1)
        self.assertEqual(self.plant.events(), events)
        self.front_end = self.plant.replace_front_end(lambda name, _: requests.append(name))
        self.plant.wait(lambda: self.front_end.results)
        order = ["logEngravingStart", "setLaserLampCurrent", "setOutSignals", "prepareEngraving"]
        self.assertEqual([name for name in requests if name in order][:4], order)
        self.assertEqual((self.front_end.lamp_current, self.plant.differences(job)), (21.0, []))

    def test_a_front_end_that_terminates_and_goes(self):
        for state in ("preparing", "running", "suspended", "ending"):
            with self.subTest(state):
                self.start_plant()
                job = self.start(100, state)
                self.front_end.send("terminate")
                self.front_end.close()
                self.assertEqual(self.plant.process.wait(PATIENCE), ORDERLY)
                self.assertEqual(self.plant.differences(job) == [], state in ("running", "ending"))
                self.assertIn(self.plant.events()[-1], ("STOP", "DONE", "HALT"))

    def test_the_beams_go_off_whatever_happens(self):
        self.start_plant()

        def light(levels=tuple(BEAMS)):
            self.front_end.send("setLaserBeamsDirect", levels=list(levels))
            wanted = [int(level * 4095 + 0.5) for level in levels] + [0] * (8 - len(levels))
            self.plant.wait(lambda: self.plant.beams() == wanted)

        def vanish():
            self.front_end = self.plant.replace_front_end()

        light([1.0])
        for delta in (3000.0, 10.0):        # the board refuses the second move, but not the level behind it
            self.front_end.send("moveFocus", delta=delta, slow=False)
        light([0.0])
        light()
        light([0.0, 0.25])      # takes the place of the levels before
        self.front_end.send("endLaserBeamsDirectMode")
        self.plant.wait(lambda: not self.plant.beams())
        for end in (lambda: self.front_end.send("stopEngraving", emergency=True), vanish):
            light()
            end()
            self.plant.wait(lambda: not self.plant.beams())
            self.plant.wait_for_state("idle")
        light()
        job = build(noise(5))
        self.assertTrue(self.plant.engrave(job))        # its data end the mode
        self.assertEqual(self.plant.differences(job), [])
        light()
        self.front_end.send("terminate")
        self.front_end.close()
        self.assertEqual(self.plant.process.wait(PATIENCE), ORDERLY)
        self.assertEqual(self.plant.beams(), [])

    def bring_into(self, state):
        if state == "beams":
            self.front_end.send("setLaserBeamsDirect", levels=BEAMS)
            self.plant.wait(lambda: any(self.plant.beams()))
        elif state != "idle":
            self.start(state=state)

    def crash(self):
        """Sends what the plant was started to crash at, and gives the exit status.

        A signal from outside might interrupt the sanitizers' allocator, whose lock the server would then wait for.
        """
        self.front_end.send("stopFocus")
        return self.plant.process.wait(PATIENCE)

    def test_a_signal_ends_everything_in_order(self):
        faults = (signal.SIGABRT, signal.SIGILL, signal.SIGTRAP, signal.SIGSYS, signal.SIGSEGV)
        others = (signal.SIGHUP, signal.SIGUSR2, signal.SIGPWR, signal.SIGXCPU, signal.SIGXFSZ, signal.SIGIO,
                  signal.SIGRTMIN + 1)
        for state, number in (*((state, signal.SIGTERM) for state in ("idle", "preparing", "running", "suspended")),
                              *(("beams", number) for number in (signal.SIGTERM, *others, *faults)),
                              ("running", signal.SIGSEGV)):
            with self.subTest(state, signal=number):
                self.start_plant(changes={"ftpPassword": "open-sesame"}, environment=crash_by(number))
                self.bring_into(state)
                if number in faults:
                    self.assertEqual(self.crash(), CRASHED)
                else:
                    self.assertEqual(self.plant.kill(number), ORDERLY)
                self.assertEqual(self.plant.beams(), [])
                if state != "idle":
                    self.assertIn(self.plant.events()[-1], ("STOP", "DIRE"))
                self.assertNotIn("open-sesame", self.plant.log() + self.plant.output())
                self.assertIn("TarvBoxServer terminated", self.plant.log())

    def test_the_beams_are_off_before_a_crash_is_reported(self):
        """The report hangs, as its first word goes into a pipe that is full."""
        for state in ("beams", "running"):
            with self.subTest(state), full_pipe() as (pipe, fill):
                self.start_plant(errors=pipe, environment=crash_by(signal.SIGSEGV))
                self.bring_into(state)
                fill()
                self.assertEqual(self.crash(), CRASHED)
                self.assertFalse(any(self.plant.beams()))
                self.assertEqual(self.plant.events()[-1], "STOP")

    def test_a_crash_ends_also_while_the_board_hangs(self):
        """It hangs as soon as it has to record something, in a pipe that is full."""
        with full_pipe() as (pipe, fill):
            self.start_plant(environment={"EMULATED_BOARD_RECORD": f"/proc/{os.getpid()}/fd/{pipe.fileno()}"})
            self.front_end.send("setLaserBeamsDirect", levels=BEAMS)
            self.plant.wait(self.front_end.beams_on)
            fill()
            self.assertEqual(self.plant.kill(signal.SIGSEGV), CRASHED)
            self.assertNotIn("TarvBoxServer terminated", self.plant.log())      # or nothing has hung

    def test_a_server_that_is_frozen_burns_nothing(self):
        self.start_plant()
        for state, number in (("beams", signal.SIGTSTP), ("running", signal.SIGTSTP), ("beams", signal.SIGTTOU)):
            with self.subTest(state, signal=number):
                self.bring_into(state)
                self.plant.process.send_signal(number)
                self.plant.wait(lambda: os.waitid(os.P_PID, self.plant.process.pid, os.WSTOPPED | os.WNOHANG))
                self.assertEqual((self.plant.beams(), self.plant.events()[-1] in ("STOP", "DIRE")), ([], True))
                self.plant.wait(lambda: self.front_end.signals["31_LASER_CLOSE_SHUTTER"])
                self.plant.process.send_signal(signal.SIGCONT)
                if state == "running":
                    self.assertFalse(self.plant.finish())
                self.plant.wait_for_state("idle", "error")
                self.front_end.wait(timeout=0.3)
        self.assertTrue(self.plant.engrave(build(noise(5))))


if __name__ == "__main__":
    unittest.main()

"""An engraving plant for a test: the built server on its machine, with the front-end, the sender and the drum."""
import contextlib
import os
import shutil
import signal
import socket
import struct
import subprocess
import sys
import tempfile
import time
import unittest

from standins.drum import drum, record
from standins.frontend import configuration
from standins.frontend.frontend import PORT, ConnectionLost, FrontEnd

sys.path.append(os.path.join(os.path.dirname(os.path.dirname(os.path.abspath(__file__))), "server"))

BUILD = os.environ["BUILD"]
PATIENCE = 60       # seconds that nothing takes, even on a busy computer
ORDERLY = 1         # the server's exit status at an orderly end
CRASHED = 2
AT_REST = ("idle", "error")

# Fails where another server is running in the same network: its machine may be a real one.
socket.create_server(("", PORT)).close()


class Plant:
    """A running server.

    speed, rpm, buffers, patient   of the machine, see EmulatedBoard.h
    simulated     the machine is the simulator, for the server's option -s
    changes       values of the machine's configuration
    environment   of the server
    disks         sizes of the directories that lie on small disks of their own
    errors        a file that takes the server's error stream
    """

    def __init__(self, speed=1000, rpm=600, buffers=128, patient=True, simulated=False, changes=None,
                 environment=None, disks=None, calibrated=True, errors=None):
        if disks and "ISOLATED" not in os.environ:
            raise unittest.SkipTest("no disk can be mounted")
        self.place = tempfile.mkdtemp(prefix="plant-")
        self.record = self.path("drum.record")
        self.simulator = self.process = None
        self.front_end = FrontEnd(values=machine(changes))
        variables = settle(self.place)
        self.disks = [self.path(name) for name in disks or {}]
        for name, size in (disks or {}).items():
            subprocess.run(["mount", "-t", "tmpfs", "-o", f"size={size}", "tmpfs", self.path(name)], check=True)
        settings = {"SPEED": speed, "RPM": rpm, "BUFFERS": buffers, "PATIENT": int(patient), "RECORD": self.record}
        variables.update({f"EMULATED_BOARD_{name}": str(value) for name, value in settings.items()})
        variables.update(environment or {})
        command = [f"{BUILD}/bin/TarvBoxServer"]
        try:
            if simulated:
                self._start_simulator(speed, rpm, buffers, patient)
                command.append("-s")
            else:
                variables.update(LD_PRELOAD="libemulated_board.so", LD_LIBRARY_PATH=f"{BUILD}/bin")
            with open(self.path("output"), "wb") as output:
                self.process = subprocess.Popen(command, env=variables, cwd=self.path("tmp"),
                                                stdout=output, stderr=errors or output, preexec_fn=heed_hangups)
            self.front_end.connect(PATIENCE)
            if calibrated and not self.front_end.calibrate(timeout=PATIENCE):
                raise AssertionError(f"No calibration: {self.front_end.messages}")
        except BaseException:
            self.__exit__(*sys.exc_info())
            raise

    def _start_simulator(self, speed, rpm, buffers, patient):
        command = [f"{BUILD}/bin/board_simulator", "--record", self.record, "--speed", speed, "--rpm", rpm,
                   "--buffers", buffers, *(["--patient"] if patient else [])]
        self.simulator = subprocess.Popen([str(word) for word in command], stdout=subprocess.PIPE)
        self.simulator.stdout.readline()        # it is ready

    def __enter__(self):
        return self

    def __exit__(self, kind, *_):
        if kind:
            print(f"\n--- The server's output\n{self.output()[-8000:]}\n--- and log\n{self.log()[-8000:]}\n---")
        self.front_end.close()
        for process in filter(None, (self.process, self.simulator)):
            process.kill()
            process.wait()
        if self.simulator:
            self.simulator.stdout.close()
        for disk in self.disks:
            subprocess.run(["umount", disk], check=True)
        shutil.rmtree(self.place)

    def path(self, *names):
        return os.path.join(self.place, *names)

    def _read(self, *names):
        with contextlib.suppress(OSError), open(self.path(*names), encoding="latin-1") as source:
            return source.read()
        return ""

    def output(self):
        return self._read("output")

    def log(self):
        return self._read("var", "TarvBoxServer.log")

    def clock(self):
        """Seconds for the server's reactions: without the test's own work, and what a busy computer adds."""
        def times(process):
            with open(f"/proc/{process}/schedstat", encoding="ascii") as source:
                return [int(word) / 1e9 for word in source.read().split()[:2]]      # at work, and in line for it
        return time.monotonic() - sum(times("self")) - times(self.process.pid)[1]

    # What the operator does

    def configure(self, **changes):
        self.front_end.values = machine(changes)
        self.front_end.send("setConfiguration", **self.front_end.values)

    def wait(self, condition, timeout=PATIENCE):
        """Serves the machine until the condition holds."""
        if not self.front_end.wait(condition, timeout):
            raise AssertionError(f"Waited in vain; {self.front_end.status}, {self.front_end.messages[-10:]}")

    def wait_for_state(self, *states):
        self.wait(lambda: self.front_end.state() in states)

    def wait_for_message(self, text):
        self.wait(lambda: any(text in message for _, message in self.front_end.messages))

    def finish(self):
        """Waits for the end of a job that a sender brings; tells whether it was engraved."""
        ends = self.front_end.before_job[0]
        self.wait(lambda: self.front_end.sender.ended and self.front_end.state() in AT_REST)
        self.front_end.sender.close()
        self.front_end.sender = None
        return len(self.front_end.results) > ends and self.front_end.results[-1]

    def engrave(self, job):
        self.front_end.start_job(job.stream())
        return self.finish()

    def engrave_uri(self, uri, **options):
        """The same for a job that the server fetches."""
        self.front_end.start_uri(uri, **options)
        engraved = self.front_end.finish_job(PATIENCE)
        self.wait_for_state(*AT_REST)
        return engraved

    def replace_front_end(self, listener=None):
        """The front-end vanishes, and another one connects; the sender of a job stays."""
        old = self.front_end
        self.front_end = FrontEnd(values=old.values, listener=listener)
        self.front_end.sender, old.sender = old.sender, None
        old.close()
        self.front_end.connect(PATIENCE)
        return self.front_end

    def terminate(self):
        """Gives the exit status."""
        self.front_end.send("terminate")
        with contextlib.suppress(ConnectionLost):
            self.front_end.wait(lambda: self.process.poll() is not None, PATIENCE)
        return self.process.wait(PATIENCE)

    def kill(self, number=signal.SIGTERM):
        """Sends a signal and gives the exit status."""
        self.process.send_signal(number)
        return self.process.wait(PATIENCE)

    # What the machine did

    def passes(self):
        return record.passes(self.record)

    def events(self):
        """The kinds of all events."""
        return [event.kind for event in record.events(self.record)]

    def beams(self):
        """The levels of the beams in direct mode, from 0 to 4095; empty when the mode is off."""
        levels = []
        for event in record.events(self.record):
            if event.kind == "DIRE":
                levels = [0] * 8 if event.values[0] else []
            elif event.kind == "LEVL":
                levels = list(struct.unpack("<8H", event.data))
        return levels

    def differences(self, job, since=0):
        """What the drum shows, from a pass on, that the job didn't want."""
        return list(drum.compare(self.passes()[since:], job, self.front_end.values))[:5]


def heed_hangups():
    """Also under "nohup", from which the server would inherit that it ignores them."""
    signal.signal(signal.SIGHUP, signal.SIG_DFL)


def settle(place):
    """Makes a server's directories in a folder and gives its environment."""
    directories = {"VUDOVUR": "var", "QL_CUSTOMER": "customer", "QL_PROJECTS": "projects", "TMP": "tmp"}
    directories = {variable: os.path.join(place, name) for variable, name in directories.items()}
    for path in directories.values():
        os.mkdir(path)
    return {"PATH": os.environ["PATH"], "LANGUAGE": "eng", "HOST": "plant", "YOLTLIB": BUILD, "YOLTENV": f"{BUILD}/env",
            **directories}


def machine(changes):
    """The usual configuration with some changes."""
    values = {name: " ".join(map(str, value)) if isinstance(value, list) else str(value)
              for name, value in (changes or {}).items()}
    return configuration.load(**values)

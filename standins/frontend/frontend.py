"""The operator's side of the server: its connection, and the machine around the board.

A FrontEnd does nothing by itself: whoever waits for something calls `wait`,
which meanwhile reads what the server sends, does the tasks that it gives and
feeds the job's data to it.
"""
import select
import socket
import time

from . import configuration
from .requests import frame, read_request

PORT = 4004
DATA_PORT = 4001
# What a task does to the machine takes at most this long.
TASK_TIMEOUT = 600.0


class ConnectionLost(Exception):
    """The server ended the connection."""


class MachineError(Exception):
    """The machine cannot do what a task asks for."""


class Sender:
    """Writes a job to the data connection as fast as the server takes it.

    The job comes in pieces; a number in place of a piece is a pause in
    seconds.
    """

    def __init__(self, connection, pieces):
        connection.setblocking(False)
        self.connection = connection
        self.pieces = iter(pieces)
        self.buffer = memoryview(b"")
        self.resume_at = 0.0
        self.sent = 0
        self.finished = False   # everything was written
        self.ended = False      # the server has closed the connection

    def wants_to_write(self):
        return not self.finished and not self.ended and time.monotonic() >= self.resume_at

    def write(self):
        if not self.buffer:
            parts, size = [], 0
            for piece in self.pieces:
                if isinstance(piece, (int, float)):
                    self.resume_at = time.monotonic() + piece
                    break
                parts.append(piece)
                size += len(piece)
                if size >= 1 << 16:
                    break
            else:
                self.finished = not parts
            self.buffer = memoryview(b"".join(parts))
        try:
            count = self.connection.send(self.buffer) if self.buffer else 0
        except BlockingIOError:
            return
        except OSError:
            self.ended = True
            return
        self.sent += count
        self.buffer = self.buffer[count:]

    def read(self):
        """The server sends nothing back; an end is all that can come."""
        try:
            self.ended = not self.connection.recv(4096) or self.ended
        except BlockingIOError:
            pass
        except OSError:
            self.ended = True

    def close(self):
        self.connection.close()


class Lasting:
    """Holds when a condition has held for some seconds, or another one holds at all."""

    def __init__(self, seconds, condition, at_once):
        self.seconds = seconds
        self.condition = condition
        self.at_once = at_once
        self.since = None

    def __call__(self):
        if self.at_once():
            return True
        if not self.condition():
            self.since = None
            return False
        self.since = self.since or time.monotonic()
        return time.monotonic() >= self.since + self.seconds


class Task:
    """Work on the machine that the server waits for, in steps."""

    def __init__(self, kind, parameters, steps):
        self.id = parameters["taskId"]
        self.kind = kind
        self.parameters = parameters
        self.steps = steps
        self.deadline = time.monotonic() + TASK_TIMEOUT


class FrontEnd:
    """One connection to a server.

    status    the machine's status as the server last described it
    messages  (category, text) of every message, the newest last
    signals   what the server switched on and off
    hold      kinds of tasks that are left unanswered
    refuse    kinds of tasks that are reported as failed
    listener  called with name and parameters of every request from the server
    each_round  called about ten times a second while something is waited for
    """

    def __init__(self, host="localhost", values=None, listener=None, port=PORT, data_port=DATA_PORT):
        self.host = host
        self.port = port
        self.data_port = data_port
        self.values = values or configuration.load()
        self.listener = listener or (lambda name, parameters: None)
        self.each_round = lambda: None
        self.connection = None
        self.received = b""
        self.status = {}
        self.messages = []
        self.signals = {}
        self.lamp_current = 0.0
        self.tasks = {}
        self.hold = set()
        self.refuse = set()
        self.focus_position = 0.0
        self.stopped = False    # in an emergency: no task moves anything until the next job
        self.sender = None
        self.started = 0        # engravings that the server reported as started
        self.results = []       # and what it reported at their ends
        self.before_job = (0, 0, 0)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    # The connection

    def connect(self, timeout=30.0, configure=True):
        """Connects, waiting for a server that does not listen yet, and describes the machine."""
        deadline = time.monotonic() + timeout
        while True:
            try:
                self.connection = socket.create_connection((self.host, self.port), 5)
                break
            except socket.gaierror:
                raise
            except OSError:
                if time.monotonic() >= deadline:
                    raise
                time.sleep(0.1)
        self.connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        if configure:
            self.send("setConfiguration", **self.values)

    def close(self):
        if self.sender:
            self.sender.close()
        if self.connection:
            self.connection.close()
            self.connection = None

    def send(self, name, /, **parameters):
        try:
            self.connection.sendall(frame(name, parameters))
        except OSError as error:
            raise ConnectionLost(error.strerror) from None

    def wait(self, condition=lambda: False, timeout=None):
        """Serves the server until the condition holds; tells whether it does."""
        deadline = None if timeout is None else time.monotonic() + timeout
        while not condition():
            left = 0.1 if deadline is None else min(0.1, deadline - time.monotonic())
            if left <= 0:
                return False
            self.serve(left)
        return True

    def serve(self, timeout):
        """One round: waits at most so many seconds for something to do."""
        sender = self.sender if self.sender and not self.sender.ended else None
        readers = [self.connection] + ([sender.connection] if sender else [])
        writers = [sender.connection] if sender and sender.wants_to_write() else []
        readable, writable, _ = select.select(readers, writers, [], timeout)
        if sender and sender.connection in readable:
            sender.read()
        if writable:
            sender.write()
        if self.connection in readable:
            try:
                data = self.connection.recv(1 << 16)
            except OSError:
                data = b""
            if not data:
                raise ConnectionLost("the server closed the connection")
            self.received += data
            while len(self.received) >= 4:
                size = int.from_bytes(self.received[:4], "big")
                if len(self.received) < 4 + size:
                    break
                text, self.received = self.received[4:4 + size], self.received[4 + size:]
                self._receive(*read_request(text))
        for task in list(self.tasks.values()):
            self._work(task)
        self.each_round()

    def _receive(self, name, parameters):
        if name == "setStatus":
            self.status.update(parameters)
        elif name == "setMessage":
            self.messages.append((parameters["category"], parameters["text"]))
        elif name == "setOutSignals":
            self.signals.update(parameters)
        elif name == "setLaserLampCurrent":
            self.lamp_current = parameters["laserLampCurrent"]
        elif name == "logEngravingStart":
            self.started += 1
        elif name == "logEngravingEnd":
            self.results.append(parameters["successful"])
        elif name == "cancelTask":
            if parameters["taskId"] in self.tasks:
                self.send("stopAdvance")
                self.send("stopFocus")
                self._finish(self.tasks[parameters["taskId"]], "failed")
        elif name in self.TASKS:
            task = Task(name, parameters, self.TASKS[name](self, parameters))
            self.tasks[task.id] = task
        self.listener(name, parameters)

    # The machine around the board

    def _work(self, task):
        """Goes on with a task as far as the machine is."""
        if task.kind in self.hold:
            return
        if task.kind in self.refuse:
            return self._finish(task, "failed")
        try:
            done = next(task.steps, "done")
        except MachineError as error:
            self.messages.append(("E", f"{task.kind}: {error}"))
            self.listener("frontEndMessage", {"text": f"{task.kind}: {error}"})
            return self._finish(task, "failed")
        if done == "done":
            self._finish(task, "successful")
        elif time.monotonic() > task.deadline:
            self._finish(task, "failed")

    def _finish(self, task, result):
        task.steps.close()
        del self.tasks[task.id]
        self.send("setTaskStatus", id=task.id, status=result)

    def drive_to(self, advance=None, focus=None):
        """Moves drives to positions in µm; a generator that ends when they have arrived."""
        wanted = {drive: target for drive, target in (("advance", advance), ("focus", focus)) if target is not None}
        asked = {}
        while wanted:
            for drive, target in list(wanted.items()):
                state = self.status.get(drive + "Status", "idle")
                if state.startswith("error"):
                    raise MachineError(f"the {drive} drive reports {state}")
                if state != "idle" or self.stopped:
                    continue
                steps = target / self.values[drive + "StepSize"]
                if drive in asked and abs(self.status.get(drive + "PositionSteps", 0) - steps) < 2:
                    del wanted[drive]
                elif time.monotonic() > asked.get(drive, 0) + 1:    # again, when somebody else has moved it meanwhile
                    self.send(f"set{drive.capitalize()}Position", position=float(target))
                    asked[drive] = time.monotonic()
            if wanted:
                yield

    def _prepare(self, parameters):
        self.focus_position = parameters["focusPosition"]
        yield from self.drive_to(parameters["advancePosition"], self.focus_position)
        while self.status.get("rotations", 0.0) < 1.0:     # a drum at rest still shows a little
            yield

    def _follow_up(self, parameters):
        return self.drive_to(parameters["advancePosition"] if parameters["returnAdvance"] else None,
                             0.0 if parameters["returnFocus"] else None)

    def _pause(self, parameters):
        return self.drive_to(focus=0.0 if parameters["returnFocus"] else None)

    def _resume(self, parameters):
        return self.drive_to(focus=self.focus_position)

    def _clean(self, parameters):
        end = time.monotonic() + 0.5
        while time.monotonic() < end:
            yield

    TASKS = {"prepareEngraving": _prepare, "followUpEngraving": _follow_up, "pauseEngraving": _pause,
              "resumeEngraving": _resume, "cleanExhauster": _clean}

    # What an operator does

    def state(self):
        return self.status.get("status", "")

    def errors(self, since=0):
        """The texts of all errors, or of those among the messages from a number on."""
        return [text for category, text in self.messages[since:] if category == "E"]

    def beams_on(self):
        """Whether they burn directly. The status shows it only once the drives are calibrated."""
        changes = [text for _, text in self.messages if "DirectAccess" in text]
        return bool(changes) and changes[-1].endswith(" activated")

    def calibrated(self):
        return self.status.get("advanceCalibrated", False) and self.status.get("focusCalibrated", False)

    def calibrate(self, drives=("advance", "focus"), timeout=600.0):
        """Finds the origins of the drives; tells whether all were found."""
        first = len(self.messages)
        self.send("calibrate", toCalibrate="[" + ",".join(drive.upper() for drive in drives) + "]")

        def ended(result):
            texts = [text for _, text in self.messages[first:]]
            return [drive for drive in drives if f"{drive.capitalize()} calibration {result}" in texts]

        def refused():      # a run that does not begin shows only in a message
            return self.errors(first) and self.state() != "calibrating"
        self.wait(Lasting(2, lambda: refused() or len(ended("successful") + ended("failed")) == len(drives),
                          lambda: len(ended("successful")) == len(drives)), timeout)
        return len(ended("successful")) == len(drives)

    def start_job(self, pieces):
        """Connects to the data port and begins to send a job."""
        self._remember()
        self.sender = Sender(socket.create_connection((self.host, self.data_port), 5), pieces)

    def start_uri(self, uri, source=None):
        """Lets the server fetch a job itself: a path, or two slashes, a host and a path."""
        self._remember()
        self.send("startEngraving", ruzURI=uri, **({"sourceHostIP": source} if source else {}))

    def _remember(self):
        self.stopped = False
        self.before_job = len(self.results), self.started, len(self.messages)

    def finish_job(self, timeout=None):
        """Waits for the end of the job that was started last; tells whether it was engraved."""
        ends, starts, messages = self.before_job

        def refused():      # before its start this shows only in a closed connection or a message
            if self.sender:
                return self.sender.ended
            return self.started == starts and self.errors(messages)
        finished = self.wait(Lasting(2, refused, lambda: len(self.results) > ends), timeout)
        if self.sender and finished:
            self.sender.close()
            self.sender = None
        return len(self.results) > ends and self.results[-1]

    def stop(self, emergency=False):
        """Ends whatever runs. In an emergency the drives stop where they are."""
        self.stopped = emergency
        if self.beams_on():
            self.send("endLaserBeamsDirectMode")
        else:
            self.send("stopEngraving", emergency=emergency)
        if emergency:
            self.send("stopAdvance", emergency=True)
            self.send("stopFocus", emergency=True)

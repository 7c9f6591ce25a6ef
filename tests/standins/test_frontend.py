"""The front-end against a small server of its own that speaks the same protocol."""
import contextlib
import io
import os
import signal
import socket
import tempfile
import threading
import time
import unittest
from unittest import mock

from standins.frontend import __main__ as program
from standins.frontend import configuration, frontend
from standins.frontend.requests import (Card, Card8, Int, RequestError, frame, guess_value, read_request,
                                        write_request)
from standins.job import jobs, qgf


class Requests(unittest.TestCase):
    def test_text_form(self):
        values = {"a": Card(4004), "b": Int(-12), "c": 0.1, "d": "a b=c", "e": [1.0, "x y", Card(2)],
                  "f": [], "g": True, "h": [[Card8(1)], ""], "i": b"\0 ="}
        text = write_request("try", values)
        self.assertEqual(text, b"try a=c4004 b=i-12 c=R0.100000000000 d=S5:a b=c "
                               b"e=A3 R1.000000000000 S3:x y c2 f=A0  g=Btrue h=A2 A1 e1 S0: i=b3:\0 =")
        self.assertEqual(read_request(text), ("try", values))

    def test_broken_texts(self):
        for text in (b"x a", b"x a=q1", b"x a=S9:ab", b"x a=cfour", b"x a=A2 c1"):
            with self.subTest(text), self.assertRaises(RequestError):
                read_request(text)

    def test_typed_by_a_person(self):
        cases = {"true": True, "12": 12.0, "c12": Card(12), "[ADVANCE]": "[ADVANCE]", "S2:12": "12",
                 "A2 R1 R2": [1.0, 2.0], "Crown": "Crown"}
        for text, value in cases.items():
            result = guess_value(text)
            self.assertEqual((result, type(result)), (value, type(value)))


class Configuration(unittest.TestCase):
    def test_the_machine_has_every_value(self):
        values = configuration.load(beamDistance="200 µm", advanceStepper__max_steps=5)
        self.assertEqual(set(values), set(configuration.FIELDS))
        self.assertEqual((values["beamDistance"], values["advanceStepper.max_steps"]), (200.0, 5))
        self.assertIs(type(values["encoderLines"]), Int)

    def test_mistakes_name_their_place(self):
        with open(configuration.DEFAULT_FILE, encoding="utf-8") as source:
            good = source.read()
        cases = ((good.replace("= 9000 lines", "= 9000 cm"), "encoderLines takes a whole number in lines"),
                 (good.replace("encoderLines ", "lines "), 'line 5: the configuration has no "lines"'),
                 (good.replace("encoderLines", "#"), "lacks encoderLines"))
        for text, message in cases:
            with tempfile.NamedTemporaryFile("w", encoding="utf-8") as file:
                file.write(text)
                file.flush()
                with self.assertRaisesRegex(configuration.ConfigurationError, message):
                    configuration.load(file.name)


class Server(threading.Thread):
    """Takes one front-end and engraves one job on a machine that moves at once."""

    def __init__(self, refuse_job=False, state="initializing"):
        super().__init__(daemon=True)
        self.state = state
        self.refuse_job = refuse_job
        self.services = [socket.create_server(("localhost", 0)) for _ in range(2)]
        self.port, self.data_port = (service.getsockname()[1] for service in self.services)
        self.requests = []
        self.job = None
        self.start()

    def run(self):
        with self.services[0], self.services[1]:
            self.run_link()

    def run_link(self):
        self.link, _ = self.services[0].accept()
        self.link.settimeout(20)
        with self.link, contextlib.suppress(OSError):
            self.until("setConfiguration")
            self.send("setStatus", status=self.state, advanceStatus="idle", focusStatus="idle",
                      advanceCalibrated=False, focusCalibrated=False, rotations=600.0)
            threading.Thread(target=self.take_job, daemon=True).start()
            while True:
                self.serve()

    def send(self, name, /, **parameters):
        self.link.sendall(frame(name, parameters))

    def until(self, name):
        while self.serve() != name:
            pass

    def serve(self):
        size = int.from_bytes(self.link.recv(4, socket.MSG_WAITALL), "big")
        if not size:
            raise OSError
        name, parameters = read_request(self.link.recv(size, socket.MSG_WAITALL))
        self.requests.append((name, parameters))
        if name == "calibrate":
            for drive in ("Advance", "Focus"):
                self.send("setMessage", category="I", text=f"{drive} calibration successful")
            self.send("setStatus", status="idle", advanceCalibrated=True, focusCalibrated=True)
        elif name in ("setLaserBeamsDirect", "endLaserBeamsDirectMode"):
            change = "activated" if name == "setLaserBeamsDirect" else "deactivated"
            self.send("setMessage", category="I", text=f"TarvBox DirectAccess {change}")
        elif name in ("setAdvancePosition", "setFocusPosition"):
            drive, size = ("advance", 1) if "Advance" in name else ("focus", 5)
            self.send("setStatus", **{drive + "PositionSteps": Card(parameters["position"] / size)})
        return name

    def take_job(self):
        connection, _ = self.services[1].accept()
        with connection, connection.makefile("rb") as source:
            if self.refuse_job:
                return self.send("setMessage", category="E", text="9 beams are not supported")
            self.job = jobs.read_stream(source)
            self.send("logEngravingStart", name="demo")
            self.task("prepareEngraving", advancePosition=9990.0, focusPosition=250000.0)
            self.send("setStatus", status="running", engravingAreaNumber=Card(1), engravingAreaCount=Card(1),
                      engravingAreaDonePercent=50.0)
            self.task("followUpEngraving", returnAdvance=True, returnFocus=True, advancePosition=0.0)
            successful = not any(name == "stopEngraving" for name, _ in self.requests)
            self.send("logEngravingEnd", successful=successful)

    def task(self, kind, **parameters):
        self.send(kind, taskId=kind + "-1", **parameters)
        while not any(parameters.get("id") == kind + "-1" for _, parameters in self.requests):
            time.sleep(0.01)


class FrontEnd(unittest.TestCase):
    maxDiff = None

    def command(self, server, *arguments):
        """Runs the program against a server; gives exit status, output and errors."""
        output, errors = io.StringIO(), io.StringIO()
        handlers = [(number, signal.getsignal(number)) for number in program.INTERRUPTS]
        with mock.patch.multiple(frontend.FrontEnd.__init__, __defaults__=(
                "localhost", None, None, server.port, server.data_port)), \
                contextlib.redirect_stdout(output), contextlib.redirect_stderr(errors):
            status = program.main(list(arguments))
        for number, handler in handlers:
            signal.signal(number, handler)
        return status, output.getvalue(), errors.getvalue()

    def setUp(self):
        folder = self.enterContext(tempfile.TemporaryDirectory())
        self.lines = [bytes(60) + b"\xff" * 40] * 30
        self.path = os.path.join(folder, "demo.ruz")
        jobs.Job([qgf.Qgf(self.lines)]).finish().save(self.path)

    def test_engraves_a_job_and_does_its_tasks(self):
        server = Server()
        status, output, errors = self.command(server, "engrave", self.path)
        self.assertEqual((errors, status), ("", 0))
        self.assertEqual(output.splitlines(), ["Advance calibration successful", "Focus calibration successful",
                                               "50 % engraved", "The job is engraved."])
        self.assertEqual(server.job.files[0].lines, self.lines)
        moves = [(name, parameters["position"]) for name, parameters in server.requests if "Position" in name]
        self.assertEqual(moves, [("setAdvancePosition", 9990.0), ("setFocusPosition", 250000.0),
                                 ("setAdvancePosition", 0.0), ("setFocusPosition", 0.0)])

    def test_a_refused_job_fails(self):
        status, _, errors = self.command(Server(refuse_job=True), "-q", "engrave", self.path)
        self.assertEqual((status, errors), (1, "error: 9 beams are not supported\nThe job was not engraved.\n"))

    def test_leaves_a_busy_machine_alone(self):
        server = Server(state="running")
        with mock.patch.object(program, "SETTLE_TIME", 0.1):
            status, _, errors = self.command(server, "engrave", self.path)
        self.assertEqual(status, 1)
        self.assertRegex(errors, "^The machine is still busy: running")
        self.assertEqual([name for name, _ in server.requests], ["setConfiguration"])

    def test_ctrl_c_stops_the_engraving_first(self):
        def interrupted(*_):
            os.kill(os.getpid(), signal.SIGINT)
            yield

        server = Server()
        with mock.patch.dict(frontend.FrontEnd.TASKS, prepareEngraving=interrupted):
            status, _, errors = self.command(server, "engrave", self.path)
        self.assertEqual(status, 130)
        self.assertRegex(errors, "Stopping the engraving.*\\nThe machine has stopped.")
        self.assertIn("stopEngraving", [name for name, _ in server.requests])

    def test_beams_of_a_machine_that_was_never_calibrated(self):
        server, start = Server(), time.monotonic()
        self.assertEqual(self.command(server, "beams", "0.5", "--seconds", "0.1")[0], 0)
        self.assertLess(time.monotonic() - start, 5)
        self.assertEqual([name for name, _ in server.requests],
                         ["setConfiguration", "setLaserBeamsDirect", "endLaserBeamsDirectMode"])

    def test_without_a_server(self):
        with socket.create_server(("localhost", 0)) as service:
            port = service.getsockname()[1]
        server = mock.Mock(port=port, data_port=port)
        status, _, errors = self.command(server, "--wait", "0", "status")
        self.assertEqual(status, 3)
        self.assertRegex(errors, "^frontend: no server at localhost")


if __name__ == "__main__":
    unittest.main()

"""The board simulator over its port, and the same job through the registers of the emulated board."""

import os
import pathlib
import socket
import struct
import subprocess
import sys
import tempfile
import time
import unittest

from standins.drum import record

BIN = pathlib.Path(os.environ["BUILD"]) / "bin"
PIXELS = 1001
ROTATIONS = 40

# The job of run_job(), as a driver gives it to the board. The library is loaded into this process.
BY_REGISTERS = """
import os, struct, sys
pixels, rotations = int(sys.argv[1]), int(sys.argv[2])
card = os.open("/dev/xdma0_c2h_0", os.O_RDWR)
host = os.open("/dev/xdma0_h2c_0", os.O_RDWR)
def write(address, data):
    os.lseek(host, address, 0)
    assert os.write(host, data) == len(data)
def read(address):
    os.lseek(card, address, 0)
    return struct.unpack("<4I", os.read(card, 16))
def strobe(address):
    for word in 1, 0: write(address, struct.pack("<4I", word, 0, 0, 0))
number = 0
def ask(code, *arguments):
    global number
    number += 1
    command = struct.pack("<8I", code, number, *arguments, *[0] * (6 - len(arguments)))
    write(0x44A90010, command[:16]); write(0x44A90020, command[16:]); strobe(0x44A90030)
    while read(0x44A90070)[1] == 0: pass
    strobe(0x44A900D0)
    answer = read(0x44A900B0) + read(0x44A900C0)
    assert answer[0] == code | 3 << 16, [hex(word) for word in answer]
    return answer[2:]
number = ask(0x10A)[0]
ask(0x302, 255, pixels, 2 | 4, 12, 1 << 30, 7)
ask(0x301, 0, *[i << 26 | 100 * i for i in range(4)])
ask(0x301, 4, *[i << 26 | 100 * i for i in range(4, 8)])
ask(0x30E, 9000)
size = pixels * 8
for i in range(rotations):
    data = bytes((i * 3 + j) % 251 for j in range(size)) + bytes(-size % 16)
    address = ask(0x304)[0]
    write(address, data)
    if i == 20: ask(0x30E, 4000)
    ask(0x305, address, 1, i == 19)
ask(0x306)
ask(0x307)
while ask(0x303)[0]: pass
"""


def free_port():
    with socket.create_server(("127.0.0.1", 0)) as free:
        return free.getsockname()[1]


class Simulator:
    def __init__(self, *options):
        self.port = free_port()
        command = [BIN / "board_simulator", "--port", str(self.port), *options]
        self.process = subprocess.Popen(command, stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True)
        self.process.stdout.readline()
        self.connect()

    def connect(self):
        self.socket = socket.create_connection(("127.0.0.1", self.port), timeout=10)

    def send(self, name, **parameters):
        text = name.encode()
        for key, value in parameters.items():
            text += b" " + key.encode() + b"=" + (value if isinstance(value, bytes) else value.encode())
        self.socket.sendall(struct.pack(">I", len(text)) + text)

    def ask(self, name, **parameters):
        self.send(name, **parameters)
        answer = self.take(struct.unpack(">I", self.take(4))[0]).decode()
        received, *fields = answer.split(" ")
        assert received == name, answer
        return dict(field.split("=") for field in fields)

    def take(self, count):
        data = b""
        while len(data) < count:
            part = self.socket.recv(count - len(data))
            assert part, "the simulator has closed the connection"
            data += part
        return data

    def end(self):
        """Returns what it had to say about its requests."""
        self.socket.close()
        self.process.terminate()
        return self.process.communicate(timeout=10)[1]


def array(letter, values):
    return f"A8 {' '.join(letter + str(value) for value in values)}"


def prepare(simulator, advance):
    simulator.send(
        "prepareEngraving", numDrumPixels=f"c{PIXELS}", isBilevel="Bfalse", spiral="Btrue",
        fullPixelBeamDelays=array("e", range(8)), subPixelBeamDelays=array("W", range(0, 800, 100)),
        neighborIntensityOff=array("R", [0.0] * 8), neighborIntensitySingle=array("R", [1.0] * 8),
        neighborIntensityBoth=array("R", [1.0] * 8), advanceTicksPerRotation=f"R{advance:.12f}",
        headSettleTime="c7")


def fill(simulator, data, block_done=False):
    simulator.send("fillNextBuffer", buffer=f"b{len(data)}:".encode() + data,
                   blockDone="Btrue" if block_done else "Bfalse")


def run_job(simulator):
    prepare(simulator, -12.25)
    assert simulator.ask("getBufferSize") == {"result": f"c{PIXELS * 8}"}
    simulator.send("skipToEngravingPosition", position="i9000")
    for i in range(ROTATIONS):
        if i == 20:
            simulator.send("skipToEngravingPosition", position="i4000")
        fill(simulator, bytes((i * 3 + j) % 251 for j in range(PIXELS * 8)), i == 19)
    simulator.send("startEngraving")
    simulator.send("signalEndOfDownloads")
    while simulator.ask("allBuffersPlotted") == {"result": "Bfalse"}:
        time.sleep(0.005)


def engraved(path):
    """What the drum received, without its times."""
    kinds = "PREP", "DLAY", "JUMP", "ROTA", "DONE"
    return [(event.kind, event.values, event.data) for event in record.events(path) if event.kind in kinds]


class SimulatorTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = pathlib.Path(folder.name)

    def test_same_record_as_the_emulated_board(self):
        simulator = Simulator("--speed", "100", "--record", self.folder / "simulator")
        run_job(simulator)
        self.assertEqual(simulator.end(), "")
        environment = {**os.environ, "LD_PRELOAD": "libemulated_board.so", "LD_LIBRARY_PATH": str(BIN),
                       "EMULATED_BOARD_SPEED": "100", "EMULATED_BOARD_RECORD": str(self.folder / "board")}
        subprocess.run([sys.executable, "-c", BY_REGISTERS, str(PIXELS), str(ROTATIONS)], env=environment,
                       check=True, timeout=60)
        drum = engraved(self.folder / "simulator")
        self.assertEqual([kind for kind, _, _ in drum].count("ROTA"), ROTATIONS)
        self.assertEqual(drum, engraved(self.folder / "board"))

    def test_survives_its_peers(self):
        simulator = Simulator("--speed", "100")
        for nonsense in (b"\xff" * 64, struct.pack(">I", 9) + b"a", struct.pack(">I", 3) + b"x =c1", b""):
            simulator.socket.sendall(nonsense)
            simulator.socket.close()
            simulator.connect()
        simulator.send("axialMove", steps="c5", slow="Bfalse")
        simulator.send("skipToEngravingPosition", position="i5")
        self.assertEqual(simulator.ask("getAxialStatus", blockingCall="Btrue")["currentPos"], "c2000")
        prepare(simulator, 1)
        simulator.send("startEngraving")
        fill(simulator, bytes(PIXELS * 8))
        simulator.send("signalEndOfDownloads")
        while simulator.ask("getPlottedBuffers") == {"result": "c0"}:
            time.sleep(0.005)
        complaints = simulator.end()
        self.assertIn("axialMove: parameter steps has type 'c', not 'i'", complaints)
        self.assertIn("skipToEngravingPosition is refused with 0x9000", complaints)

    def test_says_what_is_wrong(self):
        simulator = Simulator()
        cases = (
            (["--speed", "fast"], 2, "the speed is a number"),
            (["--fast"], 2, "unrecognized option"),
            (["4005"], 2, "unexpected argument: 4005"),
            (["--port", str(simulator.port)], 1, "another program uses it"),
            (["--record", self.folder, "--port", str(free_port())], 1, "cannot open the record"),
        )
        for arguments, status, text in cases:
            ended = subprocess.run([BIN / "board_simulator", *arguments], capture_output=True, text=True, timeout=10)
            self.assertEqual((ended.returncode, text in ended.stderr), (status, True), ended.stderr)
        simulator.end()


if __name__ == "__main__":
    unittest.main()

"""The server on its emulated machine, as ./run starts it, in a folder of any name."""
import pathlib
import shutil
import subprocess
import tempfile
import unittest

from plant import BUILD, ORDERLY, PATIENCE, machine
from standins.frontend.frontend import FrontEnd

TOOL = pathlib.Path(__file__).parents[2] / "tools" / "emulated-server"


class Folder(unittest.TestCase):
    def test_the_server_finds_its_machine(self):
        folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory(prefix="My projects, it's ä & 100 %d ")))
        for name in ("tools", "build"):
            (folder / name).mkdir()
        shutil.copy(TOOL, folder / "tools")
        (folder / "build" / "release").symlink_to(BUILD)
        with open(folder / "log", "wb") as log:
            server = subprocess.Popen([folder / "tools" / "emulated-server"], stdout=log, stderr=log)
        self.addCleanup(server.wait)
        self.addCleanup(server.terminate)
        front_end = FrontEnd(values=machine(None))
        self.addCleanup(front_end.close)
        front_end.connect(PATIENCE)
        self.assertTrue(front_end.calibrate(timeout=PATIENCE), front_end.messages)
        front_end.send("terminate")
        self.assertEqual(server.wait(PATIENCE), ORDERLY)


if __name__ == "__main__":
    unittest.main()

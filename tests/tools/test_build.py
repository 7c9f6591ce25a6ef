"""A build that could not begin is no success."""
import pathlib
import shutil
import subprocess
import tempfile
import unittest

TOOL = pathlib.Path(__file__).parents[2] / "tools" / "build"


class Build(unittest.TestCase):
    def test_fails_when_its_log_cannot_be_written(self):
        project = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        (project / "tools").mkdir()
        shutil.copy(TOOL, project / "tools")
        (project / "build" / "dev.log").mkdir(parents=True)     # as little to be written as another user's
        result = subprocess.run([project / "tools" / "build", "dev"], capture_output=True, text=True)
        self.assertNotEqual(result.returncode, 0)
        self.assertNotIn("done", result.stdout)
        self.assertIn("build/dev.log", result.stderr)


if __name__ == "__main__":
    unittest.main()

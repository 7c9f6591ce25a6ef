"""The server starts silently whatever has become of the layout scheme."""
import pathlib
import shutil
import tempfile
import unittest

from plant import BUILD, Plant


class LayoutScheme(unittest.TestCase):
    def test_does_not_hinder_the_start(self):
        delivered = pathlib.Path(BUILD, "env/qldl17.ats").read_text()
        for name, text in {"missing": None, "altered": delivered[:500], "right": delivered}.items():
            with self.subTest(name), tempfile.TemporaryDirectory() as installation:
                scheme = pathlib.Path(shutil.copytree(f"{BUILD}/env", f"{installation}/env"), "qldl17.ats")
                scheme.write_text(text) if text else scheme.unlink()
                with Plant(environment={"YOLTLIB": installation}) as plant:  # answers, and is calibrated
                    self.assertNotIn("scheme", plant.output() + plant.log())

"""The server leaves a site's settings as they are, however old or damaged, unless a required entry is missing."""
import pathlib
import subprocess
import tempfile
import unittest

from plant import BUILD, settle

OLD = {
    "reziz.cfg": "VERSION = 50;\nARCHIVEDIR = \"/opt/ruvenko/archives\";\n",
    "reziz.conf": "CYLINDERVALUES = { NAME = \"A\"; ISSTANDARD = true; VALUES = { WIDTH = 1; }; };\n"
                  "GRAVUREPARAMETERS = { NAME = \"A\"; ISSTANDARD = true; VALUES = { ROTATIONSPEED = 100; }; };\n",
}
DAMAGED = {name: text[:-9] for name, text in OLD.items()}
SITE = pathlib.Path(__file__).parent.parent / "production" / "site"


class Settings(unittest.TestCase):
    def start(self, files):
        """Gives the site's files afterwards, and what the server said."""
        with tempfile.TemporaryDirectory() as place:
            environment, customer = settle(place), pathlib.Path(place, "customer")
            for name, text in files.items():
                (customer / name).write_text(text)
            server = subprocess.run([f"{BUILD}/bin/TarvBoxServer", "-s"], env=environment, cwd=place,
                                    capture_output=True, text=True, timeout=60)
            # Without a front-end it gives up after some seconds.
            self.assertEqual(server.returncode, 1, server.stderr)
            self.assertIn("has not sent a valid configuration", server.stderr)
            return {path.name: path.read_text() for path in customer.iterdir()}, server.stderr

    def test_stay_as_they_are(self):
        for files in {}, OLD, DAMAGED:
            with self.subTest(files=files):
                afterwards, said = self.start(files)
                self.assertEqual("Parse error" in said, files is DAMAGED)
                self.assertEqual(afterwards, files)

    def test_a_required_entry_is_added_once_and_nothing_is_lost(self):
        lines = (SITE / "reziz.conf").read_text().splitlines(keepends=True)
        files = {"reziz.cfg": (SITE / "reziz.cfg").read_text() + "IMPORTMODE = \"Taverlind\";\n",
                 "reziz.conf": "".join(line for line in lines if not line.startswith("ALIGNMENTLINES"))}
        first, _ = self.start(files)
        self.assertEqual(first["reziz.cfg"], files["reziz.cfg"])
        for kept in "alignmentlines =", 'dotgain_gradation = "gain"', "correct_opaque_white = false", "minlevels = 3":
            self.assertIn(kept, first["reziz.conf"].lower())
        self.assertEqual(self.start(first)[0], first)


if __name__ == "__main__":
    unittest.main()

"""The server only reads a site's settings, however old or damaged they are."""
import pathlib
import subprocess
import tempfile
import unittest

from plant import BUILD, settle

OLD = {
    "reziz.cfg": "VERSION = 50;\nIMPORTMODE = \"Taverlind\";\nARCHIVEDIR = \"/opt/ruvenko/archives\";\n",
    "reziz.conf": "CYLINDERVALUES = { NAME = \"A\"; ISSTANDARD = true; VALUES = { WIDTH = 1; }; };\n"
                  "GRAVUREPARAMETERS = { NAME = \"A\"; ISSTANDARD = true; VALUES = { ROTATIONSPEED = 100; }; };\n",
}
DAMAGED = {name: text[:-9] for name, text in OLD.items()}


class Settings(unittest.TestCase):
    def test_stay_as_they_are(self):
        for files in {}, OLD, DAMAGED:
            with self.subTest(files=files), tempfile.TemporaryDirectory() as place:
                environment, customer = settle(place), pathlib.Path(place, "customer")
                for name, text in files.items():
                    (customer / name).write_text(text)
                server = subprocess.run([f"{BUILD}/bin/TarvBoxServer", "-s"], env=environment, cwd=place,
                                        capture_output=True, text=True, timeout=60)
                # Without a front-end it gives up after some seconds.
                self.assertEqual(server.returncode, 1, server.stderr)
                self.assertIn("has not sent a valid configuration", server.stderr)
                self.assertEqual("Parse error" in server.stderr, files is DAMAGED)
                self.assertEqual({path.name: path.read_text() for path in customer.iterdir()}, files)


if __name__ == "__main__":
    unittest.main()

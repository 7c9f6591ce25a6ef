"""The server only reads a site's settings, however old or damaged they are."""
import os
import pathlib
import subprocess
import tempfile
import unittest

BUILD = os.environ["BUILD"]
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
                directory = {name: pathlib.Path(place, name) for name in ("var", "customer", "projects", "tmp")}
                for path in directory.values():
                    path.mkdir()
                for name, text in files.items():
                    (directory["customer"] / name).write_text(text)
                environment = {
                    "PATH": os.environ["PATH"], "LANGUAGE": "eng", "HOST": "plant", "YOLTLIB": BUILD,
                    "YOLTENV": f"{BUILD}/env", "VUDOVUR": directory["var"], "QL_CUSTOMER": directory["customer"],
                    "QL_PROJECTS": directory["projects"], "TMP": directory["tmp"]}
                server = subprocess.run([f"{BUILD}/bin/TarvBoxServer", "-s"], env=environment, cwd=place,
                                        capture_output=True, text=True, timeout=60)
                # Without a front-end it gives up after some seconds.
                self.assertEqual(server.returncode, 1, server.stderr)
                self.assertIn("has not sent a valid configuration", server.stderr)
                self.assertEqual("Parse error" in server.stderr, files is DAMAGED)
                self.assertEqual({path.name: path.read_text() for path in directory["customer"].iterdir()}, files)


if __name__ == "__main__":
    unittest.main()

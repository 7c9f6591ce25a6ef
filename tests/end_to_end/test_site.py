"""What the server's start does to a site's files."""
import os
import pathlib
import shutil
import tempfile
import unittest

from plant import BUILD, Plant

SITE = pathlib.Path(__file__).parent.parent / "production" / "site"


class Site(unittest.TestCase):
    def test_a_bare_installation_gets_only_its_directories(self):
        with Plant(calibrated=False) as plant:
            self.assertEqual(plant.output(), "")
            self.assertEqual(os.listdir(plant.path("customer")), [])
            self.assertTrue(os.path.isdir(plant.path("projects", "flexdat", "gradations")))

    def test_a_missing_entry_is_added_once_and_nothing_is_lost(self):
        with tempfile.TemporaryDirectory() as customer:
            shutil.copytree(SITE, customer, dirs_exist_ok=True)
            defaults = pathlib.Path(customer, "reziz.conf")
            defaults.write_text(defaults.read_text().replace("MDCRTICONTROL", "OUTDATED"))
            stamps = []
            for _ in range(2):
                with Plant(calibrated=False, environment={"QL_CUSTOMER": customer, "YOLTENV": f"{customer}:{BUILD}/env"}):
                    stamps.append((defaults.stat().st_mtime_ns, defaults.stat().st_ino))
            self.assertEqual(stamps[0], stamps[1])
            for kept in ("MDCRTICONTROL", r'DOTGAIN_GRADATION *= "gain"', "CORRECT_OPAQUE_WHITE *= false", "irregular_plus"):
                self.assertRegex(defaults.read_text(), kept)

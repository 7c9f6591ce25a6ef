"""A disk that is full costs what needs it, and nothing else."""
import os
import unittest

from plant import ORDERLY, Plant

from area_jobs import build, noise


class FullDisk(unittest.TestCase):
    def test_data_that_are_kept_for_another_area(self):
        with Plant(disks={"tmp": "64k"}) as plant:
            large, small = (build(noise(lines), areas=({}, {"positionX": 20000.0, "imageMirrorX": True}))
                            for lines in (2000, 20))
            self.assertFalse(plant.engrave(large))
            self.assertEqual([each.end for each in plant.passes()], ["finished"])       # and not half of the other
            self.assertIn("Cannot", plant.front_end.errors()[0])
            self.assertNotIn("%s", plant.front_end.errors()[0])
            self.assertEqual(os.listdir(plant.path("tmp")), [])
            self.assertTrue(plant.engrave(small))
            self.assertEqual(plant.differences(small, 1), [])
            self.assertEqual(plant.terminate(), ORDERLY)

    def test_the_log(self):
        with Plant(disks={"var": "256k"}) as plant:
            with open(plant.path("var", "other"), "wb", buffering=0) as other:
                while other.write(bytes(100)) == 100:
                    pass
            before, job = plant.log(), build(noise(20))
            self.assertTrue(plant.engrave(job))
            self.assertEqual(plant.differences(job), [])
            self.assertTrue(plant.log().startswith(before))
            os.remove(plant.path("var", "other"))
            self.assertEqual(plant.terminate(), ORDERLY)
            self.assertTrue(plant.log().endswith(" TarvBoxServer terminated\n"))


if __name__ == "__main__":
    unittest.main()

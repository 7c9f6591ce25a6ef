"""Whatever a job asks for, the drum receives exactly that."""
import unittest

from plant import ORDERLY, Plant

from area_jobs import JOBS, REFUSED, build, noise
from standins.job import jobs
from standins.job.chart import chart



def blank_before_a_picture():
    """Two areas on blank data, in a job where 0 is laser off, and one with lines."""
    job = build(noise(-200), areas=({}, {"positionX": 2500.0}))
    job.files.append(build(noise(10)).files[0])
    job.ruz.header.qgfCount = 2
    job.add_area(QGFNumber=2, positionX=5000.0)
    return job.finish()


class Pictures(unittest.TestCase):
    def test_every_kind_of_job(self):
        cases = {**JOBS, **REFUSED, "Chart": (lambda: jobs.from_picture(chart(150, True), MultiChannel=2), {}),
                 "BlankBeforeAPicture": (blank_before_a_picture, {})}
        with Plant() as plant:
            for name, (make, changes) in cases.items():
                with self.subTest(name):
                    job, since, messages = make(), len(plant.passes()), len(plant.front_end.messages)
                    plant.configure(**changes)
                    self.assertEqual(plant.engrave(job), name not in REFUSED)
                    errors = plant.front_end.errors(messages)
                    if name in REFUSED:
                        self.assertEqual((len(errors), plant.passes()[since:]), (1, []))
                    else:
                        self.assertEqual((errors, plant.differences(job, since)), ([], []))
            self.assertEqual(plant.terminate(), ORDERLY)


if __name__ == "__main__":
    unittest.main()

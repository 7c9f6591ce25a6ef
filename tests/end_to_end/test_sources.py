"""A job comes over the data connection, from a local path or by FTP, to the board or to the simulator."""
import os
import socket
import unittest

from ftp_server import FTPServer
from plant import Plant

from area_jobs import build, noise
from standins.drum import drum
from standins.frontend.frontend import DATA_PORT


def two_areas():
    """Both areas are engraved twice, and their data are mirrored in the second one."""
    job = build(noise(30, -200, 20), areas=({}, {"positionX": 4000.0, "mirrorX": True, "imageMirrorX": True}),
                MultiChannel=3, TrackRepeat=2, TrackRepeatMode=1)
    job.ruz.header.Description = "plant:/jobs/two.ruz"
    return job


class Sources(unittest.TestCase):
    def test_all_ways_lead_to_the_same_rotations(self):
        job, rotations = two_areas(), {}
        for simulated in (False, True):
            with Plant(simulated=simulated) as plant, FTPServer(plant.path("projects")):
                os.mkdir(plant.path("projects", "jobs"))
                path = job.save(plant.path("projects", "jobs", "two"))[0]
                for name, engrave in {
                        "online": lambda: plant.engrave(job),
                        "file": lambda: plant.engrave_uri(path),
                        "file of this machine": lambda: plant.engrave_uri("//plant" + path),
                        "FTP": lambda: plant.engrave_uri("//127.0.0.1/jobs/two.ruz"),
                        "FTP from the second host": lambda: plant.engrave_uri("//127.0.0.9/jobs/two.ruz",
                                                                              source="127.0.0.1")}.items():
                    with self.subTest(name, simulated=simulated):
                        since, logged = len(plant.passes()), len(plant.log())
                        self.assertTrue(engrave(), plant.front_end.messages[-5:])
                        self.assertEqual(plant.differences(job, since), [])
                        self.assertEqual(plant.log()[logged:].count("Engraving part finished"), 4)
                        rotations[name, simulated] = [
                            [(rotation.position, rotation.beams) for rotation in each.rotations]
                            for each in plant.passes()[since:]]
                self.assertEqual(os.listdir(plant.path("tmp")), [])
                with open(f"/proc/{plant.process.pid}/task/{plant.process.pid}/children", encoding="ascii") as children:
                    self.assertEqual(children.read(), "")
        first = rotations["online", False]
        self.assertEqual([name for name, found in rotations.items() if found != first], [])

    def test_jobs_wait_for_their_turn(self):
        first, second, third = (build(noise(lines), areas=({}, {"positionX": 3000.0})) for lines in (150, 7, 9))
        with Plant(rpm=6) as plant:
            front_end, path = plant.front_end, third.save(plant.path("projects", "third"))[0]
            front_end.start_job(first.stream())
            plant.wait_for_state("running")
            with socket.create_connection(("localhost", DATA_PORT)) as sender:
                sender.sendall(b"".join(second.stream()))       # and closes at once
            front_end.send("startEngraving", ruzURI=path)
            front_end.send("setLaserBeamsDirect", levels=[1.0])
            plant.wait(lambda: len(front_end.results) == 2)
            self.assertEqual(front_end.errors(), ["Cannot start second engraving, there is already one running",
                                                  "Cannot activate DirectAccess because an engraving is running"])
            plant.wait_for_state("idle")
            self.assertTrue(plant.engrave_uri(path))
            for job, since in ((third, 4), (second, 2), (first, 0)):
                self.assertEqual(list(drum.compare(plant.passes()[since:since + 2], job, front_end.values)), [])

    def test_a_copied_job_takes_the_data_beside_it(self):
        """Or, when it has none, those of its original, but never some of both."""
        def edition(lines):
            job = build(noise(lines), areas=({},))
            job.files *= 2
            job.ruz.header.qgfCount = 2
            job.ruz.header.Description = "plant:/original/two.ruz"
            job.add_area(QGFNumber=2, positionX=1000.0)
            return job.finish()

        original, copy = edition(7), edition(9)
        with Plant() as plant, FTPServer(plant.path("projects")) as server:
            for job, folder in ((original, "original"), (copy, "copy")):
                os.mkdir(plant.path("projects", folder))
                _, first, second = job.save(plant.path("projects", folder, "two"))
            self.assertTrue(plant.engrave_uri("//127.0.0.1/copy/two.ruz"))
            self.assertEqual(plant.differences(copy), [])
            retrieve = server.handler.ftp_RETR
            server.handler.ftp_RETR = lambda client, path: (
                client.respond("450 Busy.") if path == first else retrieve(client, path))
            self.assertFalse(plant.engrave_uri("//127.0.0.1/copy/two.ruz"))
            os.remove(first)
            server.handler.ftp_RETR = retrieve
            self.assertTrue(plant.engrave_uri("//127.0.0.1/copy/two.ruz"))
            self.assertEqual(plant.differences(original, 2), [])
            os.rename(second, first)
            self.assertFalse(plant.engrave_uri("//127.0.0.1/copy/two.ruz"))
            self.assertIn("FTP server 127.0.0.1: cannot open file: /copy/two_2.qgf", plant.front_end.errors())

    def test_an_ftp_server_that_has_no_patience(self):
        job = build(noise(100), areas=({}, {"QGFNumber": 1, "positionX": 2000.0}))
        job.ruz.header.Description = "plant:/two.ruz"
        with Plant(rpm=6) as plant, FTPServer(plant.path("projects")) as server:
            server.handler.timeout = 0.5
            job.save(plant.path("projects", "two"))
            self.assertTrue(plant.engrave_uri("//127.0.0.1/two.ruz"))
            self.assertEqual(plant.differences(job), [])
            self.assertIn("Reconnect successful.", plant.log())
            server.handler.timeout = 60
            plant.configure(ftpPassword="wrong")
            self.assertFalse(plant.engrave_uri("//127.0.0.1/two.ruz"))
            self.assertIn("login as user 'engraving' failed: 530 ", plant.front_end.errors()[-1])
            for uri in ("//127.0.0.1", "/missing.ruz", "//127.0.0.1/\r\nDELE two.ruz"):
                self.assertFalse(plant.engrave_uri(uri))
            self.assertTrue(os.path.exists(plant.path("projects", "two.ruz")))


if __name__ == "__main__":
    unittest.main()

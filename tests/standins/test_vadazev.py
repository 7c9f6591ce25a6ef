import unittest

from standins.vadazev.reservations import Reservations, overlap


class Patterns(unittest.TestCase):
    def test_overlap(self):
        for first, second, expected in [
            ("abc", "abc", True),
            ("abc", "ab", False),
            ("log:*", "log:00812-0-host", True),
            ("log:*", "log2:*", False),
            ("a*c", "*b*", True),
            ("a?c", "ab*d", False),
            ("*", "", True),
        ]:
            self.assertEqual(overlap(first, second), expected, (first, second))
            self.assertEqual(overlap(second, first), expected, (second, first))


class Table(unittest.TestCase):
    def test_users_share_what_was_reserved(self):
        table = Reservations()
        self.assertIsNone(table.reserve("here", 1, False, "disk:*"))
        table.use("here", 2, False, "disk:*")
        table.release("here", 1, "disk:*")
        self.assertEqual(table.reserve("here", 3, False, "disk:1").pid, 2)
        table.free("here", 2, "*")
        self.assertIsNone(table.reserve("here", 3, False, "disk:1"))

"""The catalogues are exactly the bytes that the programs read, and mistakes in texts stop the build."""

import pathlib
import subprocess
import tempfile
import unittest

TOOL = pathlib.Path(__file__).parents[2] / "tools" / "compile-messages"


class CompileMessages(unittest.TestCase):
    def compile(self, files):
        directory = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        paths = []
        for name, text in files.items():
            paths.append(directory / name)
            paths[-1].write_text(text, encoding="utf-8")
        self.result = subprocess.run([TOOL, directory / "out", *paths], capture_output=True, text=True)
        return directory / "out"

    def test_sections_and_codes_are_sorted_by_their_bytes(self):
        out = self.compile({
            "a.txt": "yolterr\n# small letters come behind capitals\n 10  ten\\nlines\n9 \" nine \"\n",
            "Zebra.txt": "yolterr\n300 gr\u00fcn\n[aa]\n1 x\n",
            "Other.txt": "yoltmsg\n0 other\n",
        })
        self.assertEqual(self.result.stderr, "")
        self.assertEqual(
            (out / "yolterr.srf").read_bytes(),
            b"Zebra" + bytes(11) + b"\1\0\5\0" + b"\x2c\1\0\0" + b"gr\xfcn\0"
            + b"a" + bytes(15) + b"\2\0\x11\0" + b"\x09\0\0\0\x0a\0\7\0" + b" nine \0ten\nlines\0"
            + b"aa" + bytes(14) + b"\1\0\2\0" + b"\1\0\0\0" + b"x\0")
        self.assertEqual((out / "REREDOViru.srf").read_bytes(), b"")  # there, but without texts

    def test_mistakes_are_named_with_their_line(self):
        long = "x" * 5000
        for files, complaint in (
            ({"A.txt": "yolter\n1 x"}, "A.txt:1: the first line must name a catalogue"),
            ({"A.txt": "yolterr\n1 x\n1 y"}, "A.txt:3: section A already has a text 1"),
            ({"A.txt": "yolterr\n1 x", "B.txt": "yolterr\n[A]\n1 y"}, "B.txt:3: section A already has"),
            ({"A.txt": "yolterr\n65536 x"}, "A.txt:2: the code 65536"),
            ({"A.txt": "yolterr\nx"}, "A.txt:2: expected a code and its text"),
            ({"A.txt": "yolterr\n1 \u20ac"}, "A.txt:2: the character"),
            ({"SeventeenLetters_.txt": "yolterr\n1 x"}, "does not have 1 to 16"),
            ({"A.txt": "yolterr\n" + "\n".join(f"{i} {long}" for i in range(14))}, "section A is too large"),
            ({"A.txt": "yolterr\n" + "\n".join(f"{i} x" for i in range(15001))}, "section A is too large"),
        ):
            with self.subTest(complaint):
                out = self.compile(files)
                self.assertNotEqual(self.result.returncode, 0)
                self.assertIn(complaint, self.result.stderr)
                self.assertFalse(out.exists())


if __name__ == "__main__":
    unittest.main()

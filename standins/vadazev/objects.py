"""The typed objects of request protocols, as (letter, value) pairs."""

import struct

NUMBERS = {"B": ">B", "I": ">i", "L": ">q", "R": ">d"}


def receive(stream):
    """One object from a binary file. EOFError when the stream has ended."""
    letter = stream.read(1).decode("latin-1")
    if letter in NUMBERS:
        form = NUMBERS[letter]
        return letter, struct.unpack(form, stream.read(struct.calcsize(form)))[0]
    if letter == "V":
        return letter, None
    if not letter:
        raise EOFError
    (count,) = struct.unpack(">I", stream.read(4))
    if letter == "A":
        return letter, [receive(stream) for _ in range(count)]
    return letter, stream.read(count)


def encode(letter, value=None):
    if letter in NUMBERS:
        return letter.encode() + struct.pack(NUMBERS[letter], value)
    if letter == "V":
        return b"V"
    content = b"".join(encode(*one) for one in value) if letter == "A" else value
    return letter.encode() + struct.pack(">I", len(value)) + content

"""Requests as they travel between server and front-end.

A request is a name with typed values. Python's own types stand for most of
them: bool, float, str (one character per byte) and list; whole numbers need
one of the types below.
"""
import re
import struct


class Card(int):
    """A number from 0 to 2^32 - 1."""


class Card8(int):
    pass


class Card16(int):
    pass


class Card64(int):
    pass


class Int(int):
    """A signed number of 32 bits."""


class Int64(int):
    pass


LETTERS = {"c": Card, "e": Card8, "W": Card16, "C": Card64, "i": Int, "I": Int64,
           "B": bool, "R": float, "S": str, "A": list, "b": bytes}
LETTER_OF = {kind: letter for letter, kind in LETTERS.items()}


class RequestError(Exception):
    """A text that is no request."""


def write_value(value):
    letter = LETTER_OF.get(type(value))
    if letter is None:
        raise TypeError(f"a request cannot hold {value!r}; whole numbers are Card or Int")
    if letter == "B":
        body = b"true" if value else b"false"
    elif letter == "R":
        body = b"%.12f" % value
    elif letter in "Sb":
        data = value if letter == "b" else value.encode("latin-1", "replace")
        body = b"%d:%s" % (len(data), data)
    elif letter == "A":
        body = b"%d %s" % (len(value), b" ".join(map(write_value, value)))
    else:
        body = b"%d" % value
    return letter.encode() + body


def write_request(name, parameters):
    return b" ".join([name.encode("latin-1")] + [key.encode("latin-1") + b"=" + write_value(value)
                                                 for key, value in parameters.items()])


def frame(name, parameters):
    text = write_request(name, parameters)
    return struct.pack(">I", len(text)) + text


def read_value(text, at):
    """Gives the value that begins at a position and the position behind it."""
    letter = text[at:at + 1].decode("latin-1")
    kind = LETTERS.get(letter)
    if kind is None:
        raise RequestError(f'unknown type "{letter}" at byte {at}')
    end = text.find(b":" if letter in "Sb" else b" ", at)
    end = len(text) if end < 0 else end
    token = text[at + 1:end]
    if letter == "B":
        return token == b"true", end
    try:
        if letter == "R":
            return float(token), end
        number = int(token)
    except ValueError:
        raise RequestError(f"no number at byte {at}: {token[:40]!r}") from None
    if letter in "Sb":
        data = text[end + 1:end + 1 + number]
        if len(data) != number:
            raise RequestError(f"{number} bytes announced, {len(data)} there")
        return (data if letter == "b" else data.decode("latin-1")), end + 1 + number
    if letter == "A":
        values, at = [], end
        for _ in range(number):
            value, at = read_value(text, at + 1)
            values.append(value)
        return values, at if number else end + 1
    return kind(number), end


def read_request(text):
    """Gives name and parameters of a request's text."""
    name, _, _ = text.partition(b" ")
    parameters, at = {}, len(name)
    while text[at:].strip(b" \t\n\0"):
        while text[at] in b" \t\n\0":
            at += 1
        equals = text.find(b"=", at)
        if equals < 0:
            raise RequestError(f"a parameter without value: {text[at:at + 40]!r}")
        parameters[text[at:equals].decode("latin-1")], at = read_value(text, equals + 1)
    return name.decode("latin-1"), parameters


def guess_value(text):
    """Reads a value that a person typed: with its type letter, or by its looks."""
    if text in ("true", "false"):
        return text == "true"
    if re.fullmatch(r"[ceWCiI]-?\d+|R[-+\d.eE]+|B(true|false)|[SAb]\d+[: ].*", text, re.DOTALL):
        value, end = read_value(text.encode("latin-1", "replace"), 0)
        if end >= len(text):
            return value
    if re.fullmatch(r"[-+]?(\d+\.?\d*|\.\d+)([eE][-+]?\d+)?", text):
        return float(text)
    return text

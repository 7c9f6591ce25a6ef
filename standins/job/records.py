"""Fixed binary records of job and gravure data files.

Integers are stored most significant byte first, reals (binary64) least
significant byte first, texts in 256 bytes.
"""
import struct


class FormatError(Exception):
    """The bytes are not what the format allows."""


def explain(error):
    """What went wrong, for a person: without the error's number, but with the file's name."""
    if isinstance(error, OSError) and error.strerror:
        return f"{error.filename}: {error.strerror}" if error.filename else error.strerror
    return str(error)


class Kind:
    def __init__(self, code, default, encode=None, decode=None):
        self.struct = struct.Struct(code)
        self.size = self.struct.size
        self.default = default
        self.encode = encode or (lambda value: value)
        self.decode = decode or (lambda value: value)

    def pack(self, value):
        return self.struct.pack(self.encode(value))

    def unpack(self, data, at):
        return self.decode(self.struct.unpack_from(data, at)[0])


def _encode_text(value):
    data = value.encode("latin-1", "replace")
    if len(data) > 256:
        raise FormatError(f"a text of {len(data)} characters does not fit into 256")
    return data


INT = Kind(">i", 0)
INT64 = Kind(">q", 0)
REAL = Kind("<d", 0.0)
CHAR = Kind(">B", 0)
BOOL = Kind(">B", False, lambda value: 255 if value else 0, bool)
TEXT = Kind("256s", "", _encode_text, lambda data: data.split(b"\0")[0].decode("latin-1"))
SET = Kind(">i", 0, None, lambda value: value & 255)
TABLE = Kind("1024s", tuple(range(256)), lambda values: struct.pack(">256i", *values),
             lambda data: struct.unpack(">256i", data))


def enum(highest):
    """One byte; a stored value above the highest one counts as 0."""
    return Kind(">B", 0, None, lambda value: value if value <= highest else 0)


class Field:
    def __init__(self, name, kind, default=None, unit="", since=0):
        self.name = name
        self.kind = kind
        self.default = kind.default if default is None else default
        self.unit = unit
        self.since = since


class Layout:
    """The fields of one record in the order in which they are stored."""

    def __init__(self, name, *fields):
        self.name = name
        self.fields = fields
        self.by_name = {field.name: field for field in fields}

    def new(self, **values):
        return Record(self, values)

    def pack(self, record, size, version=0):
        data = b"".join(field.kind.pack(getattr(record, field.name))
                        for field in self.fields if field.since <= version)
        return data.ljust(size, b"\0")[:size]

    def unpack(self, data, version=0):
        record, at = self.new(), 0
        for field in self.fields:
            if field.since <= version:
                if at + field.kind.size > len(data):
                    raise FormatError(f'the {self.name} ends before "{field.name}"')
                setattr(record, field.name, field.kind.unpack(data, at))
                at += field.kind.size
        return record


class Record:
    """Values by field name; names that the layout lacks are refused."""

    def __init__(self, layout, values):
        object.__setattr__(self, "layout", layout)
        for field in layout.fields:
            object.__setattr__(self, field.name, field.default)
        for name, value in values.items():
            setattr(self, name, value)

    def __setattr__(self, name, value):
        if name not in self.layout.by_name:
            raise AttributeError(f'a {self.layout.name} has no "{name}"')
        object.__setattr__(self, name, value)

    def __eq__(self, other):
        return isinstance(other, Record) and self.values() == other.values()

    def values(self):
        return {field.name: getattr(self, field.name) for field in self.layout.fields}

    def describe(self, all_fields=False, skip=()):
        """One line for each field that differs from its default."""
        for field in self.layout.fields:
            value = getattr(self, field.name)
            if field.name in skip or (value == field.default and not all_fields):
                continue
            if isinstance(value, tuple):
                value = " ".join(map(str, value))
            elif isinstance(value, float):
                value = f"{value:.10g}"
            elif isinstance(value, bool):
                value = "yes" if value else "no"
            yield f'{field.name:<24}{value}{" " + field.unit if field.unit else ""}'


def read_exactly(source, count):
    """Reads count bytes from a file or from the file of a socket."""
    parts, missing = [], count
    while missing:
        data = source.read(missing)
        if not data:
            raise FormatError("the data end too early")
        parts.append(data)
        missing -= len(data)
    return b"".join(parts)

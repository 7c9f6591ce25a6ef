"""A server of request protocols, written from what goes over the wire.

usage: peer.py PORT [close]

Writes a line for each request that it gets. With "close" it ends every connection at once.
"""

import os
import socketserver
import struct
import sys

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__)))))

from standins.vadazev.objects import encode, receive  # noqa: E402


def short(letter, value):
    if letter == "A":
        return "[" + " ".join(short(*one) for one in value) + "]"
    return value.decode("latin-1")[:40] if letter == "S" else str(value)


def reply(name, parameters):
    """The bytes that answer a request; a value stands behind its code."""
    identity = ("A", [("S", b"host"), ("S", b"program"), ("I", 12), ("I", 0), ("I", 3)])
    result = {
        "ECHO": lambda: parameters,
        "SUPPORTED_VERSIONS": lambda: [("I", 10)],
        "CURRENT_CLIENTS": lambda: [("A", [("A", [identity, ("S", b"busy")]), ("I", 1)])],
        "MEMORY_CONSUMPTION": lambda: [("A", [("S", b"much"), ("S", b"more")])],
        "DEBUG_SERVICE": lambda: [("S", b"debugging")],
    }.get(name, list)()
    return encode("A", [("I", 0), *result]) + b"\n"


class Connection(socketserver.StreamRequestHandler):
    def handle(self):
        if "close" in sys.argv:
            return
        try:
            while True:
                self.serve(*receive(self.rfile))
        except (EOFError, ConnectionError, struct.error):
            pass

    def serve(self, _, request):
        assert self.rfile.read(1) == b"\n"
        (_, name), _, (_, wants_result), *parameters = request
        name = name.decode()
        sys.stdout.write(" ".join([name, *(short(*one) for one in parameters)]) + "\n")
        sys.stdout.flush()
        if name == "RAW":  # the caller says what it wants to get
            self.wfile.write(parameters[0][1])
        elif wants_result:
            self.wfile.write(reply(name, parameters))
        elif name == "SET_EVENT_MASK":
            event = struct.pack(">Bid", 1, -5, 2.5) + struct.pack(">I", 5) + b"ready"
            self.wfile.write(struct.pack(">I", len(event)) + event)


class Server(socketserver.ThreadingTCPServer):
    allow_reuse_address = True
    daemon_threads = True


with Server(("127.0.0.1", int(sys.argv[1])), Connection) as server:
    print("listening", flush=True)
    server.serve_forever()

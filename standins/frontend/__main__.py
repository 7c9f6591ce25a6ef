#!/usr/bin/python3
"""Runs an engraving server as its operator would.

Every command first waits for the server and sends it the machine's
configuration, then serves the machine's side of whatever the server asks for.
"""
import argparse
import contextlib
import os
import select
import shutil
import signal
import socket
import sys

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__)))))

from standins.frontend import configuration  # noqa: E402
from standins.frontend.frontend import PORT, ConnectionLost, FrontEnd  # noqa: E402
from standins.frontend.requests import RequestError, guess_value  # noqa: E402
from standins.job import jobs  # noqa: E402
from standins.job.records import FormatError, explain  # noqa: E402

EXIT_STATUS = """exit status:
  0  done
  1  the server or the machine could not do it
  2  a wrong argument, configuration or job
  3  no connection to the server
  130  interrupted with Ctrl-C; the machine was stopped first
"""

INTERRUPTS = (signal.SIGINT, signal.SIGTERM, signal.SIGHUP)
SETTLE_TIME = 3.0       # seconds that the machine may need behind an earlier job


class Interrupt:
    """Ctrl-C and its like, noticed only between two steps of the front-end.

    A task that broke off in the middle would count as done.
    """

    def __init__(self, front_end):
        self.front_end = front_end
        self.pending = False
        for number in INTERRUPTS:
            signal.signal(number, self.note)

    def note(self, *_):
        if not self.front_end.connection:
            raise KeyboardInterrupt
        self.pending = True

    def check(self):
        if self.pending:
            self.pending = False
            raise KeyboardInterrupt


class Display:
    """Prints what happens; on a terminal with a line that shows the progress."""

    def __init__(self, verbose, quiet):
        self.verbose = verbose
        self.quiet = quiet
        self.terminal = sys.stdout.isatty() and not quiet
        self.line = ""
        self.tenth = 0
        self.front_end = None
        self.hint = ""

    def request(self, name, parameters):
        if self.verbose > 1:
            values = " ".join(f"{key}={value}" for key, value in parameters.items())
            self.print(f"<- {name} {values}".rstrip())
        elif name == "setMessage":
            self.message(parameters["category"], parameters["text"])
        elif name == "frontEndMessage":
            self.message("E", parameters["text"])
        elif name == "logMessages" and self.verbose:
            self.print(*(f"   {line}" for line in parameters["messages"]))
        elif name in FrontEnd.TASKS and self.verbose:
            self.print(f"Task: {name}")
        if name == "setStatus":
            self.progress()

    def message(self, category, text):
        if category == "E":
            self.print(f"error: {text}", error=True)
        elif category == "W":
            self.print(f"warning: {text}", error=True)
        elif category == "I" and not self.quiet or self.verbose:
            self.print(text)

    def print(self, *lines, error=False):
        self.clear()
        for line in lines:
            self.write(line + "\n", sys.stderr if error else sys.stdout)
        self.draw()

    def write(self, text, stream=None):
        """Goes on without a terminal that was closed: the machine must not wait for it."""
        with contextlib.suppress(OSError):
            print(text, end="", file=stream or sys.stdout, flush=True)

    def progress(self):
        status = self.front_end.status
        area, areas = status.get("engravingAreaNumber", 0), status.get("engravingAreaCount", 0)
        if not areas or not self.front_end.started:
            self.line, self.tenth = "", 0
            self.clear()
            return
        done = (max(area, 1) - 1 + status.get("engravingAreaDonePercent", 0.0) / 100) / areas
        if self.terminal:
            width = max(10, min(40, shutil.get_terminal_size().columns - 60 - len(self.hint)))
            full = int(done * width)
            left = status.get("engravingTimeLeft", 0.0)
            self.line = (f'{status.get("status", ""):<12} [{"#" * full}{"." * (width - full)}] {done:6.1%}'
                         + (f"  area {area}/{areas}" if areas > 1 else "")
                         + (f"  {int(left) // 60}:{int(left) % 60:02} left" if left >= 1 else "")
                         + f"  {self.hint}")
            self.draw()
        elif int(done * 10) > self.tenth and not self.quiet:
            self.tenth = int(done * 10)
            self.write(f"{self.tenth * 10} % engraved\n")

    def clear(self):
        if self.terminal:
            self.write("\r\x1b[K")

    def draw(self):
        if self.terminal and self.line:
            columns = shutil.get_terminal_size().columns
            self.write("\r\x1b[K" + self.line[:columns - 1])


class Keys:
    """Single keys from a terminal, as only one front-end at a time can talk to the server."""

    REQUESTS = {b"p": "pauseEngraving", b"r": "resumeEngraving", b"s": "stopEngraving"}

    def __enter__(self):
        self.saved = None
        if sys.stdin.isatty() and sys.stdout.isatty():
            import termios
            import tty
            self.saved = termios.tcgetattr(sys.stdin)
            tty.setcbreak(sys.stdin)
        return self

    def __exit__(self, *_):
        if self.saved:
            import termios
            termios.tcsetattr(sys.stdin, termios.TCSADRAIN, self.saved)

    def serve(self, front_end):
        if self.saved and select.select([sys.stdin], [], [], 0)[0]:
            request = self.REQUESTS.get(os.read(sys.stdin.fileno(), 1))
            if request:
                front_end.send(request)


def show_status(front_end):
    for name, value in sorted(front_end.status.items()):
        if isinstance(value, bool):
            value = "yes" if value else "no"
        elif isinstance(value, float):
            value = f"{value:.1f}"
        print(f"{name:<26}{value}")


def connect(front_end, options):
    """Waits for the server and its first status; what is sent before would only lie in a queue."""
    def tell(text):
        if not options.quiet:
            options.display.print(text, error=True)

    patience = min(options.wait, 1.0)
    try:
        front_end.connect(patience)
    except socket.gaierror:
        raise
    except OSError:
        if options.wait <= patience:
            raise
        tell(f"Waiting for a server at {options.host}, port {PORT}")
        front_end.connect(options.wait - patience)
    if not front_end.wait(front_end.state, 2):
        tell("The server does not answer yet; another front-end may be connected to it.")
        if not front_end.wait(front_end.state, 18):
            raise ConnectionLost("the server does not answer; end the other front-end first, if there is one")


def command_status(front_end, options):
    show_status(front_end)
    return 0


def command_watch(front_end, options):
    front_end.wait(timeout=options.seconds)
    return 0


def command_calibrate(front_end, options):
    return 0 if front_end.calibrate(options.drive or ("advance", "focus")) else 1


def command_engrave(front_end, options):
    # The end of a job that still runs would count as the end of this one.
    if not front_end.wait(lambda: front_end.state() in ("initializing", "idle", "error"), SETTLE_TIME):
        options.display.print(f'The machine is still busy: {front_end.state()}. "watch" shows what it does, '
                              '"send stopEngraving" ends it.', error=True)
        return 1
    if not options.as_it_is and not front_end.calibrated():
        if not front_end.calibrate():
            return 1
    if options.uri:
        front_end.start_uri(options.uri, options.source)
    else:
        front_end.start_job(options.pieces)
    with Keys() as keys:
        options.display.hint = "p pause, r resume, s stop" if keys.saved else ""
        front_end.each_round = lambda check=front_end.each_round: (check(), keys.serve(front_end))
        engraved = front_end.finish_job()
    options.display.line = ""
    options.display.print("The job is engraved." if engraved else "The job was not engraved.",
                          error=not engraved)
    return 0 if engraved else 1


def command_beams(front_end, options):
    errors = len(front_end.errors())
    front_end.send("setLaserBeamsDirect", levels=options.level)
    if not front_end.wait(lambda: front_end.beams_on() or len(front_end.errors()) > errors, 10):
        options.display.print("The server does not switch the beams on.", error=True)
    if not front_end.beams_on():
        return 1
    options.display.print("The beams are on until Ctrl-C.")
    front_end.wait(lambda: not front_end.beams_on(), options.seconds)
    front_end.send("endLaserBeamsDirectMode")
    return 0 if front_end.wait(lambda: not front_end.beams_on(), 10) else 1


def command_send(front_end, options):
    errors = len(front_end.errors())
    front_end.send(options.request, **dict(options.parameter))
    front_end.wait(timeout=options.seconds)
    return 1 if len(front_end.errors()) > errors else 0


def parameter(text):
    name, equals, value = text.partition("=")
    if not equals or not name:
        raise argparse.ArgumentTypeError(f'"{text}" is no NAME=VALUE')
    try:
        return name, guess_value(value)
    except RequestError as error:
        raise argparse.ArgumentTypeError(str(error)) from None


def level(text):
    try:
        value = float(text)
    except ValueError:
        value = -1
    if not 0 <= value <= 1:
        raise argparse.ArgumentTypeError(f'a level is a number from 0 to 1, not "{text}"')
    return value


def parse_arguments(arguments):
    parser = argparse.ArgumentParser(prog="python3 standins/frontend", description=__doc__, epilog=EXIT_STATUS,
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", default="localhost", help="the server's machine (localhost)")
    parser.add_argument("--machine", metavar="FILE", default=configuration.DEFAULT_FILE,
                        help="the machine's configuration (standins/frontend/machine.conf)")
    parser.add_argument("--set", metavar="NAME=VALUE", action="append", default=[],
                        help="change one value of the configuration, for example beamDistance=200")
    parser.add_argument("--wait", metavar="SECONDS", type=float, default=30.0,
                        help="for a server that does not listen yet (30)")
    parser.add_argument("-v", "--verbose", action="count", default=0,
                        help="also show debug messages and logs; twice: every request")
    parser.add_argument("-q", "--quiet", action="store_true", help="show errors and warnings only")
    commands = parser.add_subparsers(dest="command", required=True, metavar="COMMAND")

    def add(name, run, text):
        command = commands.add_parser(name, help=text, description=text[0].upper() + text[1:] + ".")
        command.set_defaults(run=run)
        return command

    engrave = add("engrave", command_engrave, "engrave a job, after finding the origins of the drives if needed")
    source = engrave.add_mutually_exclusive_group(required=True)
    source.add_argument("job", nargs="?", help="a .ruz file with its .qgf files beside it, or a whole stream")
    source.add_argument("--uri", help="let the server fetch the job: /path/job.ruz or //host/path/job.ruz")
    engrave.add_argument("--source", metavar="HOST", help="second host to try for --uri")
    engrave.add_argument("--as-it-is", action="store_true", help="do not calibrate the drives first")

    calibrate = add("calibrate", command_calibrate, "find the origins of the drives")
    calibrate.add_argument("drive", nargs="*", metavar="DRIVE", help="advance or focus; both when none is given")

    add("status", command_status, "print the machine's status")

    watch = add("watch", command_watch, "show what the server reports until Ctrl-C")
    watch.add_argument("--seconds", type=float, help="end by itself after this time")

    beams = add("beams", command_beams, "switch the beams on, each to its own level, until Ctrl-C")
    beams.add_argument("level", nargs="+", type=level, help="from 0 to 1, for the first beam, the second and so on")
    beams.add_argument("--seconds", type=float, help="switch them off by itself after this time")

    send = add("send", command_send, "send any single request and show the answers")
    send.add_argument("request", help="for example moveAdvance, stopFocus or terminate")
    send.add_argument("parameter", nargs="*", type=parameter, metavar="NAME=VALUE",
                      help="true, false, a real number or a text; others with their type letter, like c4004 or i-1")
    send.add_argument("--seconds", type=float, default=1.0, help="how long to show answers (1)")

    options = parser.parse_args(arguments)
    if options.command == "calibrate" and not set(options.drive) <= {"advance", "focus", "roller"}:
        parser.error(f'no drive "{" ".join(options.drive)}"; there are advance and focus')
    return options


def load_job(path):
    """Reads and checks the whole job, so that a broken file never reaches the machine."""
    try:
        return jobs.load(path)
    except FormatError:     # perhaps a whole stream
        with open(path, "rb") as source:
            try:
                return jobs.read_stream(source)
            except FormatError as error:
                raise FormatError(f"{path}: {error}") from None


def leave_safely(front_end, display, command):
    """Stops what the command started and waits for the machine; a second Ctrl-C stops it at once."""
    display.line = display.hint = ""
    try:
        if front_end.sender or front_end.started > len(front_end.results):
            front_end.stop()
            display.print("Stopping the engraving; press Ctrl-C again for an emergency stop.", error=True)
            front_end.finish_job(60)
            display.line = ""
            display.print("The machine has stopped.", error=True)
        elif command in ("beams", "calibrate", "engrave"):
            front_end.stop()
            front_end.wait(lambda: not front_end.beams_on() and front_end.state() != "calibrating", 10)
        elif command == "send":
            front_end.send("stopAdvance")
            front_end.send("stopFocus")
    except KeyboardInterrupt:
        front_end.stop(emergency=True)
        display.print("Emergency stop", error=True)
        front_end.wait(timeout=1)


def main(arguments=None):
    options = parse_arguments(arguments)
    options.display = display = Display(options.verbose, options.quiet)
    try:
        changes = dict(text.partition("=")[::2] for text in options.set)
        values = configuration.load(options.machine, **changes)
        if options.command == "engrave" and options.job:
            options.pieces = load_job(options.job).stream()
    except (OSError, configuration.ConfigurationError, FormatError) as error:
        print(f"frontend: {explain(error)}", file=sys.stderr)
        return 2

    front_end = display.front_end = FrontEnd(options.host, values, display.request)
    front_end.each_round = Interrupt(front_end).check
    try:
        try:
            connect(front_end, options)
        except OSError as error:
            print(f"frontend: no server at {options.host}, port {PORT}: {explain(error)}", file=sys.stderr)
            return 3
        try:
            return options.run(front_end, options)
        except ConnectionLost:
            raise
        except BrokenPipeError:         # nobody reads the output any more
            os.dup2(os.open(os.devnull, os.O_WRONLY), sys.stdout.fileno())
            leave_safely(front_end, display, options.command)
            return 0
        except BaseException as error:
            leave_safely(front_end, display, options.command)
            if not isinstance(error, KeyboardInterrupt):
                raise
            return 130
    except KeyboardInterrupt:
        return 130
    except ConnectionLost as error:
        display.line = ""
        if options.command == "send" and options.request == "terminate":
            return 0
        display.print(f"frontend: connection lost: {error}", error=True)
        return 3
    except OSError as error:
        display.line = ""
        display.print(f"frontend: {explain(error)}", error=True)
        return 1
    finally:
        front_end.close()


if __name__ == "__main__":
    sys.exit(main())

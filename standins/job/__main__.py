#!/usr/bin/python3
"""Makes engraving jobs and shows what is in them."""
import argparse
import io
import os
import struct
import sys

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__)))))

from standins.job import jobs, picture, qgf, ruz  # noqa: E402
from standins.job.chart import chart  # noqa: E402
from standins.job.records import FormatError  # noqa: E402


def parse_value(layout, text):
    """Reads NAME=VALUE as the type of that field."""
    name, equals, value = text.partition("=")
    field = layout.by_name.get(name)
    if not equals or not field:
        raise argparse.ArgumentTypeError(
            f'"{text}" is no NAME=VALUE with one of these names: {" ".join(layout.by_name)}')
    if isinstance(field.default, bool):
        if value.lower() not in ("yes", "no", "true", "false", "1", "0"):
            raise argparse.ArgumentTypeError(f'{name} takes yes or no, not "{value}"')
        return name, value.lower() in ("yes", "true", "1")
    try:
        return name, type(field.default)(value)
    except ValueError:
        raise argparse.ArgumentTypeError(f'{name} takes a number, not "{value}"') from None


def job_value(text):
    return parse_value(ruz.HEADER, text)


def area_values(text):
    return dict(parse_value(ruz.AREA, part) for part in text.split(",") if part)


def command_chart(options):
    chart(options.height, not options.grey).save(options.file)


def command_make(options):
    if options.picture:
        image = picture.load(options.picture)
        if not options.grey:
            image.pixels = image.pixels.translate(bytes(128) + b"\xff" * 128)
    else:
        image = chart(options.height, not options.grey, options.resolution)
    base = os.path.splitext(options.name)[0]
    job = jobs.from_picture(image, os.path.basename(base), options.resolution, options.radius, options.engrave,
                            options.grey, options.version, options.area, **dict(options.set))
    paths = job.save(base)
    if options.stream:
        with open(options.stream, "wb") as out:
            out.writelines(job.stream())
        paths.append(options.stream)
    if not options.quiet:
        for path in paths:
            print(f"{path}: {os.path.getsize(path)} bytes")


def command_show(options):
    with open(options.file, "rb") as source:
        data = source.read()
    magic = struct.unpack(">i", data[:4])[0] if len(data) >= 4 else 0
    if magic == ruz.MAGIC:
        source = io.BytesIO(data)
        job = ruz.read_stream(source)
        show_job(job, options)
        files = []
        if source.tell() < len(data):
            files = jobs.read_stream(io.BytesIO(data)).files
        for number, gravure in enumerate(files, 1):
            print(f"\nFile {number} on the same stream")
            show_gravure(gravure, options)
    elif magic == qgf.MAGIC:
        try:
            gravure = qgf.load(options.file)
        except FormatError as error:
            gravure = qgf.read_stream(io.BytesIO(data))
            print(f"Readable as a stream, but not as a file: {error}\n")
        files = [gravure]
        show_gravure(gravure, options)
    else:
        raise FormatError(f'neither a job nor gravure data: it begins with {data[:4].hex(" ")}')
    if options.picture:
        if not files:
            raise FormatError("no picture: the gravure data lie in files of their own")
        picture.Picture.from_columns(files[0].lines).save(options.picture)


def show_job(job, options):
    print(f"Job of version {job.header.version}: {job.header.qgfCount} files, "
          f"{job.header.areaCount} areas, {len(job.luts)} laser tables"
          + (f', {" and ".join(job.kinds())}' if job.kinds() else ""))
    print(*(f"  {line}" for line in job.header.describe(options.all, ("magic", "version"))), sep="\n")
    for number, area in enumerate(job.areas, 1):
        print(f"Area {number}" + ("" if area else ": empty"))
        if area:
            print(*(f"  {line}" for line in area.describe(options.all)), sep="\n")
    for number, lut in enumerate(job.luts, 1):
        print(f"Laser table {number}")
        print(*(f"  {line}" for line in lut.describe(options.all)), sep="\n")


def show_gravure(gravure, options):
    header = gravure.header
    print(f"Gravure data of version {header.version}: {header.lines} lines of {header.bytesPerLine} "
          f'pixels, {"greyscale" if gravure.grey else "bilevel"}')
    print(*(f"  {line}" for line in header.describe(options.all, ("magic", "version"))), sep="\n")
    kinds = {}
    for kind, amount in gravure.records:
        count, total = kinds.get(kind, (0, 0))
        kinds[kind] = count + 1, total + amount
    for kind, (count, total) in kinds.items():
        print(f'  {count} records "{kind}" of {total} {"lines" if kind in ("white", "black") else "bytes"}')
    for name, value in gravure.tags.items():
        print(f'  {name}: {value if len(value) < 60 or options.all else value[:57] + "..."}')
    if options.lines:
        line = 0
        for kind, amount in gravure.records:
            covered = amount if kind in ("white", "black") else 1
            print(f"  line {line:>7}: " + (f"{amount} lines {kind}" if covered == amount and kind in
                                           ("white", "black") else f"{amount} bytes {kind}"))
            line += covered


def parse_arguments(arguments):
    parser = argparse.ArgumentParser(prog="python3 standins/job", description=__doc__)
    commands = parser.add_subparsers(dest="command", required=True, metavar="COMMAND")

    def add(name, run, text):
        command = commands.add_parser(name, help=text, description=text[0].upper() + text[1:] + ".",
                                      formatter_class=argparse.ArgumentDefaultsHelpFormatter)
        command.set_defaults(run=run)
        return command

    make = add("make", command_make, "write a job and its gravure data")
    make.add_argument("name", help="path of the job; writes NAME.ruz and NAME_1.qgf")
    make.add_argument("--picture", metavar="PNG", help="engrave this picture in place of the test chart")
    make.add_argument("--height", type=int, default=1000, help="height of the test chart in pixels")
    make.add_argument("--grey", action="store_true", help="keep grey tones in place of screens")
    make.add_argument("--engrave", choices=("black", "white"), default="black",
                      help="the parts that the laser burns")
    make.add_argument("--resolution", type=float, default=100.0, metavar="N", help="pixels per cm")
    make.add_argument("--radius", type=float, metavar="µm",
                      help="radius of the drum; by default the picture just fits around it")
    make.add_argument("--version", type=int, default=3, choices=(2, 3, 4, 5),
                      help="version of the gravure data")
    make.add_argument("--set", type=job_value, action="append", default=[], metavar="NAME=VALUE",
                      help="any parameter of the job, for example MultiChannel=3")
    make.add_argument("--area", type=area_values, action="append", default=[],
                      metavar="NAME=VALUE,...",
                      help="place the picture once more, for example positionX=20000,mirrorX=yes")
    make.add_argument("--stream", metavar="FILE", help="also write what a sender puts on the data connection")
    make.add_argument("--quiet", action="store_true", help="print nothing")

    show = add("show", command_show, "print what a .ruz, .qgf or stream file holds")
    show.add_argument("file")
    show.add_argument("--all", action="store_true", help="print also what has its default value")
    show.add_argument("--lines", action="store_true", help="list the stored lines")
    show.add_argument("--picture", metavar="PNG", help="write the first gravure data as a picture")

    draw = add("chart", command_chart, "draw the test chart as a PNG file")
    draw.add_argument("file")
    draw.add_argument("--height", type=int, default=1000, help="height in pixels")
    draw.add_argument("--grey", action="store_true", help="keep grey tones in place of screens")
    return parser.parse_args(arguments)


def main(arguments=None):
    options = parse_arguments(arguments)
    try:
        options.run(options)
    except BrokenPipeError:
        os.dup2(os.open(os.devnull, os.O_WRONLY), sys.stdout.fileno())
    except (OSError, ValueError, FormatError) as error:
        print(f"job: {error}", file=sys.stderr)
        return 1
    return 0


if __name__ == "__main__":
    sys.exit(main())

#!/usr/bin/python3
"""Makes engraving jobs and shows what is in them."""
import argparse
import io
import os
import sys

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__)))))

from standins.job import jobs, picture, qgf, ruz  # noqa: E402
from standins.job.chart import chart  # noqa: E402
from standins.job.records import FormatError, explain  # noqa: E402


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


def positive(kind):
    def parse(text):
        try:
            value = kind(text)
        except ValueError:
            value = 0
        if not 0 < value < float("inf"):
            raise argparse.ArgumentTypeError(f'a number greater than 0 is wanted, not "{text}"')
        return value
    return parse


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
    magic, files = int.from_bytes(data[:4], "big"), []
    if magic == ruz.MAGIC:
        source = io.BytesIO(data)
        show_job(ruz.read_stream(source), options)
        if source.tell() < len(data):
            files = jobs.read_stream(io.BytesIO(data)).files
    elif magic == qgf.MAGIC:
        try:
            files = [qgf.load(options.file)]
        except FormatError as error:
            files = [qgf.read_stream(io.BytesIO(data))]
            print(f"Readable as a stream, but not as a file: {error}\n")
    else:
        raise FormatError(f"neither a job nor gravure data: it begins with {data[:4].hex(' ') or 'nothing'}")
    for gravure in files:
        show_gravure(gravure, options)
    if options.picture:
        if not files:
            raise FormatError("no picture: the gravure data lie in files of their own")
        picture.Picture.from_columns(files[0].lines).save(options.picture)


def show_record(title, record, options):
    print(title, *(f"  {line}" for line in record.describe(options.all, ("magic", "version"))), sep="\n")


def show_job(job, options):
    kinds = f", {' and '.join(job.kinds())}" if job.kinds() else ""
    show_record(f"Job of version {job.header.version}: {job.header.qgfCount} files, "
                f"{job.header.areaCount} areas, {len(job.luts)} laser tables{kinds}", job.header, options)
    for number, area in enumerate(job.areas, 1):
        if area:
            show_record(f"Area {number}", area, options)
        else:
            print(f"Area {number}: empty")
    for number, lut in enumerate(job.luts, 1):
        show_record(f"Laser table {number}", lut, options)


def show_gravure(gravure, options):
    header = gravure.header
    show_record(f"Gravure data of version {header.version}: {header.lines} lines of {header.bytesPerLine} "
                f"pixels, {'greyscale' if gravure.grey else 'bilevel'}", header, options)
    for name, value in gravure.tags.items():
        print(f"  {name:<24}{value if len(value) < 60 or options.all else value[:57] + '...'}")
    line = 0
    totals = {}
    for kind, amount in gravure.records:
        unit = "lines" if kind in ("white", "black") else "bytes"
        if options.lines:
            print(f"  line {line:>7}: {amount} {unit} {kind}")
        line += amount if unit == "lines" else 1
        count, total, _ = totals.get(kind, (0, 0, unit))
        totals[kind] = count + 1, total + amount, unit
    for kind, (count, total, unit) in totals.items():
        print(f"  {count} records of {total} {unit} {kind}")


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
    make.add_argument("--height", type=positive(int), default=1000, help="height of the test chart in pixels")
    make.add_argument("--grey", action="store_true",
                      help="keep grey tones; otherwise the chart is screened, and a picture becomes black and white")
    make.add_argument("--engrave", choices=("black", "white"), default="black",
                      help="the parts that the laser burns")
    make.add_argument("--resolution", type=positive(float), default=100.0, metavar="N", help="pixels per cm")
    make.add_argument("--radius", type=positive(float), metavar="µm",
                      help="radius of the drum; by default the picture just fits around it")
    make.add_argument("--version", type=int, default=3, choices=(2, 3, 4, 5),
                      help="version of the gravure data")
    make.add_argument("--set", type=job_value, action="append", default=[], metavar="NAME=VALUE",
                      help="any parameter of the job, for example MultiChannel=3")
    make.add_argument("--area", type=area_values, action="append", default=[],
                      metavar="NAME=VALUE,...",
                      help="where and how to place the picture, for example positionX=20000,mirrorX=yes; "
                           "once for each place")
    make.add_argument("--stream", metavar="FILE", help="also write what a sender puts on the data connection")
    make.add_argument("--quiet", action="store_true", help="print nothing")

    show = add("show", command_show, "print what a .ruz, .qgf or stream file holds")
    show.add_argument("file")
    show.add_argument("--all", action="store_true", help="print also what has its default value")
    show.add_argument("--lines", action="store_true", help="list the stored lines")
    show.add_argument("--picture", metavar="PNG", help="write the first gravure data as a picture")

    draw = add("chart", command_chart, "draw the test chart as a PNG file")
    draw.add_argument("file")
    draw.add_argument("--height", type=positive(int), default=1000, help="height in pixels")
    draw.add_argument("--grey", action="store_true", help="keep grey tones in place of screens")
    return parser.parse_args(arguments)


def main(arguments=None):
    options = parse_arguments(arguments)
    try:
        options.run(options)
    except BrokenPipeError:
        os.dup2(os.open(os.devnull, os.O_WRONLY), sys.stdout.fileno())
    except (OSError, ValueError, FormatError) as error:
        print(f"job: {explain(error)}", file=sys.stderr)
        return 1
    return 0


if __name__ == "__main__":
    sys.exit(main())

#!/usr/bin/python3
"""Shows what an engraving left on the drum and compares it with its job, pixel by pixel."""
import argparse
import itertools
import os
import sys

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__)))))

from standins.drum import drum, record  # noqa: E402
from standins.frontend import configuration  # noqa: E402
from standins.job import jobs  # noqa: E402
from standins.job.records import FormatError, explain  # noqa: E402


def main(arguments=None):
    parser = argparse.ArgumentParser(
        prog="python3 standins/drum", description=__doc__,
        epilog="Exit status: 0 the drum is as the job wants it, 1 it differs, 2 something cannot be read.")
    parser.add_argument("record", help="what the emulated board recorded")
    parser.add_argument("job", help="the .ruz file, with its .qgf files beside it")
    parser.add_argument("--picture", metavar="PNG", help="write the unrolled drum as a picture")
    parser.add_argument("--machine", metavar="FILE", default=configuration.DEFAULT_FILE,
                        help="the machine's configuration (standins/frontend/machine.conf)")
    parser.add_argument("--set", metavar="NAME=VALUE", action="append", default=[],
                        help="change one value of the configuration, as for the front-end")
    options = parser.parse_args(arguments)
    try:
        machine = configuration.load(options.machine, **dict(text.partition("=")[::2] for text in options.set))
        job = jobs.load(options.job)
        engravings = record.passes(options.record)
        if options.picture:
            drum.picture(engravings, job, machine).save(options.picture)
        differences = list(itertools.islice(drum.compare(engravings, job, machine), 21))
    except (OSError, FormatError, configuration.ConfigurationError) as error:
        print(f"drum: {explain(error)}", file=sys.stderr)
        return 2
    except drum.NotCovered as error:
        print(f"drum: this job cannot be checked, it uses {error}", file=sys.stderr)
        return 2
    for difference in differences[:20]:
        print(difference)
    if len(differences) > 20:
        print("and more")
    if not differences:
        rotations = sum(len(engraving.rotations) for engraving in engravings)
        print(f"The drum is exactly as the job wants it: {rotations} rotations, every pixel right.")
    return 1 if differences else 0


if __name__ == "__main__":
    sys.exit(main())

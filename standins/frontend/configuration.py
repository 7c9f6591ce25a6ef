"""The machine's configuration: a text file with one value a line."""
import os

from .requests import Card, Int

DEFAULT_FILE = os.path.join(os.path.dirname(os.path.abspath(__file__)), "machine.conf")

STEPPER = {"active_time": (Card, "µs"), "max_inactive_time": (Card, "µs"),
           "min_inactive_time": (Card, "µs"), "inactive_time_delta": (Card, "µs"),
           "max_steps": (Card, "steps"), "max_steps_to_INI0": (Card, "steps"),
           "max_steps_from_INI0": (Card, "steps")}

FIELDS = {
    "focusDistance": (float, "µm"), "encoderLines": (Int, "lines"),
    "advanceStepSize": (float, "µm"), "focusStepSize": (float, "µm"),
    "advanceOriginOffset": (Card, "steps"), "focusOriginOffset": (Card, "steps"),
    "shiftedTrackRepeatOffset": (float, "µm"), "blockHeadSettleTime": (Int, "ms"),
    "cleanExhausterTimeout": (Int, "ms"), "minCleanExhausterTimeLag": (Int, "ms"),
    "alwaysCleanExhauster": (bool, ""), "advanceSignalPolarities": (Card, ""),
    "focusSignalPolarities": (Card, ""), "laserSystem": (Card, ""),
    "multiBeamIntensityFacSingle1": (float, ""), "multiBeamIntensityFacSingle2": (float, ""),
    "multiBeamIntensityFacBoth1": (float, ""), "multiBeamIntensityFacBoth2": (float, ""),
    "beamDistance": (float, "µm"), "beamShift": (list, "µm"),
    "ftpLogin": (str, ""), "ftpPassword": (str, ""),
    **{f"{drive}Stepper.{name}": kind for drive in ("advance", "focus") for name, kind in STEPPER.items()},
    "randomHelixCompensation.circumferenceFraction": (float, ""),
    "randomHelixCompensation.stripWidth": (Int, "lines"),
}


class ConfigurationError(Exception):
    pass


def parse_value(name, text):
    if name not in FIELDS:
        raise ConfigurationError(f'the configuration has no "{name}"')
    kind, unit = FIELDS[name]
    words = text.split()
    if words and words[-1] == unit:
        words.pop()
    try:
        if kind is list:
            return [float(word) for word in words]
        if kind is str:
            return text.strip()
        word, = words
        if kind is bool:
            return {"yes": True, "no": False}[word.lower()]
        value = kind(int(word, 0)) if issubclass(kind, int) else kind(word)
        if kind is Card and value < 0:
            raise ValueError
        return value
    except (ValueError, KeyError):
        wanted = {float: "a number", bool: "yes or no", Int: "a whole number", list: "numbers",
                  Card: "a whole number from 0 on"}[kind]
        raise ConfigurationError(f'{name} takes {wanted}{" in " + unit if unit else ""}, '
                                 f'not "{text.strip()}"') from None


def load(path=DEFAULT_FILE, **changes):
    """Reads a file; changes are values by field name, with "__" for the dot of a nested one."""
    values = {}
    with open(path, encoding="utf-8") as source:
        for number, line in enumerate(source, 1):
            line = line.split("#")[0].strip()
            if not line:
                continue
            name, equals, text = line.partition("=")
            try:
                if not equals:
                    raise ConfigurationError(f'"{line}" is no "name = value"')
                values[name.strip()] = parse_value(name.strip(), text)
            except ConfigurationError as error:
                raise ConfigurationError(f"{path}, line {number}: {error}") from None
    missing = [name for name in FIELDS if name not in values and name != "beamShift"]
    if missing:
        raise ConfigurationError(f'{path} lacks {", ".join(missing)}')
    for name, value in changes.items():
        name = name.replace("__", ".")
        values[name] = value if isinstance(value, list) else parse_value(name, str(value))
    for name in ("advanceStepSize", "focusStepSize"):
        if not values[name] > 0:
            raise ConfigurationError(f"{name} must be greater than 0")
    return values

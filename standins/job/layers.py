"""Jobs that are engraved in layers: one copy of every area for each layer."""
from .ruz import AREA, KIND_3D


def laser_table(factor=1.0, inverse=False, base=0, first=0, last=255):
    """The laser level for each grey level, without a gradation.

    A layer's table rises from the first grey level of its slice to the last.
    """
    table = [0] * 256
    for level in range(256):
        if (first, last) == (0, 255):
            value = int(level * (255 - base) / 255 + 0.5) + base if base else level
        elif level >= last:
            value = 255
        elif level < first:
            value = 0
        else:
            value = int((level - first) / (last - first) * 255 + 0.5)
        table[level if inverse else 255 - level] = int(value * factor + 0.5)
    return tuple(table)


def expand(job):
    """Replaces the areas of a job by their copies for the layers that its header asks for."""
    header = job.ruz.header
    count = header.LayerCount
    header.FirstLayer, header.LastLayer = header.FirstLayer or 1, header.LastLayer or count
    areas = [area for area in job.ruz.areas if area]
    header.unlayeredAreaCount = len(areas)
    step = 255 / count
    copies, slices, backwards = [], [], False

    def add(layer, **changes):
        for area in reversed(areas) if backwards else areas:
            copies.append(AREA.new(**{
                **area.values(), "mirrorX": backwards != header.MirrorX, "imageMirrorX": backwards,
                "cleanExhauster": header.LayerCleanExhauster, "returnFocusOnInterrupt": False,
                "layerCount": count if layer == header.FirstLayer and changes["layerNumber"] else -count,
                **changes}))
            slices.append(layer)

    for layer in range(1, count + 1):
        if header.FirstLayer <= layer <= header.LastLayer:
            focus = 0.0 - (layer - 1) * header.LayerFocusAdjust
            add(layer, layerNumber=layer, focusOffset=focus)
            if header.LayerInterruptAfter < 1:
                copies[-1].interruptMode = 0
            elif layer % header.LayerInterruptAfter == 0:
                copies[-1].interruptMode = 1
                copies[-1].returnFocusOnInterrupt = header.LayerReturnFocus
            if header.ExtraPassInterval > 0 and layer % header.ExtraPassInterval == 0:
                backwards ^= header.AlternateDirection
                add(layer, layerNumber=0, focusOffset=header.ExtraPassFocusOffset + focus, brushMode=header.BrushMode)
        backwards ^= header.AlternateDirection
    job.ruz.areas = copies
    if header.EngraveKindSet & KIND_3D:
        _add_tables(job, slices, step)
    return job


def _add_tables(job, slices, step):
    """Gives every grey area the table of its slice of the grey levels."""
    header, numbers = job.ruz.header, {}
    for area, layer in zip(job.ruz.areas, slices):
        if area.engraveKindSet & KIND_3D:
            low = 255 - layer * step if header.ReverseLayers else (layer - 1) * step
            key = (area.laserIntensFac * header.LaserIntensity / 100, area.inverse,
                   header.BaseIntensity, int(low + 0.5), int(low + step + 0.5))
            if key not in numbers:
                numbers[key] = job.ruz.add_lut(
                    laser_table(*key), Inverse=key[1], BaseIntensity=key[2],
                    firstGrey=key[3], lastGrey=key[4], IntensityFactor=key[0])
            area.LutEntry = numbers[key]

# Renders a document, doubles the light of one lamp in its light mix and renders again: then every pixel is brighter by
# just what the lamp gave before.
#   cinemahost --kind full --test-plugin --plugins FOLDER --open examples/lightmix.json --python examples/lightmix.py
import ctypes

import c4d
import nubrix.test

PICTURE, RGB, AS_RENDERED = -1, 3, 0
PASS_LIST, INTENSITY = 1037467, 10912


class Table(ctypes.Structure):
    """What the renderer offers to other plug-ins"""
    _fields_ = [("version", ctypes.c_int), ("size", ctypes.c_int), ("entries", ctypes.c_void_p * 17)]


table = Table.from_address(c4d.library(1037008))
getInfo = ctypes.CFUNCTYPE(None, ctypes.c_void_p, ctypes.c_int)(table.entries[11])
getData = ctypes.CFUNCTYPE(ctypes.c_bool, ctypes.c_int, ctypes.c_void_p, *[ctypes.c_int] * 8)(table.entries[13])


def render():
    """The picture and its passes, each as a list of numbers"""
    nubrix.test.startRendering(target=nubrix.test.RenderingTarget.VFB)
    nubrix.test.waitForRenderEnd()
    info = (ctypes.c_int * 4)()
    getInfo(info, ctypes.sizeof(info))
    width, height, passCount, renderId = info
    images = []
    for number in range(PICTURE, passCount):
        pixels = (ctypes.c_float * (width * height * RGB))()
        if not getData(number, pixels, RGB, AS_RENDERED, renderId, 0, 0, width, height, 0):
            raise RuntimeError(f"pass {number} cannot be read")
        images.append(list(pixels))
    return images


lamps = c4d.documents.GetActiveDocument().hook(PASS_LIST).list("CMultipass")
before, *groups = render()
for lamp, group in zip(lamps, groups):
    print(f"{lamp.name} gives {sum(group) / sum(before):.1%} of the light")

lamps[0][INTENSITY] = 2.0
after = render()[0]
error = max(abs(new - old - light) / max(old + light, 1e-6) for new, old, light in zip(after, before, groups[0]))
if error > 0.001:
    raise SystemExit(f"The second picture is not the first plus that lamp: {error:.2%} off")
print(f"With {lamps[0].name} doubled, all {len(after) // RGB} pixels are the first picture plus its light")

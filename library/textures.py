#!/usr/bin/python3
"""Makes the images that materials of the library use. All of them repeat without a seam.

usage: textures.py [NAME...]    needs numpy and Pillow
"""
import sys
from pathlib import Path

import numpy as np
from PIL import Image

SIZE = 1024
FOLDER = Path(__file__).parent / "assets"
rows, columns = np.mgrid[0:SIZE, 0:SIZE] / SIZE  # v and u


def noise(u, v, cells_u, cells_v, seed):
    """Smooth noise from -1 to 1 that repeats after 1 in both directions."""
    directions = np.random.default_rng(seed).uniform(0, 2 * np.pi, (cells_v, cells_u))
    x, y = u * cells_u, v * cells_v
    x0, y0 = np.floor(x).astype(int), np.floor(y).astype(int)
    fx, fy = x - x0, y - y0

    def corner(i, j):
        angle = directions[(y0 + j) % cells_v, (x0 + i) % cells_u]
        return np.cos(angle) * (fx - i) + np.sin(angle) * (fy - j)

    sx, sy = fx**3 * (fx * (fx * 6 - 15) + 10), fy**3 * (fy * (fy * 6 - 15) + 10)
    top = corner(0, 0) * (1 - sx) + corner(1, 0) * sx
    bottom = corner(0, 1) * (1 - sx) + corner(1, 1) * sx
    return (top * (1 - sy) + bottom * sy) * 1.6


def fractal(u, v, cells_u, cells_v, octaves, seed, gain=0.5):
    total = sum(noise(u, v, cells_u << i, cells_v << i, seed + i) * gain**i for i in range(octaves))
    return total / sum(gain**i for i in range(octaves))


def cells(count, seed, jitter=1.0):
    """Distances to the two nearest points, in cells, and a random number for the nearest one."""
    random = np.random.default_rng(seed)
    offsets = 0.5 + (random.random((count, count, 2)) - 0.5) * jitter
    values = random.random((count, count))
    x, y = columns * count, rows * count
    x0, y0 = np.floor(x).astype(int), np.floor(y).astype(int)
    first, second, value = np.full(x.shape, 9.0), np.full(x.shape, 9.0), np.zeros(x.shape)
    for j in (-1, 0, 1):
        for i in (-1, 0, 1):
            cell = (y0 + j) % count, (x0 + i) % count
            distance = np.hypot(x0 + i + offsets[cell][..., 0] - x, y0 + j + offsets[cell][..., 1] - y)
            isNearest = distance < first
            second = np.where(isNearest, first, np.minimum(second, distance))
            value = np.where(isNearest, values[cell], value)
            first = np.where(isNearest, distance, first)
    return first, second, value


def step(low, high, x):
    t = np.clip((x - low) / (high - low), 0, 1)
    return t * t * (3 - 2 * t)


def ramp(x, *stops):
    """Colours between stops, each a place and an sRGB colour of 0 to 255."""
    places = [place for place, _ in stops]
    return np.stack([np.interp(x, places, [color[k] for _, color in stops]) for k in range(3)], axis=-1)


def wood(seed, early, late, pore, rings=17, wave=0.075):
    """Boards as they are cut: long rings, fine fibres, dark pores along the grain."""
    u, v = columns, rows
    bend = fractal(u, v, 1, 2, 2, seed) * wave + fractal(u, v, 2, 6, 3, seed + 9) * 0.012
    place = (v + bend) * rings
    width = 0.5 + 0.35 * noise(u * 0, v + bend, 1, rings, seed + 5)  # no two rings are alike
    ring = place % 1
    late_wood = step(0.1, 1.0, ring) ** (1 + 2 * width) * (1 - step(0.90, 1.0, ring))
    fibre = fractal(u, v, 2, 160, 4, seed + 20, 0.7)
    cloud = fractal(u, v, 1, 4, 4, seed + 30)
    color = ramp(np.clip(0.12 + late_wood * 0.55 + fibre * 0.42 + cloud * 0.35, 0, 1), (0, early), (1, late))
    pores = step(0.30, 0.60, noise(u, v, 24, 300, seed + 40)) * (0.25 + 0.6 * late_wood)
    return color * (1 - pores[..., None] * 0.5) + np.array(pore) * pores[..., None] * 0.5


def marble(seed, base, cloud, vein, amount):
    warp_u = columns + fractal(columns, rows, 2, 2, 5, seed) * 0.22
    warp_v = rows + fractal(columns, rows, 2, 2, 5, seed + 50) * 0.22

    def veins(cells_u, cells_v, width, at):
        return np.exp(-np.abs(fractal(warp_u, warp_v, cells_u, cells_v, 4, at)) / width)

    broad = veins(1, 2, 0.030, seed + 100) * step(-0.25, 0.35, fractal(columns, rows, 3, 3, 2, seed + 7))
    fine = veins(3, 4, 0.012, seed + 200) * step(0.0, 0.5, fractal(columns, rows, 4, 4, 2, seed + 8))
    clouds = step(-0.5, 0.6, fractal(warp_u, warp_v, 2, 2, 6, seed + 300))
    color = ramp(clouds, (0, cloud), (1, base))
    strength = np.clip(broad * amount + fine * amount * 0.7, 0, 1)[..., None]
    return color * (1 - strength) + np.array(vein) * strength


def granite():
    color = np.zeros((SIZE, SIZE, 3))
    for count, seed, weight in ((46, 1, 0.62), (90, 2, 0.38)):
        first, second, value = cells(count, seed)
        grain = ramp(value, (0, (44, 42, 44)), (0.22, (58, 55, 56)), (0.24, (140, 134, 130)), (0.6, (184, 178, 172)),
                     (0.62, (176, 142, 126)), (0.8, (196, 164, 146)), (0.82, (214, 210, 204)), (1, (226, 223, 218)))
        color += weight * grain * (0.9 + 0.1 * step(0, 0.2, second - first))[..., None]
    return color * (1 + fractal(columns, rows, 4, 4, 5, 3) * 0.10)[..., None]


def concrete():
    stain = fractal(columns, rows, 2, 2, 7, 5, 0.55)
    color = ramp(0.5 + stain * 0.6, (0, (128, 126, 121)), (0.5, (158, 155, 149)), (1, (184, 181, 174)))
    first, _, value = cells(34, 6)
    holes = (1 - step(0.05, 0.10, first)) * (value > 0.86)
    return color * (1 - holes * 0.55)[..., None] + np.random.default_rng(4).normal(0, 2.2, (SIZE, SIZE, 1))


def travertine():
    bands = rows + fractal(columns, rows, 1, 3, 4, 11) * 0.06
    layer = fractal(columns * 0, bands, 1, 9, 4, 12, 0.65) + fractal(columns, bands, 2, 24, 3, 13) * 0.35
    color = ramp(0.5 + layer * 0.75, (0, (168, 138, 104)), (0.4, (204, 180, 148)), (0.7, (222, 204, 176)),
                 (1, (234, 222, 200)))
    holes = step(0.42, 0.60, noise(columns, bands, 26, 90, 14)) * step(-0.1, 0.4, fractal(columns, bands, 3, 9, 2, 15))
    return color * (1 - holes * 0.45)[..., None]


def weave(threads, twill, warp, weft, seed, contrast=0.55):
    """Cloth, thread by thread; `twill`: over how many threads each one goes."""
    x, y = columns * threads, rows * threads
    i, j = np.floor(x).astype(int), np.floor(y).astype(int)
    is_warp = ((i + j) % (twill + 1)) < twill if twill > 1 else (i + j) % 2 == 0
    across = np.where(is_warp, x - i, y - j) - 0.5
    along = np.where(is_warp, y - j, x - i) - 0.5
    height = np.sqrt(np.clip(1 - (across * 1.9) ** 2, 0, 1)) * (1 - 0.5 * (2 * along) ** 2 * (twill == 1))
    random = np.random.default_rng(seed)
    thread = np.where(is_warp, random.normal(0, 1, threads)[i % threads], random.normal(0, 1, threads)[j % threads])
    fibre = fractal(columns, rows, 128, 128, 2, seed + 1)
    light = 1 - contrast + contrast * height + thread * 0.045 + fibre * 0.10
    return np.where(is_warp[..., None], np.array(warp), np.array(weft)) * light[..., None], height


def leather_height():
    first, second, value = cells(40, 21, 0.95)
    folds = fractal(columns, rows, 3, 3, 4, 22)
    grain = step(-0.12, 0.42, second - first) * (0.75 + 0.25 * value)
    return grain * 0.85 + 0.10 * folds + 0.05 * fractal(columns, rows, 96, 96, 2, 23)


def leather():
    height = np.clip(leather_height(), 0, 1)
    patina = fractal(columns, rows, 2, 2, 5, 24)
    return ramp(np.clip(0.30 + height * 0.42 + patina * 0.40, 0, 1), (0, (58, 28, 14)), (0.5, (112, 60, 30)),
                (1, (156, 92, 50)))


def hammered():
    first, _, value = cells(16, 31, 0.7)
    return 255 * np.clip(first * first * 0.9 + 0.03 * value, 0, 1)


def peel():
    first, _, value = cells(56, 41)
    return 255 * np.clip(0.25 + 0.75 * step(0.0, 0.42, first) + 0.06 * fractal(columns, rows, 8, 8, 3, 42), 0, 1)


TEXTURES = {
    "walnut": lambda: wood(60, (126, 84, 56), (72, 42, 26), (34, 19, 12)),
    "oak": lambda: wood(75, (206, 168, 120), (160, 116, 72), (104, 70, 42), 21),
    "cherry": lambda: wood(91, (178, 102, 62), (138, 66, 38), (92, 42, 24), 13, 0.10),
    "marble-white": lambda: marble(1, (236, 235, 232), (214, 214, 213), (126, 130, 136), 0.62),
    "marble-black": lambda: marble(33, (22, 22, 24), (33, 33, 36), (212, 204, 190), 0.85),
    "granite": granite,
    "concrete": concrete,
    "travertine": travertine,
    "linen": lambda: weave(96, 1, (214, 202, 180), (206, 193, 170), 51)[0],
    "denim": lambda: weave(120, 3, (52, 74, 116), (168, 174, 182), 52)[0],
    "weave-relief": lambda: 255 * weave(96, 1, (1, 1, 1), (1, 1, 1), 51)[1],
    "leather": leather,
    "leather-relief": lambda: 255 * np.clip(leather_height(), 0, 1),
    "hammered-relief": hammered,
    "peel-relief": peel,
}

for name in sys.argv[1:] or TEXTURES:
    image = Image.fromarray(np.clip(TEXTURES[name](), 0, 255).astype(np.uint8))
    image.save(FOLDER / f"{name}.jpg", quality=80, optimize=True)

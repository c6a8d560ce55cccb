#!/usr/bin/python3
"""Writes cloud.vdb beside this script, the cumulus cloud of cloud.json (python3-openvdb)."""
import pathlib

import numpy
import pyopenvdb

WIDTH, HEIGHT, DEPTH = 320, 150, 200  # of the space that the cloud stands in, in document units
VOXEL = 1.5

random = numpy.random.default_rng(7)
axes = [numpy.arange(-size / 2 + VOXEL / 2, size / 2, VOXEL) for size in (WIDTH, HEIGHT, DEPTH)]
x, y, z = numpy.meshgrid(*axes, indexing="ij")
y = y + HEIGHT / 2  # the cloud stands on 0


def make_noise(cell):
    """Random values at the corners of cells, with smooth ways between them, from -1 to 1."""
    noise = random.uniform(-1, 1, [int(size / cell) + 3 for size in (WIDTH, HEIGHT, DEPTH)])
    for axis, size in enumerate((WIDTH, HEIGHT, DEPTH)):
        place = numpy.arange(VOXEL / 2, size, VOXEL) / cell
        corner = place.astype(int)
        way = place - corner
        way = (way * way * (3 - 2 * way)).reshape([-1 if i == axis else 1 for i in range(3)])
        noise = noise.take(corner, axis) * (1 - way) + noise.take(corner + 1, axis) * way
    return noise


# Big puffs carry smaller ones; noise makes their edges curl, the finer the nearer.
distance = numpy.full_like(x, 1e9)
puffs = [(0, 42, 0, 46), (-62, 32, 8, 36), (60, 30, -6, 36), (-18, 72, 4, 36), (26, 84, 8, 32), (108, 20, 4, 22), (-108, 20, -4, 22)]
for px, py, pz, radius in list(puffs):
    for _ in range(16):
        way = random.normal(size=3)
        way /= numpy.linalg.norm(way)
        puffs.append((*(numpy.array((px, py, pz)) + way * radius * 0.85), radius * random.uniform(0.25, 0.5)))
for px, py, pz, radius in puffs:
    distance = numpy.minimum(distance, numpy.sqrt((x - px) ** 2 + (y - py) ** 2 + (z - pz) ** 2) - radius)
for cell, strength in ((36, 9), (18, 7), (9, 5), (4.5, 2.5)):
    distance += make_noise(cell) * strength
distance = numpy.maximum(distance, 14 - y + make_noise(12) * 3)  # a flat foot

density = numpy.clip(-distance / 5, 0, 1)
grid = pyopenvdb.FloatGrid()
grid.copyFromArray(numpy.round(density * 32).astype(numpy.float32) / 32, tolerance=0)
grid.name = "density"
grid.saveFloatAsHalf = True
grid.transform = pyopenvdb.createLinearTransform(VOXEL)
grid.transform.translate([axis[0] + (HEIGHT / 2 if i == 1 else 0) for i, axis in enumerate(axes)])
pyopenvdb.write(str(pathlib.Path(__file__).with_suffix(".vdb")), grids=[grid])

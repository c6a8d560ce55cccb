#!/usr/bin/python3
"""write-cloud.py FILE: a broken cloud of 256 voxels a side, which fills the space from -1 to 1 (python3-openvdb)."""
import sys

import numpy
import pyopenvdb

SIDE = 256
places = numpy.linspace(-1, 1, SIDE, dtype=numpy.float32)
x, y, z = numpy.meshgrid(places, places, places, indexing="ij")
density = numpy.maximum(0, numpy.sin(9 * x) * numpy.sin(8 * y + 2) * numpy.sin(7 * z) + 0.3) * 8
density[x * x + y * y + z * z > 0.8] = 0

grid = pyopenvdb.FloatGrid()
grid.copyFromArray(density)
grid.name = "density"
grid.transform = pyopenvdb.createLinearTransform(2 / SIDE)
grid.transform.translate([1 / SIDE - 1] * 3)
pyopenvdb.write(sys.argv[1], grids=[grid])
print(density.mean())

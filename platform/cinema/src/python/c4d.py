# The module "c4d": what scripts ask of the host, and the forms that its values have in Python. It runs in the module's
# own namespace, which holds the native functions already.
import typing


class Vector(typing.NamedTuple):
    x: float = 0.0
    y: float = 0.0
    z: float = 0.0


class BaseTime(typing.NamedTuple):
    numerator: float = 0.0
    denominator: float = 1.0

    def Get(self):
        """Seconds"""
        return self.numerator / self.denominator if self.denominator else 0.0


class BaseContainer:
    """Ordered (key, value) pairs; a key may occur several times, and the first one counts."""

    def __init__(self, entries=()):
        self._entries = [(key, value) for key, value in entries]

    def _find(self, key):
        return next((index for index, entry in enumerate(self._entries) if entry[0] == key), None)

    def __iter__(self):
        return iter(self._entries)

    def __len__(self):
        return len(self._entries)

    def __getitem__(self, key):
        index = self._find(key)
        return None if index is None else self._entries[index][1]

    def __setitem__(self, key, value):
        index = self._find(key)
        if index is None:
            self._entries.append((key, value))
        else:
            self._entries[index] = (key, value)

    def __repr__(self):
        return f"BaseContainer({self._entries!r})"


def vector(x, y, z):
    return Vector(float(x), float(y), float(z))


def new_container():
    return BaseContainer()

# The module "c4d": what scripts ask of the host, and the forms that its values have in Python. It runs in the module's
# own namespace, which holds the native functions already.
import types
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


def _kind(value):
    return float if isinstance(value, (int, float)) else type(value)


class Node:
    """Anything that stands in a document, or the document itself; a ValueError answers for one that is deleted."""

    __slots__ = ("_node", "__weakref__")  # a misspelt attribute is an error

    def __init__(self, node):
        self._node = node

    def __getitem__(self, id):
        return _ask(self._node, "get", id)

    def __setitem__(self, id, value):
        former = self[id]
        if _kind(former) in (float, str, Vector) and _kind(value) is not _kind(former):
            raise TypeError(f"Parameter {id} is {former!r}: {value!r} does not fit")
        _ask(self._node, "set", id, value)

    name = property(lambda self: _ask(self._node, "name"), lambda self, name: _ask(self._node, "set_name", name))
    type = property(lambda self: _ask(self._node, "type"))
    next = property(lambda self: _ask(self._node, "next"))
    down = property(lambda self: _ask(self._node, "down"))
    up = property(lambda self: _ask(self._node, "up"))
    params = property(lambda self: _LiveContainer(self._node))

    def _list(self, question, *arguments):
        # Another thread may have deleted one meanwhile.
        return [value for _, value in _ask(self._node, question, *arguments) if value is not None]

    def list(self, name):
        return self._list("list", name)

    def insert(self, node):
        """Into a document or render data"""
        _ask(self._node, "insert", node)

    # Documents
    def objects(self):
        return self._list("objects")

    def materials(self):
        return self._list("materials")

    def find_object(self, name):
        return _ask(self._node, "find_object", name)

    def find_material(self, name):
        return _ask(self._node, "find_material", name)

    def clear(self):
        _ask(self._node, "clear")

    def render_data(self):
        return _ask(self._node, "render_data")

    def active_view(self):
        return _ask(self._node, "active_view")

    def hook(self, type):
        return _ask(self._node, "hook", type)

    # Render data
    def video_posts(self):
        return self._list("video_posts")

    # Views
    def frame(self):
        """left, top, right, bottom"""
        return tuple(self._list("frame"))


class _LiveContainer:
    """The container of a node: what is written here stands in the node at once."""

    def __init__(self, node):
        self._node = node

    def __iter__(self):
        return iter(_ask(self._node, "params"))

    def __len__(self):
        return len(_ask(self._node, "params"))

    def __getitem__(self, key):
        return _ask(self._node, "params")[key]

    def __setitem__(self, key, value):
        _ask(self._node, "set_entry", key, value)


def new_object(type):
    return _new(type, 5155)


def new_material(type):
    return _new(type, 5702)


def new_video_post(type):
    return _new(type, 9000002)


def __getattr__(name):
    """Symbols of all descriptions"""
    id = None if name.startswith("_") else _symbol(name)
    if id is None:
        raise AttributeError(f"module 'c4d' has no attribute '{name}'")
    return id


documents = types.SimpleNamespace(GetActiveDocument=_document)

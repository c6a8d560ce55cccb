# The module "nubrix". It runs in the scope that the plug-in prepares: `module` is the module itself, INTERFACE_PTR a
# capsule with the address of the plug-in's table of functions.
import ctypes
import enum
import inspect

METHODS = []
PROPERTIES = []


def moduleMethod(function):
    function.__module__ = module.__name__
    METHODS.append(function)
    return function


def moduleProperty(function):
    PROPERTIES.append(function)
    return function


class NubrixInterfaceLib(ctypes.Structure):
    """The beginning of the table; later versions only add to its end."""
    _fields_ = [
        ("version", ctypes.c_int),
        ("size", ctypes.c_int),
        ("getPlugin", ctypes.CFUNCTYPE(ctypes.c_void_p)),
        ("reserved", ctypes.c_void_p * 3),
        ("getVersionString", ctypes.CFUNCTYPE(ctypes.c_char_p)),
        ("getVersionNumber", ctypes.CFUNCTYPE(ctypes.c_longlong)),
        ("isRendering", ctypes.CFUNCTYPE(ctypes.c_bool)),
    ]


def getNativeInterface():
    getPointer = ctypes.pythonapi.PyCapsule_GetPointer
    getPointer.restype = ctypes.c_void_p
    getPointer.argtypes = [ctypes.py_object, ctypes.c_char_p]
    return NubrixInterfaceLib.from_address(getPointer(INTERFACE_PTR, None))


def getInterface():
    interface = getNativeInterface()
    isKnown = 1000 <= interface.version < 10000 and interface.size >= ctypes.sizeof(NubrixInterfaceLib)
    return interface if isKnown else None


INTERFACE = getInterface()


def callInterfaceMethod(name, onError=None):
    method = getattr(INTERFACE, name, None)
    if method:
        return method()
    return onError() if callable(onError) else onError


@moduleMethod
def containerToIds(container):
    """List of the keys of a container"""
    return [key for key, _ in container]


@moduleMethod
def containerToList(container):
    """List of the (key, value) pairs of a container"""
    return [(key, value) for key, value in container]


@moduleMethod
def isRendering():
    """Whether Cinema is rendering"""
    isOwnRender = callInterfaceMethod("isRendering")
    return isOwnRender if isOwnRender is None else isOwnRender or module._isHostRendering()


class _Commands(enum.IntEnum):
    ADD_FIGURE = 5166
    START_RENDERING = 12099
    RENDER_REGION = 12165
    OPEN_VFB = 1035192
    NEW_NUBRIX_MATERIAL = 1038378
    INTERACTIVE_RENDER_REGION = 430000021
    STOP_RENDERING = 430000731


@moduleProperty
def commands():
    """List of named commands that can be called using c4d.CallCommand()"""
    return _Commands


@moduleProperty
def version():
    """Version of the plug-in as text"""
    text = callInterfaceMethod("getVersionString")
    return None if text is None else text.decode("ascii", "replace")


@moduleProperty
def versionNumber():
    """Version of the plug-in as one number, which grows with every version"""
    return callInterfaceMethod("getVersionNumber")


@moduleProperty
def versionTuple():
    """Version of the plug-in as (major, release, minor, buildNumber)"""
    number = versionNumber()
    if number is None:
        return None
    return (number >> 48 & 0xFF, number >> 40 & 0xFF, number >> 32 & 0xFF, number & 0xFFFF)


@moduleProperty
def __version__():
    """Version of the plug-in in the form that Python packages use"""
    parts = versionTuple()
    if parts is None:
        return None
    major, release, minor, buildNumber = parts
    if release == 0x20:
        return f"{major}rc{minor}"
    if release == 0x30:
        return f"{major}.{minor}" if minor > 0 else str(major)
    return f"{major}.dev{buildNumber}"


module.__doc__ = "This module exports some basic functionality of Nubrix plugin.\n\nModule variables:" + "".join(
    f"\n    {function.__name__} - {inspect.getdoc(function).strip()}" for function in PROPERTIES)
for function in METHODS:
    setattr(module, function.__name__, function)
for function in PROPERTIES:
    setattr(module, function.__name__, function())

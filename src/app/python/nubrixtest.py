# The module "nubrix.test". It runs in the scope that the plug-in prepares: `module` is the module itself with its native
# functions, `expose` adds to it. Everybody waits in short steps, because only a thread that runs Python can be ended.
import enum
import threading
import time
import traceback

import c4d
import nubrix

STEP = 0.1
now = time.monotonic


# --- the main thread ---

CALLS_LOCK = threading.Lock()
CALL_ON_MAIN = []  # (function, event)


def isMainThread():
    return threading.current_thread() is threading.main_thread()


@expose
def callInMainThread(func, wait=False):
    """Runs the function on the main thread, soon; with wait, it has run afterwards"""
    done = threading.Event()
    with CALLS_LOCK:
        CALL_ON_MAIN.append((func, done))
    if wait and isMainThread():
        _callMainThreadQueue()
    while wait and not done.wait(STEP):
        pass


@expose
def _callMainThreadQueue():
    while True:
        with CALLS_LOCK:
            if not CALL_ON_MAIN:
                return
            func, done = CALL_ON_MAIN.pop(0)
        try:
            func()
        except Exception:
            c4d.log(traceback.format_exc().rstrip())
        finally:
            done.set()


@expose
def waitForBackgroundTasks():
    """Until nobody has left anything for the main thread"""
    emptyRounds = 0
    while emptyRounds < 2:
        with CALLS_LOCK:
            isEmpty = not CALL_ON_MAIN
        callInMainThread(lambda: None, wait=True)
        emptyRounds = emptyRounds + 1 if isEmpty else 0


# --- renders ---

@expose
class RenderingTarget(enum.IntEnum):
    DEFAULT = 0
    VFB = 1
    PV = 2


@expose
class RenderPhase(enum.IntEnum):
    SEQUENCE_STARTED = 0
    FRAME_PREPARED = 1
    FRAME_RENDERING = 2
    FRAME_FINISHED = 3
    SEQUENCE_END = 4


@expose
def addRenderCallback(callback):
    """Calls callback(phase=, progress=, passes=, time=, noise=, epoch=) until the end of the next render

    False when nothing can be rendered."""
    def call(phase, statistics):
        progress, passes, seconds, noise, epoch = (statistics[key] for key in range(5))
        callback(phase=RenderPhase(phase), progress=progress or 0.0, passes=passes or 0, time=seconds or 0.0,
                 noise=noise, epoch=epoch or 0)
    return callable(callback) and module._addRenderCallbackImpl(call)


@expose
def waitForRenderEnd():
    """Until nothing renders any more, a render that was asked for before included"""
    if isMainThread():
        raise RuntimeError("renders need the main thread: wait for them on another one")
    waitForBackgroundTasks()
    ended = threading.Event()

    def watch(phase, **_):
        if phase == RenderPhase.SEQUENCE_END:
            ended.set()

    def begin():
        if not nubrix.isRendering() or not addRenderCallback(watch):
            ended.set()

    callInMainThread(begin, wait=True)
    while not ended.wait(STEP) and nubrix.isRendering():
        pass
    while nubrix.isRendering():
        time.sleep(0.2)


@expose
def startViewportRender(x1=0, y1=0, x2=-1, y2=-1, baseDraw=None, wait=False, activeOnly=False):
    """Renders a part of a view, by default all of the active one; negative coordinates count from its end"""
    def start():
        view = baseDraw or c4d.documents.GetActiveDocument().active_view()
        left, top, right, bottom = view.frame()
        width, height = right - left + 1, bottom - top + 1
        c4d.StartEditorRender(activeOnly, x1 % width, y1 % height, x2 % width, y2 % height, view)

    callInMainThread(start)
    if wait:
        waitForBackgroundTasks()


# --- results ---

class Reporter:
    """Hands results to the harness that has set nubrix.test._reporter"""

    def _forward(self, name, *arguments):
        harness = getattr(module, "_reporter", None)
        if harness is not None:
            getattr(harness, name)(*arguments)

    def reportCurrentRender(self, name):
        self._forward("reportCurrentRender", name)

    def reportNonRenderTest(self, name, expected, actual, result):
        self._forward("reportNonRenderTest", name, expected, actual, result)


reporter = expose(Reporter(), "reporter")


@expose
def expectEqual(name, expected, actual):
    result = expected == actual
    reporter.reportNonRenderTest(name, expected, actual, result)
    return result


@expose
def expectTrue(name, value):
    return expectEqual(name, True, bool(value))


# --- schedules ---

class ScheduleEnd(Exception):
    """Leaves a schedule; its text is the reason"""


@expose
class IrSchedule:
    """A render callback that runs schedule(self) on a thread of its own: either it goes on or the render does"""

    LONGEST_STOP = 10  # seconds that a render waits for a schedule which waits for something else

    def __init__(self, schedule, timeout=None):
        self._schedule = schedule
        self._end = None if timeout is None else now() + timeout
        self._lock = threading.Lock()
        self._continueSchedule = threading.Condition(self._lock)
        self._scheduleWaiting = threading.Condition(self._lock)
        self._conditions = []  # functions of the statistics that the schedule waits for
        self._isWaiting = self._isAborted = False
        self._epoch = self._markedEpoch = 0
        self._thread = None

    # The render's side

    def __call__(self, phase, **statistics):
        with self._lock:
            self._epoch = statistics["epoch"]
            if phase == RenderPhase.SEQUENCE_STARTED:
                self._thread = threading.Thread(target=self._run, daemon=True)
                self._thread.start()
                self._awaitSchedule()
            elif phase == RenderPhase.SEQUENCE_END:
                self._isAborted = True
                self._continueSchedule.notify_all()
            elif self._isWaiting and self._conditions:
                self._conditions = [holds for holds in self._conditions if not holds(**statistics)]
                if not self._conditions:
                    self._isWaiting = False
                    self._continueSchedule.notify_all()
                    self._awaitSchedule()
        if phase == RenderPhase.SEQUENCE_END and self._thread:
            self._thread.join(self.LONGEST_STOP)

    def _awaitSchedule(self):
        end = now() + self.LONGEST_STOP
        while not self._isWaiting and now() < end:
            self._scheduleWaiting.wait(STEP)

    # The schedule's side

    def _run(self):
        reason = None
        try:
            self._schedule(self)
        except ScheduleEnd as end:
            reason = str(end)
        except Exception:
            c4d.log(traceback.format_exc().rstrip())
            reason = "exception"
        except SystemExit:  # the render would go on for ever
            reason = "exception"
        finally:
            with self._lock:
                self._setWaiting()
        try:
            reporter.reportNonRenderTest("internal.schedule", None, reason, reason is None)
        finally:
            module.stopRendering()

    def _setWaiting(self, conditions=()):
        self._conditions = list(conditions)
        self._isWaiting = True
        self._scheduleWaiting.notify_all()

    def _checkEnd(self):
        if self._isAborted:
            raise ScheduleEnd("abort")
        if self._end is not None and now() >= self._end:
            raise ScheduleEnd("timeout")

    def waitFor(self, progress=None, passes=None, noise=None, time=None, epoch=None, delay=None, timeout=None,
                failOnTimeout=True):
        """Until every value given is reached, noise from above; delay and timeout in seconds. False: it took too long"""
        begin = now()
        least = {"progress": progress, "passes": passes, "time": time, "epoch": epoch}
        conditions = [lambda key=key, value=value, **current: current[key] >= value
                      for key, value in least.items() if value is not None]
        if noise is not None:
            conditions.append(lambda **current: current["noise"] is not None and current["noise"] <= noise)
        conditions.append(lambda **_: now() >= begin + (delay or 0))
        with self._lock:
            self._checkEnd()
            self._setWaiting(conditions)
            while self._isWaiting:
                self._continueSchedule.wait(STEP)
                self._checkEnd()
                if self._isWaiting and timeout is not None and now() >= begin + timeout:
                    self._isWaiting = False
                    if failOnTimeout:
                        raise ScheduleEnd("timeout")
                    return False
        return True

    def markCurrentIrEpoch(self):
        with self._lock:
            self._markedEpoch = self._epoch

    def waitForIrRestart(self, timeout=None):
        return self.waitFor(epoch=self._markedEpoch + 1, timeout=timeout)

    def report(self, name):
        reporter.reportCurrentRender(name)

    def asyncOperation(self, func):
        """The render goes on while the function runs"""
        with self._lock:
            self._checkEnd()
            self._setWaiting()
        try:
            return func()
        finally:
            with self._lock:
                self._isWaiting = False

    def modifyDocument(self, func):
        """Calls the function with the active document, on the main thread, which may have to wait for the render"""
        def modify():
            c4d.StopAllThreads()
            func(c4d.documents.GetActiveDocument())
            c4d.EventAdd()
        self.asyncOperation(lambda: callInMainThread(modify, wait=True))

    def _modifyFound(self, kind, name, func):
        def modify(document):
            node = getattr(document, "find_" + kind)(name)
            if expectTrue(f"internal.{kind}.{name}.present", node):
                func(node)
        self.modifyDocument(modify)

    def modifyObject(self, name, func):
        self._modifyFound("object", name, func)

    def modifyMaterial(self, name, func):
        self._modifyFound("material", name, func)


@expose
def startIrSchedule(schedule, timeout=None, wait=False):
    """Renders interactively while schedule(operations) runs, at most for so many seconds"""
    addRenderCallback(IrSchedule(schedule, timeout))
    module.startRendering(interactive=True)
    if wait:
        waitForRenderEnd()


# --- input ---

@expose
class MouseButton(enum.IntEnum):
    LEFT = 0
    RIGHT = 1
    MIDDLE = 2


@expose
class StandardWindow(enum.IntEnum):
    MAIN_WINDOW = 0
    ACTIVE_VIEW = 1
    PICTURE_VIEWER = 2
    VFB = 3
    C4D_MESSAGE_DIALOG = 4


@expose
class UiOffset(enum.Enum):
    STOP_PV_OFFSET = (95, 70)
    RENDER_VFB_OFFSET = (-50, 50)
    STOP_VFB_OFFSET = (-140, 50)


def toCode(key):
    return ord(key) if isinstance(key, str) else key


@expose
def keyDown(key, scope=-1):
    return module._keyboardInput(toCode(key), 1, scope)


@expose
def keyUp(key, scope=-1):
    return module._keyboardInput(toCode(key), 0, scope)


@expose
def keyboardInput(sequence, scope=-1):
    return all([keyDown(key, scope) and keyUp(key, scope) for key in sequence])


@expose
def mouseMove(x, y, scope=-1, cyclic=None, virtual=True, relative=False, dpiAware=True):
    """Cyclic by default when a window is given: negative coordinates then count from its end"""
    isCyclic = scope >= 0 if cyclic is None else cyclic
    return module._mouseMove(x, y, scope, isCyclic, virtual, relative, dpiAware)


@expose
def mouseDown(button=MouseButton.LEFT, scope=-1):
    return module._mouseInput(button, 1, scope)


@expose
def mouseUp(button=MouseButton.LEFT, scope=-1):
    return module._mouseInput(button, 0, scope)


@expose
def click(button=MouseButton.LEFT, scope=-1):
    return mouseDown(button, scope) and mouseUp(button, scope)


# --- documents ---

@expose
def setupDefaultScene(passes=10, object=None):
    """Empties the active document: one object, by default a cube, below a sky"""
    RENDERER, CUBE, SKY, RENDER_ENGINE = 1030480, 5159, 5105, 5300

    def build():
        c4d.StopAllThreads()
        document = c4d.documents.GetActiveDocument()
        document.clear()
        settings = document.render_data()
        renderer = next((post for post in settings.video_posts() if post.type == RENDERER), None)
        if renderer is None:
            renderer = c4d.new_video_post(RENDERER)
            settings.insert(renderer)
            settings[RENDER_ENGINE] = RENDERER
        renderer[c4d.NUBRIX_SETTINGS_PROGRESSIVE_PASSES] = passes
        document.insert(object or c4d.new_object(CUBE))
        document.insert(c4d.new_object(SKY))
        c4d.EventAdd()

    callInMainThread(build, wait=True)

"""Hears when windows are drawn on an X display: those that are shown from now on."""
import ctypes
import threading
import time

SUBSTRUCTURE_NOTIFY = 1 << 19
DESTROY_NOTIFY = 17
MAP_NOTIFY = 19
RAW_RECTANGLES = 0
EVENT_WINDOW = 5  # of both, in words of 8 bytes


class DrawnWindows:
    def __init__(self, display):
        self.times = []  # of the monotonic clock
        self.x11 = ctypes.CDLL("libX11.so.6")
        self.damage = ctypes.CDLL("libXdamage.so.1")
        pointer, window = ctypes.c_void_p, ctypes.c_ulong
        self.x11.XOpenDisplay.restype = pointer
        self.x11.XDefaultRootWindow.restype = window
        self.x11.XDefaultRootWindow.argtypes = [pointer]
        self.x11.XSelectInput.argtypes = [pointer, window, ctypes.c_long]
        self.x11.XNextEvent.argtypes = [pointer, pointer]
        self.damage.XDamageQueryExtension.argtypes = [pointer, pointer, pointer]
        self.damage.XDamageCreate.argtypes = [pointer, window, ctypes.c_int]
        self.server = self.x11.XOpenDisplay(display.encode())
        threading.Thread(target=self.listen, daemon=True).start()

    def listen(self):
        first, error = ctypes.c_int(), ctypes.c_int()
        self.damage.XDamageQueryExtension(self.server, ctypes.byref(first), ctypes.byref(error))
        self.x11.XSelectInput(self.server, self.x11.XDefaultRootWindow(self.server),
                              SUBSTRUCTURE_NOTIFY)
        event = (ctypes.c_ulong * 24)()
        known = set()
        while True:
            self.x11.XNextEvent(self.server, event)
            kind = event[0] & 0xFFFFFFFF
            if kind == first.value:
                self.times.append(time.monotonic())
            elif kind == MAP_NOTIFY and event[EVENT_WINDOW] not in known:
                known.add(event[EVENT_WINDOW])
                self.damage.XDamageCreate(self.server, event[EVENT_WINDOW], RAW_RECTANGLES)
            elif kind == DESTROY_NOTIFY:  # the next program may get the same numbers
                known.discard(event[EVENT_WINDOW])

    def drawn_after(self, start, pause=0.008):
        """When what was drawn first after `start` was complete; what comes after a pause
        is an animation. None when nothing was."""
        end = None
        for moment in [t for t in self.times if t > start]:
            if end and moment - end > pause:
                break
            end = moment
        return end

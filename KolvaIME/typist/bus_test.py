#!/usr/bin/env python3
"""Types through the whole program on a real input-method bus, without a display.

    bus_test.py CONTENTS TYPIST [TEST...]

Starts a session bus and an input-method daemon of its own in a scratch folder.
"""
import json
import os
import queue
import random
import shutil
import signal
import subprocess
import sys
import tempfile
import threading
import time

from drawn_windows import DrawnWindows

LIMIT = float(os.environ.get("KOLVA_TEST_LIMIT", "60"))  # seconds for anything that must happen


def until(what, question):
    """The first answer that counts; asks until then."""
    end = time.monotonic() + LIMIT
    while time.monotonic() < end:
        answer = question()
        if answer:
            return answer
        time.sleep(0.05)
    raise AssertionError(f"waited in vain: {what}")


class Skipped(Exception):
    """Why this machine cannot run a test."""


class Typist:
    """Fields of one program."""

    def __init__(self, session, *arguments):
        self.process = subprocess.Popen(
            [session.typist, *arguments], env=session.environment, text=True,
            stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.lines = queue.Queue()
        self.last = []  # what the last command brought
        threading.Thread(target=self.listen, daemon=True).start()

    def listen(self):
        for line in self.process.stdout:
            self.lines.put(line.rstrip("\n"))

    def do(self, command):
        """What happened, as lines."""
        self.process.stdin.write(command + "\n")
        self.process.stdin.flush()
        heard = []
        while True:
            line = self.lines.get(timeout=LIMIT)
            if line == "done":
                self.last = heard
                return heard
            heard.append(line)

    def text(self, field="a"):
        return next(l[5:] for l in self.do(f"text {field}") if l.startswith("text"))

    def hear(self, start):
        """The latest line that begins so, from the last command on."""
        return until(start, lambda: next(
            (l for l in reversed(self.last or self.do("wait")) if l.startswith(start)),
            None) or (self.do("wait") and None))

    def close(self):
        self.process.stdin.close()
        self.process.wait(LIMIT)


class Session:
    """A daemon with Kolva as the input method."""

    def __init__(self, contents, typist):
        self.contents = contents
        self.typist = typist
        self.home = tempfile.mkdtemp(prefix="kolva-")
        runtime = os.path.join(self.home, "run")
        os.mkdir(runtime, 0o700)
        self.environment = {
            **os.environ, "HOME": self.home, "KOLVA_HOME": os.path.join(self.home, "kolva"),
            "XDG_RUNTIME_DIR": runtime, "LANG": "C.UTF-8", "LANGUAGE": "en",
            "KOLVA_CANDIDATES": "desktop", "KOLVA_LOG_STDERR": "1", "NO_AT_BRIDGE": "1",
        }
        for name in ("DISPLAY", "WAYLAND_DISPLAY", "XDG_CONFIG_HOME", "XDG_DATA_HOME",
                     "IBUS_ADDRESS", "IBUS_ADDRESS_FILE", "QT_QPA_PLATFORM"):
            self.environment.pop(name, None)
        self.bus = subprocess.Popen(
            ["dbus-daemon", "--session", "--nofork", "--print-address"], env=self.environment,
            stdout=subprocess.PIPE, text=True)
        self.environment["DBUS_SESSION_BUS_ADDRESS"] = self.bus.stdout.readline().strip()
        self.kolva = None
        self.start_daemon()

    def start_daemon(self):
        self.daemon = subprocess.Popen(
            ["ibus-daemon", "--panel=disable", "--config=disable", "--emoji-extension=disable",
             "--cache=none"], env=self.environment)
        until("the daemon", lambda: subprocess.run(
            ["ibus", "address"], env=self.environment, capture_output=True,
            text=True).stdout.startswith("unix:"))

    def start_kolva(self, *arguments, **environment):
        self.launch_kolva(*arguments, **environment)
        self.wait_selected()

    def launch_kolva(self, *arguments, **environment):
        self.log = os.path.join(self.home, "log")
        with open(self.log, "w") as log:
            self.kolva = subprocess.Popen(
                [self.contents + "/Helpers/kolva-supervisor", self.contents + "/MacOS/KolvaIME",
                 *arguments], env={**self.environment, **environment}, stderr=log)

    def wait_selected(self):
        until("Kolva as the input method", lambda: subprocess.run(
            ["ibus", "engine"], env=self.environment, capture_output=True,
            text=True).stdout.strip() == "kolva")

    def program(self):
        """The process id of the input method itself."""
        return int(subprocess.run(["pgrep", "-P", str(self.kolva.pid)], capture_output=True,
                                  text=True).stdout or 0)

    def field(self, *arguments, client="gtk3-im:test", name="a"):
        typist = Typist(self, *arguments)
        typist.do(f"field {name} {client}")
        typist.do(f"focus {name}")
        return typist

    def close(self):
        for process in (self.kolva, self.daemon, self.bus):
            if process and process.poll() is None:
                process.terminate()
                process.wait(LIMIT)
        if self.kolva and "ERROR: AddressSanitizer" in open(self.log).read():
            raise AssertionError("the input method crashed:\n" + open(self.log).read())
        shutil.rmtree(self.home, ignore_errors=True)


def expect(found, wanted):
    assert found == wanted, f"found {found!r}, wanted {wanted!r}"


def test_typing(session):
    """A word, typed and committed; candidates and a click in the desktop's own list."""
    session.start_kolva()
    field = session.field()
    field.do("type a nihao")
    table = field.hear("table 1.你好")
    assert "3." in table, table
    assert "commit a 你好" in field.do("type a  "), field.text()
    expect(field.text(), "你好")

    field.do("type a nihao")
    third = field.hear("table 1.你好").split("|")[2][2:].split(" ")[0]
    field.do("click 2")
    field.hear("commit a " + third)
    field.do("type a nihao")
    first = field.hear("table 1.")
    field.do("page down")
    second = field.hear("table 1.")
    assert first != second
    field.do("page up")
    expect(field.hear("table 1."), first)
    field.close()


def test_focus(session):
    """Letters that stand when the focus leaves are neither lost nor doubled, and never
    reach another field; passwords pass through."""
    session.start_kolva()
    field = session.field()
    field.do("field b gtk3-im:test")
    field.do("field secret gtk3-im:test 8")
    field.do("type a nihao")
    field.do("blur a")
    field.do("focus b")
    field.do("wait")
    letters = field.text("a").replace("'", "").replace(" ", "")
    assert letters in ("nihao", "你好"), letters
    expect(field.text("b"), "")
    field.do("type b women ")
    expect(field.text("b"), "我们")
    # A desktop's menu takes the focus away; the choice counts for the field that gets it.
    field.do("blur b")
    field.do("menu 9")
    field.do("focus b")
    field.do("type b hello ")
    expect(field.text("b"), "我们hello ")
    field.do("menu 8")
    field.do("blur b")
    field.do("focus secret")
    field.do("type secret nihao ")
    expect(field.text("secret"), "nihao ")
    field.close()
    # What stood before the caret in one field brings no space into the next.
    field = session.field(client="QIBusInputContext")
    field.do("type a ab")
    field.do(f"key a {0xFF0D} 28 0")
    field.do("type a nihao ")
    expect(field.text(), "ab 你好")
    field.do("type a ab")
    field.do(f"key a {0xFF0D} 28 0")
    field.do("move a")
    field.do("type a nihao ")
    expect(field.text(), "你好")
    field.close()


def test_crash(session):
    """After a crash, an end of the daemon and at the end of the program."""
    session.start_kolva()
    field = session.field()
    field.do("type a ni")
    killed = session.program()
    os.kill(killed, signal.SIGKILL)
    until("a new start", lambda: session.program() not in (0, killed))
    session.wait_selected()
    field.do("blur a")
    field.do("focus a")
    before = field.text()
    until("text after a crash", lambda: "commit a 你好" in field.do("type a nihao "))

    session.daemon.terminate()
    session.daemon.wait(LIMIT)
    field.close()
    session.start_daemon()
    session.wait_selected()
    field = session.field()
    until("text on the new bus", lambda: "commit a 你好" in field.do("type a nihao "))

    field.do("type a women")
    session.kolva.terminate()
    expect(session.kolva.wait(LIMIT), 0)
    field.do("wait")
    assert field.text().endswith(("我们", "women")), field.text()
    field.close()


def test_second(session):
    """Of two that were started for the bus, one goes: both would write the user's words."""
    both = [subprocess.Popen([session.contents + "/MacOS/KolvaIME", "--ibus"],
                             env=session.environment) for _ in range(2)]
    try:
        until("the end of one", lambda: any(p.poll() is not None for p in both))
        expect(sorted(str(p.poll()) for p in both), ["0", "None"])
    finally:
        for process in both:
            process.terminate()
            process.wait(LIMIT)


def test_broken(session):
    """Without a dictionary letters pass through, and the person hears of it."""
    broken = os.path.join(session.home, "KolvaIME.app/Contents")
    for folder in ("MacOS", "Helpers"):
        os.makedirs(os.path.join(broken, folder))
    os.makedirs(os.path.join(broken, "Resources/data"))
    shutil.copy(session.contents + "/Info.plist", broken)
    for program in ("MacOS/KolvaIME", "Helpers/kolva-supervisor"):
        shutil.copy(os.path.join(session.contents, program), os.path.join(broken, program))
    session.contents = broken
    session.start_kolva()
    field = session.field()
    field.do("type a nihao ")
    expect(field.text(), "nihao ")
    field.close()


def test_random(session, count=int(os.environ.get("KOLVA_RANDOM_KEYS", "600"))):
    """Keys, clicks and changes of focus from four programs at once."""
    session.start_kolva()
    program = session.program()
    seed = random.randrange(1 << 30)
    dice = random.Random(seed)
    typists = [session.field(*([] if i == 0 else ["--no-desktop"]), name=f"f{i}",
                             client=c) for i, c in enumerate(
        ("gtk3-im:one", "QIBusInputContext", "xim", "gtk3-im:xterm"))]
    at = 0
    others = [""] * 4
    special = [0xFF08, 0xFF0D, 0xFF1B, 0xFF09, 0xFF51, 0xFF52, 0xFF53, 0xFF54, 0xFF55, 0xFF56,
               0xFFFF, 0xFFE5]
    for _ in range(count):
        choice = dice.random()
        name = f"f{at}"
        if choice < 0.03:
            typists[at].do(f"blur {name}")
            typists[at].do("wait")
            others[at] = typists[at].text(name)
            at = dice.randrange(4)
            typists[at].do(f"focus f{at}")
        elif choice < 0.06:
            typists[0].do(f"click {dice.randrange(10)}")
        elif choice < 0.09:
            typists[0].do(dice.choice(["page up", "page down"]))
        elif choice < 0.2:
            state = dice.choice([0, 0, 0, 1, 4, 8])
            typists[at].do(f"key {name} {dice.choice(special)} 0 {state}")
        elif choice < 0.24:
            typists[at].do(f"key {name} {0xFFE1} 42 0")
            typists[at].do(f"key {name} {0xFFE1} 42 {0x40000001}")
        else:
            typists[at].do(f"type {name} " + dice.choice("abcdefghijklmnopqrstuvwxyz  123456789,.;'[]-="))
        if choice < 0.03:
            for i, typist in enumerate(typists):
                if i != at:
                    expect((seed, typist.text(f"f{i}")), (seed, others[i]))
    expect((seed, session.program()), (seed, program))
    for typist in typists:
        typist.close()


class Sound:
    """A sound server of its own. What is played to a speaker is heard by its microphone."""

    def __init__(self, session):
        socket = os.path.join(session.home, "sound")
        self.environment = {**session.environment, "PULSE_SERVER": "unix:" + socket}
        session.environment["PULSE_SERVER"] = self.environment["PULSE_SERVER"]
        self.speech = os.path.join(session.home, "speech.wav")
        subprocess.run(["espeak-ng", "-w", self.speech, "This is what I want to say. " * 4],
                       check=True)
        self.server = subprocess.Popen(
            ["pulseaudio", "-n", "--daemonize=no", "--exit-idle-time=-1", "--use-pid-file=no",
             "-L", f"module-native-protocol-unix socket={socket} auth-anonymous=1"],
            env=self.environment, stderr=subprocess.DEVNULL)
        until("the sound server", lambda: self.control("info"))

    def control(self, *command):
        return subprocess.run(["pactl", *command], env=self.environment, capture_output=True,
                              text=True).stdout.strip()

    def add_microphone(self, name):
        """The number to remove it by."""
        return self.control("load-module", "module-null-sink", "sink_name=" + name)

    def speak(self, name):
        """Until the answer is killed or has said all."""
        return subprocess.Popen(["paplay", "--device=" + name, self.speech], env=self.environment)

    def close(self):
        self.server.terminate()
        self.server.wait(LIMIT)


class Notices:
    """What the desktop is asked to show people."""

    def __init__(self, session):
        self.monitor = subprocess.Popen(
            ["dbus-monitor", "interface=org.freedesktop.Notifications"],
            env=session.environment, stdout=subprocess.PIPE, text=True)
        self.heard = ""
        threading.Thread(target=self.listen, daemon=True).start()

    def listen(self):
        for line in self.monitor.stdout:
            self.heard += line

    def wait(self, text):
        until(text, lambda: text in self.heard)
        self.heard = ""

    def close(self):
        self.monitor.kill()
        self.monitor.wait(LIMIT)


def install_speech_model(session, key_mode="tap"):
    """The small model of the speech worker's tests, and the real detector of speech."""
    here = os.path.dirname(os.path.abspath(__file__))
    stand_ins = os.path.join(here, "../../workers/asr/stand_ins")
    cache = os.environ.get("XDG_CACHE_HOME") or os.path.expanduser("~/.cache")
    for needed, name in (
            (cache + "/kolva/silero-vad-4/silero_vad.onnx", "detector of speech"),
            (session.contents + "/Frameworks/libonnxruntime.so", "library for neural models")):
        if not os.path.exists(needed):
            raise Skipped("no " + name + " on this machine")
    user = os.path.join(session.environment["KOLVA_HOME"], "Library/Application Support/KolvaIME")
    folder = os.path.join(user, "local/voice/v1")
    os.makedirs(folder)
    for file, name in (
            (stand_ins + "/sense_voice.onnx", "model.int8.onnx"),
            (stand_ins + "/sense_voice.tokens.txt", "tokens.txt"),
            (cache + "/kolva/silero-vad-4/silero_vad.onnx", "silero_vad.onnx")):
        shutil.copy(file, os.path.join(folder, name))
    with open(folder + "/../voice.json", "w") as record:
        record.write('{"dir":"v1","version":1}')
    with open(user + "/default.json", "w") as settings:
        settings.write("""{"voice":{"enable":true,"language":"zh","key_mode":"%s"},
            "ascii_composer":{"switch_key":{"Shift_R":"toggle_voice"}}}""" % key_mode)


def test_voice(session):
    """Speech becomes text in the field; a pause ends it. The microphone falls silent, is
    suspended and is unplugged: people are told, and nothing hangs."""
    install_speech_model(session)
    sound = Sound(session)
    desk = sound.add_microphone("desk")
    notices = Notices(session)
    session.start_kolva()
    field = session.field()

    def tap():
        field.do(f"key a {0xFFE2} 54 0")
        field.do(f"key a {0xFFE2} 54 {0x40000001}")
    try:
        voice = sound.speak("desk")
        tap()
        until("the text", lambda: "zh itn 你好。" in "".join(field.do("wait")))
        voice.kill()

        tap()
        notices.wait("No speech detected")

        sound.control("suspend-sink", "desk", "1")
        tap()
        field.do(f"key a {0xFF1B} 1 0")  # Escape: at once, so that the next one can begin
        tap()
        notices.wait("The microphone cannot be used")
        sound.control("suspend-sink", "desk", "0")

        field.do("type a  ")
        before = field.text()
        tap()
        voice = sound.speak("desk")
        time.sleep(1)
        other = sound.add_microphone("headset")
        sound.control("unload-module", desk)
        voices = [voice, sound.speak("headset")]
        until("the text of both", lambda: "zh itn" in "".join(field.do("wait")))
        for voice in voices:
            voice.kill()
        assert before in field.text()

        sound.control("unload-module", other)
        tap()
        notices.wait("No microphone found")
    finally:
        notices.close()
        sound.close()
    field.close()


def write_settings(session, settings):
    user = os.path.join(session.environment["KOLVA_HOME"], "Library/Application Support/KolvaIME")
    os.makedirs(user, exist_ok=True)
    with open(user + "/default.json", "w") as file:
        json.dump(settings, file)


def pressed(lines):
    """Of each key that was timed: how long it took and when it was pressed, in seconds."""
    return [(int(l.split()[1]) / 1e6, int(l.split()[3]) / 1e6)
            for l in lines if l.startswith("took")]


def tell(name, times):
    times = sorted(times)
    print(f"{name}: {len(times)} keys, median {times[len(times) // 2] * 1000:.1f} ms, "
          f"99th percentile {times[len(times) * 99 // 100] * 1000:.1f} ms, "
          f"longest {times[-1] * 1000:.1f} ms")


def processor_time(program):
    """In ms, of all threads that it has now."""
    total = 0
    for thread in os.listdir(f"/proc/{program}/task"):
        with open(f"/proc/{program}/task/{thread}/schedstat") as stat:
            total += int(stat.read().split()[0])
    return total / 1e6


WORDS = ["nihao", "women", "zhongguo", "jintian", "tianqi", "shijie", "pengyou", "xiexie"]


def measure_speed(session):
    """Keys one right after the other, so that each waits for the window of the last to
    be drawn. With DISPLAY set it is drawn there, at scale 2."""
    environment = {}
    if "KOLVA_BENCH_DISPLAY" in os.environ:
        environment = own_window(session)
    start = time.monotonic()
    session.launch_kolva(**environment)
    while "the input method is up" not in open(session.log).read():
        time.sleep(0.002)
    print(f"start until ready: {(time.monotonic() - start) * 1000:.0f} ms")
    session.wait_selected()
    field = session.field()
    tell("answered", [took for word in WORDS * 25
                      for took, _ in pressed(field.do(f"time a {word} "))])
    program = session.program()
    with open(f"/proc/{program}/smaps_rollup") as memory:
        private = sum(int(l.split()[1]) for l in memory if l.startswith("Private_Dirty"))
    print(f"private memory, files that are only read left out: {private / 1024:.0f} MB")
    field.do("blur a")
    time.sleep(2)
    before = processor_time(program)
    time.sleep(5)
    print(f"processor time while nobody types: {processor_time(program) - before:.1f} ms in 5 s")
    field.close()
    if environment:
        measure_drawing(session)


def own_window(session):
    """For a program that draws the candidates itself, at scale 2."""
    # The daemon is found by the display that it was started with.
    address = subprocess.run(["ibus", "address"], env=session.environment,
                             capture_output=True, text=True).stdout.strip()
    return {"IBUS_ADDRESS": address, "DISPLAY": os.environ["KOLVA_BENCH_DISPLAY"],
            "QT_SCALE_FACTOR": "2", "KOLVA_CANDIDATES": "window"}


def measure_drawing(session):
    """From a key to the finished drawing of the window that shows its candidates."""
    windows = DrawnWindows(os.environ["KOLVA_BENCH_DISPLAY"])
    for name, layout, skin in (("column of nine", "vertical", ""), ("row of nine", "horizontal", ""),
                               ("column of nine with a skin", "vertical", "ink")):
        session.kolva.terminate()
        session.kolva.wait(LIMIT)
        write_settings(session, {"engine": {"page_size": 9}, "skin": skin,
                                 "style": {"layout": layout}})
        session.start_kolva(**own_window(session))
        field = session.field()

        def drawn(command):
            """After one key; None when it changed nothing."""
            _, start = pressed(field.do(command))[0]
            time.sleep(0.06)
            end = windows.drawn_after(start)
            return end and end - start
        before = processor_time(session.program())
        keys, grids = [], []
        for word in WORDS * 8:
            keys += [drawn(f"time a {letter}") for letter in word]
            if layout == "horizontal":
                grids.append(drawn(f"press a {0xFF54}"))  # Down opens the grid
                field.do(f"key a {0xFF1B} 0 0")
            field.do(f"key a {0xFF1B} 0 0")  # Escape
        used = (processor_time(session.program()) - before) / len(keys)
        tell(f"drawn, {name}", [k for k in keys if k])
        if grids:
            tell("drawn, the open grid", [g for g in grids if g])
        print(f"  processor time of all that happened for a key: {used:.1f} ms")
        field.close()


def test_hold(session):
    """Kolva listens as long as the key is held. Another key ends that, and is typed."""
    install_speech_model(session, "hold")
    sound = Sound(session)
    sound.add_microphone("desk")
    session.start_kolva()
    field = session.field()
    try:
        def listens():
            heard = field.do(f"key a {0xFFE2} 54 0")
            for _ in range(200):
                if "🎤" in "".join(heard):
                    return True
                heard = field.do("wait")
            # The first key may come before the input method does.
            field.do(f"key a {0xFFE2} 54 {0x40000001}")
        until("the open microphone", listens)
        heard = field.do("type a n")
        assert "preedit a n" in heard, heard
        until("the end of it", lambda: heard.extend(field.do("wait")) or any(
            line.startswith("menu 中") for line in heard))
        field.do(f"key a {0xFFE2} 54 {0x40000001}")

        field.do(f"key a {0xFF1B} 1 0")

        def dictate():
            voice = sound.speak("desk")
            field.do(f"key a {0xFFE2} 54 0")
            time.sleep(3)
            heard = field.do(f"key a {0xFFE2} 54 {0x40000001}")
            while not any(line.startswith("menu 中") for line in heard):
                heard += field.do("wait")
            voice.kill()
            return "zh itn 你好。" in "".join(heard + field.do("wait") + field.do("wait"))
        until("the text", dictate)

        # The speech worker doesn't stay behind, however the input method ends.
        killed = session.program()
        worker = subprocess.run(["pgrep", "-P", str(killed), "-f", "kolva-asr-worker"],
                                capture_output=True, text=True).stdout.strip()
        assert worker
        os.kill(killed, signal.SIGKILL)
        until("the end of the worker", lambda: subprocess.run(
            ["ps", "--no-headers", "-o", "stat", "-p", worker], capture_output=True,
            text=True).stdout[:1] in ("", "Z"))
    finally:
        sound.close()
    field.close()


def measure_dictation(session):
    """From the key to the sign that Kolva listens, and what listening costs."""
    install_speech_model(session)
    sound = Sound(session)
    sound.add_microphone("desk")
    session.start_kolva()
    field = session.field()
    program = session.program()

    for name in ("first", "second", "third"):
        voice = sound.speak("desk")
        time.sleep(0.5)
        field.do(f"key a {0xFFE2} 54 0")
        field.do(f"key a {0xFFE2} 54 {0x40000001}")
        start = time.monotonic()
        while not any("🎤" in line for line in field.last):
            field.do("text a")
        shown = time.monotonic() - start
        time.sleep(0.5)
        before = processor_time(program)
        time.sleep(3)
        share = (processor_time(program) - before) / 30
        took = pressed(field.do("time a n"))[0][0]
        print(f"{name} dictation: listens after {shown * 1000:.0f} ms, "
              f"{share:.1f} % of a core while it does; a key takes {took * 1000:.1f} ms")
        field.do(f"key a {0xFF1B} 1 0")
        voice.kill()
        field.do("wait")
    sound.close()
    field.close()


if __name__ == "__main__":
    contents, typist, *names = sys.argv[1:]
    status = 0
    for name in names or [n[5:] for n in globals() if n.startswith("test_")]:
        session = Session(os.path.abspath(contents), os.path.abspath(typist))
        try:
            measures = {"speed": measure_speed, "dictation": measure_dictation}
            (measures.get(name) or globals()["test_" + name])(session)
            outcome = "ok " + name
        except Skipped as reason:
            outcome = f"skipped {name}: {reason}"
            status = 77  # as CTest knows it
        except BaseException:
            if session.kolva:
                sys.stderr.write(open(session.log).read()[-6000:])
            print(f"failed: {name}", file=sys.stderr)
            raise
        finally:
            session.close()
        print(outcome)
    sys.exit(status)

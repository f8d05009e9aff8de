"""Shows the screen to agents, and lets them drive mouse and keyboard, over HTTP."""

import json
import os
import re
import subprocess
import threading
import time
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

DISPLAY = os.environ.get("DISPLAY", ":0")
GEOMETRY = os.environ.get("DESKTOP_GEOMETRY", "1280x800")
RECORDINGS = os.environ.get("DESKTOP_RECORDINGS", "/tmp/desktop-recordings")
PORT = int(os.environ.get("DESKTOP_CONTROL_PORT", "6090"))

BODY_MAX = 1_000_000
STEPS_MAX = 100
DRAG_MOVES = 8
RECORDING_NAME = re.compile(r"[A-Za-z0-9._-]{1,80}")
KEY_NAME = re.compile(r"[A-Za-z0-9_+-]{1,40}")
WHEEL_BUTTONS = {"up": "4", "down": "5", "left": "6", "right": "7"}
GRAB = ["-f", "x11grab", "-video_size", GEOMETRY]


class BadRequest(Exception):
    """What the caller got wrong, in words for it."""


def run(command, timeout=10, text=None):
    # Without a character set, xdotool leaves out all letters beyond ASCII.
    environment = {**os.environ, "DISPLAY": DISPLAY, "LC_ALL": "C.UTF-8"}
    return subprocess.run(command, env=environment, input=text, capture_output=True, timeout=timeout)


def xdotool(*arguments, timeout=30, text=None):
    done = run(["xdotool", *arguments], timeout, text)
    if done.returncode != 0:
        raise RuntimeError(done.stderr.decode(errors="replace").strip() or "xdotool failed")


def windows():
    found = []
    # It fails while the window manager has nothing to list.
    for line in run(["wmctrl", "-lG"]).stdout.decode(errors="replace").splitlines():
        fields = line.split(None, 7)
        if len(fields) < 7:
            continue
        # It counts the frame twice into the place.
        x, y = window_place(fields[0]) or map(int, fields[2:4])
        width, height = map(int, fields[4:6])
        title = fields[7] if len(fields) > 7 else ""
        found.append({"id": fields[0], "title": title, "x": x, "y": y, "width": width, "height": height})
    return found


def window_place(window):
    told = run(["xwininfo", "-id", window]).stdout.decode(errors="replace")
    place = re.findall(r"Absolute upper-left [XY]:\s+(-?\d+)", told)
    return [int(coordinate) for coordinate in place] if len(place) == 2 else None


def screenshot(jpeg):
    form = ["-c:v", "mjpeg", "-q:v", "3"] if jpeg else ["-c:v", "png"]
    grab = ["ffmpeg", "-loglevel", "error", *GRAB, "-i", DISPLAY, "-frames:v", "1", *form, "-f", "image2pipe", "-"]
    done = run(grab, timeout=15)
    if done.returncode != 0 or not done.stdout:
        raise RuntimeError(done.stderr.decode(errors="replace").strip() or "screenshot failed")
    return done.stdout


def is_number(value):
    return isinstance(value, (int, float)) and not isinstance(value, bool)


def place(action, x="x", y="y"):
    for field in (x, y):
        if not is_number(action.get(field)):
            raise BadRequest(f"'{field}' must be a number")
    return str(int(action[x])), str(int(action[y]))


def move(x, y):
    # The pointer is there when the command ends. Its --sync waits for long when there was nothing to move.
    xdotool("mousemove", "--", x, y)


def click(action, button="1", times="1"):
    move(*place(action))
    xdotool("click", "--repeat", times, "--delay", "80", button)


def drag(action):
    start, end = place(action), place(action, "to_x", "to_y")
    move(*start)
    xdotool("mousedown", "1")
    try:
        time.sleep(0.1)
        # Programs take a single jump for no drag.
        for part in range(1, DRAG_MOVES + 1):
            move(*(str(int(a) + (int(b) - int(a)) * part // DRAG_MOVES) for a, b in zip(start, end)))
        time.sleep(0.1)
    finally:
        xdotool("mouseup", "1")


def type_text(action):
    text = action.get("text")
    if not isinstance(text, str) or text == "":
        raise BadRequest("'text' must be a non-empty string")
    xdotool("type", "--delay", "40", "--file", "-", timeout=60, text=text.encode())


def press_keys(action):
    keys = action.get("keys")
    names = keys if isinstance(keys, list) else [keys]
    if not names or not all(isinstance(name, str) and KEY_NAME.fullmatch(name) for name in names):
        raise BadRequest("'keys' must be xdotool key names like 'Return' or 'ctrl+a'")
    xdotool("key", "--delay", "60", "--", *names)


def scroll(action):
    direction = action.get("direction", "down")
    if not isinstance(direction, str) or direction not in WHEEL_BUTTONS:
        raise BadRequest("'direction' must be up, down, left or right")
    amount = max(1, min(30, int(action.get("amount", 3))))
    if action.get("x") is not None and action.get("y") is not None:
        move(*place(action))
    xdotool("click", "--repeat", str(amount), "--delay", "40", WHEEL_BUTTONS[direction])


ACTIONS = {
    "click": click,
    "double_click": lambda action: click(action, times="2"),
    "right_click": lambda action: click(action, button="3"),
    "move": lambda action: move(*place(action)),
    "drag": drag,
    "type": type_text,
    "key": press_keys,
    "scroll": scroll,
}


def act(action):
    name = action.get("action")
    if not isinstance(name, str) or name not in ACTIONS:
        raise BadRequest("unknown action")
    ACTIONS[name](action)


def wait_window(request):
    title = request.get("title")
    if not isinstance(title, str) or title == "":
        raise BadRequest("'title' must be a non-empty string")
    deadline = time.monotonic() + max(0.5, min(60.0, float(request.get("timeout", 10))))
    while True:
        present = windows()
        matches = [window for window in present if title.lower() in window["title"].lower()]
        if matches:
            return {"ok": True, "windows": matches}
        if time.monotonic() > deadline:
            return {"ok": False, "windows": present}
        time.sleep(0.25)


def step_through(step):
    if not isinstance(step, dict):
        raise BadRequest("each step must be an object")
    if step.get("action") == "wait":
        time.sleep(max(0.0, min(30.0, float(step.get("seconds", 1)))))
    elif step.get("action") == "wait_window":
        if not wait_window(step)["ok"]:
            raise RuntimeError(f"no window with '{step['title']}' in its title appeared")
    else:
        act(step)


def run_steps(request):
    steps = request.get("steps", [])
    if not isinstance(steps, list) or len(steps) > STEPS_MAX:
        raise BadRequest(f"'steps' must be a list of at most {STEPS_MAX} steps")
    records = request.get("record") is True
    if records:
        recorder.start(request.get("name"))
    results, failed, recording = [], None, None
    try:
        if records:
            time.sleep(0.6)
        for index, step in enumerate(steps):
            result = {"index": index, "action": step.get("action") if isinstance(step, dict) else None}
            try:
                step_through(step)
            except Exception as error:
                results.append({**result, "ok": False, "error": words(error)})
                failed = index
                break
            results.append({**result, "ok": True})
            # The program has to draw what it did, and a person has to be able to follow a recording.
            time.sleep(0.35 if records else 0.15)
    finally:
        if records:
            time.sleep(1.0)
            try:
                recording = recorder.stop()
            except Exception as error:
                recording = {"ok": False, "error": words(error)}
    return {
        "ok": failed is None,
        "failedStep": failed,
        "results": results,
        "windows": windows(),
        "geometry": GEOMETRY,
        **({"recording": recording} if records else {}),
    }


class Recorder:
    """Films the screen, one film at a time."""

    def __init__(self):
        self.lock = threading.Lock()
        self.process = None
        self.name = None

    def start(self, name):
        if name is None:
            name = time.strftime("desktop-%Y%m%d-%H%M%S")
        if not isinstance(name, str) or not RECORDING_NAME.fullmatch(name):
            raise BadRequest("'name' may use letters, digits, '.', '_' and '-'")
        with self.lock:
            if self.process:
                raise BadRequest(f"already recording '{self.name}'")
            film = ["-c:v", "libx264", "-preset", "veryfast", "-pix_fmt", "yuv420p", "-movflags", "+faststart"]
            self.process = subprocess.Popen(
                ["ffmpeg", "-loglevel", "error", "-y", *GRAB, "-framerate", "25", "-draw_mouse", "1", "-i", DISPLAY]
                # The encoder takes even sizes only.
                + ["-vf", "pad=ceil(iw/2)*2:ceil(ih/2)*2", *film, self.path(name)],
                env={**os.environ, "DISPLAY": DISPLAY},
                stdin=subprocess.PIPE,
                stdout=subprocess.DEVNULL,
                stderr=subprocess.PIPE,
            )
            self.name = name
        return {"ok": True, "name": name}

    def stop(self):
        with self.lock:
            if not self.process:
                raise BadRequest("not recording")
            process, name = self.process, self.name
            try:
                _, errors = process.communicate(b"q", timeout=20)
            except subprocess.TimeoutExpired:
                process.kill()
                _, errors = process.communicate()
            finally:
                self.process = self.name = None
        try:
            size = os.path.getsize(self.path(name))
        except FileNotFoundError:
            raise RuntimeError(errors.decode(errors="replace").strip() or "recording produced no file") from None
        return {"ok": True, "name": f"{name}.mp4", "bytes": size}

    def path(self, name):
        return os.path.join(RECORDINGS, f"{name}.mp4")


recorder = Recorder()


def words(error):
    if isinstance(error, subprocess.TimeoutExpired):
        return f"{error.cmd[0]} took longer than {error.timeout:g} seconds"
    return str(error)


class Control(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def do_GET(self):
        self.answer(self.read)

    def do_POST(self):
        self.answer(self.write)

    def read(self):
        if self.path == "/health":
            return self.send_json({"ok": True, "display": "127.0.0.1:0", "geometry": GEOMETRY, "windows": len(windows())})
        if self.path == "/windows":
            return self.send_json({"ok": True, "windows": windows()})
        if self.path == "/screenshot":
            return self.send(screenshot(jpeg=False), "image/png")
        if self.path == "/screenshot?format=jpeg":
            return self.send(screenshot(jpeg=True), "image/jpeg")
        if self.path.startswith("/recordings/"):
            return self.recording(self.path.removeprefix("/recordings/"))
        return self.not_found()

    def write(self):
        request = self.body()
        if self.path == "/action":
            act(request)
            return self.send_json({"ok": True})
        if self.path == "/wait-window":
            return self.send_json(wait_window(request))
        if self.path == "/steps":
            return self.send_json(run_steps(request))
        if self.path == "/record/start":
            return self.send_json(recorder.start(request.get("name")))
        if self.path == "/record/stop":
            return self.send_json(recorder.stop())
        return self.not_found()

    def body(self):
        length = int(self.headers.get("Content-Length") or 0)
        if length > BODY_MAX:
            # Who is still sending hears no answer.
            while length > 0:
                length -= len(self.rfile.read(min(length, BODY_MAX))) or length
            raise BadRequest("body too large")
        text = self.rfile.read(length)
        try:
            request = json.loads(text) if text else {}
        except ValueError:
            raise BadRequest("body must be JSON") from None
        if not isinstance(request, dict):
            raise BadRequest("body must be a JSON object")
        return request

    def recording(self, name):
        path = recorder.path(name.removesuffix(".mp4"))
        if not RECORDING_NAME.fullmatch(name.removesuffix(".mp4")) or not os.path.isfile(path):
            return self.send_json({"ok": False, "error": "no such recording"}, 404)
        with open(path, "rb") as film:
            return self.send(film.read(), "video/mp4")

    def answer(self, handler):
        try:
            handler()
        except BadRequest as error:
            self.send_json({"ok": False, "error": str(error)}, 400)
        except (BrokenPipeError, ConnectionResetError):
            self.close_connection = True
        except Exception as error:
            self.send_json({"ok": False, "error": words(error)}, 500)

    def not_found(self):
        self.send_json({"ok": False, "error": "not found"}, 404)

    def send_json(self, value, status=200):
        self.send(json.dumps(value).encode(), "application/json", status)

    def send(self, content, content_type, status=200):
        self.send_response(status)
        self.send_header("Content-Type", content_type)
        self.send_header("Content-Length", str(len(content)))
        self.end_headers()
        self.wfile.write(content)

    def log_message(self, *_):
        pass


if __name__ == "__main__":
    ThreadingHTTPServer(("127.0.0.1", PORT), Control).serve_forever()

/*
 * Runs `control.py` as a process of its own and talks to it over HTTP, while small Bash scripts
 * take the place of the programs that it calls. `startControl` writes the scripts, starts the
 * server on a free port and returns once its health check passes. It hands back `ask` for requests
 * and `calls` for what `xdotool` was told. One test follows a list of steps to its first failure,
 * the other goes through requests that are refused.
 */
import { spawn } from "node:child_process";
import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { freePort } from "#test/free-port.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/** The screen's control over programs that only note what they are asked. */
async function startControl() {
  const folder = await temporaryFolder();
  // The folder is filled in here, the rest by Bash when the script runs: one line for each call,
  // with the program's name and its arguments.
  const note = `echo "$(basename "$0") $*" >> "${folder}/calls"`;
  // `xdotool` fails for `key` alone. The second line of `wmctrl` is cut short and must not become
  // a window. `xwininfo` gives another position than `wmctrl`, which shows whose is used. `ffmpeg`
  // keeps its last argument as the file, then waits for input before it writes.
  const programs = {
    xdotool: `${note}; if [ "$1" = key ]; then echo "No such key" >&2; exit 1; fi`,
    wmctrl: "echo '0x01  0 2 36 100 50 host My Term'; echo '0x02 0'",
    xwininfo: "echo 'Absolute upper-left X:  1'; echo 'Absolute upper-left Y:  -18'",
    // Films until it is told to stop.
    ffmpeg: `for file; do :; done; read -r -n 1 key; echo film > "$file"`,
  };
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(folder, name), `#!/bin/bash\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
  }
  const port = await freePort();
  // This replaces the whole environment of the child. The folder comes first in `PATH`, so its
  // scripts win over installed programs, while `python3` is still found behind it.
  const env = {
    PATH: `${folder}:${process.env["PATH"]}`,
    DESKTOP_CONTROL_PORT: String(port),
    DESKTOP_RECORDINGS: folder,
  };
  const child = spawn("python3", [join(import.meta.dirname, "control.py")], { env, stdio: "ignore" });
  // Set before the wait below, so that the process ends even when it never becomes healthy.
  onTestFinished(() => void child.kill("SIGKILL"));
  // Without a body this is a GET, with one a POST. A film isn't JSON and comes back as text.
  const ask = async (path: string, body?: unknown) => {
    const request = body === undefined ? {} : { method: "POST", body: JSON.stringify(body) };
    const answer = await fetch(`http://127.0.0.1:${port}${path}`, request);
    const text = await answer.text();
    return { status: answer.status, body: text.startsWith("{") ? JSON.parse(text) : text };
  };
  // A refused connection counts as status 0, so the poll goes on until the server listens.
  await expect
    .poll(() =>
      ask("/health").then(
        ({ status }) => status,
        () => 0,
      ),
    )
    .toBe(200);
  return { ask, calls: () => readFileSync(join(folder, "calls"), "utf8").trim().split("\n") };
}

describeWith("Python 3", "the control of the virtual screen", () => {
  test("steps end at the first that fails, and a film of them ends with them", async () => {
    const { ask, calls } = await startControl();
    // The third step fails by the script above, so the click after it must leave neither a result
    // nor a call.
    const steps = [
      { action: "scroll", amount: 100 },
      { action: "wait_window", title: "my term" },
      { action: "key", keys: "Nokey" },
      { action: "click", x: 1, y: 1 },
    ];
    // Position 1, -18 is from `xwininfo`, the size from `wmctrl`. The title is found although the
    // step asks for it in lowercase.
    const window = { id: "0x01", title: "My Term", x: 1, y: -18, width: 100, height: 50 };
    expect(await ask("/steps", { steps, record: true, name: "demo" })).toEqual({
      status: 200,
      body: {
        ok: false,
        failedStep: 2,
        results: [
          { index: 0, action: "scroll", ok: true },
          { index: 1, action: "wait_window", ok: true },
          { index: 2, action: "key", ok: false, error: "No such key" },
        ],
        windows: [window],
        geometry: "1280x800",
        recording: { ok: true, name: "demo.mp4", bytes: 5 },
      },
    });
    // A scroll of 100 arrives as 30 clicks, so the amount is capped.
    expect(calls()).toEqual(["xdotool click --repeat 30 --delay 40 5", "xdotool key --delay 60 -- Nokey"]);
    expect(await ask("/recordings/demo.mp4")).toEqual({ status: 200, body: "film\n" });
    // The film ended with the steps, so there is nothing left to stop.
    expect(await ask("/record/stop", {})).toMatchObject({ status: 400, body: { error: "not recording" } });
  });

  test("what can't be done is told", async () => {
    const { ask } = await startControl();
    // The list has one step more than allowed, and quotes bring the long text to 1,000,002 bytes.
    // Python counts `True` as an int, so `to_x` needs a check of its own. `..%2f` reaches the
    // server as written, whereas `fetch` would resolve a plain `../` before sending.
    const refusals: [path: string, body: unknown, status: number, error: string][] = [
      ["/steps", { steps: Array(101).fill({}) }, 400, "'steps' must be a list of at most 100 steps"],
      ["/action", { action: "drag", x: 1, y: 2, to_x: true }, 400, "'to_x' must be a number"],
      ["/action", { action: "key", keys: ["a b"] }, 400, "'keys' must be xdotool key names like 'Return' or 'ctrl+a'"],
      ["/action", { action: "toString" }, 400, "unknown action"],
      ["/action", [], 400, "body must be a JSON object"],
      ["/action", "x".repeat(1_000_000), 400, "body too large"],
      ["/record/start", { name: "../x" }, 400, "'name' may use letters, digits, '.', '_' and '-'"],
      ["/health?x=1", undefined, 404, "not found"],
      ["/recordings/..%2fx.mp4", undefined, 404, "no such recording"],
    ];
    for (const [path, body, status, error] of refusals)
      expect(await ask(path, body)).toEqual({ status, body: { ok: false, error } });
  });
});

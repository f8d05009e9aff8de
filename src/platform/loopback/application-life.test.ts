/*
 * Runs a whole application as a process of its own and checks how it starts, ends and meets a
 * second start. The script in `MAIN` prints JSON arrays that tell what happens and takes its
 * orders over Node's message channel. `start` collects that output, `says` waits for a matter in
 * it, and `processes` asks the system what still runs. Starts within one test share a folder, and
 * with it data and socket, so their order decides what they find there.
 */
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as delay } from "node:timers/promises";
import { promisify } from "node:util";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { onDesktop } from "#test/desktop-tester.ts";
import { buildTestApp } from "#test/loopback-platform.ts";
import { describeWith } from "#test/machine.ts";

/** A whole application: it says on its output what happens to it. */
const MAIN = `import { createLoopbackPlatform } from ${JSON.stringify(join(import.meta.dirname, "platform.ts"))};
const [folder, ...argv] = process.argv.slice(2);
const say = (...words) => console.log(JSON.stringify(words));
const platform = await createLoopbackPlatform({ argv, env: process.env, appDir: folder + "/app", version: "1" });
platform.setIdentity("Test", folder + "/data");
platform.registerScheme("tarn-local");
let leaving = false;
const first = await platform.singleInstance((argv) => {
  if (!leaving) say("second", ...argv);
  return !leaving;
});
if (!first) platform.exit(3);
await platform.ready();
platform.serveScheme("tarn-local", async () => new Response("<title>x</title>", { headers: { "content-type": "text/html" } }));
platform.on("all-windows-closed", () => say("no windows"));
platform.onBeforeQuit((event) => { if (argv.includes("--stays")) { event.veto(); say("vetoed"); } });
process.on("message", (step) => {
  if (step === "leave") return say("leaving", (leaving = true));
  if (step === "relaunch") platform.relaunch(argv);
  platform.exit(step === "relaunch" ? 0 : step);
});
const controller = platform.spawnController(folder + "/controller.mjs", [], { env: process.env, name: "controller" });
const size = { width: 500, height: 400, minWidth: 1, minHeight: 1 };
const window = platform.createWindow({ ...size, title: "Test", bridge: true, firstClick: true });
await window.load("tarn-local://app/index.html");
const starts = await window.run("localStorage.starts = 1 + Number(localStorage.starts ?? 0)");
await platform.flushStorage();
say("open", controller.pid, starts);`;

describeWith("Chromium", "an application over loopback", () => {
  let folder = "";
  const started: ChildProcess[] = [];

  beforeEach(async () => {
    folder = await buildTestApp();
    writeFileSync(join(folder, "main.mjs"), MAIN);
    // Its listeners keep the controller running while main lives. The end of the channel ends it,
    // even when main was killed and could tell it nothing.
    writeFileSync(
      join(folder, "controller.mjs"),
      "process.on('disconnect', () => process.exit()).on('message', () => {});",
    );
  });
  afterEach(async () => {
    for (const child of started.splice(0)) child.kill("SIGKILL");
    // What main started may outlive it for a moment, and must not write into the folder while that
    // is removed.
    await expect.poll(() => processes()).toEqual([]);
    rmSync(folder, { recursive: true, force: true });
  });

  /** What the folder's application still runs, by its command lines and by the ids of processes that it named. */
  async function processes(...pids: unknown[]): Promise<string[]> {
    const { stdout } = await promisify(execFile)("ps", ["-ww", "-eo", "pid=,stat=,command="]);
    // A process that ended but was not yet collected by its parent has the state Z, as in "412
    // Z+", and counts as gone.
    const living = stdout.split("\n").filter((line) => !/^\s*\d+ Z/.test(line));
    return living.filter((line) => line.includes(folder) || pids.includes(Number.parseInt(line, 10)));
  }

  function start(...argv: string[]) {
    const env = {
      ...process.env,
      TARN_LOCAL_HEADLESS: "1",
      TARN_LOCAL_TEST_SOCKET: join(folder, "test.sock"),
      TMPDIR: folder,
    };
    // `detached` gives main a process group of its own, so a signal to the group spares the test
    // runner. The fourth stream is the channel behind `child.send`.
    const child = spawn(process.execPath, [join(folder, "main.mjs"), folder, ...argv], {
      env,
      detached: true,
      stdio: ["ignore", "pipe", "inherit", "ipc"],
    });
    started.push(child);
    const lines: unknown[][] = [];
    createInterface({ input: child.stdout! }).on("line", (line) => lines.push(JSON.parse(line)));
    /** What it says about the matter, once it does. */
    const says = (matter: string) =>
      vi.waitFor(() => {
        // Lines are kept, so a matter told before the question is found too. Asking twice gives
        // the first line again: `["open", 412, 1]` yields `[412, 1]`.
        const line = lines.find(([first]) => first === matter);
        if (!line) throw new Error(`Nothing about "${matter}" yet`);
        return line.slice(1);
      });
    // Listens for the exit from the start, so an early one is not missed. It resolves to the exit
    // code and the signal.
    return { child, says, exited: once(child, "exit") };
  }

  test("its end, however it comes, leaves no process and loses nothing that pages keep", async () => {
    const first = start();
    const [controller, starts] = await first.says("open");
    expect(starts).toBe(1);
    first.child.send(7);
    expect((await first.exited)[0]).toBe(7);
    await expect.poll(() => processes(controller)).toEqual([]);

    const killed = start();
    // Index 1 is the count in localStorage: 2 shows that the first run's 1 outlived its exit.
    expect(await killed.says("open")).toMatchObject({ 1: 2 });
    killed.child.kill("SIGKILL");
    await killed.exited;
    await expect.poll(() => processes()).toEqual([]);

    // Ctrl+C reaches every process of the terminal's group, but only main may act on it.
    const last = start("--stays");
    const [lastController, lastStarts] = await last.says("open");
    expect(lastStarts).toBe(3);
    // A negative pid addresses the whole process group.
    process.kill(-last.child.pid!, "SIGINT");
    await last.says("vetoed");
    const running = await processes(lastController);
    expect(running.some((line) => Number.parseInt(line, 10) === lastController)).toBe(true);
    expect(running.some((line) => line.includes("--remote-debugging-pipe"))).toBe(true);
  });

  test("a second start hands its arguments over and ends; of two starts at once one is the first", async () => {
    const both = [start("one"), start("two")] as const;
    const loser = await Promise.race(both.map((instance, index) => instance.exited.then(() => index)));
    // `MAIN` exits with 3 when it is not the first instance.
    expect((await both[loser]!.exited)[0]).toBe(3);
    const winner = both[1 - loser]!;
    expect(await winner.says("second")).toEqual([loser === 0 ? "one" : "two"]);
    await winner.says("open");

    // A socket that a dead instance left is no obstacle.
    winner.child.kill("SIGKILL");
    await winner.exited;
    const next = start();
    await next.says("open");
    // The relaunched process is not in `started`, so `afterEach` cannot kill it. The test has to
    // end it through the socket.
    next.child.send("relaunch");
    await next.exited;
    const socket = join(folder, "test.sock");
    await expect.poll(() => onDesktop<unknown[]>(socket, { do: "windows" }).catch(() => [])).toHaveLength(1);
    await onDesktop(socket, { do: "quit" }).catch(() => {});
  });

  test("a start while the application ends waits for its turn", async () => {
    const first = start();
    await first.says("open");
    first.child.send("leave");
    await first.says("leaving");
    const next = start();
    // From "leave" on, the first instance turns down second starts. An exit of `next` within 500
    // ms would win the race and fail the test.
    await expect(Promise.race([next.exited, delay(500, "waits")])).resolves.toBe("waits");
    first.child.send(0);
    await next.says("open");
  });

  test("windows count as closed when Chromium dies", async () => {
    const { says } = start();
    await says("open");
    // Chromium's helper processes carry `--type=`; the browser process, which has to die here,
    // does not.
    const chromium = (await processes()).find(
      (line) => line.includes("--remote-debugging-pipe") && !line.includes("--type="),
    );
    process.kill(Number.parseInt(chromium!, 10), "SIGKILL");
    await says("no windows");
  });
});

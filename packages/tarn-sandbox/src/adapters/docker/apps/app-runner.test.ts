/*
 * Drives AppRunner against a container of a live Docker engine and checks what its scripts do
 * there, from setup and startup to logs, ports and exit codes. `beforeAll` fills in `target`, and
 * the tests of the block share that one container, so units, files and processes can outlast the
 * test that made them. `begin` relinks `sh` and drops the recorded state where a test needs a
 * fresh start. The test that kills the container has to stay the last of its block, and it also
 * compares the whole shared `log`. A separate test at the end needs no engine and covers the
 * refusals that come before any Docker command.
 */
import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { setupOutcome } from "#shared/sandbox/setup-outcome.ts";
import { docker, program } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { L0_BASE_IMAGE } from "../../../images/base/base-image.ts";
import { LABEL_INSTALLATION } from "../names.ts";
import { dockerCommand } from "../runner.ts";
import { DockerLocator } from "../workspace/location.ts";
import { appEnvScript } from "./app-env-script.ts";
import type { LaunchUnit } from "./app-records.ts";
import { AppRunner } from "./app-runner.ts";
import { splitUnitLog } from "./setup-log.ts";

/**
 * Listens without naming a host, which is why the port is later expected with `loopbackOnly:
 * false`. The text holds both kinds of quotes, so it can stand as a command but not inside another
 * quoted string.
 */
const SERVER = (port: number) => `node -e 'require("http").createServer().listen(${port})'`;

/**
 * Later `parts` win over the defaults. The default has no startup command, which `launch` refuses
 * for an app, so a test that launches one has to give some.
 */
function unit(name: string, parts: Partial<LaunchUnit>): LaunchUnit {
  return {
    name,
    workdir: "/workspace",
    repoDir: null,
    repoSetup: [],
    setup: [],
    startup: [],
    port: null,
    resetDevArtifacts: false,
    envScript: "",
    ...parts,
  };
}

// Test titles continue this one, as in "the units of a container run their setups once".
describeWith("a Docker engine", "the units of a container", () => {
  const runner = dockerCommand(program, process.env);
  const log: string[] = [];
  const apps = new AppRunner({ docker: runner, log: (line) => log.push(line) });
  const target = { container: "", endpoint: "" };
  const run = (command: string) => docker("exec", target.container, "bash", "-c", command);
  // The `!` holds because an inspection answers for each name it was asked about, also for one the
  // container does not know: that one comes back with `known: false`.
  const state = async (name: string) => (await apps.inspect(target, [name])).apps.get(name)!;
  // Has to be awaited. It waits until no process of the launch is left, after which exit codes and
  // logs no longer change.
  const ended = (name: string) => expect.poll(async () => (await state(name)).alive).toBe(false);
  /** Either shell is the `sh` of some image. */
  const inEachShell = test.each(["bash", "dash"]);
  // AppRunner calls plain `sh` in the container, so relinking it is enough to change the shell.
  // Removing /run/tarn makes earlier units unknown, and /code is the file by which the test of
  // lone setups chooses its exit code.
  const begin = (shell: string) => run(`ln -sf /bin/${shell} /bin/sh; rm -rf /run/tarn /code`);

  beforeAll(async () => {
    target.endpoint = (await new DockerLocator(runner).read()).endpoint;
    const label = `${LABEL_INSTALLATION}=${randomUUID()}`;
    // `--init` puts a small init process first, which reaps orphans. Without it, ended processes
    // whose parent is gone could linger as zombies and still be found.
    target.container = docker("run", "-d", "--init", "--label", label, L0_BASE_IMAGE, "sleep", "infinity");
    run("mkdir -p /workspace/web");
  });
  // Removal is forced because the container may be running or already killed. `void` keeps the
  // hook from returning the command's result.
  afterAll(() => void docker("rm", "-f", target.container));

  inEachShell("run their setups once, then their commands, each in its own environment (%s)", async (shell) => {
    begin(shell);
    // The commands of one setup share a shell: `cd /tmp` holds for the next echo, and MADE reaches
    // the second command. The brackets show what must be unset, SECRET in the repository's setup
    // and SHARED in the unit's own. The value of SECRET has a quote, a command substitution and a
    // backslash, and has to arrive unexpanded.
    const web = unit("web", {
      workdir: "/workspace/web",
      repoSetup: ["cd /tmp", 'echo "repo $PWD $SHARED [$SECRET]"'],
      setup: ['export MADE=here && echo "setup $PWD [$SHARED] $SECRET"', "echo $MADE $(umask)"],
      startup: ['echo "at $PWD with $SECRET"; sleep 1000', SERVER(4000)],
      port: 4000,
      envScript: appEnvScript({ SECRET: "it's $(id) \\n" }, { notices: ["`id` isn't set"] }).text,
      repoEnvScript: appEnvScript({ SHARED: "all" }).text,
    });
    expect(await apps.launch(target, web)).toBe("started");
    // An inspection without names still reports the listening ports.
    const ports = async () => (await apps.inspect(target, [])).listening.get(4000);
    await expect.poll(ports).toEqual({ loopbackOnly: false });
    // The commands begin side by side.
    await expect.poll(() => apps.logs(target, "web", 500)).toContainEqual(expect.stringMatching(/^at /));
    const lines = await apps.logs(target, "web", 500);
    // Order matters here: repository setup, then the notice of the unit's environment, then the
    // unit's setup, then startup. The filter drops the lines that begin with @@, which `logs`
    // returns among the others.
    expect(lines.filter((line) => !line.startsWith("@@"))).toEqual([
      "=== Tarnwick: repo setup ===",
      "repo /tmp all []",
      "tarn: `id` isn't set",
      "=== Tarnwick: setup for web ===",
      "setup /workspace/web [] it's $(id) \\n",
      "here 0022",
      "=== Tarnwick: starting web ===",
      "at /workspace/web with it's $(id) \\n",
    ]);
    const standing = { alive: true, phase: "startup", exitCodes: [], setupDone: true, ports: [4000] };
    expect(await state("web")).toMatchObject(standing);
    // Launching a living unit answers "running" and leaves it alone. The log is compared with its
    // @@ lines this time, so even one more line would show.
    expect(await apps.launch(target, web)).toBe("running");
    expect(await apps.logs(target, "web", 500)).toEqual(lines);

    await apps.stop(target, ["web"], [4000]);
    expect(await state("web")).toMatchObject({ alive: false, stopped: true });
    await apps.launch(target, web);
    await expect.poll(ports).toEqual({ loopbackOnly: false });
    // The second launch finds the setup done and skips it. As the word is missing from the whole
    // log, the log must also have begun anew with this launch.
    expect((await apps.logs(target, "web", 500)).join()).not.toContain("setup");
    await apps.stop(target, ["web"], []);
    // No environment may stay behind in the memory folder after the launches.
    expect(run("ls /dev/shm/tarn-apps")).toBe("");
  });

  test("whose setup fails start nothing, and try again", async () => {
    // `(exit 3)` fails in a subshell and so does not end the setup's shell by itself. That "echo
    // never" is not reached is the doing of the code around the commands.
    const api = unit("api", { setup: ["echo first", "(exit 3)", "echo never"], startup: ["touch /started"] });
    // A failed setup is not marked as done, so the second launch runs it again and ends in the
    // same state. `exitCodes` then holds the setup's code, although no startup command ran.
    for (const _ of ["first", "again"]) {
      await apps.launch(target, api);
      await ended("api");
      expect(await state("api")).toMatchObject({ phase: "setup", exitCodes: [3], setupDone: false });
    }
    expect(setupOutcome(await apps.logTail(target, "api", "setup", 500))).toEqual({ state: "failed", exitCode: 3 });
    const { setup, startup } = splitUnitLog(await apps.logs(target, "api", 500), "setup");
    // The failure line closes the setup part and the startup part is empty, so the unit's own log
    // tells where it stopped.
    expect([setup.at(-1), startup]).toEqual(["=== Tarnwick: setup for api failed (exit 3) ===", []]);
    expect(run("ls /started")).toBe("");
  });

  test("of one batch try their repository's setup once when it fails", async () => {
    const siblings = ["one", "two", "three"];
    const launchAll = async () => {
      // A fresh batch for each round is what allows a new try. Within one batch the first failure
      // counts for all three units.
      const batch = randomUUID();
      // Each attempt appends a line to /tries, so its line count is the number of attempts: 1
      // after the first round of three launches, 2 after the second.
      const parts = { batch, siblings, repoSetup: ["echo tried >>/tries", "(exit 3)"], startup: ["true"] };
      await Promise.all(siblings.map((name) => apps.launch(target, unit(name, parts))));
      for (const name of siblings) {
        await ended(name);
        expect(await state(name)).toMatchObject({ phase: "setup", exitCodes: [3] });
        // All three logs end with the failure, also those of the two units that did not run the
        // setup themselves.
        expect((await apps.logs(target, name, 1))[0]).toBe("=== Tarnwick: repo setup failed (exit 3) ===");
      }
    };
    await launchAll();
    expect(run("wc -l </tries")).toBe("1");
    await launchAll();
    expect(run("wc -l </tries")).toBe("2");
  });

  test("count as started when their setup is done", async () => {
    begin("dash");
    // The setup overwrites the unit's recorded start with 1. A later value above 1 proves that the
    // time is written again once the setup is over, so a long setup does not count as running
    // time.
    const setup = ["echo 1 >/run/tarn/apps/web/started"];
    await apps.launch(target, unit("web", { setup, startup: ["sleep 1000"] }));
    await expect.poll(async () => (await state("web")).phase).toBe("startup");
    expect((await state("web")).startedAt).toBeGreaterThan(1);
    await apps.stop(target, ["web"], []);
  });

  test("that crash tell how each of their commands ended", async () => {
    // A useless PATH and an odd IFS belong to the unit alone, and what supervises it must go on
    // working. The three commands below are shell builtins and need no PATH.
    const envScript = appEnvScript({ PATH: "/nowhere", IFS: "1" }).text;
    await apps.launch(target, unit("worker", { envScript, startup: ["exit 7", "kill -9 $$", "true"] }));
    await ended("worker");
    // Codes come in the order in which the commands ended, which is not fixed, hence the sorting.
    // `toSorted` compares numbers as text, so 137 stands before 7. 137 is 128 plus signal 9.
    expect((await state("worker")).exitCodes.toSorted()).toEqual([0, 137, 7]);
    await apps.launch(target, unit("lost", { workdir: "/gone", startup: ["true"] }));
    await ended("lost");
    // A missing folder ends the launch before any command, with one line in the log that says why.
    expect(await apps.logs(target, "lost", 9)).toEqual(["=== Tarnwick: the folder /gone does not exist ==="]);
  });

  inEachShell("end with all that they began, and with whatever else has their port (%s)", async (shell) => {
    begin(shell);
    // The shell ignores TERM and keeps a server in the background, so a polite signal to the first
    // process would not end the unit.
    const stubborn = `trap "" TERM; ${SERVER(4100)} & while :; do sleep 1; done`;
    await apps.launch(target, unit("stubborn", { startup: [stubborn] }));
    // This server belongs to no unit. It can be ended through its port alone.
    docker("exec", "-d", target.container, "bash", "-c", SERVER(4200));
    const ports = async () => [...(await apps.inspect(target, [])).listening.keys()].filter((port) => port > 4000);
    await expect.poll(async () => (await ports()).toSorted()).toEqual([4100, 4200]);
    // An unknown name, a repeated port and two numbers outside the range of ports must not keep
    // the rest from being stopped.
    await apps.stop(target, ["stubborn", "unknown"], [4100, 4200, 4200, 0, 70_000]);
    expect([await ports(), (await state("stubborn")).alive]).toEqual([[], false]);
    expect((await state("unknown")).known).toBe(false);
    // The brackets keep the search from finding itself: the pattern matches "_twk", while its own
    // command line reads "[_]twk". It polls because helpers may end a little after the unit.
    await expect.poll(() => run("pgrep -fc '[_]twk'")).toBe("0");
  });

  inEachShell("end when they are no longer declared, and are new when they are again (%s)", async (shell) => {
    begin(shell);
    // The anchor leaves out shells that merely have the text in their command line. `pgrep` exits
    // with 1 when it finds nothing, which `|| true` turns into a plain count of 0.
    const servers = () => run("pgrep -fc '^sleep 4321' || true");
    // `exec` replaces the shell, so the process itself begins with "sleep 4321" and is counted
    // once. An ignored TERM stays ignored across `exec`, which makes "web" resist the first
    // signal.
    const launch = (name: string, first = "") =>
      apps.launch(target, unit(name, { startup: [`${first}exec sleep 4321`] }));
    await Promise.all([launch("web", 'trap "" TERM; '), launch("web-2"), launch("old")]);
    await expect.poll(servers).toBe("3");
    // "web" is a prefix of the declared "web-2", so names must be compared whole. "new" is
    // declared without having been launched, which must do no harm.
    await apps.endOthers(target, ["web-2", "new"]);
    expect(servers()).toBe("1");
    expect([await state("web-2"), await state("old")]).toMatchObject([{ alive: true }, { known: false }]);
    // An empty list declares nothing, so the last unit ends too.
    await apps.endOthers(target, []);
    expect(servers()).toBe("0");
  });

  test("do not wait for a setup that the container's end cut short", async () => {
    // The setup cannot finish until the file exists, so each restart is sure to hit it halfway.
    const repoSetup = ["until [ -e /workspace/go ]; do sleep 0.1; done"];
    const both = ["one", "two"].map((name) => unit(name, { repoSetup, startup: ["sleep 1000"] }));
    const launchBoth = () => Promise.all(both.map((each) => apps.launch(target, each)));
    // A restart ends the processes but keeps the container's files, so records of the cut-off
    // setup may still be there while process numbers begin again. Each round must answer "started"
    // and not take such a record for a setup that still runs.
    for (let restarts = 0; restarts < 3; restarts += 1) {
      expect(await launchBoth()).toEqual(["started", "started"]);
      // Waits until the loop is under way, or the restart could come before the setup.
      await expect.poll(async () => run("pgrep -fc '^sleep 0.1'")).not.toBe("0");
      docker("restart", "-t", "0", target.container);
    }
    run("touch /workspace/go");
    await launchBoth();
    for (const { name } of both) await expect.poll(async () => (await state(name)).phase).toBe("startup");
    await apps.stop(target, ["one", "two"], []);
  });

  test("of one batch start when all have been set up", async () => {
    const batch = randomUUID();
    // "quick" has no setup, yet its startup lists a file that "slow" makes after two seconds, so
    // it succeeds only if it waited. "broken" fails and must not hold up the others.
    const siblings = ["slow", "quick", "broken"];
    const slow = unit("slow", { batch, siblings, setup: ["sleep 2", "touch /set-up"], startup: ["ls /set-up"] });
    const quick = unit("quick", { batch, siblings, startup: ["ls /set-up"] });
    const broken = unit("broken", { batch, siblings, setup: ["false"], startup: ["true"] });
    // "slow" is launched last, so "quick" may have to wait for a sibling that the container has
    // not heard of yet.
    await Promise.all([quick, broken, slow].map((each) => apps.launch(target, each)));
    for (const name of ["slow", "quick"]) {
      await ended(name);
      expect((await apps.logs(target, name, 1))[0]).toBe("/set-up");
    }
  });

  test("keep the end of a long log, also of what a setup leaves running", async () => {
    // 1,500,000 characters folded at 5,000 give 300 lines, and the echo ends the last one. That is
    // more than one log file is to hold.
    const flood = "head -c 1500000 /dev/zero | tr '\\0' x | fold -w 5000; echo";
    // Writes after the setup is over, since /go appears only later. Its output has to go to the
    // setup's log and be kept short there too.
    const background = `(until [ -e /go ]; do sleep 0.1; done; ${flood}; echo late; sleep 1000) &`;
    await apps.launch(target, unit("long", { setup: [background], startup: [`${flood}; echo end; exit 1`] }));
    await expect.poll(async () => (await state("long")).exitCodes).toEqual([1]);
    run("touch /go");
    await expect.poll(() => apps.logTail(target, "long", "setup", 1)).toBe("late\n");
    // At most six digits means that both files stay under 1,000,000 bytes, although each received
    // 1,500,000 and more.
    await expect.poll(() => run("cd /run/tarn/apps/long; wc -c <log; wc -c <setup-log")).toMatch(/^\d{1,6}\n\d{1,6}$/);
    expect(run("wc -c </run/tarn/apps/long/log.1")).toBe("1048576");
    const lines = await apps.logs(target, "long", 3);
    // The line has 5,000 characters in the file and is cut to 2,000 by `logs`.
    expect([lines.length, lines[0]]).toEqual([3, "x".repeat(2_000)]);
    // The startup has ended with 1, but the process that the setup left behind still counts as
    // part of the launch.
    expect(await state("long")).toMatchObject({ alive: true });
    await apps.stop(target, ["long"], []);
  });

  inEachShell("can be set up by themselves (%s)", async (shell) => {
    begin(shell);
    const step = { unit: "tool", workdir: "/workspace/web", envScript: appEnvScript({ CODE: "5" }).text };
    // The second command exits with what /code says, or with CODE, which is 5, while that file is
    // missing. The first leaves a process running, which must not keep the setup from ending.
    const commands = ['echo "$PWD $CODE"; sleep 1000 &', 'exit "$(cat /code || echo $CODE)"'];
    expect(await apps.runSetup(target, { ...step, kind: "app", commands })).toBe(5);
    // A lone setup is no launch: what it left running is not counted as alive, and its code is not
    // among the unit's exit codes.
    expect(await state("tool")).toMatchObject({ alive: false, setupDone: false, exitCodes: [] });
    expect((await apps.logs(target, "tool", 500)).at(-1)).toBe("=== Tarnwick: setup for tool failed (exit 5) ===");
    run("echo 0 >/code");
    for (const kind of ["app", "repo"] as const)
      expect(await apps.runSetup(target, { ...step, kind, commands })).toBe(0);
    // Without a `repoDir` the repository is the root, which is recorded as ".".
    expect((await apps.inspect(target, ["tool"])).repoSetupsDone).toEqual(new Set(["."]));
    expect(await state("tool")).toMatchObject({ setupDone: true });
    await apps.clearSetup(target, ["tool"], true);
    expect(await state("tool")).toMatchObject({ setupDone: false });

    const hasty = new AppRunner({ docker: runner, setupTimeoutMs: 100 });
    // 100 ms are rounded up to one second for the container, so `sleep 999` is ended there, and
    // 124 is the code for a setup that ran out of time.
    expect(await hasty.runSetup(target, { ...step, kind: "app", commands: ["sleep 999"] })).toBe(124);
    const log = await apps.logTail(target, "tool", "setup", 500);
    expect(setupOutcome(log)).toEqual({ state: "failed", exitCode: 124 });
    expect(run("pgrep -f '^sleep 999'")).toBe("");
  });

  test("start without what an earlier run left in their folder", async () => {
    // live.pid and reused.pid both name process 1, which runs. The second file is older than that
    // process, so its number must have belonged to another one. ended.pid names no process and
    // empty.pid holds a blank line.
    run(`mkdir -p /workspace/old/{tmp/pids,.next,.angular/cache,src} && cd /workspace/old/tmp/pids &&
          echo 1 | tee live.pid >reused.pid && touch -d "1 hour ago" reused.pid && echo 99999999 >ended.pid && echo >empty.pid`);
    // Lists files and empty folders on one line. The cache folders and three stale pid files must
    // be gone, while the empty src and the file of the living process stay.
    const startup = ["echo $(find . -type f -o -type d -empty | sort)"];
    await apps.launch(target, unit("old", { workdir: "/workspace/old", resetDevArtifacts: true, startup }));
    await ended("old");
    expect(await apps.logs(target, "old", 1)).toEqual(["./.angular ./src ./tmp/pids/live.pid"]);
  });

  test("may belong to a user of their own", async () => {
    const user = { uid: 1234, gid: 1234, home: "/home/hat", name: "hat" };
    // The user is a matter of the runner and not of the unit, so this needs a second runner on the
    // same container.
    const theirs = new AppRunner({ docker: runner, log: (line) => log.push(line), runAs: () => user });
    const startup = ["id -un; cd; pwd; touch /workspace/web/made; sleep 1000"];
    expect(await theirs.launch(target, unit("theirs", { startup }))).toBe("started");
    await expect.poll(() => theirs.logs(target, "theirs", 2)).toEqual(["hat", "/home/hat"]);
    expect((await theirs.inspect(target, ["theirs"])).apps.get("theirs")).toMatchObject({ alive: true });
    await theirs.stop(target, ["theirs"], []);
    expect((await theirs.inspect(target, ["theirs"])).apps.get("theirs")).toMatchObject({ alive: false });
  });

  test("that had ended are known in the next container", async () => {
    // -1 is no exit code and is dropped on the way, which leaves 0 and 143, the latter being 128
    // plus signal 15.
    const carried = { name: "old", stopped: true, exitCodes: [0, 143, -1], startedAt: 1_700_000_000 };
    await apps.carry(target, [carried]);
    expect(await state("old")).toMatchObject({ ...carried, exitCodes: [0, 143], known: true, alive: false });
    expect((await apps.logs(target, "old", 5)).join()).toContain("its earlier output is gone");
  });

  test("say why they cannot run", async () => {
    const web = unit("web", { startup: ["true"] });
    // A link stands where the unit's state folder would be. The launch must refuse it and not
    // write into /tmp.
    run("ln -s /tmp /run/tarn/apps/linked");
    await expect(apps.launch(target, { ...web, name: "linked" })).rejects.toThrow("prepare the app’s state folder");
    docker("kill", target.container);
    const stopped = "The workspace container is not running.";
    await expect(apps.launch(target, web)).rejects.toThrow(stopped);
    const step = { kind: "repo", unit: "", workdir: "/workspace", commands: ["true"], envScript: "" } as const;
    await expect(apps.runSetup(target, { ...step, commands: ["true"] })).rejects.toThrow(stopped);
    // The two launches are the only failures that may have been logged in the whole block. The
    // refused setup adds no line, since its answer came from Docker and was not an error of the
    // call.
    expect(log).toEqual(["linked", "web"].map((name) => expect.stringContaining(`Could not start app ${name} in`)));
    // Once drained, the runner fails the call itself, which leads to the message about reaching
    // the container and not to the one about a stopped container.
    await runner.drain(0);
    await expect(apps.stop(target, ["web"], [])).rejects.toThrow("Could not reach the workspace container to stop");
  });
});

test("units are refused that a container could misread", async () => {
  // Rejects any command, so an error with the expected text shows that the check came first.
  const docker = Object.assign(() => Promise.reject(new Error("Nothing is run.")), { inFlight: 0, drain: vi.fn() });
  const apps = new AppRunner({ docker });
  const target = { container: "hats", endpoint: "unix:///hats" };
  const launch = (name: string, parts: Partial<LaunchUnit>) => apps.launch(target, unit(name, parts));
  for (const name of ["", "a b", "../x", "$(id)", "a\n", "x".repeat(65), ".repo-setup@..", ".repo"])
    await expect(apps.inspect(target, [name])).rejects.toThrow("That app name is not one the sandbox can run.");
  await expect(launch("web", { startup: ["true"], siblings: ["a;b"] })).rejects.toThrow("That app name");
  await expect(launch("web", {})).rejects.toThrow("This app has no startup command.");
  // In turn: a nested repository folder, a repository setup whose name does not fit its folder,
  // and a repository setup that would also start something.
  const misplaced: [string, Partial<LaunchUnit>][] = [
    ["web", { repoDir: "a/b", startup: ["true"] }],
    [".repo-setup@api", { repoSetup: ["true"] }],
    [".repo-setup", { repoSetup: ["true"], startup: ["true"] }],
  ];
  for (const [name, parts] of misplaced)
    await expect(launch(name, parts)).rejects.toThrow("That repository folder is not one");
  // Without names nothing is stopped, even if ports are given. A Docker call would reject here.
  await apps.stop(target, [], [3000]);
});

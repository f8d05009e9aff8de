/*
 * Runs real sandboxes on a Docker engine and checks what survives changes, sleep, crashes,
 * archiving and outages. One helper builds a project folder, a thread and a container runtime, and
 * returns small probes that ask Docker, the database or the app's own HTTP port. A test moves the
 * thread's run between "running" and "done" directly in the database, because the engine leaves a
 * container alone while a run works in it. Opening a second runtime on the same controller plays a
 * restart.
 */
import { randomUUID } from "node:crypto";
import { mkdir, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { EnvironmentStatus } from "#ipc/environment.ts";
import { environmentStatusSchema } from "#ipc/environment.ts";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { addProject } from "#test/projects.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { ControllerOptions } from "../../facade/controller.ts";
import { ProjectEnvironmentConfigs } from "../../storage/environment-configs.ts";
import { ContainerRuntime } from "./container-runtime.ts";

/**
 * The reply shows both the app's environment and its port: "hello 3000" with the file below.
 */
const SERVER = `
require("node:http").createServer((request, response) => response.end(process.env.GREETING + " " + process.env.PORT))
  .listen(process.env.PORT);
`;
/**
 * Covers the kinds of app: web listens, crashing exits with 3 after its message, and tasks has a
 * setup but nothing to start. Each setup appends a line to one file, which shows how often it ran.
 */
const APPS = `
setup: ["echo repository >> setups.txt"]
services:
  cache: { image: "test/redis:7", ports: ["6379"] }
apps:
  web:
    port: 3000
    env: { GREETING: hello }
    setup: ["echo web >> setups.txt"]
    startup: ["node server.js"]
  crashing: { startup: ["echo 'No such table.'; exit 3"] }
  tasks: { setup: ["echo tasks >> setups.txt"] }
`;

type Ready = Extract<EnvironmentStatus, { state: "ready" }>;

/** A thread of a project with these files, and the engine that runs its sandbox. */
async function sandboxOf(files: Record<string, string>, options?: ControllerOptions) {
  const controller = await temporaryController(options);
  const { database, threads } = controller;
  const { docker } = testDocker(database.runtimeInstallationId);
  const folder = join(await temporaryFolder(), "shop");
  await mkdir(folder);
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
  const { id: projectId } = await addProject(database, folder);
  const threadId = randomUUID();
  // Starts the thread without preparing its copy, so the first status is "not-prepared".
  threads.start({ threadId, projectId, intent: { prompt: "Go" }, place: "sandbox" });
  // Each call makes a new runtime over the same controller and Docker engine, with nothing carried
  // over in memory. It is closed when the test ends.
  const open = () => {
    const runtime = new ContainerRuntime({
      controller,
      env: process.env,
      // This process can't look up a preview's address.
      caddyBinary: null,
      engineBundle: () => ({ state: "ready", message: "" }),
      changed() {},
      terminalsClosed() {},
      log() {},
    });
    onTestFinished(() => runtime.sandboxes.close());
    return runtime;
  };
  const { containers, sandboxes } = open();
  // Looked up at each call, since the copy does not exist until something prepares it; calling
  // this or `receipt` earlier throws.
  const copy = () => controller.workspaces.forThread(threadId)!.id;
  const receipt = () => containers.receipt(copy())!.receipt;
  const read = async () => environmentStatusSchema.parse(await sandboxes.read(threadId)) as Ready;
  return {
    controller,
    docker,
    folder,
    /** The sandboxes as the next controller finds them. */
    open,
    read,
    receipt,
    sandboxes,
    threadId,
    /** How apps and services stand, by name. */
    standing: async () => {
      const { apps, services } = await read();
      return Object.fromEntries([...apps, ...services].map(({ name, status }) => [name, status]));
    },
    // The host port is read from the current receipt each time, because a replaced container may
    // get another one.
    answer: async () => (await fetch(`http://127.0.0.1:${receipt().ports![0]!.hostPort}`)).text(),
    // Has no WHERE, so it sets all runs in this test's database.
    runIs: (status: "running" | "done") => database.sqlite.prepare("UPDATE runs SET status = ?").run(status),
    // Saves the text as the config of this copy, while the apps.yml in the folder stays as it was.
    declare: (text: string) => new ProjectEnvironmentConfigs(database).save(projectId, copy(), null, text),
    // Container ids, one on each line, or an empty string when none runs.
    running: () => docker("ps", "-q", "--filter", `label=com.tarn.local.workspace=${copy()}`),
  };
}

describeWith("a Docker engine", "a thread's sandbox", () => {
  test("runs its services and apps on request, through changed ports, a sleep and a crash", async () => {
    const sandbox = await sandboxOf({ "server.js": SERVER, "apps.yml": APPS });
    const { answer, declare, docker, read, receipt, runIs, running, sandboxes, standing, threadId } = sandbox;
    runIs("done");
    expect(await read()).toMatchObject({ state: "not-prepared" });
    // A request alone does not prepare a sandbox that never was; `start` does.
    expect(await sandboxes.requestStart(threadId)).toBe("none");

    await sandboxes.start(threadId);
    await expect.poll(answer).toBe("hello 3000");
    // Sorted, since the order of the setups is not what is tested. Three lines, one for each
    // setup, show that none ran twice.
    const shell = docker("exec", receipt().name, "bash", "-lc", "sort setups.txt; tarn-run web env | grep GREETING");
    expect(shell.split("\n")).toEqual(["repository", "tasks", "web", "GREETING=hello"]);

    // Other ports need another container, which has to wait for the run that works in this one.
    runIs("running");
    // Only web's port contains 3000, so the new file differs in nothing else.
    declare(APPS.replace("3000", "4000"));
    await sandboxes.sandboxIdle(threadId);
    // Still the first container, although the idle signal came: the run is marked as running.
    expect(receipt().generation).toBe(1);
    runIs("done");
    await sandboxes.sandboxIdle(threadId);
    // The same signal after the run's end replaces the container, which counts the generation up
    // from 1 to 2.
    expect(receipt().generation).toBe(2);
    await expect.poll(answer).toBe("hello 4000");

    // What the person stopped, and what had crashed, did not end with the sandbox, and so does not wake with it.
    await sandboxes.controlService(threadId, "cache", "stop");
    // True means that the sandbox did go to sleep; the checks below confirm it in the status and
    // in Docker itself.
    expect(await sandboxes.sleepSandbox(threadId, "idle")).toBe(true);
    expect(await read()).toMatchObject({ workspaceContainer: "stopped", asleep: { reason: "idle" } });
    expect(running()).toBe("");
    expect(await sandboxes.requestStart(threadId)).toBe("starting");
    await sandboxes.sandboxIdle(threadId); // Its turn comes once everything has started.
    // web was up before the sleep and comes back. The crash and the person's stop are kept as
    // "error" and "stopped". tasks is missing because it has nothing that runs.
    await expect.poll(standing).toEqual({ web: "up", crashing: "error", cache: "stopped" });

    // Ends the container behind the engine's back, unlike the sleep above. The status must notice
    // it, yet keep "full" as the runtime.
    docker("kill", receipt().name);
    // A look in the moment of its end finds it running and then not.
    await expect.poll(read).toMatchObject({ workspaceContainer: "stopped", runtime: "full" });
  });

  test("keeps its container under an answer beside the work, though the thread's run is stopped", async () => {
    const { controller, docker, receipt, runIs, sandboxes, threadId } = await sandboxOf({ "apps.yml": "" });
    const copy = await controller.prepareWorkspace(threadId);
    await sandboxes.ensureForRun(copy);
    // Set before the question is accepted, so the run of that question is the only one still
    // active.
    runIs("done");
    // Docker gives a new start time when a container starts again, even if its name stays.
    const since = () => docker("inspect", "--format", "{{.State.StartedAt}}", receipt().name);
    const started = since();
    const question = { runId: randomUUID(), threadId, intent: { prompt: "What is this?" } };
    const { run } = await controller.acceptContextualAsk(question);
    await sandboxes.resetProcesses(copy.id);
    // The thread's own run is over, but the question's run still uses the container, so the reset
    // must not restart it.
    expect(since()).toBe(started);
    controller.runs.transition(run.id, "cancelled");
    await sandboxes.resetProcesses(copy.id);
    // With the question cancelled no run is left, and the same call now does restart it.
    expect(since()).not.toBe(started);
  });

  test("gives its containers back with its thread's archiving, and its services' data with its project", async () => {
    const sandbox = await sandboxOf({ "server.js": SERVER, "apps.yml": APPS });
    const { answer, controller, docker, open, receipt, runIs, sandboxes, threadId } = sandbox;
    const { database, projects, threads } = controller;
    runIs("done");
    await sandboxes.start(threadId);
    await expect.poll(answer).toBe("hello 3000");
    const data = (command: string) => docker("exec", `${receipt().name}-cache`, "sh", "-c", command);
    // Written to the service's volume, to be looked for after its containers are gone.
    data("echo wool >/data/hats");
    // Limits the counts to this test's installation, so other containers on the machine don't
    // matter.
    const own = ["--filter", `label=com.tarn.local.installation=${database.runtimeInstallationId}`];
    // Counts containers, networks and volumes. The empty string that Docker's output leaves when
    // nothing is found is filtered out, which gives 0 and not 1.
    const left = () =>
      Object.fromEntries(
        [
          ["ps", "-a"],
          ["network", "ls"],
          ["volume", "ls"],
        ].map((list) => {
          return [
            list[0],
            docker(...list, "-q", ...own)
              .split("\n")
              .filter(Boolean).length,
          ];
        }),
      );
    // Two containers, the sandbox's own and that of cache, with one network and the volume of
    // cache.
    expect(left()).toEqual({ ps: 2, network: 1, volume: 1 });

    const tidying = open();
    await tidying.reconcile();
    threads.setArchived(threadId, true);
    // Tidies anew on each poll, so the check may need several passes.
    const isTidy = async () => {
      await tidying.tidy();
      return left();
    };
    // Archiving gives back containers and network but keeps the volume, so a thread taken out of
    // the archive finds its data.
    await expect.poll(isTidy).toEqual({ ps: 0, network: 0, volume: 1 });

    // The next controller finds the containers that this one left.
    threads.setArchived(threadId, false);
    await sandboxes.start(threadId);
    await expect.poll(answer).toBe("hello 3000");
    // The containers are new, so the word can only come from the kept volume.
    expect(data("cat /data/hats")).toBe("wool");

    const { projectId } = threads.get(threadId);
    projects.setDefault((await addProject(database, await temporaryFolder())).id);
    projects.remove(projectId);
    const next = open();
    await next.reconcile();
    await next.projectRemoved();
    // Removing the project takes the volume too, which archiving had left.
    expect(left()).toEqual({ ps: 0, network: 0, volume: 0 });
  });

  test("goes on as it is through every outage, until the thread takes over another apps file", async () => {
    // Read at each unlocking, so an outage can lock the secrets while the sandbox runs.
    let isLocked = false;
    // The apps file no longer sets GREETING. It can only come from the saved secret, so its loss
    // would show in the answer.
    const sandbox = await sandboxOf(
      { "server.js": SERVER, "apps.yml": APPS.replace("GREETING: hello", "MODE: local") },
      {
        unlockSandboxSecrets: async () => {
          if (isLocked) return { ok: false, reason: "The keychain is locked." };
          const place = { scope: "project" as const, repo: ".", app: "web", name: "GREETING" };
          return { ok: true, secrets: [{ ...place, value: "hello" }] };
        },
      },
    );
    const { answer, controller, docker, folder, open, receipt, runIs, sandboxes, threadId } = sandbox;
    const { projectId } = controller.threads.get(threadId);
    const key = { projectId, threadId: null, repo: ".", app: "web", name: "GREETING" };
    // Marks the secret as saved in the store; its value comes from the unlocking above.
    controller.sandboxSecrets.store.upsert(key, "sealed");
    await createRepository(folder, {});
    runIs("done");
    await sandboxes.start(threadId);
    await expect.poll(answer).toBe("hello 3000");
    const workspace = controller.workspaces.forThread(threadId)!;
    // Lies in this very container and not in a setup, so a replaced container would lack it.
    docker("exec", receipt().name, "touch", "/root/own");

    /** The containers with their starts, what lies in the first, and what the app's own programs read. */
    const standing = () => {
      // Ids are sorted below, since the order in which Docker lists them may change.
      const ids = docker("ps", "-q", "--filter", `label=com.tarn.local.workspace=${workspace.id}`).split("\n");
      const look = "cat .env; tarn-run web env | grep -E 'GREETING|MODE'; ls /root/own; cat /run/tarn/apps/web/launch";
      return [
        docker("inspect", "--format", "{{.Id}} {{.State.StartedAt}}", ...ids.sort()),
        docker("exec", receipt().name, "bash", "-lc", look),
      ];
    };
    // Ids and start times show a replaced or restarted container, and the second text shows
    // changed settings inside one that stayed.
    const before = standing();
    expect(before[1]).toContain("GREETING='hello'");

    // Returns a function, so the commit is made when its outage begins and not while the list is
    // built.
    const commit = (branch: string, text: string) => async () => {
      runGit(folder, "checkout", "-qb", branch);
      await writeFile(join(folder, "apps.yml"), text);
      runGit(folder, "commit", "-qam", branch);
    };
    // Locked secrets, a project folder that is away, an apps file that can't be parsed, and a
    // valid but different one. The last has no way back: its branch stays checked out for the
    // takeover at the end.
    const outages: [begin: () => unknown, end: () => unknown][] = [
      [() => (isLocked = true), () => (isLocked = false)],
      [() => rename(folder, `${folder}-away`), () => rename(`${folder}-away`, folder)],
      [commit("broken", "apps: ["), () => runGit(folder, "checkout", "-q", "main")],
      [commit("newer", "apps: {web: {port: 4000, startup: [node server.js]}}"), () => {}],
    ];
    for (const [begin, end] of outages) {
      await begin();
      // The same controller, and one that was just started.
      for (const { sandboxes: engine } of [{ sandboxes }, open()]) {
        // Goes through a whole run: the container is ensured and the tools are set up while it is
        // running, and the idle signal comes after it is done, when a replacement would be
        // allowed.
        runIs("running");
        const { container, endpoint } = await engine.ensureForRun(workspace);
        const run = { sandboxId: threadId, workspace, container, endpoint };
        await engine.toolsForRun(run);
        await engine.forRun(run);
        runIs("done");
        await engine.sandboxIdle(threadId);
        // Compared with the state before the first outage, so small changes can't add up
        // unnoticed.
        expect(standing()).toEqual(before);
      }
      await end();
    }

    // Only this step brings the newer file to the thread. It sets port 4000 but no GREETING, so
    // "hello" again comes from the saved secret.
    await controller.takeOverProjectConfig(workspace.id);
    await sandboxes.rerunSetup(threadId);
    await expect.poll(answer).toBe("hello 4000");
  });
});

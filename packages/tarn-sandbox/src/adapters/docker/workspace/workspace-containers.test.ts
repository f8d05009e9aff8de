/*
 * Puts WorkspaceContainers through the life of a sandbox on a real Docker engine: making,
 * sleeping, waking, adopting, replacing and removing its container. A test takes a workspace with
 * its own folder and database from withWorkspace, acts through a controller, and then checks the
 * outcome with direct docker commands that bypass it. Controllers made from one workspace share
 * its store and Docker runner but no memory, so making another one plays a restart of the
 * application. Failures are brought about by wrapping the runner, by changing Docker's state by
 * hand between two calls, or by replacing a method.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, rename, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Environment } from "#lib/agent-engines/account-environment.ts";
import { ContainerPlace } from "#lib/agent-engines/engine/place-container.ts";
import { COMMAND_LABEL, COMMAND_PREFIX, commandOf } from "#shared/sandbox/command-label.ts";
import { temporaryDatabase } from "#test/database.ts";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { PATIENCE_MS } from "#test/patience.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { addWorkspaces } from "#test/workspaces.ts";
import { Sandboxes } from "../../../../../../src/controller/storage/sandboxes.ts";
import { L0_BASE_IMAGE } from "../../../images/base/base-image.ts";
import { SandboxTiers } from "../../../images/tiers/sandbox-tiers.ts";
import { EngineApi } from "../engine-api.ts";
import { LABEL_INSTALLATION, LABEL_SERVICE, LABEL_WORKSPACE, serviceContainerName } from "../names.ts";
import type { DockerRunner } from "../runner.ts";
import { DockerTimeout } from "../runner.ts";
import { WorkspaceContainers } from "./workspace-containers.ts";

/** A workspace in a folder of its own, and controllers that look after its container one after another. */
async function withWorkspace() {
  const database = await temporaryDatabase();
  const [id] = addWorkspaces(database, 1);
  const hostPath = join(await temporaryFolder(), "workspace");
  await mkdir(hostPath);
  // The tests read this file back through the container and over HTTP, which shows that the folder
  // is mounted and served.
  await writeFile(join(hostPath, "hats.txt"), "wool\n");
  const { docker, installationId, runner } = testDocker();
  const store = new Sandboxes(database);
  const log: string[] = [];
  return {
    workspace: { id: id!, hostPath },
    docker,
    installationId,
    runner,
    store,
    log,
    // Each call gives a controller that remembers nothing, while receipts and containers stay.
    // Pass another runner to change what that one controller gets from Docker.
    controller: (through: DockerRunner = runner) =>
      new WorkspaceContainers({
        docker: through,
        installationId,
        image: L0_BASE_IMAGE,
        store,
        log: (message) => log.push(message),
      }),
  };
}

/** The same Docker, but what comes of the first command of this kind is this. */
function faulty(runner: DockerRunner, verb: string, fault: (run: () => ReturnType<DockerRunner>) => Promise<never>) {
  // Cleared before the fault runs, so exactly one command is hit and a retry gets through to the
  // real Docker.
  let isNext = true;
  // A runner is a function that also carries drain and inFlight, so the wrapper needs both.
  // Draining goes to the real runner, while inFlight stays 0 whatever is running.
  const run: DockerRunner = Object.assign(
    (...call: Parameters<DockerRunner>) => {
      // The verb has to equal one whole argument, at any position: "create" matches both `create
      // …` and `volume create …`, whichever comes first.
      if (!isNext || !call[0].includes(verb)) return runner(...call);
      isNext = false;
      return fault(() => runner(...call));
    },
    { drain: runner.drain, inFlight: 0 },
  );
  return run;
}

describeWith("a Docker engine", "the container of a workspace", () => {
  test("is made once, sees the files, sleeps and wakes", async () => {
    const { controller, docker, workspace } = await withWorkspace();
    const containers = controller();
    // Both calls start before either has finished. One must make the container and the other must
    // wait for it and find it; two makings would show as a second "created" or a higher
    // generation.
    const [made, found] = await Promise.all([
      containers.ensure(workspace, {}, { ports: [3000] }),
      containers.ensure(workspace),
    ]);
    expect([made.action, found.action, found.generation]).toEqual(["created", "found", 1]);
    expect(docker("exec", made.container, "cat", "hats.txt")).toBe("wool");
    // Bash counts characters only under a UTF-8 locale. There "für" has 3, while a plain C locale
    // would count its bytes and give 4. The backslash keeps JavaScript from filling in the
    // placeholder itself.
    expect(docker("exec", made.container, "bash", "-c", `word=für; echo "\${#word} letters"`)).toBe("3 letters");
    expect(docker("port", made.container)).toBe(`3000/tcp -> 127.0.0.1:${made.ports[0]!.hostPort}`);
    expect(await containers.stop(workspace.id)).toBe(true);
    // No ports are asked for here, which leaves those of the first call in force, host port
    // included.
    expect(await containers.ensure(workspace)).toMatchObject({ action: "started", ports: made.ports });

    // Started past ContainerPlace, so it doesn't count as a command: endCommands has to spare it,
    // and only resetProcesses ends it.
    docker("exec", "-d", made.container, "sleep", "1234");
    const processes = () => docker("exec", made.container, "ps", "-eo", "args");
    const place = new ContainerPlace({ container: made.container, environment: process.env as Environment });
    // setsid gives the sleep a session of its own and the ampersand lets it outlive its command,
    // so ending the command's own process group would miss it. The file tells the waiting loop
    // that it has got away; without that wait the command could be over before there is anything
    // to find.
    const daemon = "setsid sh -c 'touch /tmp/escaped; sleep 4321' >/dev/null 2>&1 &";
    const { exitCode } = await place.run(`${daemon} until [ -e /tmp/escaped ]; do sleep 0.1; done`);
    expect(exitCode).toBe(0);
    expect(processes()).toContain("sleep 4321");
    await containers.endCommands(workspace.id);
    expect(processes()).not.toContain("sleep 4321");
    expect(processes()).toContain("sleep 1234");
    expect(await containers.resetProcesses(workspace.id)).toBe(true);
    expect(processes()).not.toContain("sleep 1234");
  });

  test("is known by its folder where Docker runs in a machine of its own, as on a Mac", async () => {
    // Taken before the spy is set, since the replacement calls it; looked up later, it would be
    // the spy itself and recurse without end.
    const { request } = EngineApi.prototype;
    const asked = vi.spyOn(EngineApi.prototype, "request").mockImplementation(async function (
      this: EngineApi,
      ...call
    ) {
      // Rewrites the mount sources in Docker's answer: "/tmp/x/workspace" is reported as
      // "/host_mnt/tmp/x/workspace". The second controller must still take the container for this
      // folder's, though the paths differ as text.
      const reply = JSON.stringify(await request.apply(this, call));
      return JSON.parse(reply.replaceAll('"Source":"/', '"Source":"/host_mnt/'));
    });
    onTestFinished(() => asked.mockRestore());
    const { controller, workspace } = await withWorkspace();
    expect((await controller().ensure(workspace)).action).toBe("created");
    expect((await controller().ensure(workspace)).action).toBe("found");
  });

  test("is reached by no other sandbox, and has no network while it sleeps", async () => {
    const [one, other] = [await withWorkspace(), await withWorkspace()];
    const { docker, installationId, workspace } = one;
    const containers = one.controller();
    const { container, ports } = await containers.ensure(workspace, {}, { ports: [80] });
    const { container: stranger } = await other.controller().ensure(other.workspace);
    // Asked anew each time, because the address changes whenever the container joins another
    // network.
    const addressOf = () =>
      docker("inspect", "-f", "{{range .NetworkSettings.Networks}}{{.IPAddress}}{{end}}", container);
    // Curl gives up after two seconds and prints no error, so an address that can't be reached
    // reads as an empty string.
    const read = (from: string, address: string) =>
      docker("exec", from, "curl", "-s", "-m", "2", `${address}/hats.txt`);
    // The server dies with the container's processes, so it has to be started again after each
    // sleep.
    const serve = () => docker("exec", "-d", container, "python3", "-m", "http.server", "80");
    const fromHere = async () => (await fetch(`http://127.0.0.1:${ports[0]!.hostPort}/hats.txt`)).text();
    serve();
    // Waits until the server answers from within. Only then does the stranger's empty answer mean
    // that it is shut out, and not that nothing was listening yet.
    await expect.poll(() => read(container, "localhost")).toBe("wool");
    expect(read(stranger, addressOf())).toBe("");

    // Older versions made all containers in this one.
    docker("network", "disconnect", container, container);
    // Puts the container on Docker's default network. The next ensure has to move it back without
    // making it anew, hence "found" and generation 1.
    docker("network", "connect", "bridge", container);
    expect(await containers.ensure(workspace)).toMatchObject({ action: "found", generation: 1 });
    expect(read(stranger, addressOf())).toBe("");
    expect(await fromHere()).toBe("wool\n");

    await containers.stop(workspace.id);
    // The network goes when the container sleeps, and waking has to make another one and still
    // give the same host ports.
    expect(docker("network", "ls", "-q", "--filter", `label=${LABEL_INSTALLATION}=${installationId}`)).toBe("");
    expect(await containers.ensure(workspace)).toMatchObject({ action: "started", generation: 1, ports });
    serve();
    await expect.poll(() => read(container, "localhost")).toBe("wool");
    expect(await fromHere()).toBe("wool\n");
    expect(read(stranger, addressOf())).toBe("");
  });

  test("ends before its services, so that no app sees them go", async () => {
    const { controller, docker, installationId, workspace } = await withWorkspace();
    const containers = controller();
    const { container } = await containers.ensure(workspace);
    // The service is started by hand, so it needs these labels for the controller to know it as
    // part of this workspace.
    const owner = { [LABEL_INSTALLATION]: installationId, [LABEL_WORKSPACE]: workspace.id, [LABEL_SERVICE]: "cache" };
    const labels = Object.entries(owner).flatMap(([name, value]) => ["--label", `${name}=${value}`]);
    const service = serviceContainerName(container, "cache");
    docker("run", "-d", "--name", service, ...labels, "--network", `container:${container}`, "test/redis:7");
    // Connects to the service, writes "up", then blocks in cat for as long as the connection
    // stands. If the service went first, cat would end and "lost" would appear in the folder,
    // which outlives the container.
    const app = "until exec 3<>/dev/tcp/localhost/6379; do sleep 0.1; done; touch up; cat <&3; touch lost";
    docker("exec", "-d", container, "bash", "-c", app);
    // The connection must be open before the stop, or the missing "lost" would prove nothing.
    await expect.poll(() => readdir(workspace.hostPath)).toContain("up");
    expect(await containers.stop(workspace.id)).toBe(true);
    expect(await readdir(workspace.hostPath)).not.toContain("lost");
    const runs = () => docker("inspect", "-f", "{{.State.Running}}", service);
    expect(runs()).toBe("false");

    // A controller may end between the two.
    await containers.ensure(workspace);
    // Leaves the service running beside a stopped sandbox, which a new controller has to clear up
    // in reconcile.
    docker("start", service);
    docker("stop", container);
    expect(runs()).toBe("true");
    await controller().reconcile();
    expect(runs()).toBe("false");
  });

  test("is made anew with other ports, unless somebody works in it", async () => {
    const { controller, workspace } = await withWorkspace();
    const containers = controller();
    const { ports } = await containers.ensure(workspace, {}, { ports: [3000] });
    // With recreate off, the running container and its ports stay, and portsCurrent tells the
    // caller that port 80 was not provided.
    const kept = await containers.ensure(workspace, {}, { ports: [80], recreate: false });
    expect(kept).toMatchObject({ action: "found", portsCurrent: false, ports });
    // 70000 lies above the highest port number. The next call finds generation 1, so the refusal
    // came before anything was replaced.
    await expect(containers.ensure(workspace, {}, { ports: [70_000] })).rejects.toThrow("from 1 to 65535");
    expect(await containers.ensure(workspace)).toMatchObject({ action: "found", generation: 1 });
    const changed = await containers.ensure(workspace, {}, { ports: [3000, 80] });
    expect(changed).toMatchObject({ action: "created", generation: 2 });
    // Ports come back in ascending order, not as asked: [3000, 80] gives 80 first. The entry for
    // 3000 equals the earlier one, so its host port survives the new container.
    expect(changed.ports).toEqual([expect.objectContaining({ containerPort: 80 }), ports[0]]);
  });

  test("moves to another port when a program took its own while it slept", async () => {
    const { controller, workspace } = await withWorkspace();
    const containers = controller();
    const { ports } = await containers.ensure(workspace, {}, { ports: [3000] });
    await containers.stop(workspace.id);
    // The sleeping container doesn't hold its host port, so another program can bind it.
    const program = createServer().listen(ports[0]!.hostPort, "127.0.0.1");
    onTestFinished(() => void program.close());
    const woken = await containers.ensure(workspace);
    expect(woken.ports[0]).toMatchObject({ containerPort: 3000 });
    // The container port is still 3000, so what differs is the host's side.
    expect(woken.ports).not.toEqual(ports);
  });

  test("is found again when the answer to its making was lost", async () => {
    const { controller, runner, workspace } = await withWorkspace();
    // The command is carried out and only its answer is lost. The next controller thus meets a
    // container that exists but never ran: it is "started", not "created", and stays at generation
    // 1.
    const losing = faulty(runner, "create", async (run) => {
      await run();
      throw new DockerTimeout("Docker did not answer in time.");
    });
    await expect(controller(losing).ensure(workspace)).rejects.toThrow("in time");
    expect(await controller().ensure(workspace)).toMatchObject({ action: "started", generation: 1 });
  });

  test("is adopted by the next controller, and what nobody knows of goes", async () => {
    const { controller, docker, store, workspace } = await withWorkspace();
    const { container } = await controller().ensure(workspace);
    const next = controller();
    expect(await next.reconcile()).toEqual({ adopted: [container], removed: [], resolved: [] });
    expect(next.runningWorkspaces()).toEqual([workspace.id]);
    // Only the receipt changes; the container is still there. With its receipt marked as removed,
    // no workspace claims it, and the next reconcile takes it away.
    store.saveReceipt(workspace.id, "removed", store.receipt(workspace.id)!.receiptJson, "");
    expect((await controller().reconcile()).removed).toEqual([container]);
    expect(docker("ps", "-aq", "--filter", `name=${container}`)).toBe("");
  });

  test("goes on when Docker is reached through another socket", async () => {
    const { controller, docker, runner, workspace } = await withWorkspace();
    const { container, endpoint } = await controller().ensure(workspace);
    let socket = join(await temporaryFolder(), "docker.sock");
    await symlink(endpoint.slice("unix://".length), socket);
    // Only answers to `docker context` are replaced. The variable is read at each call, so giving
    // it another path later moves the endpoint for a controller that is already running.
    const switched: DockerRunner = Object.assign(
      async (...call: Parameters<DockerRunner>) => {
        const answer = await runner(...call);
        return call[0][0] === "context" ? { ...answer, stdout: JSON.stringify(`unix://${socket}`) } : answer;
      },
      { drain: runner.drain, inFlight: 0 },
    );
    const next = controller(switched);
    expect(await next.reconcile()).toMatchObject({ adopted: [container], removed: [] });
    expect(await next.ensure(workspace)).toMatchObject({ action: "found", endpoint: `unix://${socket}` });

    // Also while the application runs, and without the earlier one.
    await rename(socket, `${socket}.new`);
    // The earlier path no longer exists, so a controller that held on to its first endpoint could
    // not reach Docker.
    socket += ".new";
    expect(await next.ensure(workspace)).toMatchObject({ action: "found", endpoint: `unix://${socket}` });
    expect(await next.stop(workspace.id)).toBe(true);
    expect(docker("inspect", "--format", "{{.State.Running}}", container)).toBe("false");
  });

  test("is looked for as soon as Docker runs, when it did not at the start", async () => {
    const { controller, docker, installationId, runner, workspace } = await withWorkspace();
    const begin = (waiting: string) =>
      docker(
        ...[
          "run",
          "-d",
          "--name",
          COMMAND_PREFIX + randomUUID(),
          "--label",
          `${LABEL_INSTALLATION}=${installationId}`,
          "--label",
          `${COMMAND_LABEL}=${waiting}`,
        ],
        ...[L0_BASE_IMAGE, "sleep", "infinity"],
      );
    // Both labels name this process and differ only in the time. The container with the current
    // time must stay, and the one with time 0 must go.
    const [waitedFor, left] = [begin(commandOf(process.pid, Date.now())), begin(commandOf(process.pid, 0))];
    // Fails once, as if Docker were not running. Reconcile reports that it was skipped instead of
    // throwing, and the following ensure has to catch up on the cleaning.
    const stopped = faulty(runner, "info", async () => {
      throw new Error("Cannot connect to the Docker daemon.");
    });
    const containers = controller(stopped);
    expect(await containers.reconcile()).toMatchObject({ skipped: expect.stringContaining("Start Docker") });
    await containers.ensure(workspace);
    // `docker run -d` prints full ids, but ps shortens them by default. Shortened, neither id
    // would ever be found in the list, and the second check would pass for nothing.
    const all = docker("ps", "-aq", "--no-trunc", "--filter", `label=${COMMAND_LABEL}`);
    expect(all).toContain(waitedFor);
    expect(all).not.toContain(left);
  });

  test("removed by hand while it ran is no longer to be put to sleep", async () => {
    const { controller, docker, workspace } = await withWorkspace();
    const containers = controller();
    const { container } = await containers.ensure(workspace);
    docker("rm", "-f", container);
    expect(await containers.stop(workspace.id)).toBe(false);
    expect(containers.runningWorkspaces()).toEqual([]);
  });

  test("is never taken from somebody else", async () => {
    const { controller, docker, workspace } = await withWorkspace();
    const containers = controller();
    const { container } = await containers.ensure(workspace);
    await containers.replace(workspace.id);
    // Replacing has freed the name, and a container without labels takes it. The name alone must
    // not be enough for ensure to use or remove it.
    docker("create", "--name", container, L0_BASE_IMAGE, "true");
    onTestFinished(() => void docker("rm", "-f", container));
    await expect(containers.ensure(workspace)).rejects.toThrow("It was left untouched.");
    expect(docker("ps", "-aq", "--filter", `name=${container}`)).not.toBe("");
  });

  test("goes with its data, and nothing that the person made beside it", async () => {
    const { controller, docker, installationId, runner, store, workspace } = await withWorkspace();
    const containers = controller();
    const { container, endpoint } = await containers.ensure(workspace);
    const { serviceData } = containers;
    const owner = { container, service: "cache", workspaceId: workspace.id };
    // Gives the installation a volume of its own, so that there is something to remove at the end.
    await serviceData.ensure(endpoint, owner, { path: "/data" });

    // A snapshot of the container, and what runs from it, have all its labels. Another installation's have the same keys.
    const other = randomUUID();
    // The second name is the container's own without its last character, which catches any
    // matching by a part of the name.
    const [snapshot, likeOurs] = [`hats-${other}`, container.slice(0, -1)];
    // Registered before the things are made, so that a test failing halfway leaves none behind.
    // Containers go first, because Docker won't remove volumes, networks or images that they still
    // use.
    onTestFinished(() => {
      docker("rm", "-f", `${other}-run`, `${other}-other`, likeOurs);
      docker("volume", "rm", `${container}-cache`, `${other}-data`);
      docker("network", "rm", `${other}-net`, container);
      docker("image", "rm", snapshot);
    });
    docker("commit", container, snapshot);
    docker("run", "-d", "--name", `${other}-run`, snapshot, "sleep", "infinity");
    // The workspace is the same and only the installation differs, so a filter on the workspace
    // alone would take these too.
    const labels = ["--label", `${LABEL_INSTALLATION}=${other}`, "--label", `${LABEL_WORKSPACE}=${workspace.id}`];
    docker("run", "-d", "--name", `${other}-other`, ...labels, L0_BASE_IMAGE, "sleep", "infinity");
    docker("create", "--name", likeOurs, L0_BASE_IMAGE, "true");
    docker("volume", "create", `${container}-cache`);
    docker("volume", "create", ...labels, `${other}-data`);
    docker("network", "create", ...labels, `${other}-net`);
    const persons = () => [
      docker("inspect", "--format", "{{.State.Running}}", `${other}-run`, `${other}-other`, likeOurs),
      docker("volume", "inspect", "--format", "{{.Name}}", `${container}-cache`, `${other}-data`),
      docker("network", "inspect", "--format", "{{.Name}}", `${other}-net`),
      docker("image", "inspect", "--format", "{{.RepoTags}}", snapshot),
    ];
    const before = persons();
    // The last one was created but never started. This also makes sure that the things exist,
    // since two equally empty lists would pass the comparison below.
    expect(before[0]).toBe("true\ntrue\nfalse");

    // Has the store name this workspace as abandoned, so that removeAbandonedData goes for its
    // volume.
    store.abandonedWorkspaces = () => [workspace.id];
    await containers.replace(workspace.id);
    // A network without labels under the sandbox's own name; it can be made only after replace has
    // given the name up.
    docker("network", "create", container);
    await containers.removeAbandonedData();
    await controller().reconcile();
    await new SandboxTiers({
      docker: runner,
      installationId,
      recencyFile: join(await temporaryFolder(), "tiers.json"),
      // With no project left, the sweep has no reason to spare an image for a project's sake, and
      // must still leave the snapshot.
      projectExists: () => false,
      onProgress() {},
      log() {},
    }).sweep(await containers.location());
    // A fresh controller goes through the whole shutdown, which must not stop the person's running
    // containers either.
    const next = controller();
    await next.location();
    await next.stopAll(PATIENCE_MS);
    await next.stopRest();
    await runner.drain(PATIENCE_MS);

    expect(persons()).toEqual(before);
    const own = ["-q", "--filter", `label=${LABEL_INSTALLATION}=${installationId}`];
    expect(docker("volume", "ls", ...own)).toBe("");
    // The one left is the container run from the snapshot, which took over the installation's
    // label; the workspace's own is gone.
    expect(docker("ps", "-a", ...own).split("\n")).toHaveLength(1);
  });

  test("stops with the application, and until then no backup is made", async () => {
    const { controller, runner, workspace } = await withWorkspace();
    const containers = controller();
    const { container } = await containers.ensure(workspace);
    // Gives a function that looks anew at each call: it rejects while the sandbox runs and
    // resolves once all has stopped.
    const check = containers.backupQuiescenceCheck();
    await expect(check()).rejects.toThrow("App data was left untouched.");
    expect(await containers.stopAll(PATIENCE_MS)).toEqual({ stopped: [container] });
    await runner.drain(0);
    await check();
  });

  test("goes on ending after a quit that did not wait, and the next start does", async () => {
    const { controller, docker, workspace } = await withWorkspace();
    const containers = controller();
    const { container } = await containers.ensure(workspace);
    // Without patience nothing is reported as stopped, though the stopping has begun. From here on
    // this controller refuses to start anything.
    expect(await containers.stopAll(0)).toEqual({ stopped: [] });
    await expect(containers.ensure(workspace)).rejects.toThrow("no sandbox starts any more");
    const next = controller();
    expect(await next.reconcile()).toMatchObject({ adopted: [container], removed: [] });
    // Reconcile returns only after the stop that was begun earlier has come to its end, so the
    // container can be woken cleanly afterwards.
    expect(docker("inspect", "-f", "{{.State.Running}}", container)).toBe("false");
    expect(next.runningWorkspaces()).toEqual([]);
    expect(await next.ensure(workspace)).toMatchObject({ action: "started", generation: 1 });
  });
});

test("a folder that Docker cannot mount as it is is refused", async () => {
  const { controller, workspace } = await withWorkspace();
  // Commas separate the fields of Docker's mount option, so in "src=/a,b" the "b" would be read as
  // a field of its own.
  await expect(controller().ensure({ ...workspace, hostPath: "/a,b" })).rejects.toThrow("cannot express");
  // This path is a symbolic link that leads each process to its own working directory, so Docker
  // might mount another folder than the one meant.
  await expect(controller().ensure({ ...workspace, hostPath: "/proc/self/cwd" })).rejects.toThrow("ordinary directory");
});

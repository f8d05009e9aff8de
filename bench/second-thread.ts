/*
 * Sets the time that a further thread of a project needs for its container against a bare detached
 * run of the same image. One controller and one container runtime serve the whole benchmark, and
 * the project's image is built before any thread starts. An untimed first thread then yields a
 * receipt with the image and the host folder, which the bare runs mount too. After that, rounds of
 * bare runs and new threads take turns.
 */
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ContainerRuntime } from "../src/controller/execution/sandboxes/container-runtime.ts";
import { Controller } from "../src/controller/facade/controller.ts";
import { findDockerEngine, program, removeInstallation } from "../test/support/docker-engine.ts";
import { addProject } from "../test/support/projects.ts";
import { createRepository } from "../test/support/repository.ts";
import { type Benchmark, byTurns, timeOf } from "./benchmark.ts";

const ROUNDS = 8;
/** A setup that nobody would want to wait for again. */
const APPS = 'setup: ["sleep 20; mkdir node_modules; seq 1000 | split -l 1 - node_modules/"]\n';

export const secondThread: Benchmark = {
  name: "a new thread's container, with all set up that its project needs, against a bare docker run of its image",
  limit: 2,
  lacks: () => (findDockerEngine() ? null : "Docker engine"),
  async run() {
    const folder = await mkdtemp(join(await realpath(tmpdir()), "tarnwick-bench-"));
    const controller = await Controller.open(join(folder, "controller"));
    const { database, threads } = controller;
    const runtime = new ContainerRuntime({
      controller,
      env: { ...process.env, TARN_LOCAL_PROJECT_IMAGES: "1" },
      engineBundle: () => ({ state: "ready", message: "" }),
      changed() {},
      terminalsClosed() {},
      log: () => {},
    });
    try {
      const shop = await createRepository(join(folder, "shop"), { "apps.yml": APPS, ".gitignore": "node_modules\n" });
      const { id: projectId } = await addProject(database, shop);
      // The rounds need a finished image, so the build with its twenty seconds of sleep happens
      // here, outside all timing, and a failed one ends the benchmark.
      if (!(await runtime.projectImages.prebuild(projectId))) throw new Error("The project's image was not built.");

      const startThread = async () => {
        const threadId = randomUUID();
        threads.start({ threadId, projectId, intent: { prompt: "Go" }, place: "sandbox" });
        const workspace = await controller.prepareWorkspace(threadId);
        // The clock starts after the workspace is prepared, so only the way to a running container
        // counts.
        const start = performance.now();
        const { tier } = await runtime.ensureForRun(workspace);
        // Another tier would mean another way of starting, whose time says nothing about this one,
        // so the round fails instead of giving a number.
        if (tier !== "L2") throw new Error(`The thread started from ${tier}.`);
        return { time: performance.now() - start, workspace };
      };
      const { workspace } = await startThread();
      const { image, hostPath } = runtime.containers.receipt(workspace.id)!.receipt;
      const label = `com.tarn.local.installation=${database.runtimeInstallationId}`;
      // These containers sleep for an hour and outlast their round. The label gives them the
      // installation's id, by which the cleanup below goes.
      const options = ["-d", "--init", "--label", label, "-v", `${hostPath}:/workspace`];
      return await byTurns(ROUNDS, {
        // With -d the client returns once the container has started, so the sleep is not part of
        // the time.
        floor: () => timeOf(() => spawnSync(program, ["run", ...options, image, "sleep", "1h"])),
        measured: async () => (await startThread()).time,
      });
    } finally {
      // The runtime's parts close before the controller that they were given, and the folder goes
      // last because the database and the mounted workspaces lie in it.
      await runtime.projectImages.close(1_000);
      await runtime.sandboxes.close();
      removeInstallation(database.runtimeInstallationId);
      await controller.close();
      await rm(folder, { recursive: true, force: true, maxRetries: 10 });
    }
  },
};

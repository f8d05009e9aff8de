/*
 * Times all that a prompt does before its agent could start work in the thread's container:
 * bringing in the image, making sure of the container and running `true` there. The floor is a
 * `docker exec` of the same `true` in the same container, so the ratio shows what the runtime and
 * ContainerPlace add to Docker's own cost. Controller, runtime and container are set up once and
 * serve all rounds.
 */
import { spawnSync } from "node:child_process";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ContainerPlace } from "../lib/agent-engines/engine/place-container.ts";
import { ContainerRuntime } from "../src/controller/execution/sandboxes/container-runtime.ts";
import { Controller } from "../src/controller/facade/controller.ts";
import { findDockerEngine, program, removeContainersOf } from "../test/support/docker-engine.ts";
import { addWorkspaces } from "../test/support/workspaces.ts";
import { type Benchmark, byTurns, timeOf } from "./benchmark.ts";

const ROUNDS = 12;

export const firstCommand: Benchmark = {
  name: "what a prompt's first command costs in its thread's container, against a bare docker exec",
  limit: 1.5,
  async run() {
    if (!findDockerEngine()) throw new Error("This needs a Docker engine: `test/docker-engine up` starts one.");
    const folder = await mkdtemp(join(tmpdir(), "tarnwick-bench-"));
    const controller = await Controller.open(join(folder, "controller"));
    try {
      const [id] = addWorkspaces(controller.database, 1);
      const hostPath = join(folder, "files");
      await mkdir(hostPath);
      const runtime = new ContainerRuntime({
        controller,
        env: process.env,
        engineBundle: () => ({ state: "ready", message: "" }),
        changed() {},
        terminalsClosed() {},
        log: console.error,
      });
      /** All that stands between an admitted prompt and its agent's first command, but for the agent. */
      const prompt = async () => {
        await runtime.images.ensureForRun(() => {});
        // The files' folder must exist by now, which is why it is made before the runtime.
        const { container, endpoint } = await runtime.ensureForRun({ id: id!, hostPath });
        // DOCKER_HOST comes last in the spread, so the endpoint that the runtime gave wins over
        // one from the shell.
        const environment = { ...(process.env as Record<string, string>), DOCKER_HOST: endpoint };
        const { exitCode } = await new ContainerPlace({ container, environment }).run("true");
        // A command that failed at once would otherwise pass for a fast one.
        if (exitCode !== 0) throw new Error(`The command ended with ${exitCode}.`);
        return container;
      };
      // Not timed: what only a thread's first prompt has to do stays out of the rounds, and the
      // floor needs the container that this gives.
      const container = await prompt();
      return await byTurns(ROUNDS, {
        floor: () => timeOf(() => spawnSync(program, ["exec", container, "true"])),
        measured: () => timeOf(prompt),
      });
    } finally {
      // The containers go first, as they were given a path in the folder that is removed last.
      removeContainersOf(folder);
      await controller.close();
      await rm(folder, { recursive: true, force: true });
    }
  },
};

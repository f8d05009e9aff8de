import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { onTestFinished } from "vitest";
import { findDockerBinary } from "#sandbox/adapters/docker/docker-program.ts";
import { LABEL_INSTALLATION } from "#sandbox/adapters/docker/names.ts";
import { dockerCommand } from "#sandbox/adapters/docker/runner.ts";

/** What containers of threads are made from. */
export const BASE_IMAGE = "tarn/ubuntu24-nix:base";

/** Docker's program for the running test, with an installation of its own whose objects go with it. */
export function testDocker() {
  const program = findDockerBinary(process.env) ?? "docker";
  const installationId = randomUUID();
  const owned = ["--filter", `label=${LABEL_INSTALLATION}=${installationId}`];
  const docker = (...args: string[]) => spawnSync(program, args, { encoding: "utf8" }).stdout.trim();
  onTestFinished(() => {
    const containers = docker("ps", "-aq", ...owned)
      .split("\n")
      .filter(Boolean);
    if (containers.length > 0) docker("rm", "-f", ...containers);
    const volumes = docker("volume", "ls", "-q", ...owned)
      .split("\n")
      .filter(Boolean);
    if (volumes.length > 0) docker("volume", "rm", ...volumes);
  });
  return { installationId, runner: dockerCommand(program, process.env), docker };
}

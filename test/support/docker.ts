import { randomUUID } from "node:crypto";
import { onTestFinished } from "vitest";
import { LABEL_INSTALLATION } from "#sandbox/adapters/docker/names.ts";
import { dockerCommand } from "#sandbox/adapters/docker/runner.ts";
import { docker, program } from "./docker-engine.ts";

/** Docker for the running test. What the installation makes goes with it. */
export function testDocker(installationId: string = randomUUID()) {
  const owned = ["--filter", `label=${LABEL_INSTALLATION}=${installationId}`];
  onTestFinished(() => {
    const containers = docker("ps", "-aq", ...owned)
      .split("\n")
      .filter(Boolean);
    if (containers.length > 0) docker("rm", "-f", ...containers);
    const volumes = docker("volume", "ls", "-q", ...owned)
      .split("\n")
      .filter(Boolean);
    if (volumes.length > 0) docker("volume", "rm", ...volumes);
    const images = docker("image", "ls", "-q", ...owned)
      .split("\n")
      .filter(Boolean);
    if (images.length > 0) docker("image", "rm", "-f", ...new Set(images));
  });
  return { installationId, runner: dockerCommand(program, process.env), docker };
}

import { randomUUID } from "node:crypto";
import { onTestFinished } from "vitest";
import { dockerCommand } from "#sandbox/adapters/docker/runner.ts";
import { docker, program, removeInstallation } from "./docker-engine.ts";

/** Docker for the running test. What the installation makes goes with it. */
export function testDocker(installationId: string = randomUUID()) {
  onTestFinished(() => removeInstallation(installationId));
  return { installationId, runner: dockerCommand(program, process.env), docker };
}

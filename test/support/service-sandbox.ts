/*
 * Starts a real container from the base image for a new workspace id, and builds the service
 * objects around it with the same runner and installation id. The container mounts a temporary
 * folder as its workspace. Volumes, containers and services report into one shared `log`, which is
 * returned with them.
 */
import { randomUUID } from "node:crypto";
import { LABEL_INSTALLATION, LABEL_WORKSPACE, workspaceContainerName } from "#sandbox/adapters/docker/names.ts";
import { SandboxServices } from "#sandbox/adapters/docker/services/sandbox-services.ts";
import { ServiceContainers } from "#sandbox/adapters/docker/services/service-containers.ts";
import { DockerLocator } from "#sandbox/adapters/docker/workspace/location.ts";
import { ServiceVolumes } from "#sandbox/adapters/docker/workspace/service-volumes.ts";
import { l2ClearSetup } from "#sandbox/images/bake/fork-steps.ts";
import { L0_BASE_IMAGE } from "#sandbox/images/base/base-image.ts";
import { sleep } from "#shared/waiting.ts";
import { testDocker } from "./docker.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** A workspace's container that runs, and what looks after its services. */
export async function serviceSandbox(seed?: () => Promise<string>) {
  const { docker, installationId, runner } = testDocker();
  const { endpoint } = await new DockerLocator(runner).read();
  const workspaceId = randomUUID();
  const container = workspaceContainerName(installationId, workspaceId);
  const target = { endpoint, container, workspaceId, hostPath: await temporaryFolder() };
  // Both labels carry the ids that the service objects are given too, and are returned for a test
  // that starts containers of its own.
  const labels = [`${LABEL_INSTALLATION}=${installationId}`, `${LABEL_WORKSPACE}=${workspaceId}`];
  const labelled = labels.flatMap((label) => ["--label", label]);
  const mount = ["-v", `${target.hostPath}:/workspace`, "-w", "/workspace"];
  // Returned so that a test can start the container anew. The name is fixed, so Docker refuses a
  // second one until the first is removed. The endless sleep keeps the container running, as it
  // has no other work.
  const begin = () =>
    docker(
      "run",
      "-d",
      "--init",
      ...labelled,
      ...mount,
      "--name",
      target.container,
      L0_BASE_IMAGE,
      "sleep",
      "infinity",
    );
  begin();
  const log: string[] = [];
  const note = (line: string) => void log.push(line);
  const volumes = new ServiceVolumes({ docker: runner, installationId, helperImage: L0_BASE_IMAGE, log: note });
  // `seed` is left out altogether when none is given, instead of being passed as undefined.
  const containers = new ServiceContainers({
    docker: runner,
    installationId,
    volumes,
    unseeded: l2ClearSetup(runner),
    log: note,
    ...(seed && { seed }),
  });
  const services = new SandboxServices({ containers, now: Date.now, sleep, log: note });
  return { begin, containers, docker, labelled, log, note, runner, services, target };
}

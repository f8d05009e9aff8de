import { containerPrefix, LABEL_TIER, LABEL_WORKSPACE, ownContainers, ownedBy } from "../../adapters/docker/names.ts";
import type { DockerRunner } from "../../adapters/docker/runner.ts";
import { kindOf } from "../../failure-text.ts";
import type { SandboxTiers } from "../tiers/sandbox-tiers.ts";
import { L2_DEPS } from "../tiers/tier-keys.ts";
import type { L2OutputsCacheStore } from "./outputs-cache.ts";

const CLEAN = { timeoutMs: 5 * 60_000 };

type RemainsOptions = { docker: DockerRunner; tiers: SandboxTiers; endpoint: string };

/** The beginning of the names of the containers in which images are made. */
function buildPrefix(installationId: string): string {
  return `${containerPrefix(installationId)}l2build-`;
}

export function buildContainerName(installationId: string, buildId: string): string {
  return buildPrefix(installationId) + buildId.slice(0, 8);
}

/** Removes what a build left on the daemon. Never fails: the next start finds the rest. */
export async function removeBuild(
  { docker, tiers, endpoint }: RemainsOptions,
  { buildId, depsTag }: { buildId: string; depsTag: string | null },
): Promise<void> {
  const run = commands(docker, endpoint);
  // First, so that its setups end.
  await run("rm", "-f", buildContainerName(tiers.installationId, buildId));
  if (depsTag) await run("image", "rm", depsTag);
  const others = await run(
    "ps",
    "-aq",
    ...ownContainers(tiers.installationId),
    "--filter",
    `label=${LABEL_WORKSPACE}=${buildId}`,
  );
  if (others.length > 0) await run("rm", "-f", ...others);
  await run("network", "rm", buildContainerName(tiers.installationId, buildId));
  await tiers.serviceData.removeWorkspace(endpoint, buildId, CLEAN).catch(() => []);
}

/** Removes what builds left that were cut off, and gives how many there were. Never fails. */
export async function sweepAbandonedBuilds({ docker, tiers, endpoint }: RemainsOptions): Promise<number> {
  const run = commands(docker, endpoint);
  const owned = ownedBy(tiers.installationId);
  const name = ["--filter", `name=^/${buildPrefix(tiers.installationId)}`];
  const containers = await run("ps", "-a", ...owned, ...name, "--format", `{{.ID}} {{.Label "${LABEL_WORKSPACE}"}}`);
  const builds = new Set<string>();
  for (const line of containers) {
    const [id = "", buildId = ""] = line.split(" ");
    await run("rm", "-f", id);
    if (buildId) builds.add(buildId);
  }
  for (const buildId of builds) {
    await run("network", "rm", buildContainerName(tiers.installationId, buildId));
    await tiers.serviceData.removeWorkspace(endpoint, buildId, CLEAN).catch(() => []);
  }
  const images = await run(
    "image",
    "ls",
    ...owned,
    "--filter",
    `label=${LABEL_TIER}=${L2_DEPS}`,
    "--format",
    "{{.ID}}",
  );
  if (images.length > 0) await run("image", "rm", "-f", ...new Set(images));
  return builds.size;
}

type PruneOptions = { tiers: SandboxTiers; outputs: L2OutputsCacheStore; log(message: string): void };

/** Removes the outputs that no image names. It is for the builds, in their turn: they save the image last. Never fails. */
export async function pruneOutputs(
  { log, outputs, tiers }: PruneOptions,
  location: { endpoint: string },
): Promise<void> {
  try {
    await outputs.prune(await tiers.images.hostOutputs(location));
  } catch (error) {
    log(`Could not prune the L2 host cache (${kindOf(error)}).`);
  }
}

/** Gives the lines that a command wrote; none when it failed. */
function commands(docker: DockerRunner, endpoint: string) {
  return async (...args: string[]): Promise<string[]> => {
    const { stdout } = await docker(["--host", endpoint, ...args], CLEAN).catch(() => ({ stdout: "" }));
    return stdout.split("\n").filter(Boolean);
  };
}

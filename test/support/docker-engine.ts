import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { findDockerBinary } from "#sandbox/adapters/docker/docker-program.ts";
import { LABEL_INSTALLATION } from "#sandbox/adapters/docker/names.ts";
import { L0_BASE_IMAGE, L0_SHA_LABEL } from "#sandbox/images/base/base-image.ts";
import { dockerfileSha, L0_DOCKERFILE } from "#sandbox/images/base/dockerfile.ts";
import { sleep } from "#shared/waiting.ts";

/** The engine of `test/docker-engine`, which stands in where the environment leads to no other. */
const client = join(homedir(), ".cache/tarnwick-docker/client");
if (!process.env["DOCKER_CONFIG"] && existsSync(client))
  Object.assign(process.env, { DOCKER_CONFIG: client, TARN_DOCKER_BIN: "/usr/bin/docker" });

/** Docker's program. */
export const program = findDockerBinary(process.env) ?? "docker";

export function docker(...args: string[]): string {
  return spawnSync(program, args, { encoding: "utf8" }).stdout?.trim() ?? "";
}

/** Whether the engine of `test/docker-engine` is asked, which nobody else works with. */
function isOfTests(): boolean {
  const config = process.env["DOCKER_CONFIG"];
  return config !== undefined && existsSync(join(config, "../engine.json"));
}

/**
 * Whether a Docker engine with an image for sandboxes answers. The one that stands in at the tests' engine counts as the
 * present one from then on. Of a developer's own an older one stays what it is, or the application would never renew it.
 */
export function findDockerEngine(): boolean {
  const inspect = ["image", "inspect", "-f", `{{index .Config.Labels "${L0_SHA_LABEL}"}} found`, L0_BASE_IMAGE];
  const label = docker(...inspect);
  const sha = dockerfileSha(L0_DOCKERFILE);
  if (!label.endsWith("found") || label.startsWith(sha)) return label !== "";
  if (!isOfTests()) return false;
  const { status } = spawnSync(program, ["build", "--label", `${L0_SHA_LABEL}=${sha}`, "-t", L0_BASE_IMAGE, "-"], {
    input: `FROM ${L0_BASE_IMAGE}\n`,
    env: { ...process.env, DOCKER_BUILDKIT: "1" },
  });
  return status === 0;
}

/** Removes all that an installation has at the engine: containers, data and images. */
export function removeInstallation(installationId: string): void {
  const owned = ["--filter", `label=${LABEL_INSTALLATION}=${installationId}`];
  const remove = (list: string[], removal: string[]) => {
    const found = new Set(docker(...list, ...owned).split("\n"));
    found.delete("");
    if (found.size > 0) docker(...removal, ...found);
  };
  remove(["ps", "-aq"], ["rm", "-f", "-v"]);
  remove(["network", "ls", "-q"], ["network", "rm"]);
  remove(["volume", "ls", "-q"], ["volume", "rm"]);
  remove(["image", "ls", "-q"], ["image", "rm", "-f"]);
}

/** Removes all that belongs to the ended controller with this data directory, which it shares with its threads' containers. */
export async function removeContainersOf(dataDir: string): Promise<void> {
  // Docker's own program outlives the controller that started it, and may be about to make a container.
  while (spawnSync("pgrep", ["-f", `^[^ ]*docker .*(create|run) .*${dataDir}`]).status === 0) await sleep(100);
  removeInstallationsSharing((folders) => folders.includes(dataDir));
}

/** Removes all that belongs to installations whose containers share folders that the check picks. */
export function removeInstallationsSharing(picks: (folders: string) => boolean): void {
  const format = `{{.Label "${LABEL_INSTALLATION}"}} {{.Mounts}}`;
  const containers = docker("ps", "-a", "--no-trunc", "--filter", `label=${LABEL_INSTALLATION}`, "--format", format);
  const picked = containers.split("\n").filter(picks);
  for (const installationId of new Set(picked.map((line) => line.split(" ")[0]!))) removeInstallation(installationId);
}

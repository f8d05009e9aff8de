import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { findDockerBinary } from "#sandbox/adapters/docker/docker-program.ts";
import { LABEL_INSTALLATION } from "#sandbox/adapters/docker/names.ts";
import { L0_BASE_IMAGE, L0_SHA_LABEL } from "#sandbox/images/base/base-image.ts";
import { dockerfileSha, L0_DOCKERFILE } from "#sandbox/images/base/dockerfile.ts";

/** The engine of `test/docker-engine`, which stands in where the environment leads to no other. */
const client = join(homedir(), ".cache/tarnwick-docker/client");
if (!process.env["DOCKER_CONFIG"] && existsSync(client))
  Object.assign(process.env, { DOCKER_CONFIG: client, TARN_DOCKER_BIN: "/usr/bin/docker" });

/** Docker's program. */
export const program = findDockerBinary(process.env) ?? "docker";

export function docker(...args: string[]): string {
  return spawnSync(program, args, { encoding: "utf8" }).stdout?.trim() ?? "";
}

/** Whether a Docker engine with an image for sandboxes answers. From then on that image counts as the present one. */
export function findDockerEngine(): boolean {
  const inspect = ["image", "inspect", "-f", `{{index .Config.Labels "${L0_SHA_LABEL}"}} found`, L0_BASE_IMAGE];
  const label = docker(...inspect);
  const sha = dockerfileSha(L0_DOCKERFILE);
  if (!label.endsWith("found") || label.startsWith(sha)) return label !== "";
  const { status } = spawnSync(program, ["build", "--label", `${L0_SHA_LABEL}=${sha}`, "-t", L0_BASE_IMAGE, "-"], {
    input: `FROM ${L0_BASE_IMAGE}\n`,
    env: { ...process.env, DOCKER_BUILDKIT: "1" },
  });
  return status === 0;
}

/** Removes the containers of the threads whose copies a controller keeps in this data directory. */
export function removeContainersOf(dataDir: string): void {
  const list = ["ps", "-a", "--no-trunc", "--filter", `label=${LABEL_INSTALLATION}`, "--format", "{{.ID}} {{.Mounts}}"];
  const found = docker(...list)
    .split("\n")
    .filter((line) => line.includes(dataDir));
  if (found.length > 0) docker("rm", "-f", ...found.map((line) => line.split(" ")[0]!));
}

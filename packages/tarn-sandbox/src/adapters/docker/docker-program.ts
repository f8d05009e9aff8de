import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { dirname } from "node:path";

type Environment = Readonly<Record<string, string | undefined>>;

/** Docker cannot be used at all. The message is for the person. */
export class DockerUnavailable extends Error {
  override readonly name = "DockerUnavailable";
}

export const DOCKER_MISSING = "Docker is not installed. Install Docker (or OrbStack), then check again.";

export const DOCKER_DISK_FULL =
  "Docker’s disk is full. Remove images and containers that you no longer need, or give Docker more room, then try again.";

/** Whether Docker, or a program in a container, failed for want of room. */
export function saysDiskFull(output: string): boolean {
  return /no space left on device/i.test(output);
}

const SYSTEM_FOLDERS = ["/usr/local/bin", "/opt/homebrew/bin", "/usr/bin", "/bin", "/usr/sbin", "/sbin"];
const PASSED = ["TMPDIR", "LANG", "USER", "LOGNAME", "DOCKER_CONFIG"];

/** The `docker` program: the one that `TARN_DOCKER_BIN` names, else an installed one. */
export function findDockerBinary(env: Environment, exists: (path: string) => boolean = existsSync): string | null {
  const places = [
    "/usr/local/bin/docker",
    "/opt/homebrew/bin/docker",
    `${homeOf(env)}/.orbstack/bin/docker`,
    "/Applications/Docker.app/Contents/Resources/bin/docker",
    "/usr/bin/docker",
  ];
  return env["TARN_DOCKER_BIN"] || (places.find(exists) ?? null);
}

/** The whole environment of Docker's program, but for what a call adds. */
export function dockerEnvironment(program: string, source: Environment): Record<string, string> {
  return {
    HOME: homeOf(source),
    PATH: [dirname(program), ...SYSTEM_FOLDERS].join(":"),
    ...Object.fromEntries(PASSED.flatMap((name) => (source[name] ? [[name, source[name]]] : []))),
  };
}

function homeOf(env: Environment): string {
  return env["HOME"] || homedir();
}

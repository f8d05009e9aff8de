import { createHash } from "node:crypto";

/** In the container's memory: environments hold secrets, which get into no image. */
export const RUNNERS_ENV_ROOT = "/dev/shm/tarn-runners";

export const CONTAINER_RUNNER_LAYOUT = {
  env: `${RUNNERS_ENV_ROOT}/env`,
  bin: "/run/tarn/runners/bin",
  /** What login shells load. */
  profile: "/etc/profile.d/tarn-runners.sh",
};

/** Takes the saved secrets out of generated dotenv files while a setup runs, and puts them back. */
export const CONTAINER_APP_SECRETS_HELPER = `${CONTAINER_RUNNER_LAYOUT.bin}/tarn-app-secrets`;

/** What the runner of a repository is called, by its folder, "." for the root. */
export function repoRunnerName(dir: string): string {
  return dir === "." ? "__root__" : dir;
}

/** The saved secrets of an app folder, "." for the root. The hash makes any folder's name fit. */
export function containerSecretsFilePath(dir: string): string {
  const hash = createHash("sha256").update(dir).digest("hex").slice(0, 32);
  return `${CONTAINER_RUNNER_LAYOUT.env}/dotenv-secrets/${hash}.env`;
}

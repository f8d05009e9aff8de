import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { sleep } from "#shared/waiting.ts";
import { LABEL_INSTALLATION } from "../../adapters/docker/names.ts";
import type { DockerOptions, DockerResult, DockerRunner } from "../../adapters/docker/runner.ts";
import type { ImageProgress, ImageState } from "../image-state.ts";
import { classifyBuildLine } from "./build-line.ts";
import { dockerfileSha } from "./dockerfile.ts";
import { publishedPins } from "./published-pins.ts";
import { pullProgress } from "./pull-progress.ts";

/** What containers of threads are made from, unless the project has an image of its own. */
export const L0_BASE_IMAGE = "tarn/ubuntu24-nix:base";
/** Names the Dockerfile that the image was built from. */
export const L0_SHA_LABEL = "tarn.l0-dockerfile-sha";

const MAX_BUILD_ATTEMPTS = 3;
const RETRY_MS = 3_000;
const PRUNE = { timeoutMs: 5 * 60_000 };
const SHORT = { timeoutMs: 30_000 };
const PULL_TIMEOUT_MS = 60 * 60_000;
const BUILD_TIMEOUT_MS = 45 * 60_000;
/** Of a command's output. Its progress is read line by line. */
const OUTPUT_BYTES = 256 * 1_024;

type BaseImageOptions = {
  docker: DockerRunner;
  endpoint: string;
  dockerfile: string;
  /** A folder for the build's files. */
  stageDir: string;
  /** Where built images are published, under the hash of their Dockerfile and the processor's name. */
  repository?: string | undefined;
  /** What the Dockerfile's downloads are checked against where it does not say. */
  pins?: (dockerfile: string) => Promise<Record<string, string>>;
  /** False only downloads it. */
  build: boolean;
  onState(state: ImageState): void;
};

/** "earlier" is one that was built from another text, as by an earlier version of the application. */
export type BaseImageStanding = "current" | "earlier" | "missing";

/** Whether the daemon has the image that this text gives. It fails when the daemon does not tell. */
export async function baseImageStanding(
  docker: DockerRunner,
  endpoint: string,
  dockerfile: string,
): Promise<BaseImageStanding> {
  const format = `{{ index .Config.Labels "${L0_SHA_LABEL}" }}`;
  const args = ["--host", endpoint, "image", "inspect", "-f", format, L0_BASE_IMAGE];
  const { code, stderr, stdout } = await docker(args, SHORT);
  if (code === 0) return stdout.trim() === dockerfileSha(dockerfile) ? "current" : "earlier";
  if (/No such (?:image|object)/i.test(stderr)) return "missing";
  throw new Error(stderr.trim() || `docker image inspect ended with ${code}`);
}

/** Removes earlier versions of the image that no container uses any more. Never fails. */
export async function removeOldBaseImages(docker: DockerRunner, endpoint: string): Promise<void> {
  // Images of projects have the label from their base. Whoever made them looks after them.
  const filters = [`label=${L0_SHA_LABEL}`, `label!=${LABEL_INSTALLATION}`].flatMap((filter) => ["--filter", filter]);
  // One that is still used, or can't be removed now, goes another time.
  await docker(["--host", endpoint, "image", "prune", "--force", ...filters], PRUNE).catch(() => {});
}

/** Makes sure that the daemon has the image: it is downloaded, or else built. Gives whether it has. Never fails. */
export async function ensureBaseImage(options: BaseImageOptions): Promise<boolean> {
  const { build, dockerfile, onState } = options;
  const image = new BaseImage(options);
  if ((await image.isCurrent()) || (await image.download())) {
    onState({ phase: "ready", detail: dockerfileSha(dockerfile) });
    return true;
  }
  if (build) return image.build();
  onState({ phase: "unknown", detail: null });
  return false;
}

class BaseImage {
  readonly #options: BaseImageOptions;

  constructor(options: BaseImageOptions) {
    this.#options = options;
  }

  async isCurrent(): Promise<boolean> {
    const { docker, dockerfile, endpoint } = this.#options;
    return (await baseImageStanding(docker, endpoint, dockerfile).catch(() => null)) === "current";
  }

  async download(): Promise<boolean> {
    const { dockerfile, onState, repository } = this.#options;
    if (!repository) return false;
    const arch = process.arch === "arm64" ? "arm64" : "amd64";
    const reference = `${repository}:${dockerfileSha(dockerfile)}-${arch}`;
    const startedAt = Date.now();
    const show = (label: string) => onState({ phase: "building", detail: label, progress: { label, startedAt } });
    const onLine = pullProgress(show);
    try {
      const pull = ["pull", "--platform", `linux/${arch}`, reference];
      if ((await this.#docker(pull, { timeoutMs: PULL_TIMEOUT_MS, onLine })).code !== 0) return false;
      if ((await this.#docker(["tag", reference, L0_BASE_IMAGE], SHORT)).code !== 0) return false;
      await this.#docker(["image", "rm", reference], SHORT);
    } catch {
      return false; // It can still be built.
    }
    return this.isCurrent();
  }

  async build(): Promise<boolean> {
    const { dockerfile, onState, pins = publishedPins } = this.#options;
    let progress: ImageProgress = { label: "Preparing to build the base image", startedAt: Date.now() };
    const show = (detail: string) => onState({ phase: "building", detail, progress });
    show(progress.label);
    const onLine = (line: string) => {
      progress = { ...classifyBuildLine(line, progress), startedAt: progress.startedAt };
      show(line);
    };
    let expected: Record<string, string> | undefined;
    for (let attempt = 1; ; attempt += 1) {
      let failure: string | null;
      try {
        expected ??= await pins(dockerfile);
        failure = await this.#tryBuild(expected, onLine);
      } catch (error) {
        const reason = error instanceof Error ? error.message : String(error);
        failure = `what it downloads could not be checked (${reason}); is this Mac online?`;
      }
      if (failure === null) {
        onState({ phase: "ready", detail: dockerfileSha(dockerfile) });
        return true;
      }
      if (attempt === MAX_BUILD_ATTEMPTS) {
        onState({ phase: "error", detail: failure });
        return false;
      }
      show(`${failure} — retrying (${attempt}/${MAX_BUILD_ATTEMPTS})…`);
      await sleep(RETRY_MS * attempt);
    }
  }

  /** Gives what went wrong, or null. */
  async #tryBuild(pins: Record<string, string>, onLine: (line: string) => void): Promise<string | null> {
    const { dockerfile, stageDir } = this.#options;
    const file = join(stageDir, "Dockerfile.l0-base");
    let last = "";
    try {
      await mkdir(stageDir, { recursive: true });
      await writeFile(file, dockerfile);
      const label = `${L0_SHA_LABEL}=${dockerfileSha(dockerfile)}`;
      const expected = Object.entries(pins).flatMap(([name, value]) => ["--build-arg", `${name}=${value}`]);
      const build = ["build", "--label", label, ...expected, "-t", L0_BASE_IMAGE, "-f", file, stageDir];
      const { code } = await this.#docker(build, {
        timeoutMs: BUILD_TIMEOUT_MS,
        // Older engines build by other rules without it.
        env: { DOCKER_BUILDKIT: "1" },
        onLine(line) {
          last = line;
          onLine(line);
        },
      });
      return code === 0 ? null : `Base image build failed (exit ${code})${last && ` — ${last}`}`;
    } catch (error) {
      return error instanceof Error ? error.message : String(error);
    }
  }

  #docker(args: readonly string[], options: DockerOptions): Promise<DockerResult> {
    const { docker, endpoint } = this.#options;
    return docker(["--host", endpoint, ...args], { maxBytes: OUTPUT_BYTES, ...options });
  }
}

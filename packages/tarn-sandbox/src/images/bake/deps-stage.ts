import { hash } from "node:crypto";
import { lstat, mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { appEnvScript } from "../../adapters/docker/apps/app-env-script.ts";
import { setupKey } from "../../adapters/docker/apps/setup-key.ts";
import { instrumentCommands } from "../../adapters/docker/apps/setup-log.ts";
import { shellVariables } from "../../adapters/docker/profile/shell-variables.ts";
import { SANDBOX_CONTAINER_ENV } from "../../adapters/docker/workspace/daemon.ts";
import type { EnvironmentPlan, PlannedRepo } from "../../definition/plan/environment-plan.ts";
import { appWorkdir, repoKey } from "../../definition/plan/workspace-places.ts";
import { APPS_YAML_CANDIDATES, appsYamlPath } from "../../definition/workspace-apps-yaml.ts";
import { sandboxFile } from "../../sandbox-file.ts";
import type { SandboxTiers, TierLocation } from "../tiers/sandbox-tiers.ts";
import { l2DepsImageTag, l2DepsLabels } from "../tiers/tier-keys.ts";
import type { TierProgress } from "../tiers/tier-progress.ts";
import { buildSteps, progressLabel } from "../tiers/tier-progress.ts";
import { l2RepoSetupSecretId, renderL2DepsDockerfile } from "./deps-dockerfile.ts";
import { setupMarkOf } from "./deps-facts.ts";
import { foldersAbove } from "./setup-effects.ts";

/** To be changed with the way in which a setup runs in a build. */
const STEP_VERSION = "local-deps-4";
const MAX_SCRIPTS = 512 * 1_024;
/** What a build takes as a secret. */
const MAX_SCRIPT = 500 * 1_024;
const KEPT_LINES = 16;
const MAX_LINE = 240;
const MAX_TAIL = 1_500;
/** Older engines do not know `COPY --link`. */
const LINK_COPIES_SINCE = 23;

const SCRIPTS = [
  "deps-step.sh",
  "deps-setup.sh",
  "deps-listings.sh",
  "deps-capture.sh",
  "deps-changes.sh",
  "l2-hydrate.sh",
  "l2-capture.sh",
  "l2-drop.sh",
].map((name) => ({ name, text: sandboxFile(`images/bake/${name}`) }));

export type DepsStageOptions = {
  tiers: SandboxTiers;
  location: TierLocation;
  log(message: string): void;
  report(progress: Pick<TierProgress, "label" | "step">): void;
  projectId: string;
  /** The key of the L2 that it is for. */
  key: string;
  l1Tag: string;
  /** Holds the project's copy in `files`. */
  dir: string;
  projectFiles: readonly string[];
  hashes: ReadonlyMap<string, string | null>;
  envFingerprint: string;
  plan: Pick<EnvironmentPlan, "repos">;
  parallel: boolean;
};

/**
 * Runs the setups of repositories as steps of an image's build, so that one whose inputs did not change need not run
 * again. Gives the image's tag; null when there is nothing to build, or it has to be done without.
 */
export async function buildDepsStage(options: DepsStageOptions): Promise<string | null> {
  const { dir, key, l1Tag, location, log, parallel, plan, projectId, report, tiers } = options;
  const repos = plan.repos.filter(({ setup }) => setup.length > 0);
  if (repos.length === 0) return null;
  const scripts = repos.map((repo) => stepScript(repo));
  const sizes = scripts.map((script) => Buffer.byteLength(script));
  if (Math.max(...sizes) > MAX_SCRIPT || sizes.reduce((sum, size) => sum + size, 0) > MAX_SCRIPTS) {
    log(
      "The sandbox L2 runs its repo setup in the service tail: the repository setup scripts are too large to give its deps stage.",
    );
    return null;
  }

  const dirs = repos.map((repo) => repoKey(repo.dir));
  const steps = repos.map((repo, index) => ({
    dir: dirs[index]!,
    cacheKey: depsStepCacheKey(repo, options.envFingerprint),
  }));
  const linkCopies = Number.parseInt(location.serverVersion ?? "", 10) >= LINK_COPIES_SINCE;
  await writeDepsContext(options, renderL2DepsDockerfile(l1Tag, steps, { parallel, linkCopies }));

  const { installationId } = tiers;
  const tag = l2DepsImageTag(installationId, projectId, key);
  log(`Building the sandbox L2 deps stage ${tag} from ${l1Tag}.`);
  const folders = dirs.map((folder) => (folder === "." ? "the project" : folder)).join(", ");
  const label = progressLabel(`Installing dependencies (${folders})`);
  report({ label });
  const lines: string[] = [];
  const takeStep = buildSteps((step) => report({ label, step }));
  // As files, since one variable holds no script of this size.
  const secrets = join(dir, "secrets");
  await mkdir(secrets, { mode: 0o700 });
  try {
    const args: string[] = [];
    for (const [index, script] of scripts.entries()) {
      const file = join(secrets, String(index));
      await writeFile(file, script, { mode: 0o600 });
      args.push("--secret", `id=${l2RepoSetupSecretId(index)},src=${file}`);
    }
    const { code, stderr } = await tiers.build(location, {
      labels: l2DepsLabels({ installationId, projectId, key }),
      tag,
      args: [...args, "-f", join(dir, "deps.Dockerfile"), dir],
      onLine(line) {
        lines.push(line.length > MAX_LINE ? `${line.slice(0, MAX_LINE)}…` : line);
        if (lines.length > KEPT_LINES) lines.shift();
        takeStep(line);
      },
    });
    if (code === 0) return tag;
    const tail = (lines.join(" | ") || stderr.trim()).slice(-MAX_TAIL);
    throw new Error(`the L2 deps stage build failed (exit ${code}): ${tail}`);
  } finally {
    await rm(secrets, { recursive: true, force: true });
  }
}

/** What a step gets to know of its repository. The text is a secret of the build. */
function stepScript({ dir, setup, env }: PlannedRepo): string {
  const variables = {
    tarn_setup: instrumentCommands(setup),
    tarn_setup_mark: setupMarkOf(repoKey(dir)),
    tarn_setup_key: setupKey("repo", setup, appWorkdir(dir)),
  };
  // As in a container, so that a setup does the same in both.
  const all = { ...SANDBOX_CONTAINER_ENV, ...env };
  return `_twk_repo_env() {\n:\n${appEnvScript(all).text}}\n${shellVariables(variables)}`;
}

function depsStepCacheKey(repo: PlannedRepo, envFingerprint: string): string {
  const env = Object.entries(repo.env).sort(([a], [b]) => (a < b ? -1 : 1));
  const inputs = [STEP_VERSION, stepScript({ ...repo, env: {} }), env, envFingerprint, SCRIPTS.map(({ text }) => text)];
  return hash("sha256", JSON.stringify(inputs));
}

/** Puts beside the project's copy what the build needs to know of it. */
async function writeDepsContext(
  { dir, hashes, plan, projectFiles }: DepsStageOptions,
  dockerfile: string,
): Promise<void> {
  // They say how the project is set up, and are no part of what a setup works with.
  const appsFiles = [null, ...plan.repos.map((repo) => repo.dir)].flatMap((folder) =>
    APPS_YAML_CANDIDATES.map((candidate) => appsYamlPath(folder, candidate)),
  );
  const checksums: string[] = [];
  for (const path of projectFiles) {
    const sha = hashes.get(path);
    if (!sha || appsFiles.includes(path)) continue;
    if ((await lstat(join(dir, "files", path)).catch(() => null))?.isFile()) checksums.push(`${sha}  ${path}\n`);
  }
  const meta = join(dir, "meta");
  await mkdir(meta);
  await Promise.all([
    ...SCRIPTS.map(({ name, text }) => writeFile(join(meta, name), text)),
    writeFile(
      join(meta, "project"),
      [...projectFiles, ...foldersAbove(projectFiles)].map((path) => `${path}\0`).join(""),
    ),
    writeFile(join(meta, "hashes"), checksums.join("")),
    writeFile(join(dir, "deps.Dockerfile"), dockerfile),
    writeFile(
      join(dir, "deps.Dockerfile.dockerignore"),
      ["secrets", ...appsFiles.map((path) => `files/${path}`)].map((line) => `${line}\n`).join(""),
    ),
  ]);
}

import { posix } from "node:path";
import type { Env } from "../../../definition/plan/env-layers.ts";
import { launchAppEnv } from "../../../definition/plan/env-layers.ts";
import type { ShellLayers } from "../../../definition/plan/environment-plan.ts";
import { repoKey } from "../../../definition/plan/workspace-places.ts";
import type { RunnerFiles } from "../../../sandboxes/dependencies.ts";
import { appSecretsHelper } from "./app-secrets-helper.ts";
import { SECRET_NAMES_HEADER } from "./dotenv-files.ts";
import { CONTAINER_APP_SECRETS_HELPER, RUNNERS_ENV_ROOT } from "./layout.ts";
import { runnerFiles } from "./runner-files.ts";

export type ContainerRunnerInput = {
  shells: ShellLayers;
  /** The saved secrets, by app. */
  secrets: Readonly<Record<string, Env>>;
  /** What a preset sets, by app. */
  managed: Readonly<Record<string, Env>>;
  notices: readonly string[];
  /** The paths that the workspace began with. Without them nobody knows which dotenv files are the project's own. */
  baseline: ReadonlySet<string> | null;
};

/** The runners as the writer takes them. None of the project's own files is among the dotenv files. */
export function containerRunnerFiles({
  shells,
  secrets,
  managed,
  notices,
  baseline,
}: ContainerRunnerInput): RunnerFiles {
  const apps = shells.apps.map(({ name, dir, repoDir, env, routingOnly }) => ({
    name,
    dir: repoKey(dir),
    repoDir: repoKey(repoDir),
    dotenv: !routingOnly,
    env: launchAppEnv(env, secrets[name], managed[name]),
    secrets: secrets[name] ?? {},
    managed: managed[name] ?? {},
  }));
  const repos = shells.repos.map(({ dir, env }) => ({ dir: repoKey(dir), env }));
  const helper = { path: CONTAINER_APP_SECRETS_HELPER, content: appSecretsHelper(apps), exec: true };
  const files: RunnerFiles = { env: [], scripts: [helper], dotenv: [] };
  for (const file of runnerFiles({ shared: shells.shared, repos, apps, notices })) {
    const { path, content } = file;
    if (path.startsWith("/workspace/")) {
      const inWorkspace = posix.relative("/workspace", path);
      if (baseline && !baseline.has(inWorkspace))
        files.dotenv.push({ dir: posix.dirname(path), name: posix.basename(path), path: inWorkspace, content });
    } else if (!path.startsWith(`${RUNNERS_ENV_ROOT}/`)) {
      // An app may have the helper's name.
      if (path !== helper.path) files.scripts.push(file);
    } else if (content) {
      // Only the file of a folder without saved secrets is empty.
      files.env.push(file);
    }
  }
  return files;
}

/** The folders whose generated `.env` holds saved secrets, "." for the root. */
export function secretDotenvDirs({ dotenv }: Pick<RunnerFiles, "dotenv">): string[] {
  const holdsSecrets = (content: string) =>
    content.split("\n", 3).some((line) => line.startsWith(`${SECRET_NAMES_HEADER} `));
  return dotenv
    .filter(({ name, content }) => name === ".env" && holdsSecrets(content))
    .map(({ path }) => posix.dirname(path));
}

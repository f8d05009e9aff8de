import type { EngineInput } from "#lib/agent-engines/run-payload.ts";
import { promptText } from "#lib/prompt-text.ts";
import type { PreviewPromptContext } from "#shared/preview-browser.ts";

type ShellAccess = NonNullable<EngineInput["hostShellAccess"]>;

export type TargetFolder = { path: string; cwd?: string | undefined; shellAccess?: ShellAccess | undefined };

const text = (name: string, values?: Record<string, string>) =>
  promptText(`agent-runs/payload/texts/${name}.md`, values);

const NO_HISTORY = "The copy has no Git history, so commands like `git log` and `git diff` find no repository.";
const NO_REPOSITORY =
  "The person's folder is no Git repository, so nothing is committed: they apply your changes to it in Tarnwick's window when they want them.";
const INTEGRATION_REPOSITORY =
  "The Git repository there was made for workers and the advisor. It holds one commit of the copy, and `git diff` shows what changed since. Do not commit, reset or switch branches in it.";
const DECLARED_APPS =
  "The container has a base toolchain. The declared apps that are listed below are the only servers that run there.";
const SERVICES = {
  none: "The container has a base toolchain, but no project services.",
  declared: DECLARED_APPS,
  unknown: "The container has a base toolchain. The project's apps and services may run there too.",
};
const DECLARED_APPS_FOR_WORKERS = `${DECLARED_APPS.replace(" that are listed below", "")} Starting them is the lead's job.`;

/** macOS refuses a sandbox within a sandbox. */
const ONE_SANDBOX =
  " These commands run in a sandbox of macOS, which allows none inside: build Swift packages with `swift build --disable-sandbox`, and start Chromium with `--no-sandbox`.";

export type ContainerFacts = {
  /** The copy has the repository from which workers cut their work trees. */
  gitIntegration: boolean;
  /** False when the folder that it was made from holds no repository. */
  hasRepository?: boolean | undefined;
  /** Whether the project declares apps or services. A side answer is not told. */
  apps: keyof typeof SERVICES;
};

export function containerEnvironmentPrompt(
  { gitIntegration, hasRepository = true, apps }: ContainerFacts,
  { readOnly = false }: { readOnly?: boolean } = {},
): string {
  return text("container-environment", {
    edits: readOnly ? "" : `${text("container-edits")}\n`,
    git: `${gitIntegration ? INTEGRATION_REPOSITORY : NO_HISTORY}${hasRepository ? "" : `\n- ${NO_REPOSITORY}`}`,
    services: SERVICES[apps],
  });
}

/** For a run in the person's own folder. It names the limit that holds there for its commands. */
export function directoryEnvironmentPrompt(
  { path, cwd, shellAccess }: TargetFolder,
  { readOnly = false }: { readOnly?: boolean } = {},
): string {
  const limit = readOnly
    ? "Commands run as the person, but in this mode they change nothing and reach no network."
    : shellAccess === "full"
      ? "Nothing is isolated: commands run as the person, with all that they may do."
      : "Commands run as the person. Where the system allows it, they can write only inside this folder, in temporary folders and in the caches of the person's tools, and not to `.git/config` or `.git/hooks`. Docker is out of their reach, since it could write anywhere: ask the person to run what needs it." +
        (process.platform === "darwin" ? ONE_SANDBOX : "");
  return text("directory-environment", {
    path,
    start: cwd && cwd !== path ? `- The person started you in \`${cwd}\`. Work there first.\n` : "",
    limit,
  });
}

/** What workers are told of the same place. */
export function localWorkerContext(
  container: ContainerFacts,
  workspaceContext: string | undefined,
  folder: TargetFolder | null,
): string {
  const [, ...facts] = (
    folder
      ? directoryEnvironmentPrompt(folder)
      : containerEnvironmentPrompt(container).replace(DECLARED_APPS, DECLARED_APPS_FOR_WORKERS)
  ).split("\n");
  const lines = ["Environment facts (Tarn Local):", ...facts];
  return (workspaceContext ? [...lines, "", workspaceContext] : lines).join("\n");
}

/** When and how the run may commit, where the person delivers by hand. */
export function manualGitPrompt(isFolder: boolean): string {
  return text(isFolder ? "manual-git-directory" : "manual-git-container");
}

/** Points the run to the preview that its prompt was sent with; empty without one. */
export function previewPrompt(context: PreviewPromptContext | undefined): string {
  if (!context) return "";
  const active = context.tabs.find(({ id }) => id === context.activeTabId);
  return text("preview", { place: active ? `, at ${active.url}` : "" });
}

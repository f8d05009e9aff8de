import { existsSync } from "node:fs";
import { join } from "node:path";
import { searchFolders } from "#lib/agent-engines/host-binaries.ts";
import type { Log } from "#lib/log.ts";
import type { DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import type { BridgeAsset } from "#sandbox/previews/bridge-tag.ts";
import { previewSandboxWriter } from "#sandbox/previews/container-trust.ts";
import { LocalPreviews } from "#sandbox/previews/local-previews.ts";
import type { EngineDependencies } from "#sandbox/sandboxes/dependencies.ts";
import type { Projects } from "../../storage/projects.ts";
import type { Settings } from "../../storage/settings.ts";

/** Where people's package managers put programs. An application that the Dock starts has neither on its path. */
const INSTALL_FOLDERS = ["/opt/homebrew/bin", "/usr/local/bin"];

type MachinePreviewsOptions = {
  /** Caddy's program; null for a machine without. By default it is looked for. */
  caddyBinary?: string | null | undefined;
  /** What the window needs in previewed pages. */
  bridge: BridgeAsset | null;
  dataDir: string;
  /** The person's own environment. */
  env: NodeJS.ProcessEnv;
  settings: Settings;
  projects: Pick<Projects, "get">;
  docker: DockerRunner;
  log: Log;
};

/** The previews that this machine serves; undefined where Caddy is missing, and apps only have their ports. */
export function machinePreviews(options: MachinePreviewsOptions): EngineDependencies["previews"] {
  const { bridge, dataDir, docker, env, log, projects, settings } = options;
  const { caddyBinary = findCaddyBinary(env) } = options;
  if (!caddyBinary) return undefined;
  const server = new LocalPreviews({ binary: caddyBinary, dataDir, env, settings, log, bridge });
  return {
    server,
    projectSlug: (projectId) => previewSlug(projects.get(projectId).slug, bridge?.parentOrigin),
    sandbox: previewSandboxWriter(docker, () => server.rootCertificate()),
  };
}

/** A project's part in the names of its previews. */
export function previewSlug(slug: string, windowOrigin?: string): string {
  // A long name may have been cut at a hyphen, in which no host can end.
  const label = slug.replace(/-+$/, "");
  // Chromium as the window shows no pages under names below the window's own.
  return windowOrigin === `http://${label}.localhost` ? `${label}-project` : label;
}

/** The Caddy that comes with the application, else the first that is installed. */
export function findCaddyBinary(
  env: NodeJS.ProcessEnv,
  resourcesDir: string | null = null,
  exists: (path: string) => boolean = existsSync,
): string | null {
  const installed = [...searchFolders(env["PATH"]), ...INSTALL_FOLDERS];
  const folders = [...(resourcesDir === null ? [] : [join(resourcesDir, "caddy")]), ...installed];
  return folders.map((folder) => join(folder, "caddy")).find(exists) ?? null;
}

import type { AppsConfig } from "../apps-config.ts";
import type { Env } from "./env-layers.ts";

/** One repository of a project, by its folder in the workspace; null for the root. */
export type DeclaredRepo = { dir: string | null; config: AppsConfig };

/** What a preset derives its keys from, or why it cannot run. */
export type PresetInput =
  /** `injected` holds the variables of the preview's address, and `notice` what the person should know of the key. */
  { projectId: string; master: string; injected?: Env; notice?: string } | { refused: string };

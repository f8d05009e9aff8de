import { UnavailableOperation } from "#ipc/envelope.ts";

export type AppsFileFailure = {
  ok: false;
  reason: "missing" | "invalid" | "symlink" | "unreadable" | "too_large";
  path: string | null;
  message: string;
};

/** One repository's apps file, or those of several put together. */
export type AppsFileRead =
  | {
      ok: true;
      path: string;
      config: { apps: readonly { name: string; port: number | null }[]; services: readonly { name: string }[] };
      /** The text of a single file. */
      source?: string;
      /** The repositories whose files can't be used although others' can. */
      problems?: readonly AppsFileFailure[];
    }
  | AppsFileFailure;

/** Which apps file each repository uses. */
export type EnvironmentConfigResolution = {
  configs: readonly {
    /** Null for the folder itself. */
    dir: string | null;
    baseline: AppsFileRead;
    projectAppsYaml: string | null;
    configScope: "project" | "workspace";
  }[];
  read: AppsFileRead;
  fingerprint: string;
};

/** Keeps what projects and their threads' copies run, and finds what holds for each. */
export type EnvironmentConfigStore = {
  /** The project's stored apps files, by repository folder. */
  list(projectId: string): ReadonlyMap<string, string>;
  /** Those that a copy has for itself. */
  overrides(workspaceId: string): ReadonlyMap<string, string>;
  /** `root` is the project's folder, or null when it can't be read. */
  resolve(request: {
    projectId: string;
    workspaceId?: string;
    root: string | null;
    repoDirs: readonly string[] | null;
  }): Promise<EnvironmentConfigResolution>;
  save(projectId: string, workspaceId: string, dir: string | null, text: string): void;
  /** The apps file that lies in a folder. */
  readFolder(root: string, dir: string | null): Promise<AppsFileRead>;
  /** Whether two texts differ in no more than white space at the ends of their lines. */
  isSameDocument(text: string, other: string | null): boolean;
};

export class EnvironmentConfigsUnavailable extends UnavailableOperation {
  constructor() {
    super("Environment configs are not available in Tarnwick yet.");
  }
}

import { join } from "node:path";
import type { Place } from "../records.ts";
import type { FolderGrant } from "./folder-grants.ts";

type DirectoryPlace = Extract<Place, { place: "directory" }>;
type SandboxPlace = Extract<Place, { place: "sandbox" }>;
type CopiedWorkspace = SandboxPlace["workspace"];

type PlacedThread = {
  projectId: string;
  place: Place["place"];
  /** Below the project's folder; empty for the folder itself. */
  startDir: string;
};

/** What is on record about where threads work; reading it checks nothing. */
export type PlaceSources = {
  thread(threadId: string): PlacedThread;
  /** The folder that the person granted for the project. */
  grantPath(projectId: string): string;
  preparedWorkspace(threadId: string): CopiedWorkspace | null;
  /** How far an agent's commands may reach from that folder. */
  shellAccess(projectId: string, root: string): DirectoryPlace["shellAccess"];
};

/** Where a thread works, as it is on record; null for a thread whose copy is not there yet. */
export function recordedPlace(sources: PlaceSources, threadId: string): Place | null {
  const thread = sources.thread(threadId);
  return thread.place === "directory"
    ? directoryPlace(sources, thread, sources.grantPath(thread.projectId))
    : copyPlace(sources, threadId);
}

function directoryPlace(sources: PlaceSources, { projectId, startDir }: PlacedThread, path: string): DirectoryPlace {
  return { place: "directory", path, cwd: join(path, startDir), shellAccess: sources.shellAccess(projectId, path) };
}

function copyPlace(sources: PlaceSources, threadId: string): SandboxPlace | null {
  const workspace = sources.preparedWorkspace(threadId);
  return workspace && { place: "sandbox", workspace };
}

/** The folder on this machine that holds a thread's files. */
export function placeRoot(place: Place): string {
  return place.place === "directory" ? place.path : place.workspace.hostPath;
}

/** The folder on this machine in which the thread's agent begins. */
export function placeFolder(place: Place): string {
  return place.place === "directory" ? place.cwd : place.workspace.hostPath;
}

/** Where an engine works. */
export type PlaceTarget = DirectoryPlace | { place: "sandbox"; container: string };

/** The target of an engine that works in the person's folder. */
export function directoryTarget({ path, cwd, shellAccess }: DirectoryPlace): DirectoryPlace {
  return { place: "directory", path, cwd, shellAccess };
}

export type ThreadPlacesOptions = {
  /** Gives the project's grant, once it is sure that it still means the folder that the person chose. */
  assertGrant(projectId: string): Promise<Pick<FolderGrant, "hostPath">>;
  prepareWorkspace(threadId: string): Promise<CopiedWorkspace>;
  /** Makes sure that there is an image for sandboxes. */
  runImage(): Promise<unknown>;
  /** Makes sure that the container of a copy runs. */
  sandbox: { ensure(workspace: CopiedWorkspace): Promise<{ container: string; endpoint: string }> };
};

/** Finds where threads work and makes it ready for an engine. */
export class ThreadPlaces {
  readonly #sources: PlaceSources;
  readonly #options: ThreadPlacesOptions;

  constructor(sources: PlaceSources, options: ThreadPlacesOptions) {
    this.#sources = sources;
    this.#options = options;
  }

  /** The folder that holds the thread's files, as it is on record; null while there is none. */
  root(threadId: string): string | null {
    const place = recordedPlace(this.#sources, threadId);
    return place && placeRoot(place);
  }

  /** The person's folder with its grant checked, for a thread that works in it; null for any other. */
  async directory(threadId: string): Promise<DirectoryPlace | null> {
    const thread = this.#sources.thread(threadId);
    if (thread.place !== "directory") return null;
    const { hostPath } = await this.#options.assertGrant(thread.projectId);
    return directoryPlace(this.#sources, thread, hostPath);
  }

  /** Where the thread works now; null while its copy was not made. */
  async current(threadId: string): Promise<Place | null> {
    return (await this.directory(threadId)) ?? copyPlace(this.#sources, threadId);
  }

  /** Where the thread works; its copy is made if need be. */
  async ensure(threadId: string): Promise<Place> {
    const place = await this.current(threadId);
    if (place) return place;
    const { id, hostPath } = await this.#options.prepareWorkspace(threadId);
    return { place: "sandbox", workspace: { id, hostPath } };
  }

  /** What an engine is started with there. A copy first gets its container, and the hooks tell of the way to it. */
  async target(
    place: Place,
    { beforeSandbox, afterImage }: { beforeSandbox?: () => unknown; afterImage?: () => unknown } = {},
  ): Promise<{ target: PlaceTarget; endpoint?: string }> {
    if (place.place === "directory") return { target: directoryTarget(place) };
    await beforeSandbox?.();
    await this.#options.runImage();
    await afterImage?.();
    const { container, endpoint } = await this.#options.sandbox.ensure(place.workspace);
    return { target: { place: "sandbox", container }, endpoint };
  }
}

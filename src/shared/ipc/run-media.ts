/** The folder of run media, inside the controller's data directory. */
export const RUN_MEDIA_DIR = "artifacts";
export const RUN_MEDIA_PATH = "/run-media/";
/** The kinds of which main serves the files itself. */
export const RUN_MEDIA_KINDS = ["screenshot", "video", "poster"] as const;
export type RunMediaKind = (typeof RUN_MEDIA_KINDS)[number];

/** Names a file of run media. Its parts are also the folders in which it lies. */
export type RunMediaPath = { threadId: string; runId: string; kind: RunMediaKind; filename: string };

const ID = /^[a-z0-9][a-z0-9_-]{0,127}$/i;
const FILENAME = /^[a-z0-9][a-z0-9_.-]{0,199}$/i;

const TYPES = new Map([
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["png", "image/png"],
  ["gif", "image/gif"],
  ["mp4", "video/mp4"],
  ["webm", "video/webm"],
]);

export function isRunMediaFilename(name: string): boolean {
  return FILENAME.test(name) && !name.includes("..");
}

/** The content type of a file of run media, or null when its extension is none that is served. */
export function runMediaType(filename: string): string | null {
  const [, extension] = /\.([^.]+)$/.exec(filename) ?? [];
  return TYPES.get(extension?.toLowerCase() ?? "") ?? null;
}

/** What a path of the app origin names under `/run-media/`, or null. */
export function parseRunMediaPath(pathname: string): RunMediaPath | null {
  if (!pathname.startsWith(RUN_MEDIA_PATH)) return null;
  let parts: string[];
  try {
    parts = decodeURIComponent(pathname.slice(RUN_MEDIA_PATH.length)).split("/");
  } catch {
    return null;
  }
  const [threadId = "", runId = "", kindName, filename = ""] = parts;
  const kind = RUN_MEDIA_KINDS.find((known) => known === kindName);
  if (parts.length !== 4 || !kind || !ID.test(threadId) || !ID.test(runId)) return null;
  if (!isRunMediaFilename(filename) || !runMediaType(filename)) return null;
  return { threadId, runId, kind, filename };
}

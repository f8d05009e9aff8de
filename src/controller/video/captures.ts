import { extname } from "node:path";
import type { Controller } from "../facade/controller.ts";
import type { openVideoFolder } from "./workspace-video-folder.ts";

/** A long thread has hundreds. */
const MOST_CAPTURES = 40;

/** A picture or recording of the thread's browser, as a file that a video can be cut from. */
export type Capture = { file: string; shows: string | null; seconds?: number };

type Stores = Pick<Controller, "produced" | "runMedia" | "runs">;

/** Puts the thread's newest screenshots and recordings into the folder, and lists them, the oldest first. */
export async function bringCaptures(
  { produced, runMedia, runs }: Stores,
  threadId: string,
  folder: ReturnType<typeof openVideoFolder>,
): Promise<Capture[]> {
  const ids = runs.listAllForThread(threadId).map(({ id }) => id);
  const made = Object.values(produced.forRuns(ids)).flat();
  const shown = made.filter(({ kind, failed }) => !failed && ["screenshot", "video"].includes(kind));
  const newest = shown.toSorted((one, other) => one.createdAt.localeCompare(other.createdAt)).slice(-MOST_CAPTURES);
  const there = new Set(folder.names());
  const captures: Capture[] = [];
  for (const { id, durationMs, segment, summary } of newest) {
    const media = runMedia.get(id)!;
    const name = id + extname(media.storageKey);
    if (!there.has(name)) {
      const bytes = await runMedia.readBytes(media);
      if (!bytes) continue;
      folder.replace([{ path: name, bytes }]);
    }
    captures.push({
      file: `${folder.path}/${name}`,
      shows: summary ?? segment,
      ...(durationMs !== null && { seconds: durationMs / 1_000 }),
    });
  }
  return captures;
}

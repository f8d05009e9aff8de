import type { ForumAttachmentSource } from "./forum-attachments.ts";

type ReadFile = ForumAttachmentSource["file"];

const KEPT_MS = 60_000;

/**
 * Keeps the file that was asked for last. A player asks for a part of its film at each jump, and the controller can only
 * send the whole of it.
 */
export function keepingLast(): (id: string, read: ReadFile) => ReturnType<ReadFile> {
  let kept: { id: string; file: ReturnType<ReadFile> } | null = null;
  let end: ReturnType<typeof setTimeout> | undefined;
  return async (id, read) => {
    clearTimeout(end);
    end = setTimeout(() => (kept = null), KEPT_MS);
    end.unref();
    if (kept?.id !== id) kept = { id, file: read(id) };
    const asked = kept;
    const file = await asked.file;
    // It may only have been the controller that was not there.
    if (!file && kept === asked) kept = null;
    return file;
  };
}

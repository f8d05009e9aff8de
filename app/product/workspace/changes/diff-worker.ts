import type { DiffReply, DiffRequest } from "./differ.ts";
import { diffEntryForChange } from "./model/diff-file-entry.ts";

/** Compares texts beside the page: a reordered file of ten thousand lines takes a while. */
self.onmessage = ({ data: { id, change, contents, ignoreWhitespace } }: MessageEvent<DiffRequest>) => {
  const entry = diffEntryForChange(change, contents, { ignoreWhitespace }) ?? null;
  self.postMessage({ id, entry } satisfies DiffReply);
};

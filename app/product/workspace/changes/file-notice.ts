/*
 * Picks the notice that takes the place of a file's diff, or undefined when the diff can be drawn
 * or is still loading. The order of the checks carries the meaning: a failed read comes first,
 * then what is still loading, then contents that can't be compared, and last the reasons why two
 * texts gave no diff.
 */
import { PhEquals, PhFile, PhFileDashed, PhHourglass, PhWarning } from "@phosphor-icons/vue";
import type { Component } from "vue";
import type { ContentState } from "./change-list.ts";
import type { DiffFileEntry } from "./model/diff-file-entry.ts";

export type FileNotice = { icon: Component; title: string; detail: string };

const NOTICES = {
  "too-large": { icon: PhFile, title: "File too large to preview", detail: "Read it in the terminal." },
  "not-found": {
    icon: PhFileDashed,
    title: "This change is gone",
    detail: "The file changed again since the list loaded. Refresh to see the latest changes.",
  },
  "not-materialized": {
    icon: PhHourglass,
    title: "Workspace not ready",
    detail: "Refresh once the workspace is ready.",
  },
} satisfies Record<string, FileNotice>;

/** What stands in place of a file's diff; undefined where there is one, or where it is on its way. */
export function diffFileNotice(
  { diff, isBinary }: Pick<DiffFileEntry, "diff" | "isBinary">,
  content: ContentState | undefined,
): FileNotice | undefined {
  if (content?.state === "error") {
    return { icon: PhWarning, title: "Could not load this file", detail: content.message };
  }
  if (content?.state !== "done") return undefined;
  const { contents } = content;
  if (contents.kind === "binary" || isBinary) {
    return { icon: PhFile, title: "Binary file", detail: "It has no lines to compare." };
  }
  // The kinds left here index the table directly, so a new kind of contents needs its own entry
  // there.
  if (contents.kind !== "text") return NOTICES[contents.kind];
  if (diff) return undefined;
  const { oldContent, newContent } = contents;
  if (oldContent === newContent) {
    return { icon: PhEquals, title: "No line changes", detail: "Only the file mode or type changed." };
  }
  // The texts differ and yet there is no diff. With text on both sides only white space can be the
  // reason; with null or an empty text on one side, as for a new file without content, the file
  // counts as empty.
  return oldContent && newContent
    ? { icon: PhEquals, title: "No line changes", detail: "Only white space changed." }
    : { icon: PhFile, title: "Empty file", detail: "It has no lines." };
}

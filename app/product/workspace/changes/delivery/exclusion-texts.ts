/*
 * Says in words why changes were left out, with one text for each reason and one line that sums up
 * what a commit skipped. The record is keyed by the whole reason type, so a new reason without a
 * text fails the type check.
 */
import type { ExclusionReason } from "#ipc/workspace.ts";
import { counted } from "../../../shell/base/figure-texts.ts";

/** Why a change stays in the thread's copy. */
export const EXCLUSION_TEXTS: Record<ExclusionReason, string> = {
  "tarn-scaffolding": "Belongs to Tarnwick, not to your project",
  artifacts: "Made for the thread’s own page",
  "dependencies-or-git": "Installed packages or Git’s own files",
  "nested-repository": "In a repository of its own",
  ignored: "Ignored by your project",
  "unportable-name": "Its name has a backslash or another sign that not every system takes",
  symlink: "A link",
  "special-file": "Neither a file nor a folder",
  "folder-symlink": "A link is at this path in your folder",
  "folder-special-file": "Something that is no file is at this path in your folder",
};

/**
 * Five skipped files give three names and then "; and 2 more".
 */
const MOST_NAMED = 3;

/** Names the changes that a commit left out; nothing when it took all. */
export function leftOutText(skipped: readonly { path: string; reason: ExclusionReason }[]): string | undefined {
  // The caller picks its tone by this: undefined keeps the plain message, a text turns it to
  // attention.
  if (skipped.length === 0) return undefined;
  const named = skipped.slice(0, MOST_NAMED).map(({ path, reason }) => `${path} (${EXCLUSION_TEXTS[reason]})`);
  const more = skipped.length > MOST_NAMED ? `; and ${skipped.length - MOST_NAMED} more` : "";
  return `${counted(skipped.length, "file")} not committed: ${named.join("; ")}${more}`;
}

import { join } from "node:path";
import { contentHash } from "../workspace/git/file-content.ts";
import type { CopyEntry } from "./copy-files.ts";
import { statCopy } from "./copy-files.ts";

/** What a path of a thread's copy looked like when it was last committed or seen; null for nothing. */
export type Fingerprint = string | null;

/** By path in the repository. */
export type Fingerprints = Record<string, Fingerprint>;

const SKIPPED = "skip:";

/** No path looks like that, so the next commit looks at it again. */
export const UNKNOWN_FINGERPRINT = "unknown";

export function fileFingerprint(hash: string, mode: number): string {
  return `file:${mode & 0o111 ? "x" : "-"}:${hash}`;
}

/** Whether a commit took a file there, or its removal. */
export function isFileFingerprint(fingerprint: Fingerprint | undefined): boolean {
  return fingerprint === null || (fingerprint?.startsWith("file:") ?? false);
}

/** Whether the path was left out when it was looked at. */
export function isSkippedFingerprint(fingerprint: Fingerprint | undefined): boolean {
  return fingerprint?.startsWith(SKIPPED) ?? false;
}

/** The fingerprint of what was left out, for which no file is read. */
export function skippedFingerprint(entry: CopyEntry): Fingerprint {
  switch (entry.kind) {
    case "absent":
      return null;
    case "link":
      return `link:${entry.target}`;
    case "other":
      return "other";
    case "file":
      return `${SKIPPED}${entry.stat.size}:${entry.stat.mtimeMs}`;
  }
}

/** The same where the branch has nothing at the path either, so that its removal is no change. */
export function leftOutFingerprint(entry: CopyEntry): Fingerprint {
  const fingerprint = skippedFingerprint(entry);
  return fingerprint === null || isSkippedFingerprint(fingerprint) ? fingerprint : `${SKIPPED}${fingerprint}`;
}

/** The fingerprint that a path has now, to be compared with the recorded one. It never fails. */
export async function currentFingerprint(
  copyRoot: string,
  path: string,
  recorded: Fingerprint | undefined,
): Promise<Fingerprint> {
  try {
    const statAt = Date.now();
    const entry = statCopy(copyRoot, path);
    if (isSkippedFingerprint(recorded)) return leftOutFingerprint(entry);
    if (entry.kind !== "file") return skippedFingerprint(entry);
    return fileFingerprint(await contentHash(join(copyRoot, path), entry.stat, statAt), entry.stat.mode);
  } catch {
    // What cannot be read is not what was committed.
    return "other";
  }
}

import type { Checkpoint } from "../records.ts";

const MOST_NAMED = 5;

/** Names what a project's folder has and a copy of it lacks, with the reasons. Null when the copy has all. */
export function leftBehind({
  excludedRoots,
  skipped,
  skippedCount,
}: Pick<Checkpoint, "excludedRoots" | "skipped" | "skippedCount">): string | null {
  const repositories = excludedRoots.map((path) => ({ path, reason: "It is a repository of its own." }));
  const named = [...repositories, ...skipped]
    .slice(0, MOST_NAMED)
    .map(({ path, reason }) => `${path} (${reason.replace(`: ${path}`, "").replace(/\.$/, "")})`);
  if (named.length === 0) return null;
  const others = excludedRoots.length + skippedCount - named.length;
  return `${named.join(", ")}${others > 0 ? ` and ${others} more` : ""}`;
}

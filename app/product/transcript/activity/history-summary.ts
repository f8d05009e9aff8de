import { counted } from "../../shell/base/figure-texts.ts";
import { hasCommandFailed } from "../tools/command-results.ts";
import {
  countedFile,
  countedIn,
  countedToolSummary,
  isNamedFamily,
  toolFamily,
  toolSummaryLine,
} from "../tools/tool-summaries.ts";
import type { ActivityItem } from "./activity-items.ts";
import { isBookkeeping } from "./split-activity.ts";

const CHANGES = new Set(["Edit", "MultiEdit", "Write", "ApplyPatch"]);

/**
 * The work behind a fold, counted: "Read 14 files, ran 5 searches". A call that still runs is told only while there is
 * nothing to count.
 */
export function historySummary(
  items: readonly ActivityItem[],
  isRunning: (item: ActivityItem) => boolean = () => false,
): string {
  const families = new Map<string, number>();
  let failedChanges = 0;
  /** Of those that are counted all the same, by family. */
  const failed = new Map<string, number>();
  const files = new Set<string>();
  let running = "";
  for (const item of items) {
    if (item.kind !== "tool" || isBookkeeping(item)) continue;
    const { call, result } = item.invocation;
    // A sub-agent was sent as soon as it was called.
    if (!result && call.name !== "Task" && isRunning(item)) {
      running = toolSummaryLine(call, true);
      continue;
    }
    const family = toolFamily(call);
    // A file that could not be written is none that was, and so is a page that could not be published.
    if ((CHANGES.has(call.name) || family === "Web artifact") && result?.ok === false) {
      failedChanges++;
      continue;
    }
    const file = countedFile(call);
    if (file && files.has(`${family} ${file}`)) continue;
    if (file) files.add(`${family} ${file}`);
    const hasFailed =
      call.name === "Bash" ? result && hasCommandFailed(result) : call.name === "Task" && result?.ok === false;
    if (hasFailed) failed.set(family, (failed.get(family) ?? 0) + countedIn(call));
    families.set(family, (families.get(family) ?? 0) + countedIn(call));
  }
  const failures = failedChanges > 0 ? [`${counted(failedChanges, "change")} failed`] : [];
  const known = [...families].filter(([family]) => isNamedFamily(family));
  const others = [...families].filter(([family]) => !isNamedFamily(family));
  const [first, ...rest] = known.map(
    ([family, count]) =>
      `${countedToolSummary(family, count)}${failed.has(family) ? ` (${failed.get(family)} failed)` : ""}`,
  );
  if (first === undefined) {
    const steps = others.map(([family, count]) => countedToolSummary(family, count));
    if (steps.length + failures.length > 0) return [...steps, ...failures].join(", ");
    return running || (items.some((item) => item.kind === "part") ? "Thought about it" : "Details");
  }
  const steps = others.reduce((sum, [, count]) => sum + count, 0);
  const more = steps > 0 ? [`took ${counted(steps, "other step")}`] : [];
  return [first, ...rest.map((text) => text[0]!.toLowerCase() + text.slice(1)), ...more, ...failures].join(", ");
}

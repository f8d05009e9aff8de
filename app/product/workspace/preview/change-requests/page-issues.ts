import { consoleLines, hasFailed, networkEntryLine } from "../agent/page-lines.ts";
import type { PreviewTabState } from "../host/tab-state.ts";
import type { PageIssues } from "./selection.ts";

/** What happened earlier has hardly to do with what the person sees. */
const NEAR_MS = 60_000;
const LINES_MAX = 10;
const LINE_MAX = 500;

/** The errors of the page and its failed requests from shortly before the person pointed at something. */
export function pageIssues(
  { consoleEntries, pageErrors, networkEntries }: PreviewTabState,
  capturedAt: number,
): PageIssues {
  const isNear = (at: number) => Math.abs(capturedAt - at) <= NEAR_MS;
  const lines = (all: readonly string[]) =>
    all.slice(-LINES_MAX).map((line) => line.replace(/\s+/g, " ").slice(0, LINE_MAX));
  return {
    console: lines(
      consoleLines(
        consoleEntries.filter(({ level, ts }) => level === "error" && isNear(ts)),
        pageErrors.filter(({ timestamp }) => isNear(timestamp)),
      ),
    ),
    network: lines(
      networkEntries
        .filter((entry) => hasFailed(entry) && isNear(entry.endedAt ?? entry.startedAt))
        .map((entry) => networkEntryLine(entry, false)),
    ),
  };
}

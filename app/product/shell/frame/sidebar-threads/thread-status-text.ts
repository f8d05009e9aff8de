import { boardStateStyle, boardStatusLabel } from "../../base/status/board-state-style.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import type { ThreadOnScreen } from "./thread-on-screen.ts";

/** Where the thread of a row stands, in words. Of one that is open but too old for the list, little is known. */
export function sidebarThreadStatusText(row: ThreadSummary | ThreadOnScreen): string {
  if (row.archivedAt) return "Archived";
  if (!("boardState" in row)) return "Currently open — older than the recent list";
  // It waits for somebody, but asks nothing of the person at this window.
  if (row.boardState === "waiting-on-you" && !row.attention) {
    return `Waiting on ${row.owner?.name || row.owner?.email || "its owner"}`;
  }
  if (row.attention) return boardStatusLabel(row);
  const { label } = boardStateStyle(row.boardState);
  if (!row.source) return label;
  return `${label} · started from ${row.source === "slack" ? "Slack" : "the web app"}`;
}

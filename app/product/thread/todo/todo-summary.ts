import type { TodoItem } from "#shared/events/progress.ts";
import type { TranscriptStatus } from "#shared/events/transcript-state.ts";

/** How an item of an agent's list is drawn. One that was in progress when the run ended will not be finished. */
export type TodoStatus = TodoItem["status"] | "abandoned";

export type TodoSummary = { status: TodoItem["status"]; completed: number; total: number; text: string };

const OVER: readonly TranscriptStatus[] = ["done", "error", "cancelled"];

/** Whether an agent still works on the list of a run that stands so. */
export const isLiveList = (runStatus?: TranscriptStatus): boolean => !runStatus || !OVER.includes(runStatus);

export function shownStatus(status: TodoItem["status"], isLive: boolean): TodoStatus {
  return status === "in_progress" && !isLive ? "abandoned" : status;
}

/** The list in one line: how far it is, and what it is at now, or would be at next. Null for an empty list. */
export function todoSummary(items: readonly TodoItem[]): TodoSummary | null {
  const completed = items.filter(({ status }) => status === "done").length;
  const at = (wanted: TodoItem["status"]) => items.find(({ status }) => status === wanted);
  const current = at("in_progress") ?? at("pending") ?? items.at(-1);
  return current ? { status: current.status, completed, total: items.length, text: current.text } : null;
}

import type { HistoryEntry } from "#lib/agent-engines/history/history-entries.ts";
import { chunkHistoryEntry, transcriptHistoryEntries } from "#lib/agent-engines/history/history-entries.ts";
import { project } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { AttachmentFile } from "../attachments.ts";
import type { Database } from "../database.ts";

/** Everything that is stored of a run's events, in their order. */
export function readEvents({ sqlite }: Database, runId: string): TarnEvent[] {
  return sqlite
    .prepare("SELECT event_json AS json FROM run_events WHERE run_id = ? ORDER BY seq")
    .all(runId)
    .map(({ json }) => JSON.parse(json as string));
}

/** The entries of a run's prompt, answers and calls. */
export function transcriptEntries(database: Database, runId: string, prompt: string): HistoryEntry[] {
  const events = readEvents(database, runId);
  const done = events.findLast((event) => event.kind === "done");
  return transcriptHistoryEntries(
    prompt,
    events.length > 0 ? project(events) : undefined,
    done?.data.result.finalMessage,
  );
}

/** The entry of a prompt's file: its text, or where its contents are to be had. */
export function attachmentEntries({ id, filename, mediaType, url }: AttachmentFile): HistoryEntry[] {
  const text = isSearchable(mediaType)
    ? textOf(url)
    : "Use view_attachment or the original thread attachment for this binary file.";
  return chunkHistoryEntry(`attachment:${id}`, "user", `Attachment: ${filename} (${mediaType})\n${text}`);
}

function isSearchable(mediaType: string): boolean {
  return /^(text\/|application\/(json|xml)\b)/i.test(mediaType);
}

function textOf(url: string): string {
  const comma = url.indexOf(",");
  const content = url.slice(comma + 1);
  if (/;base64$/i.test(url.slice(0, comma))) return Buffer.from(content, "base64").toString("utf8");
  try {
    return decodeURIComponent(content);
  } catch {
    return content; // a lone "%" is text like any other
  }
}

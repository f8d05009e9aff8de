import { cutText } from "#shared/cut-text.ts";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { decodeDataUrlText, type ModelAttachment } from "./attachment-text.ts";
import { historyEntryKey } from "./tool-replay.ts";

export type HistoryRole = "user" | "assistant" | "tool" | "note";
/** A piece of a run, as the thread's history keeps it for search and for later reading. */
export type HistoryEntry = { key: string; role: HistoryRole; text: string };

const ENTRY_CHARS = 32_000;
const SEARCHABLE_MEDIA_TYPES = /^(text\/|application\/(json|xml)\b|image\/svg\+xml\b)/i;
const MEDIA_FIELDS = ["screenshotJpegB64", "recordingB64", "takeSheetJpegB64"];
/** They hold media only when they are long. */
const MAYBE_MEDIA_FIELDS = ["data", "image"];
const MAYBE_MEDIA_CHARS = 10_000;
const BASE64 = /^[A-Za-z0-9+/=]+$/;
const DATA_URL = /data:[\w.+-]+\/[\w.+-]+(?:;[\w=.+-]+)*;base64,[A-Za-z0-9+/=]+/g;

/** Cuts a run into entries: its prompt, its answers, its calls and what was added to it. */
export function transcriptHistoryEntries(
  prompt: string,
  state: TranscriptState | undefined,
  final: string | undefined,
): HistoryEntry[] {
  const entries = chunkHistoryEntry("prompt", "user", prompt);
  for (const part of state?.parts ?? []) {
    if (part.type === "text") entries.push(...chunkHistoryEntry(`text:${part.id}`, "assistant", part.text));
    if (part.type === "question-answered")
      entries.push(
        ...chunkHistoryEntry(`answer:${part.id}`, "user", `Question: ${part.prompt}\nAnswer: ${part.answer}`),
      );
  }
  for (const { call, result } of state?.tools.values() ?? []) {
    if (call.parentCallId) continue;
    const text = `${call.originalName || call.name}\nArguments: ${historyText(call.args)}\nResult: ${historyText(result ?? undefined)}`;
    entries.push(...chunkHistoryEntry(`tool:${call.id}`, "tool", text));
  }
  for (const { runId, text } of state?.injectedPrompts ?? [])
    entries.push(...chunkHistoryEntry(`user:${runId}`, "user", text));
  if (final) entries.push(...chunkHistoryEntry("final", "assistant", final));
  return entries;
}

/** The entry of a prompt's file: its text, or where its contents are to be had. */
export function attachmentHistoryEntries(attachment: ModelAttachment & { id: string }): HistoryEntry[] {
  const { id, filename, mediaType, url } = attachment;
  const text = SEARCHABLE_MEDIA_TYPES.test(mediaType)
    ? (decodeDataUrlText(url) ?? "")
    : "Use view_attachment or the original thread attachment for this binary file.";
  return chunkHistoryEntry(`attachment:${id}`, "user", `Attachment: ${filename} (${mediaType})\n${text}`);
}

/** An entry of any length in pieces that can be stored and read one by one. */
export function chunkHistoryEntry(key: string, role: HistoryRole, text: string): HistoryEntry[] {
  const entries: HistoryEntry[] = [];
  for (let rest = text; rest; ) {
    const piece = cutText(rest, ENTRY_CHARS);
    entries.push({ key: historyEntryKey(key, entries.length), role, text: piece });
    rest = rest.slice(piece.length);
  }
  return entries;
}

/** Any value as text that can be searched, without the media in it. */
export function historyText(value: unknown, field?: string): string {
  if (typeof value === "string")
    return isMedia(value, field)
      ? "[media in original transcript]"
      : value.replace(DATA_URL, "[image/file in original transcript]");
  if (Array.isArray(value)) return value.map((item, index) => `[${index}] ${historyText(item)}`).join("\n");
  if (value !== null && typeof value === "object")
    return Object.entries(value)
      .map(([name, item]) => `${name}: ${historyText(item, name)}`)
      .join("\n");
  return value === undefined ? "" : String(value);
}

function isMedia(text: string, field = ""): boolean {
  if (MEDIA_FIELDS.includes(field)) return true;
  return MAYBE_MEDIA_FIELDS.includes(field) && text.length > MAYBE_MEDIA_CHARS && BASE64.test(text);
}

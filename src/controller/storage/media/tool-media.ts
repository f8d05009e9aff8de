/*
 * Moves base64 media out of a browser tool's result into stored files and puts addresses in their
 * place. `withStoredMedia` splits the media from the rest of the result and gives each to its own
 * function, which picks a file name and meta and calls back into one shared `store`. That callback
 * turns a failure into null, and each function then decides what the event says instead. The meta
 * is drawn from the same result: what was asserted, and for a picture also why its capture failed.
 */
import { recordingName, screenshotName } from "#lib/capture/media-names.ts";
import type { Log } from "#lib/log.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { MediaMeta, NewRunMedia, RunMedia } from "./run-media.ts";

/** The largest picture that stays in the event when it can't be stored. */
const INLINE_SCREENSHOT_MAX_BYTES = 512 * 1_024;
const MAX_FAILURE = 300;

type ToolResult = Record<string, unknown>;
type Step = { kind?: string; ok?: boolean; error?: string; detail?: string };
type Owner = { threadId: string; id: string };

/**
 * Takes the pictures and recordings out of what a browser tool tells, before that is stored, and leaves their addresses
 * there. One that can't be kept costs the event nothing else.
 */
export async function withStoredMedia(
  event: TarnEvent,
  run: Owner,
  { media, log }: { media: RunMedia; log: Log },
): Promise<TarnEvent> {
  // Other events, and results without media, come back as the same object.
  if (event.kind !== "tool.result" && event.kind !== "tool.media") return event;
  const { result } = event.data as { result?: unknown };
  if (!holdsMedia(result)) return event;
  // Both fields leave the result here, even when their value is no text, so the raw base64 doesn't
  // stay under its old name.
  const { screenshotJpegB64, recordingB64, ...rest } = result;
  // Catching here, for each file, lets a recording be stored when the picture fails, and the other
  // way round.
  const store = async (file: Omit<NewRunMedia, "threadId" | "runId">) => {
    try {
      return (await media.storeRunMedia({ threadId: run.threadId, runId: run.id, ...file })).url;
    } catch (error) {
      log(`Could not store a browser capture's media for run ${run.id}.`, error);
      return null;
    }
  };
  const call = { result: rest, callId: event.data.id };
  // The new fields come last, so they win over any of the same name that the tool told. Where
  // there is no text to store, `false` is spread and adds nothing.
  const told = {
    ...rest,
    ...(typeof screenshotJpegB64 === "string" && (await storedScreenshot(screenshotJpegB64, call, store))),
    ...(typeof recordingB64 === "string" && (await storedRecording(recordingB64, call, store))),
  };
  return { ...event, data: { ...event.data, result: told } } as TarnEvent;
}

type Call = { result: ToolResult; callId: string };
type Store = (file: Omit<NewRunMedia, "threadId" | "runId">) => Promise<string | null>;

async function storedScreenshot(base64: string, { result, callId }: Call, store: Store): Promise<ToolResult> {
  const bytes = Buffer.from(base64, "base64");
  // The result may name its own attempt; otherwise the call names the picture.
  const attempt = textOf(result["screenshotAttemptId"]) ?? callId;
  const filename = screenshotName(attempt, bytes);
  const url = await store({ kind: "screenshot", filename, bytes: () => bytes, meta: screenshotMeta(result) });
  if (url) return { screenshotUrl: url };
  // The limit is on the decoded bytes. As base64 a picture of exactly 524,288 bytes takes 699,052
  // characters in the event.
  return bytes.length <= INLINE_SCREENSHOT_MAX_BYTES
    ? { screenshotUrl: `data:image/jpeg;base64,${base64}` }
    : { screenshotUnavailable: true };
}

async function storedRecording(base64: string, { result, callId }: Call, store: Store): Promise<ToolResult> {
  const bytes = Buffer.from(base64, "base64");
  // Anything but "webm" is taken as mp4.
  const format = result["recordingFormat"] === "webm" ? "webm" : "mp4";
  const key = textOf(result["recordingKey"]);
  // With a key the file is replaced, so a growing recording keeps its address. Without one a file
  // already there under the name stays, and only its meta is renewed.
  const url = await store({
    kind: "video",
    filename: recordingName({ callId, key, format, size: bytes.length }),
    bytes: () => bytes,
    overwrite: key !== undefined,
    meta: filled({
      source: "browser_tool",
      segment: result["segment"],
      summary: result["summary"],
      checks: checksOf(result),
      durationMs: result["recordingDurationMs"],
      posterUrl: result["recordingPosterUrl"],
    }),
  });
  return url ? { recordingUrl: url } : { recordingUnavailable: true };
}

/** What the picture shows, or why it shows something else. A summary would then claim what is not there. */
function screenshotMeta(result: ToolResult): MediaMeta {
  const failure = captureFailure(result);
  return filled({
    source: "browser_tool",
    segment: result["segment"],
    checks: checksOf(result),
    ...(failure ? { outcome: "failed", error: failure } : { summary: result["summary"] }),
  });
}

/**
 * Only an explicit `ok: false` is a failure; a result that doesn't say passes as good. The first
 * failed step gives the reason, then the note, then a fixed text. Only the first line is kept, up
 * to 300 characters: "timeout\nlog" on a click becomes "click: timeout".
 */
function captureFailure(result: ToolResult): string | null {
  if (result["ok"] !== false) return null;
  const failed = stepsOf(result).find(({ ok }) => ok === false);
  const reason = failed?.error ? `${failed.kind}: ${failed.error}` : (textOf(result["note"]) ?? "capture failed");
  return reason.split("\n", 1)[0]!.slice(0, MAX_FAILURE);
}

/**
 * The outcome is passed on as it is, so failed assertions are listed too. One without a detail is
 * skipped, as it would have no label.
 */
function checksOf(result: ToolResult): object[] {
  return stepsOf(result).flatMap(({ kind, ok, detail }) =>
    (kind === "assert" || kind === "assert_state") && detail ? [{ ok, label: detail }] : [],
  );
}

/**
 * Anything but a list counts as no steps.
 */
const stepsOf = ({ steps }: ToolResult): Step[] => (Array.isArray(steps) ? steps : []);

/**
 * It is enough that the field is there; whether it holds text is checked before storing.
 */
function holdsMedia(result: unknown): result is ToolResult {
  return typeof result === "object" && result !== null && ("screenshotJpegB64" in result || "recordingB64" in result);
}

/**
 * Leaves out undefined, empty texts and empty lists, so a capture without assertions has no
 * `checks` at all. Zero, false and null stay.
 */
function filled(meta: MediaMeta): MediaMeta {
  const isFilled = (value: unknown) => value !== undefined && value !== "" && !(Array.isArray(value) && !value.length);
  return Object.fromEntries(Object.entries(meta).filter(([, value]) => isFilled(value)));
}

const textOf = (value: unknown) => (typeof value === "string" && value ? value : undefined);

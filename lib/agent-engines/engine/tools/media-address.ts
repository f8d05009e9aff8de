/*
 * Turns the base64 media of one tool call into files, gives each to the channel to keep and
 * answers with one bracketed line for each file. A file that cannot be kept gets a line with the
 * reason, so the others still get their addresses.
 */
import { recordingName, screenshotName } from "#lib/capture/media-names.ts";
import type { ToolMedia } from "#shared/events/tools.ts";
import type { ControllerChannel, MediaFile } from "../controller-channel.ts";
import type { ToolUse } from "../tool.ts";

/**
 * Says at which addresses the thread keeps what a call made, as pages and messages name it. The transcript gets it in the
 * call's events.
 */
export async function mediaAddresses(
  media: ToolMedia,
  { id, signal }: ToolUse,
  channel: ControllerChannel | null,
): Promise<string[]> {
  if (!channel) return [];
  return Promise.all(
    filesOf(media, id).map(async (file) => {
      const what = file.kind === "video" ? "Recording" : "Picture";
      try {
        return `[${what}: ${await channel.keepMedia(file, { signal })}]`;
      } catch (error) {
        // After an abort the whole call must fail, so the abort is thrown here and does not end up
        // as the reason for a missing address.
        signal.throwIfAborted();
        return `[${what} without an address: ${(error as Error).message}]`;
      }
    }),
  );
}

function filesOf(media: ToolMedia, callId: string): MediaFile[] {
  const files: MediaFile[] = [];
  const picture = media["screenshotJpegB64"];
  if (typeof picture === "string") {
    const bytes = Buffer.from(picture, "base64");
    const filename = screenshotName(String(media["screenshotAttemptId"] ?? callId), bytes);
    files.push({ kind: "screenshot", filename, type: "image/jpeg", overwrite: false, bytes });
  }
  if (media.recordingB64) {
    const bytes = Buffer.from(media.recordingB64, "base64");
    const format = media.recordingFormat === "webm" ? "webm" : "mp4";
    const key = media.recordingKey;
    const filename = recordingName({ callId, key, format, size: bytes.length });
    // Only a recording that came with a key may replace what is kept under its name. Pictures
    // never do.
    files.push({ kind: "video", filename, type: `video/${format}`, overwrite: key !== undefined, bytes });
  }
  return files;
}

import { createHash } from "node:crypto";

const MAX_KEY = 32;
const MAX_CALL_ID = 48;

/** The same picture of the same call is one file, by whichever way it comes, and however often. */
export const screenshotName = (attempt: string, bytes: Buffer): string =>
  `shot-${seedOf(attempt)}-${seedOf(bytes)}-${bytes.length}.jpg`;

type NamedRecording = {
  callId: string;
  /** Recordings with the same key take each other's place. */
  key: string | undefined;
  format: "webm" | "mp4";
  size: number;
};

export function recordingName({ callId, key, format, size }: NamedRecording): string {
  const name = key ? nameOf(key) : `recording-${plain(callId, MAX_CALL_ID)}-${size}`;
  return `${name}.${format}`;
}

/** The same for the same key only: another one's recording would take the place of this one. */
function nameOf(key: string): string {
  const name = plain(key, MAX_KEY);
  return name === key ? name : `${name.slice(0, MAX_KEY / 2 - 1) || "recording"}-${seedOf(key)}`;
}

const plain = (text: string, length: number) => text.replace(/[^\w-]|^[_-]+/g, "").slice(0, length);
const seedOf = (content: string | Buffer) => createHash("sha256").update(content).digest("hex").slice(0, 16);

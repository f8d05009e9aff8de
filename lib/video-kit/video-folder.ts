import { shortDigest } from "./digest.ts";

/** A file of a video, by its path in the video's folder. */
export type VideoFile = { path: string; bytes: Uint8Array };

/** The folder in a thread's workspace that holds what one video is made of. */
export type VideoFolder = {
  /** As the agent names it. */
  path: string;
  /** Puts the files there and removes the entries that are stale with them. When it fails, the old ones are still there. */
  replace(files: readonly VideoFile[], stale?: RegExp): void;
};

/** Opens the folder before anything is bought for it; null when the thread has no workspace here. */
export type OpenVideoFolder = (name: string) => VideoFolder | null;

export type Refusal = { ok: false; message: string };
export const refusal = (message: string): Refusal => ({ ok: false, message });

export const noWorkspace = (tool: string) =>
  refusal(`The sandbox is not running. Start it (SandboxStart), then call ${tool} again.`);

const NAME_MAX = 48;

/** The folder's name for what an agent calls its video. Names in other scripts stay apart by their digests. */
export function videoFolderName(name: string | null = ""): string {
  const given = (name ?? "").trim().normalize().toLowerCase();
  const slug = given.replace(/[^a-z0-9]+/g, "-").replace(/^-|-$/g, "");
  if (slug) return slug.slice(0, NAME_MAX);
  return /[\p{L}\p{N}]/u.test(given) ? `video-${shortDigest(given)}` : "video";
}

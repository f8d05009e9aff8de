/*
 * Buys an instrumental track to lie under a voiceover and puts it in the video's folder as
 * music.mp3. scoreVideoWith finds the folder, has generateMusic ask the service and book the
 * purchase, then writes the file. Expected failures come back as a Refusal, not as an exception.
 * The path, the price, costOf and the ports type are exported because song.ts buys its music
 * through them as well.
 */
import type { AskElevenLabs, ElevenLabsAnswer } from "#lib/capture/narration/elevenlabs.ts";
import { ELEVENLABS } from "#lib/capture/narration/elevenlabs.ts";
import type { Log } from "#lib/log.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { shortDigest } from "./digest.ts";
import type { OpenVideoFolder, Refusal } from "./video-folder.ts";
import { noWorkspace, refusal, videoFolderName } from "./video-folder.ts";

export const MUSIC_PATH = "/v1/music?output_format=mp3_48000_192";
export const MUSIC_USD_PER_MINUTE = 0.15;

const MODEL = "music_v1";
const MAX_DIRECTION_CHARS = 300;
const TIMEOUT_MS = 5 * 60_000;
const DETAIL_MAX = 300;
const NARRATION_ID_MAX = 64;

/** What was bought, for the run's usage. */
export type AudioPurchase = {
  /**
   * Identifies the purchase in the usage records; music and songs use it too, not narrations
   * alone.
   */
  narrationId: string;
  /**
   * Set for composed music. The change of a song's voice is booked without it.
   */
  kind?: "music";
  provider: string;
  model: string;
  audioMs: number;
  cost: number;
};

export type MusicPorts = { ask: AskElevenLabs; recordUsage(purchase: AudioPurchase): void; log: Log };

/**
 * 30 seconds at 0.15 a minute cost 0.075.
 */
export const costOf = (ms: number, usdPerMinute: number) => (ms / 60_000) * usdPerMinute;

/** Composes music to go below a voice. */
export async function scoreVideoWith(
  { description, seconds, name }: { description: string; seconds: number; name?: string | null | undefined },
  ports: MusicPorts & { openFolder: OpenVideoFolder },
): Promise<{ ok: true; path: string; seconds: number } | Refusal> {
  // The folder is opened before anything is bought, so that no music is paid for without a place
  // to put it.
  const folder = ports.openFolder(videoFolderName(name));
  if (!folder) return noWorkspace("video_music");
  const durationMs = Math.round(seconds * 1_000);
  const narrationId = `video-kit:${folder.path}`;
  const music = await generateMusic({ durationMs, direction: description, narrationId }, ports);
  if (!music.ok) return music;
  // No pattern of earlier files is passed here, unlike for a narration or a song, which this music
  // may accompany.
  folder.replace([{ path: "music.mp3", bytes: music.mp3 }]);
  return { ok: true, path: `${folder.path}/music.mp3`, seconds };
}

type MusicRequest = { durationMs: number; direction: string; narrationId: string };

async function generateMusic(
  { durationMs, direction, narrationId }: MusicRequest,
  { ask, log, recordUsage }: MusicPorts,
): Promise<{ ok: true; mp3: Buffer } | Refusal> {
  // Line breaks and runs of spaces become one space before the cut at 300 characters, so blanks do
  // not use up the limit. A description of blanks alone ends as empty and is refused before the
  // request.
  const wanted = direction.replace(/\s+/g, " ").trim().slice(0, MAX_DIRECTION_CHARS);
  if (!wanted) return refusal("music needs a description");
  // The prompt names whole seconds, while music_length_ms keeps the exact length: 12,400 ms read
  // "12-second".
  const length = Math.round(durationMs / 1_000);
  const body = {
    prompt: `${wanted}. Instrumental background bed for a ${length}-second video with a voiceover: no vocals, leave space in the midrange for speech, no long silences, and a clean resolved ending on the final second.`,
    music_length_ms: durationMs,
    model_id: MODEL,
    force_instrumental: true,
  };
  let answer: ElevenLabsAnswer;
  try {
    answer = await ask(MUSIC_PATH, body, timeLimit(TIMEOUT_MS));
  } catch (error) {
    return refusal(`music request failed: ${error instanceof Error ? error.message : error}`);
  }
  const { body: mp3, ok, status } = answer;
  if (!ok) {
    // On a failed answer the body holds the service's message instead of audio. It is cut, since
    // it goes to both the log and the agent.
    const detail = mp3.toString().slice(0, DETAIL_MAX);
    log("music generation failed", detail);
    return refusal(`music generation failed (${status}): ${detail}`);
  }
  if (mp3.length === 0) return refusal("music generation returned no audio");
  // Booked once there is audio, and before the caller writes the file. The id is at most 83
  // characters: 64 of the given id, ":music:" and a digest of 12. As the digest covers length and
  // description, the same request for the same folder gets the same id.
  recordUsage({
    narrationId: `${narrationId.slice(0, NARRATION_ID_MAX)}:music:${shortDigest(`${durationMs}::${wanted}`)}`,
    kind: "music",
    provider: ELEVENLABS,
    model: MODEL,
    audioMs: durationMs,
    cost: costOf(durationMs, MUSIC_USD_PER_MINUTE),
  });
  return { ok: true, mp3 };
}

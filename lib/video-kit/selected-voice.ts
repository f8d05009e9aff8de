/*
 * Takes a finished song apart and has its vocal sung again by a chosen narration voice. The song
 * goes out for stem separation, the answer is unpacked as a zip archive, and the stem that looks
 * like the vocal goes to the voice changer. The result holds the new vocal, the original one and
 * the remaining stems, not mixed together. Failures are thrown, and sing in song.ts catches them
 * and keeps the song as composed.
 */
import { buffer } from "node:stream/consumers";
import { type Entry, fromBufferPromise } from "yauzl";
import type { AskElevenLabs, ElevenLabsAnswer } from "#lib/capture/narration/elevenlabs.ts";
import { VOICES } from "#lib/capture/narration/elevenlabs.ts";
import type { NarrationVoice } from "#shared/product/narration.ts";

/**
 * Exported because sing books the purchase under this model.
 */
export const VOICE_CHANGE_MODEL = "eleven_multilingual_sts_v2";

const MP3 = "output_format=mp3_44100_128";
/**
 * Finds the vocal by its file name in any case: "Vocals.mp3" matches, "drums.mp3" does not.
 */
const VOCAL = /vocal|voice|sing/i;
const DETAIL_MAX = 200;
const MAX_STEMS = 20;
/** The stems of the longest song take a good half of this. */
const MAX_STEMS_BYTES = 512 * 1_024 * 1_024;

export type SungStems = { voice: Buffer; original: Buffer; backing: Buffer[] };
type Stem = { name: string; bytes: Buffer };

/** Separates the singing from a song, and has one of the narration's voices sing it. */
export async function inSelectedVoice(
  song: Buffer,
  { ask, voice, signal }: { ask: AskElevenLabs; voice: NarrationVoice; signal: AbortSignal },
): Promise<SungStems> {
  // Imported at the call, so undici is not loaded until a song's voice is to be changed.
  const { FormData } = await import("undici");
  const separation = new FormData();
  separation.append("file", mp3(song), "song.mp3");
  // The same signal serves both requests, so its time limit covers the separation and the voice
  // change together.
  const separated = await ask(`/v1/music/stem-separation?${MP3}`, separation, signal);
  const stems = await unpack(audioOf(separated, "separating the vocal"));
  const vocal = stems.find(({ name }) => VOCAL.test(name));
  if (!vocal) {
    const names = stems.map(({ name }) => name).join(", ");
    // The names of the stems found go into the error, since it is the name that failed to match.
    throw new Error(`no vocal stem among ${names.slice(0, DETAIL_MAX) || "nothing"}`);
  }

  const change = new FormData();
  change.append("audio", mp3(vocal.bytes), "vocals.mp3");
  change.append("model_id", VOICE_CHANGE_MODEL);
  const path = `/v1/voice-changer/${encodeURIComponent(VOICES[voice])}?${MP3}`;
  const sung = audioOf(await ask(path, change, signal), "converting the vocal");
  if (sung.length === 0) throw new Error("converting the vocal returned no audio");
  // Compares the object, not the name, so just the converted stem is left out of the backing.
  const backing = stems.filter((stem) => stem !== vocal).map(({ bytes }) => bytes);
  return { voice: sung, original: vocal.bytes, backing };
}

/**
 * new Uint8Array copies the bytes, so the Blob does not share memory with the Buffer.
 */
const mp3 = (bytes: Buffer) => new Blob([new Uint8Array(bytes)], { type: "audio/mpeg" });

function audioOf({ body, ok, status }: ElevenLabsAnswer, step: string): Buffer {
  if (ok) return body;
  throw new Error(`${step} failed (${status}: ${body.toString().slice(0, DETAIL_MAX)})`);
}

/**
 * Collects the entries first and reads their contents afterwards, so that the limits are checked
 * before anything is decompressed. Folders and empty entries are skipped and do not count towards
 * the number of stems.
 */
async function unpack(archive: Buffer): Promise<Stem[]> {
  const zip = await fromBufferPromise(archive);
  const entries: Entry[] = [];
  for await (const entry of zip.eachEntry())
    if (!entry.fileName.endsWith("/") && entry.uncompressedSize > 0) entries.push(entry);
  // The streams break off when more comes than the entries claim.
  const size = entries.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0);
  // Exactly 512 MiB or 20 stems still pass.
  if (size > MAX_STEMS_BYTES || entries.length > MAX_STEMS) throw new Error("the separated song is too large");
  const stems: Stem[] = [];
  // Read one after another, in the order of the archive, which later numbers the backing files.
  for (const entry of entries)
    stems.push({ name: entry.fileName, bytes: await buffer(await zip.openReadStreamPromise(entry)) });
  return stems;
}

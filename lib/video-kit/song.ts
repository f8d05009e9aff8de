/*
 * Makes a song whose sections follow a video's timeline, and leaves it in the video's folder with
 * a narration.json of its scenes. The request is checked before access is asked for and the folder
 * opened, and both come before the first purchase. compose then tries the music models in turn,
 * and sing may have the vocal redone in the thread's voice. A failed composition ends in a
 * Refusal, but a failed change of voice does not: the song is kept and the answer says who sings.
 */
import type { AskElevenLabs, ElevenLabsAnswer } from "#lib/capture/narration/elevenlabs.ts";
import { ELEVENLABS } from "#lib/capture/narration/elevenlabs.ts";
import type { NarrationVoice } from "#shared/product/narration.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { shortDigest } from "./digest.ts";
import type { MusicPorts } from "./music.ts";
import { costOf, MUSIC_PATH, MUSIC_USD_PER_MINUTE } from "./music.ts";
import type { SungStems } from "./selected-voice.ts";
import { inSelectedVoice, VOICE_CHANGE_MODEL } from "./selected-voice.ts";
import type { OpenVideoFolder, Refusal, VideoFile } from "./video-folder.ts";
import { noWorkspace, refusal, videoFolderName } from "./video-folder.ts";

const MAX_STYLES = 12;
const MAX_LINES = 30;
const MAX_LINE_CHARS = 200;
/**
 * The limit for a whole section: 8 seconds hold 28 words, and 29 are refused as 3.625 a second.
 */
const MAX_WORDS_PER_SECOND = 3.5;
const VOICE_CHANGE_USD_PER_MINUTE = 0.1375;
const TIMEOUT_MS = 6 * 60_000;
const DETAIL_MAX = 400;
/** What an earlier narration, music or song left. */
const EARLIER_TAKE = /^(?:scene-.*\.wav|music\.mp3|stems)$/;

export type SongSection = { words: string; seconds: number };
/**
 * A section after cleaning. Empty lines stand for a part without words, which still takes up its
 * time.
 */
type Section = { lines: string[]; ms: number };
type SongScene = { scene: number; text: string; ms: number; at: number };
/**
 * voice is text for the agent: the selected voice's label, or a phrase saying who sings instead
 * and why.
 */
type Song = { ok: true; dir: string; song: string; totalMs: number; scenes: SongScene[]; voice: string };

type SongRequest = {
  style: string;
  sections: readonly SongSection[];
  name?: string | null | undefined;
  /** The music model's performers sing, not the thread's voice. */
  ownVoices?: boolean | null | undefined;
};
type SongAccess = { ok: true; ask: AskElevenLabs; voice: NarrationVoice; label: string };
type SongPorts = Omit<MusicPorts, "ask"> & { access(): Promise<SongAccess | Refusal>; openFolder: OpenVideoFolder };

/** Composes a song to a timeline and, where it has words, has the thread's voice sing them. */
export async function performSongWith(request: SongRequest, ports: SongPorts): Promise<Song | Refusal> {
  const { name, ownVoices } = request;
  const styles = styleList(request.style);
  if (styles.length === 0) return refusal("Describe the style: genre, vocal delivery, instruments, tempo, mood.");
  // The timeline, the limits and the prices below are computed from these rounded milliseconds,
  // not from the length of the audio received.
  const sections = request.sections.map(({ words, seconds }) => ({
    lines: linesOf(words),
    ms: Math.round(seconds * 1_000),
  }));
  const fault = faultOf(sections);
  if (fault) return refusal(fault);
  const access = await ports.access();
  if (!access.ok) return access;
  const folder = ports.openFolder(videoFolderName(name));
  if (!folder) return noWorkspace("video_song");

  const composed = await compose(styles, sections, { ...ports, ask: access.ask });
  if (!composed.ok) return composed;
  // access here replaces the port's function of that name with the access already granted, so sing
  // does not ask again.
  const { singer, stems } = await sing(composed, { ...ports, access, sections, ownVoices });
  const scenes = songScenes(sections);
  const totalMs = totalOf(sections);
  // Written in one call after the last purchase. The pattern covers files that this take may not
  // write itself, such as the stems when the music model's own performers sing.
  folder.replace(takeOf({ mp3: composed.mp3, stems, scenes, totalMs }), EARLIER_TAKE);
  return { ok: true, dir: folder.path, song: `${folder.path}/song.mp3`, totalMs, scenes, voice: singer };
}

/**
 * "lo-fi, warm; 90 bpm" gives three styles. Those after the twelfth are dropped without a refusal.
 */
const styleList = (style: string) =>
  style
    .split(/[,;\r\n]+/)
    .map((entry) => entry.trim())
    .filter(Boolean)
    .slice(0, MAX_STYLES);

/**
 * Line breaks are kept as lines to sing; blank lines vanish, and a carriage return at a line's end
 * is trimmed with the spaces.
 */
const linesOf = (words: string) =>
  words
    .split("\n")
    .map((line) => line.replace(/\s+/g, " ").trim())
    .filter(Boolean);

const totalOf = (sections: readonly Section[]) => sections.reduce((sum, { ms }) => sum + ms, 0);

/**
 * Gives the text of the first kind of fault found, or null. Sections that are too long are looked
 * for first and one is named, while crowded ones are named together, so that they can be corrected
 * in one go.
 */
function faultOf(sections: readonly Section[]): string | null {
  const long = sections.findIndex(
    ({ lines }) => lines.length > MAX_LINES || lines.some((line) => line.length > MAX_LINE_CHARS),
  );
  if (long >= 0)
    return `Section ${long + 1}: at most ${MAX_LINES} lines of ${MAX_LINE_CHARS} characters each. Break long lines where the performer would.`;
  const crowded = sections.flatMap(({ lines, ms }, index) => {
    // linesOf left single spaces, so splitting at a space counts words. Without lines the split
    // yields one empty text, which the filter removes to give 0.
    const words = lines.join(" ").split(" ").filter(Boolean).length;
    // Words in a section of 0 ms give Infinity and are refused; no words in 0 ms give NaN, which
    // is not greater, and pass.
    return words / (ms / 1_000) > MAX_WORDS_PER_SECOND ? [index + 1] : [];
  });
  if (crowded.length === 0) return null;
  return `Nothing was generated. Section ${crowded.join(", ")} has more words than its seconds hold (a performer fits about ${MAX_WORDS_PER_SECOND} words a second, and leaves lines out rather than rush). Give it more seconds or fewer words, then call video_song again.`;
}

/**
 * Sections follow one another without a gap, unlike the scenes of a narration: 8,000 and 12,000 ms
 * start at 0 and 8,000.
 */
function songScenes(sections: readonly Section[]): SongScene[] {
  let at = 0;
  return sections.map(({ lines, ms }, index) => {
    // A slash marks the line breaks within the one text. A section without words has an empty
    // text.
    const scene = { scene: index + 1, text: lines.join(" / "), ms, at };
    at += ms;
    return scene;
  });
}

/** The same song for each model, in the order in which they are asked. */
function requestsFor(styles: string[], sections: readonly Section[]) {
  // Vocals are ruled out when no section has words. A single section with words lifts that for the
  // whole song, its wordless parts included.
  const avoid = sections.some(({ lines }) => lines.length > 0) ? [] : ["vocals"];
  // The two models take differently shaped plans with the same lines, lengths and styles. Keep
  // them in step: a change to one body alone would make the fallback a different song.
  return [
    {
      model_id: "music_v2_5",
      composition_plan: {
        chunks: sections.map(({ lines, ms }, index) => ({
          text: [`[Part ${index + 1}]`, ...lines].join("\n"),
          duration_ms: ms,
          positive_styles: styles,
          ...(avoid.length > 0 && { negative_styles: avoid }),
        })),
      },
    },
    {
      model_id: "music_v1",
      respect_sections_durations: true,
      composition_plan: {
        positive_global_styles: styles,
        negative_global_styles: avoid,
        sections: sections.map(({ lines, ms }, index) => ({
          section_name: `Part ${index + 1}`,
          positive_local_styles: [],
          negative_local_styles: [],
          duration_ms: ms,
          lines,
        })),
      },
    },
  ];
}

/**
 * The digest stands for the request that succeeded; sing uses it again to book the voice change of
 * the same song.
 */
type Composed = { ok: true; mp3: Buffer; digest: string };

async function compose(
  styles: string[],
  sections: readonly Section[],
  { ask, log, recordUsage }: MusicPorts,
): Promise<Composed | Refusal> {
  let reason = "the music service did not answer";
  // An error status or an empty answer moves on to the next model, while a thrown request ends the
  // loop. reason keeps the latest failure for the refusal at the end.
  for (const body of requestsFor(styles, sections)) {
    let answer: ElevenLabsAnswer;
    try {
      answer = await ask(MUSIC_PATH, body, timeLimit(TIMEOUT_MS));
    } catch (error) {
      reason = error instanceof Error ? error.message : String(error);
      // The song may have been made and paid for all the same: whether to buy another is not decided here.
      break;
    }
    const { body: mp3, ok, status } = answer;
    if (!ok) {
      reason = `${status}: ${mp3.toString().slice(0, DETAIL_MAX)}`;
      log("song generation failed", reason);
      continue;
    }
    if (mp3.length === 0) {
      reason = "the music service returned no audio";
      continue;
    }
    // The body includes the model's id, so the same words and styles get a different digest from
    // each model, and a repeated request gets the same one.
    const digest = shortDigest(JSON.stringify(body));
    const audioMs = totalOf(sections);
    recordUsage({
      narrationId: `video-kit:song:${digest}`,
      kind: "music",
      provider: ELEVENLABS,
      model: body.model_id,
      audioMs,
      cost: costOf(audioMs, MUSIC_USD_PER_MINUTE),
    });
    return { ok: true, mp3, digest };
  }
  // Reached when both models declined or a request was thrown. Nothing has been booked by then.
  return refusal(
    `The song could not be generated (${reason}). If the words or style were refused, change them and try again.`,
  );
}

type Singing = Pick<SongPorts, "log" | "recordUsage"> &
  Pick<SongRequest, "ownVoices"> & { access: SongAccess; sections: readonly Section[] };

/** Says who sings, with the stems when that is the thread's voice. */
async function sing(
  { mp3, digest }: Composed,
  { access, log, ownVoices, recordUsage, sections }: Singing,
): Promise<{ singer: string; stems?: SungStems }> {
  // Checked before ownVoices: without words there is no vocal to convert, whatever was asked for.
  if (sections.every(({ lines }) => lines.length === 0))
    return { singer: "a voice the music model made up (the song has no words)" };
  if (ownVoices) return { singer: "the music model's own performers, as asked for (not the selected voice)" };
  const { ask, label, voice } = access;
  try {
    // A fresh time limit for separation and conversion together; what compose used up does not
    // count against it.
    const stems = await inSelectedVoice(mp3, { ask, voice, signal: timeLimit(TIMEOUT_MS) });
    const audioMs = totalOf(sections);
    // Booked after both steps succeeded, under its own id beside the music's. A song of two
    // minutes adds 0.275 for the voice to 0.30 for the music.
    recordUsage({
      narrationId: `video-kit:song-voice:${digest}`,
      provider: ELEVENLABS,
      model: VOICE_CHANGE_MODEL,
      audioMs,
      cost: costOf(audioMs, VOICE_CHANGE_USD_PER_MINUTE),
    });
    return { singer: label, stems };
  } catch (error) {
    // A failure here must not lose the song, which is already paid for. The singer's text carries
    // the reason, so that the person learns it is not the selected voice.
    log("could not put the song in the selected voice", error);
    const reason = error instanceof Error ? error.message : error;
    return { singer: `a voice the music model made up, NOT ${label}: ${reason}. Tell the person.` };
  }
}

type Take = { mp3: Buffer; stems: SungStems | undefined; scenes: SongScene[]; totalMs: number };

function takeOf({ mp3, stems, scenes, totalMs }: Take): VideoFile[] {
  // This is the song as composed, even when there are stems: the selected voice is in
  // stems/voice.mp3 alone.
  const song = { path: "song.mp3", bytes: mp3 };
  // Stays undefined without stems, and then both the files and the timeline's stems entry are left
  // out below. Backing files count from 1.
  const sung = stems && {
    voice: { path: "stems/voice.mp3", bytes: stems.voice },
    original: { path: "stems/vocal-original.mp3", bytes: stems.original },
    backing: stems.backing.map((bytes, index) => ({ path: `stems/backing-${index + 1}.mp3`, bytes })),
  };
  // The paths are relative to the video's folder and come from the file entries themselves, so the
  // timeline cannot name a file that is not in the take.
  const timeline = {
    totalMs,
    song: song.path,
    scenes,
    ...(sung && {
      stems: {
        voice: sung.voice.path,
        original: sung.original.path,
        backing: sung.backing.map(({ path }) => path),
      },
    }),
  };
  return [
    song,
    ...(sung ? [sung.voice, sung.original, ...sung.backing] : []),
    { path: "narration.json", bytes: Buffer.from(JSON.stringify(timeline, null, 1)) },
  ];
}

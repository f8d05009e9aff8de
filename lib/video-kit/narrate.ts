import type { SpeechModel } from "#lib/capture/narration/elevenlabs.ts";
import { ELEVENLABS_MODELS } from "#lib/capture/narration/elevenlabs.ts";
import { stripAudioTags } from "#lib/capture/narration/script-text.ts";
import type { SpokenLine, Synthesis } from "#lib/capture/narration/synthesize.ts";
import { because } from "#lib/capture/narration/synthesize.ts";
import { shortDigest } from "./digest.ts";
import type { OpenVideoFolder, Refusal } from "./video-folder.ts";
import { noWorkspace, refusal, videoFolderName } from "./video-folder.ts";

const MAX_SCENES = 40;
const MAX_SCENE_CHARS = 500;
const LEAD_IN_MS = 500;
const SCENE_GAP_MS = 400;
const TIMELINE = "narration.json";
/** What an earlier narration left. */
const EARLIER_TAKE = /^(?:scene-.*\.wav|narration\.json)$/;

export type NarrationScene = { scene: number; file: string; text: string; ms: number; at: number };
export type Narration = {
  ok: true;
  dir: string;
  totalMs: number;
  scenes: NarrationScene[];
  model: SpeechModel;
  voice: string;
};

/** Has one model speak the scenes, and books that under the id. */
export type SpeakScenes = (request: {
  scenes: readonly string[];
  model: SpeechModel;
  narrationId: string;
}) => Promise<Synthesis>;

type NarrationPorts = {
  /** Makes ready to speak: the voice's name for people, and the way to have it speak. */
  voice(): Promise<{ ok: true; label: string; speak: SpeakScenes } | Refusal>;
  openFolder: OpenVideoFolder;
  /** False once nobody waits for the narration; then nothing more is bought. */
  isWanted(): boolean;
};

/** Has a video's script spoken scene by scene, and leaves the clips with their times in the video's folder. */
export async function narrateVideoWith(
  { script, name }: { script: string; name?: string | null | undefined },
  { isWanted, openFolder, voice: openVoice }: NarrationPorts,
): Promise<Narration | Refusal> {
  const scenes = scriptScenes(script);
  const fault = faultOf(scenes);
  if (fault) return refusal(fault);
  const voice = await openVoice();
  if (!voice.ok) return voice;
  const folder = openFolder(videoFolderName(name));
  if (!folder) return noWorkspace("video_narrate");

  const usagePrefix = `video-kit:${shortDigest(scenes.join("\n\n"))}`;
  const spoken = await speakScenes(scenes, { speak: voice.speak, usagePrefix, isWanted });
  if (!spoken.ok) return spoken;
  const timeline = layOut(scenes, spoken.lines);
  const totalMs = timeline.at(-1)!.at + timeline.at(-1)!.ms;
  const withWords = timeline.map((scene, index) => ({ ...scene, words: spoken.lines[index]!.words }));
  const clips = spoken.lines.map(({ wav }, index) => ({ path: timeline[index]!.file, bytes: wav }));
  const json = Buffer.from(JSON.stringify({ totalMs, scenes: withWords }));
  folder.replace([...clips, { path: TIMELINE, bytes: json }], EARLIER_TAKE);
  return { ok: true, dir: folder.path, totalMs, scenes: timeline, model: spoken.model, voice: voice.label };
}

/** A script's scenes stand apart by blank lines. */
function scriptScenes(script: string): string[] {
  return script
    .replaceAll("\r\n", "\n")
    .split(/\n[ \t]*\n+/)
    .map((scene) => scene.replace(/\s+/g, " ").trim())
    .filter(Boolean);
}

function faultOf(scenes: readonly string[]): string | null {
  if (scenes.length === 0) return "The script is empty.";
  if (scenes.length > MAX_SCENES)
    return `The script has ${scenes.length} scenes; ${MAX_SCENES} is the most one video takes.`;
  const long = scenes.findIndex((scene) => stripAudioTags(scene).length > MAX_SCENE_CHARS);
  if (long < 0) return null;
  return `Scene ${long + 1} is over ${MAX_SCENE_CHARS} characters. Split it into two scenes with a blank line.`;
}

type Speaking = { speak: SpeakScenes; usagePrefix: string; isWanted(): boolean };

/** One model speaks them all, so that the voice stays the same. */
async function speakScenes(scenes: readonly string[], { speak, usagePrefix, isWanted }: Speaking) {
  let reason = "";
  let isCutOff = false;
  for (const model of Object.keys(ELEVENLABS_MODELS) as SpeechModel[]) {
    // What it has spoken is kept, so that asking again for the rest costs less than another model.
    for (let attempt = 1; attempt <= 2 && isWanted(); attempt++) {
      const spoken = await speak({ scenes, model, narrationId: `${usagePrefix}:${model}` });
      ({ isCutOff } = spoken);
      if ("unavailable" in spoken) {
        reason = spoken.unavailable;
        break;
      }
      const missing = scenes.length - spoken.lines.length;
      if (missing === 0) return { ok: true as const, model, lines: spoken.lines };
      reason = `${missing} scene(s) could not be spoken${because(spoken.reason)}`;
    }
    // The next call buys what is missing. Another model would have to speak again what is paid for.
    if (isCutOff) break;
  }
  return refusal(`The narration could not be spoken: ${reason}`);
}

function layOut(scenes: readonly string[], lines: readonly SpokenLine[]): NarrationScene[] {
  let at = LEAD_IN_MS;
  return lines.map(({ durationMs: ms }, index) => {
    const scene = index + 1;
    const file = `scene-${String(scene).padStart(2, "0")}.wav`;
    const entry = { scene, file, text: stripAudioTags(scenes[index]!), ms, at };
    at += ms + SCENE_GAP_MS;
    return entry;
  });
}

/*
 * Gives a thread's agent a guide, narration, music and songs for its videos, and plays samples of
 * the voices. The three paid tools run through #paid, which lets equal questions share one piece
 * of work, equips it with its own keys, receipts and music account, and turns errors into
 * refusals. Within that work #service unlocks the key, #access adds the thread's voice, and each
 * request passes what was bought earlier before it meets the budget check and the service. A
 * sample belongs to no run, so it goes around #paid and is booked on the device.
 */
import { createHash, randomUUID } from "node:crypto";
import type { z } from "zod";
import type { AskElevenLabs } from "#lib/capture/narration/elevenlabs.ts";
import {
  ELEVENLABS,
  ELEVENLABS_MODELS,
  ELEVENLABS_URL,
  elevenlabs,
  elevenlabsSpeechProvider,
} from "#lib/capture/narration/elevenlabs.ts";
import type { SpeechProvider } from "#lib/capture/narration/speech-provider.ts";
import { synthesizeWith } from "#lib/capture/narration/synthesize.ts";
import type { Log } from "#lib/log.ts";
import { mayChange } from "#lib/mcp/tools/tool.ts";
import type { videoMusicBody, videoNarrateBody, videoSongBody } from "#lib/mcp/tools/video.ts";
import { VIDEO_GUIDE } from "#lib/video-kit/guide.ts";
import type { AudioPurchase } from "#lib/video-kit/music.ts";
import { scoreVideoWith } from "#lib/video-kit/music.ts";
import type { SpeakScenes } from "#lib/video-kit/narrate.ts";
import { narrateVideoWith } from "#lib/video-kit/narrate.ts";
import { performSongWith } from "#lib/video-kit/song.ts";
import type { Refusal } from "#lib/video-kit/video-folder.ts";
import { refusal } from "#lib/video-kit/video-folder.ts";
import type { NarrationVoice } from "#shared/product/narration.ts";
import { DEFAULT_NARRATION_VOICE } from "#shared/product/narration.ts";
import { timeLimit } from "#shared/time-limit.ts";
import type { Workplace } from "../artifacts/artifact-tools.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { Controller } from "../facade/controller.ts";
import type { ApiKeys } from "../secrets/api-keys.ts";
import { ArtifactFiles } from "../storage/media/artifact-files.ts";
import { PaidAudio, paidAudioFolder } from "../storage/media/paid-audio.ts";
import type { Run } from "../storage/runs/run.ts";
import type { Capture } from "./captures.ts";
import { bringCaptures } from "./captures.ts";
import { MusicAccount } from "./music-account.ts";
import type { IsWanted } from "./shared-calls.ts";
import { SharedCalls } from "./shared-calls.ts";
import { meteredSpeech, SpeechShelf } from "./speech-account.ts";
import { VideoKeys } from "./video-keys.ts";
import { VideoReceipts } from "./video-receipts.ts";
import { openVideoFolder } from "./workspace-video-folder.ts";

const ELEVENLABS_KEY_MISSING =
  "A video's voice and music need an ElevenLabs API key on this Mac. Add one in Settings → AI.";
/**
 * Stands in the budget check for each request made through #musicAccess, whichever model that
 * request names.
 */
const MUSIC_ENGINE = `api:${ELEVENLABS}/music_v1`;
const CAPTURES = "captures";
const SAMPLE = "This is how I sound when I tell what you have built.";
const SAMPLE_MODEL = "v4turbo";
const SAMPLE_TIMEOUT_MS = 30_000;

export type VideoToolsOptions = {
  controller: Pick<
    Controller,
    "database" | "deviceUsage" | "produced" | "runMedia" | "runs" | "spend" | "threads" | "usage"
  >;
  apiKeys: ApiKeys;
  /** Takes the place of the service's own address. */
  serviceUrl?: string | undefined;
  /** Where a thread's agent works; null while there is no such folder. */
  workplace(threadId: string): Workplace | null;
  /** The addresses of the thread's running apps. */
  previews(threadId: string): Promise<string[]>;
  log: Log;
};

type Caller = Pick<Run, "id" | "kind" | "mode" | "threadId">;
/**
 * A success carries further fields, such as a path or scenes, which #paid hands on without looking
 * at them.
 */
type Answer = { ok: true } | Refusal;

/** One call of a tool that spends money. */
type PaidCall = {
  threadId: string;
  /**
   * A function rather than a flag, because the caller may leave while the work goes on. It has to
   * be asked again right before each purchase.
   */
  isWanted: IsWanted;
  keys: VideoKeys;
  receipts: VideoReceipts;
  music: MusicAccount;
  log: Log;
};
type Access = { ok: true; ask: AskElevenLabs; voice: NarrationVoice; label: string };

/** What agents make videos with: a guide, a voice, music and songs, on the person's own key. */
export class LocalVideoTools {
  readonly #options: VideoToolsOptions;
  /**
   * Shared by the shelf for speech and the music accounts of all calls.
   */
  readonly #audio: PaidAudio;
  readonly #shelf: SpeechShelf;
  /**
   * Equal questions can meet only because all paid calls go through this one field.
   */
  readonly #calls = new SharedCalls<Answer>();

  constructor(options: VideoToolsOptions) {
    this.#options = options;
    this.#audio = new PaidAudio(new ArtifactFiles(options.controller.database.dataDir), options.log);
    this.#shelf = new SpeechShelf(this.#audio);
  }

  /** How to make a video, and what there is to show in it. */
  async kit(run: Caller): Promise<{ ok: true; guide: string; apps: string[]; captures: Capture[] }> {
    const { threadId } = run;
    const apps = await this.#options.previews(threadId);
    // What only answers or plans makes no video, and leaves no files in the folder.
    const captures = mayChange(run, "purchase") ? await this.#captures(threadId) : [];
    return { ok: true, guide: VIDEO_GUIDE, apps: [...new Set(apps)], captures };
  }

  /**
   * The key is unlocked when narrateVideoWith asks for the voice, not before. A script that it
   * refuses earlier therefore opens no keychain.
   */
  narrate(run: Caller, body: z.infer<typeof videoNarrateBody>, callerGone: AbortSignal): Promise<Answer> {
    return this.#paid("narrate", { run, body, callerGone }, (call) =>
      narrateVideoWith(body, {
        openFolder: (name) => this.#folder(run.threadId, name),
        isWanted: call.isWanted,
        voice: async () => {
          const access = await this.#access(call);
          return access.ok ? { ok: true, label: access.label, speak: this.#speaker(call, access) } : access;
        },
      }),
    );
  }

  music(run: Caller, body: z.infer<typeof videoMusicBody>, callerGone: AbortSignal): Promise<Answer> {
    return this.#paid("music", { run, body, callerGone }, async (call) => {
      // Has to come first here, as scoreVideoWith takes a finished ask; a refusal ends the call
      // before the folder is opened.
      const access = await this.#musicAccess(call);
      return access.ok ? scoreVideoWith(body, { ...this.#musicPorts(call), ask: access.ask }) : access;
    });
  }

  song(run: Caller, body: z.infer<typeof videoSongBody>, callerGone: AbortSignal): Promise<Answer> {
    return this.#paid("song", { run, body, callerGone }, async (call) => {
      const request = { ...body, ownVoices: body.own_voices };
      // Passed as a function, so performSongWith decides when the key is unlocked.
      const access = () => this.#musicAccess(call);
      const song = await performSongWith(request, { ...this.#musicPorts(call), access });
      // A song can succeed and still say in voice why it is not sung in the thread's own, possibly
      // in the service's words. #paid scrubs only refusals, so the key has to be taken out here.
      return song.ok ? { ...song, voice: call.keys.scrub(song.voice) } : song;
    });
  }

  /** A sentence in that voice, as a WAV file. It is bought when somebody wants to hear it for the first time. */
  async sample(voice: NarrationVoice): Promise<Buffer> {
    const { controller } = this.#options;
    const { database, deviceUsage, spend } = controller;
    const keys = new VideoKeys();
    // Stands behind the shelf, so the key is unlocked and the budget checked only for a sample
    // that is not there yet. The shelf expects audio from speak, which is why a refusal has to be
    // thrown.
    const buy: SpeechProvider["speak"] = async (request) => {
      const service = await this.#service(keys);
      if (!service.ok) throw new Error(service.message);
      const metered = meteredSpeech(elevenlabsSpeechProvider(service.ask), {
        model: SAMPLE_MODEL,
        beforePaidCall: (engineId) => spend.assertCanStart(engineId),
        record(call) {
          const record = { ...call, credentialKind: "api-key", installationId: database.installationId };
          // There is no run to book this on, so it gets a fresh id of its own.
          deviceUsage.record(randomUUID(), "voice_sample", record);
        },
        keys,
      });
      return metered.speak(request);
    };
    const model = ELEVENLABS_MODELS[SAMPLE_MODEL].id;
    const signal = timeLimit(SAMPLE_TIMEOUT_MS);
    // This shelf has a fixed name instead of a thread's folder, so a sample bought once serves
    // everybody who wants to hear that voice.
    const { wav } = await this.#shelf
      .before({ id: ELEVENLABS, speak: buy }, "voice-samples")
      .speak({ model, text: SAMPLE, voice, signal });
    return wav;
  }

  /**
   * A failure here is logged and gives an empty list, so the agent still gets its guide and
   * addresses.
   */
  async #captures(threadId: string): Promise<Capture[]> {
    const { controller, log } = this.#options;
    try {
      const folder = this.#folder(threadId, CAPTURES);
      // Without await, a rejected promise would leave the try block before catch could see it.
      return folder ? await bringCaptures(controller, threadId, folder) : [];
    } catch (error) {
      log("Could not give an agent its thread's screenshots and recordings for a video.", error);
      return [];
    }
  }

  /**
   * Gives null while the thread has no workplace, but throws when the folder is there and can't be
   * opened.
   */
  #folder(threadId: string, name: string) {
    const workplace = this.#options.workplace(threadId);
    return workplace && openVideoFolder(workplace, name);
  }

  #paid(
    tool: string,
    { run, body, callerGone }: { run: Caller; body: object; callerGone: AbortSignal },
    work: (call: PaidCall) => Promise<Answer>,
  ): Promise<Answer> {
    const { id: runId, threadId } = run;
    const { database, usage } = this.#options.controller;
    // The run is left out, so a later run of the same thread asks the same question with the same
    // body. The order of the body's properties counts, as JSON.stringify keeps it.
    const question = JSON.stringify([tool, threadId, body]);
    return this.#calls.run(question, callerGone, async (isWanted) => {
      const keys = new VideoKeys();
      const log = keys.log(this.#options.log);
      // Bound to the run that started the work; a caller who joins with an equal question books
      // nothing on its own run.
      const receipts = new VideoReceipts({ usage, installationId: database.installationId, runId, log });
      // The folder follows from the question, so asking the same again finds what an interrupted
      // call had bought. Hashing turns a body of any length into a name of 64 hex digits.
      const music = new MusicAccount({
        audio: this.#audio,
        folder: `${paidAudioFolder(threadId)}/${createHash("sha256").update(question).digest("hex")}`,
        record: (purchase) => receipts.purchase(purchase),
      });
      try {
        const answer = await work({ threadId, isWanted, keys, receipts, music, log });
        if (!answer.ok) return refusal(keys.scrub(answer.message));
        // A call that was refused or that nobody waits for stays unsettled, so its purchases can
        // still serve the same question.
        if (isWanted()) await music.settle();
        return answer;
      } catch (error) {
        // An error may quote what the service said, the key included.
        return refusal(keys.scrub(sentenceOf(error, "That did not work.")));
      }
    });
  }

  async #access({ keys, threadId }: PaidCall): Promise<Access | Refusal> {
    const service = await this.#service(keys);
    if (!service.ok) return service;
    const { runSettings } = this.#options.controller.threads.get(threadId);
    // Read anew for each call, so a changed setting counts from the next one.
    const voice = runSettings?.narrationVoice ?? DEFAULT_NARRATION_VOICE;
    return { ...service, voice, label: `the "${voice}" voice` };
  }

  /** Unlocks the key for one call. While there is none, nobody is asked to open the keychain. */
  async #service(keys: VideoKeys): Promise<{ ok: true; ask: AskElevenLabs } | Refusal> {
    const { apiKeys, serviceUrl = ELEVENLABS_URL } = this.#options;
    if (!apiKeys.list().some(({ provider }) => provider === ELEVENLABS)) return refusal(ELEVENLABS_KEY_MISSING);
    const key = await apiKeys.unlock(ELEVENLABS);
    if (!key.ok) return refusal(key.reason);
    // An address stored with the key goes before serviceUrl, and that before the service's usual
    // one. The key is added to keys before the first request, or scrub would not know it.
    return { ok: true, ask: elevenlabs({ apiKey: keys.add(key.apiKey), baseUrl: key.baseUrl ?? serviceUrl }) };
  }

  /** The same, where each request is bought only while somebody waits and the budget allows it. */
  async #musicAccess(call: PaidCall): Promise<Access | Refusal> {
    const access = await this.#access(call);
    if (!access.ok) return access;
    // Checked at each request, as a song takes several and the caller may leave or the budget run
    // out between them.
    const ask: AskElevenLabs = async (...request) => {
      if (!call.isWanted()) throw new Error("nobody waits for it any more");
      this.#options.controller.spend.assertCanStart(MUSIC_ENGINE);
      return access.ask(...request);
    };
    // The account wraps the checks and not the other way round: what it already holds needs
    // neither a waiting caller nor money.
    return { ...access, ask: call.music.before(ask) };
  }

  #musicPorts({ log, music, threadId }: PaidCall) {
    return {
      openFolder: (name: string) => this.#folder(threadId, name),
      // Goes to the account first, which passes purchases on to the receipts through the record
      // given to it in #paid.
      recordUsage: (purchase: AudioPurchase) => music.record(purchase),
      log,
    };
  }

  #speaker({ isWanted, keys, log, receipts, threadId }: PaidCall, { ask, voice }: Access): SpeakScenes {
    // Can be called again with another model when one gives way, so the metering is built for each
    // model.
    return ({ scenes, model, narrationId }) => {
      const metered = meteredSpeech(elevenlabsSpeechProvider(ask), {
        model,
        beforePaidCall: (engineId) => this.#options.controller.spend.assertCanStart(engineId),
        record: (record) => receipts.speech(narrationId, record),
        keys,
      });
      // The shelf stands before the meter: a line bought earlier meets no budget check and leaves
      // no receipt. It belongs to the thread rather than to one video, so "Five." in a second
      // video costs nothing.
      return synthesizeWith({
        provider: this.#shelf.before(metered, `${paidAudioFolder(threadId)}/speech`),
        model: ELEVENLABS_MODELS[model].id,
        voice,
        lines: scenes.map((text, index) => ({ index, text })),
        isWanted,
        log,
      });
    };
  }
}

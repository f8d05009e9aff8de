import type { PreviewMessage, PreviewOrder } from "#shared/preview-messages.ts";

type Frame = Extract<PreviewMessage, { type: "tarn:frame-result" }>;
type RecordingState = {
  bridgeReady: boolean;
  isRecording: boolean;
  recordingStartedAt: number | null;
  recordingTick: number;
};
type PageRecorderOptions = {
  state: RecordingState;
  post(order: PreviewOrder): boolean;
  /** A recording ended by itself. Null when the page had not drawn a picture yet. */
  onCut(film: File | null, reason: string): void;
};

export const PAGE_LEFT = "It ends where the page went on to another one.";
const FRAME_MS = 30_000;
const PAUSE_MS = 100;
const TICK_MS = 1_000;
const FRAMES_PER_SECOND = 30;

/** Films a previewed page, which cannot be seen into: the page draws one picture after the other. */
export class PageRecorder {
  readonly #options: PageRecorderOptions;
  #film: Film | null = null;
  #tick: ReturnType<typeof setInterval> | undefined;

  constructor(options: PageRecorderOptions) {
    this.#options = options;
  }

  /** Whether the page is being filmed from now on. */
  start(): boolean {
    const { state, post } = this.#options;
    if (this.#film || !state.bridgeReady) return false;
    Object.assign(state, { isRecording: true, recordingStartedAt: Date.now(), recordingTick: 0 });
    this.#tick = setInterval(() => state.recordingTick++, TICK_MS);
    this.#film = new Film({
      ask: (frameId) => post({ type: "tarn:capture-frame", frameId }),
      fail: (message) => void this.fail(message),
    });
    this.#film.ask();
    return true;
  }

  take(frame: Frame): void {
    void this.#film?.take(frame);
  }

  /** The film; null when the page has not drawn a picture yet. */
  async stop(): Promise<File | null> {
    return this.#end()?.develop() ?? null;
  }

  /** Keeps what was filmed until now. */
  async fail(reason: string): Promise<void> {
    const film = this.#end();
    if (film) this.#options.onCut(await film.develop(), reason);
  }

  #end(): Film | null {
    const film = this.#film;
    this.#film = null;
    clearInterval(this.#tick);
    Object.assign(this.#options.state, { isRecording: false, recordingStartedAt: null });
    return film;
  }
}

type FilmOptions = { ask(frameId: string): boolean; fail(message: string): void };

/** One recording, from its first picture to its file. */
class Film {
  readonly #options: FilmOptions;
  readonly #canvas = document.createElement("canvas");
  readonly #chunks: Blob[] = [];
  #encoder: MediaRecorder | null = null;
  #awaited: string | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isOver = false;

  constructor(options: FilmOptions) {
    this.#options = options;
  }

  ask(): void {
    const { ask, fail } = this.#options;
    this.#awaited = crypto.randomUUID();
    this.#timer = setTimeout(() => fail("Preview frame capture timed out"), FRAME_MS);
    if (!ask(this.#awaited)) fail(PAGE_LEFT);
  }

  async take({ frameId, dataUrl, error }: Frame): Promise<void> {
    const { fail } = this.#options;
    if (frameId !== this.#awaited) return;
    this.#awaited = null;
    clearTimeout(this.#timer);
    if (error !== undefined) return fail(`Preview capture failed: ${error}`);
    const image = new Image();
    try {
      // Of all that the page may send, only a picture is loaded.
      if (!dataUrl?.startsWith("data:image/jpeg;")) throw new TypeError("This is no picture.");
      image.src = dataUrl;
      await image.decode();
    } catch {
      if (!this.#isOver) fail("Could not decode preview frame");
      return;
    }
    if (this.#isOver) return;
    this.#encoder ??= this.#begin(image);
    this.#canvas.getContext("2d")?.drawImage(image, 0, 0);
    this.#timer = setTimeout(() => this.ask(), PAUSE_MS);
  }

  /** What was filmed so far. The last part of it comes only once the encoder has stopped. */
  async develop(): Promise<File | null> {
    this.#isOver = true;
    this.#awaited = null;
    clearTimeout(this.#timer);
    const encoder = this.#encoder;
    if (!encoder) return null;
    if (encoder.state !== "inactive") {
      const stopped = new Promise((resolve) => encoder.addEventListener("stop", resolve, { once: true }));
      encoder.stop();
      await stopped;
    }
    for (const track of encoder.stream.getTracks()) track.stop();
    if (this.#chunks.length === 0) return null;
    const type = encoder.mimeType.split(";", 1)[0] || "video/webm";
    const stamp = new Date().toISOString().replace(/[:.]/g, "-");
    return new File(this.#chunks, `preview-recording-${stamp}.${type.includes("webm") ? "webm" : "mp4"}`, { type });
  }

  /** The first picture's size is that of the film. */
  #begin({ naturalWidth, naturalHeight }: HTMLImageElement): MediaRecorder {
    this.#canvas.width = naturalWidth;
    this.#canvas.height = naturalHeight;
    const sharp = "video/webm;codecs=vp9";
    const mimeType = MediaRecorder.isTypeSupported(sharp) ? sharp : "video/webm";
    const encoder = new MediaRecorder(this.#canvas.captureStream(FRAMES_PER_SECOND), { mimeType });
    encoder.addEventListener("dataavailable", ({ data }) => {
      if (data.size > 0) this.#chunks.push(data);
    });
    encoder.addEventListener("error", () => this.#options.fail("Video encoding failed"));
    encoder.start(TICK_MS);
    return encoder;
  }
}

import type { Browser, Page } from "playwright-core";
import { toWebm } from "./webm.ts";

export const VIDEO_SIZE = { width: 1_280, height: 800 };
/** Players begin at key frames. */
const KEY_FRAME_EVERY_MS = 5_000;
/** How long the last picture stays. */
const LAST_PICTURE_MS = 1_000;
const LONGEST_MS = 3 * 60_000;
const MOST_WAITING = 5;

/** Runs in the recorder's page, which has no address of its own to load anything from. */
const ENCODER = `
const { width, height } = ${JSON.stringify(VIDEO_SIZE)};
const frames = [];
const encoder = new VideoEncoder({
  output(chunk) {
    const data = new Uint8Array(chunk.byteLength);
    chunk.copyTo(data);
    frames.push({ at: chunk.timestamp / 1000, isKey: chunk.type === "key", base64: data.toBase64() });
  },
  error(error) { console.error(error); },
});
encoder.configure({ codec: "vp8", width, height, bitrate: 1_500_000, latencyMode: "realtime" });
const canvas = new OffscreenCanvas(width, height);
const pen = canvas.getContext("2d");
globalThis.add = async (jpeg, at, keyFrame) => {
  const picture = await createImageBitmap(new Blob([Uint8Array.fromBase64(jpeg)]));
  const scale = Math.min(width / picture.width, height / picture.height);
  pen.clearRect(0, 0, width, height);
  pen.drawImage(picture, 0, 0, picture.width * scale, picture.height * scale);
  const frame = new VideoFrame(canvas, { timestamp: at * 1000 });
  encoder.encode(frame, { keyFrame });
  frame.close();
};
globalThis.finish = async () => (await encoder.flush(), frames);
0;`;

type EncodedFrame = { at: number; isKey: boolean; base64: string };
export type Recording = { base64: string; durationMs: number; isTruncated: boolean };

/** Makes a video out of single pictures. It is the browser that encodes them. */
export class Recorder {
  readonly #page: Page;
  #startedAt: number | undefined;
  #lastAt = -1;
  #lastKeyAt = Number.NEGATIVE_INFINITY;
  #isTruncated = false;
  #work: Promise<unknown> = Promise.resolve();
  #waiting = 0;

  static async open(browser: Browser): Promise<Recorder> {
    const page = await browser.newPage();
    // Only a page with a secure address has an encoder.
    await page.route("**/*", (route) => route.fulfill({ contentType: "text/html", body: "" }));
    await page.goto("https://recorder.invalid/");
    await page.evaluate(ENCODER);
    return new Recorder(page);
  }

  private constructor(page: Page) {
    this.#page = page;
  }

  add(jpeg: Buffer): void {
    // On a busy machine a video of fewer pictures is better than one that is long in coming.
    if (this.#waiting >= MOST_WAITING) return;
    this.#startedAt ??= Date.now();
    const at = Math.max(this.#lastAt + 1, Date.now() - this.#startedAt);
    if (at > LONGEST_MS) this.#isTruncated = true;
    if (this.#isTruncated) return;
    const isKey = at - this.#lastKeyAt >= KEY_FRAME_EVERY_MS;
    if (isKey) this.#lastKeyAt = at;
    this.#lastAt = at;
    const call = `add(${JSON.stringify(jpeg.toString("base64"))}, ${at}, ${isKey})`;
    this.#waiting++;
    this.#work = this.#work.then(() => this.#page.evaluate(call)).finally(() => this.#waiting--);
  }

  /** Null when there was no picture. */
  async finish(): Promise<Recording | null> {
    try {
      await this.#work;
      const encoded = (await this.#page.evaluate("finish()")) as EncodedFrame[];
      if (encoded.length === 0) return null;
      const frames = encoded.map(({ base64, ...frame }) => ({ ...frame, data: Buffer.from(base64, "base64") }));
      const durationMs = this.#lastAt + LAST_PICTURE_MS;
      const video = toWebm(frames, { ...VIDEO_SIZE, durationMs });
      return { base64: video.toString("base64"), durationMs, isTruncated: this.#isTruncated };
    } finally {
      await this.#page.close();
    }
  }
}

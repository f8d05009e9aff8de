/*
 * Sends the frames of a page's screencast two ways: to the person as live events, and to a
 * recorder when a video is wanted. The recorder is opened before the screencast, so the first
 * frame finds it, and the frames stop before the recording is finished.
 */
import type { Browser, Page } from "playwright-core";
import { LIVE_FRAME_URL_MAX } from "#shared/events/tools.ts";
import type { ToolUse } from "../../tool.ts";
import { Recorder, type Recording, VIDEO_SIZE } from "./recorder.ts";

const LIVE_SIZE = { width: 640, height: 400 };
const LIVE_EVERY_MS = 300;
const FRAMES_A_SECOND = 10;

/** Shows the person the page while a call drives it, and makes a video of it if asked. */
export class Film {
  readonly #page: Page;
  readonly #use: ToolUse;
  readonly #recorder: Recorder | null;
  #shownAt = 0;

  static async start(
    page: Page,
    { browser, use, record }: { browser: Browser; use: ToolUse; record: boolean },
  ): Promise<Film> {
    const film = new Film(page, use, record ? await Recorder.open(browser) : null);
    const size = record ? VIDEO_SIZE : LIVE_SIZE;
    await page.screencast.start({ size, fps: FRAMES_A_SECOND, onFrame: ({ data }) => film.#show(data) });
    return film;
  }

  private constructor(page: Page, use: ToolUse, recorder: Recorder | null) {
    this.#page = page;
    this.#use = use;
    this.#recorder = recorder;
  }

  async end(): Promise<Recording | null> {
    // A script may have closed the page itself; the recording is finished all the same.
    if (!this.#page.isClosed()) await this.#page.screencast.stop();
    return (await this.#recorder?.finish()) ?? null;
  }

  #show(picture: Buffer): void {
    this.#recorder?.add(picture);
    // The recorder gets each frame, the person fewer: with frames 100 ms apart, one shown at 0 is
    // followed by the one at 300.
    if (Date.now() - this.#shownAt < LIVE_EVERY_MS) return;
    this.#shownAt = Date.now();
    const url = this.#page.url().slice(0, LIVE_FRAME_URL_MAX);
    this.#use.emit({ kind: "tool.frame", data: { id: this.#use.id, jpeg: picture.toString("base64"), url } });
  }
}

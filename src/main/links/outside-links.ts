import { RejectedRequest } from "../ipc-routes/rejected-request.ts";

/** More than a person opens. Whatever else goes wrong, no page buries the desktop under its links. */
const MAX_LINKS = 10;
const SPAN_MS = 10_000;

/** The links that leave the application for the person's browser or mail program. */
export class OutsideLinks {
  readonly #open: (url: string) => Promise<void>;
  /** When the last ones were opened, from the oldest to the newest. */
  readonly #opened: number[] = [];

  constructor(open: (url: string) => Promise<void>) {
    this.#open = open;
  }

  async open(url: string): Promise<void> {
    const now = performance.now();
    if (this.#opened.length === MAX_LINKS) {
      if (now - this.#opened[0]! < SPAN_MS) throw new RejectedRequest("Too many links at once. Try again in a moment.");
      this.#opened.shift();
    }
    this.#opened.push(now);
    await this.#open(url);
  }
}

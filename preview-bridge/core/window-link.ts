import type { PreviewMessage } from "#shared/preview-messages.ts";

/** What only the person's developer tools and an agent's waits need. */
const CAPTURED: readonly PreviewMessage["type"][] = ["tarn:console", "tarn:network", "tarn:dom-mutated", "tarn:error"];

/** Of more than these the last ones wait for the window's hello. */
const WAITING_MAX = 200;

/** The way to the one window that frames the page. */
export class WindowLink {
  /** Whether console, errors, requests and changes of the page are reported. */
  capturing = true;
  /** The origins of the other apps that the window shows in this frame. */
  apps: readonly string[] = [];
  /** Tells whether the page has finished reacting: when it last changed, and which requests are under way. */
  readonly quiet = { lastMutationAt: 0, inflight: new Set<string>() };
  readonly #origin: string;
  readonly #window = window.parent;
  /** What is captured before the window says hello; null from then on. */
  #waiting: PreviewMessage[] | null = [];

  constructor(origin: string) {
    this.#origin = origin;
  }

  post(message: PreviewMessage): void {
    if (!this.capturing && CAPTURED.includes(message.type)) return;
    if (message.type === "tarn:network") {
      if (message.phase === "start") this.quiet.inflight.add(message.id);
      else this.quiet.inflight.delete(message.id);
    }
    if (!this.#waiting || !CAPTURED.includes(message.type)) return this.#send(message);
    this.#waiting.push(message);
    if (this.#waiting.length > WAITING_MAX) this.#waiting.shift();
  }

  /** Catches up with what was captured before the window said hello. */
  tellWaiting(): void {
    const waiting = this.#waiting ?? [];
    this.#waiting = null;
    if (this.capturing) for (const message of waiting) this.#send(message);
  }

  #send(message: PreviewMessage): void {
    try {
      this.#window.postMessage(message, this.#origin);
    } catch {
      // The page must not notice that nobody listens. A lost answer runs into the window's own time limit.
    }
  }

  /** Whether a message comes from that window. */
  isFrom({ source, origin }: MessageEvent): boolean {
    return source === this.#window && origin === this.#origin;
  }
}

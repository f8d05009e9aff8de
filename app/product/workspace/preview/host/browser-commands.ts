import type { PreviewOrder } from "#shared/preview-messages.ts";

type PendingCommand = { resolve(data: unknown): void; reject(error: unknown): void };

/** The page went on to another one before it answered: what it was asked may have been done. */
export class PageLeft extends Error {
  override name = "PageLeft";
}

/** Has the previewed page do something, and waits for its answer. `post` says whether there is a page to tell. */
export class BrowserCommands {
  readonly #post: (order: PreviewOrder) => boolean;
  readonly #pending = new Map<string, PendingCommand>();

  constructor(post: (order: PreviewOrder) => boolean) {
    this.#post = post;
  }

  run(command: string, args: Record<string, unknown> = {}, timeoutMs = 25_000, signal?: AbortSignal): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    if (signal?.aborted) {
      reject(signal.reason);
      return promise;
    }
    const commandId = crypto.randomUUID();
    const settled =
      <Value>(settle: (value: Value) => void) =>
      (value: Value): void => {
        clearTimeout(timer);
        signal?.removeEventListener("abort", abort);
        this.#pending.delete(commandId);
        settle(value);
      };
    const pending: PendingCommand = { resolve: settled(resolve), reject: settled(reject) };
    const giveUp = (reason: unknown) => {
      pending.reject(reason);
      this.#post({ type: "tarn:browser-cancel", commandId });
    };
    const abort = () => giveUp(signal?.reason);
    const timer = setTimeout(() => giveUp(new Error(`command "${command}" timed out after ${timeoutMs}ms`)), timeoutMs);
    signal?.addEventListener("abort", abort, { once: true });
    this.#pending.set(commandId, pending);
    try {
      if (!this.#post({ type: "tarn:browser-command", commandId, command, args })) {
        pending.reject(new Error("iframe not ready"));
      }
    } catch (error) {
      pending.reject(error);
    }
    return promise;
  }

  /** Takes the page's answer. One that comes too late changes nothing. */
  answer(commandId: string, success: boolean, data: unknown): void {
    const pending = this.#pending.get(commandId);
    if (success) pending?.resolve(data);
    else pending?.reject(new Error(typeof data === "string" ? data : "command failed"));
  }

  rejectAll(error: Error): void {
    for (const pending of [...this.#pending.values()]) pending.reject(error);
  }
}

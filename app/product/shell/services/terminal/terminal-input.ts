import { TERMINAL_MAX_INPUT_CHARS } from "#ipc/terminal.ts";
import { cutText } from "#shared/cut-text.ts";

/** Too short to be felt while typing, long enough to gather what arrives in a burst. */
const INPUT_DELAY_MS = 8;

type InputOptions = { send(text: string): Promise<unknown>; onFailure(error: Error): void };

/** Gathers typed text and sends it piece after piece, each once the one before it has arrived. */
export function createTerminalInput({ send, onFailure }: InputOptions) {
  let pending = "";
  let timer: ReturnType<typeof setTimeout> | undefined;
  let sending = Promise.resolve();
  let stopped = false;

  async function sendNext(piece: string): Promise<void> {
    if (stopped) return;
    try {
      await send(piece);
    } catch (error) {
      onFailure(error as Error);
    }
  }

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    let rest = pending;
    pending = "";
    while (rest) {
      const piece = cutText(rest, TERMINAL_MAX_INPUT_CHARS);
      rest = rest.slice(piece.length);
      sending = sending.then(() => sendNext(piece));
    }
  }

  return {
    write(text: string): void {
      if (!text || stopped) return;
      pending += text;
      if (pending.length >= TERMINAL_MAX_INPUT_CHARS) flush();
      else timer ??= setTimeout(flush, INPUT_DELAY_MS);
    },
    /** Discards what was not sent yet. */
    stop(): void {
      stopped = true;
      clearTimeout(timer);
    },
  };
}

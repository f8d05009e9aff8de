import { TERMINAL_INPUT_FULL, TERMINAL_MAX_INPUT_CHARS } from "#ipc/terminal.ts";
import { cutText } from "#shared/cut-text.ts";
import { sleep } from "#shared/waiting.ts";

/** Too short to be felt while typing, long enough to gather what arrives in a burst. */
const INPUT_DELAY_MS = 8;
/** Until a program that reads slowly may have made room. */
const FULL_DELAY_MS = 100;

type InputOptions = { send(text: string): Promise<unknown>; onFailure(error: Error): void };

/** Gathers typed text and sends it piece after piece, each once the one before it has arrived. */
export function createTerminalInput({ send, onFailure }: InputOptions) {
  let pending = "";
  let timer: ReturnType<typeof setTimeout> | undefined;
  let sending = Promise.resolve();
  let stopped = false;

  async function sendNext(piece: string): Promise<void> {
    while (!stopped) {
      try {
        await send(piece);
        return;
      } catch (error) {
        if ((error as Error).message !== TERMINAL_INPUT_FULL) return onFailure(error as Error);
        await sleep(FULL_DELAY_MS);
      }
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

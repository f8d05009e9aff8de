import { defineStore } from "pinia";
import { getCurrentInstance, markRaw } from "vue";
import { z } from "zod";
import { STORE_EVENT } from "#ipc/store-event.ts";
import { placeOf, type UnsentWords, unsentWords } from "../../shell/services/unsent-words/unsent-words.ts";

const PREFIX = "tarn-local:unsaved-file:";
const WRITE_MS = 500;

const unsavedText = z.object({
  text: z.string(),
  /** The version of the file that the text was written upon. */
  version: z.string(),
});
export type UnsavedText = z.infer<typeof unsavedText>;

const keyOf = (threadId: string, path: string) => `${PREFIX}${threadId}:${path}`;

/** Edits that are in no file yet. They outlive the page of their thread, the window, and a crash. */
export class UnsavedTexts {
  readonly #words: UnsentWords;
  /** What is still to be written: a text can be long, and changes with each letter. */
  readonly #waiting = new Map<string, UnsavedText | null>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(words: UnsentWords) {
    this.#words = words;
  }

  read(threadId: string, path: string): UnsavedText | null {
    const key = keyOf(threadId, path);
    const waiting = this.#waiting.get(key);
    if (waiting !== undefined) return waiting;
    try {
      return unsavedText.safeParse(JSON.parse(this.#words.take(key) ?? "null")).data ?? null;
    } catch {
      return null;
    }
  }

  /** Null when the text is saved, or given up. */
  write(threadId: string, path: string, unsaved: UnsavedText | null): void {
    this.#waiting.set(keyOf(threadId, path), unsaved);
    this.#timer ??= setTimeout(this.flush, WRITE_MS);
  }

  /** The files of a thread that have unsaved text. */
  paths(threadId: string): string[] {
    this.flush();
    const start = keyOf(threadId, "");
    return [...new Set(this.#words.keys(start).map((key) => placeOf(key).slice(start.length)))];
  }

  flush = (): void => {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    for (const [key, unsaved] of this.#waiting) this.#words.write(key, unsaved && JSON.stringify(unsaved));
    this.#waiting.clear();
  };
}

const useStore = defineStore("unsaved-texts", () => {
  const texts = new UnsavedTexts(unsentWords);
  for (const end of ["pagehide", STORE_EVENT]) window.addEventListener(end, texts.flush);
  return { texts: markRaw(texts) };
});

/** The one of the window: a thread's pane has stores of its own. */
export const useUnsavedTexts = (): UnsavedTexts =>
  useStore(getCurrentInstance()!.appContext.config.globalProperties.$pinia).texts;

import { type MaybeRefOrGetter, onScopeDispose, type Ref, shallowRef, toValue, watch } from "vue";
import { type CodeLine, openColours } from "./colours.ts";
import type { Language } from "./languages.ts";

/** Longer texts stay plain: nobody reads so much code by its colours. */
const MOST_CHARACTERS = 200_000;

const plain = (text: string): CodeLine => (text ? [{ text }] : []);

/**
 * The lines of a text in its language. They are there at once and gain their colours as soon as these are known. Of a
 * text that grows only what is new is read.
 */
export function useCodeLines(
  code: MaybeRefOrGetter<string>,
  language: MaybeRefOrGetter<Language | undefined>,
): Readonly<Ref<readonly CodeLine[]>> {
  const lines = shallowRef<readonly CodeLine[]>([]);
  /** What the lines show. */
  let drawn = "";
  let colours: ReturnType<typeof openColours> | undefined;
  let isReading = false;

  function show(known: readonly CodeLine[], knownText: string, text: string): void {
    drawn = text;
    if (known.length === 0 || !text.startsWith(knownText)) {
      lines.value = text.split("\n").map(plain);
      return;
    }
    const [rest = "", ...more] = text.slice(knownText.length).split("\n");
    const last = known.at(-1)!;
    lines.value = [...known.slice(0, -1), rest ? [...last, { text: rest }] : last, ...more.map(plain)];
  }

  async function colour(): Promise<void> {
    const reader = colours;
    if (!reader || isReading || drawn.length > MOST_CHARACTERS) return;
    isReading = true;
    const text = drawn;
    const coloured = await reader.read(text);
    isReading = false;
    if (reader !== colours) return colour();
    if (coloured && drawn.startsWith(text)) show(coloured, text, drawn);
    if (coloured && drawn !== text) await colour();
  }

  watch(
    () => toValue(language),
    (name) => {
      colours?.end();
      colours = name && openColours(name);
      show([], "", toValue(code));
      void colour();
    },
    { immediate: true },
  );
  watch(
    () => toValue(code),
    (text) => {
      show(lines.value, drawn, text);
      void colour();
    },
  );
  onScopeDispose(() => {
    colours?.end();
    colours = undefined;
  });
  return lines;
}

import { onScopeDispose } from "vue";
import { type PromptFile, withoutMarkers } from "../input/prompt-files.ts";
import type { PromptInputContext } from "../input/prompt-input-context.ts";

const CHANNEL = "tarn-local:draft-files";

/** A prompt with its files, which are not kept with its draft. */
type Whole = { text: string; files: readonly PromptFile[] };
type Message = { ask: string } | ({ answer: string } & Whole);

/** What composers had that are gone: their tab may have moved to another window, or be opened again. */
const left = new Map<string, Whole>();

/** To be called before a composer's files go with it. The slot is the same in all windows. */
export function leaveFiles(slotKey: string, { textInput, files }: PromptInputContext): void {
  if (files.value.length === 0) return;
  if (left.size === 0) openChannel((slot) => left.get(slot));
  left.set(slotKey, { text: textInput.value, files: files.value });
}

/** Gets the files of a draft from the composer in which it was begun. */
export function useFilesElsewhere(composer: PromptInputContext, slotKey: string): { ask(): void } {
  const { files, restoreFile, setTextInput, textInput } = composer;
  const here = (slot: string) =>
    slot === slotKey && files.value.length > 0 ? { text: textInput.value, files: files.value } : undefined;
  const channel = openChannel(here, (slot, whole) => {
    const isWanted = slot === slotKey && files.value.length === 0 && textInput.value === withoutMarkers(whole.text);
    if (!isWanted) return;
    for (const file of whole.files) restoreFile(file);
    setTextInput(whole.text);
  });
  onScopeDispose(() => channel.close());
  return { ask: () => channel.postMessage({ ask: slotKey } satisfies Message) };
}

function openChannel(
  find: (slotKey: string) => Whole | undefined,
  take = (_slotKey: string, _whole: Whole) => {},
): BroadcastChannel {
  const channel = new BroadcastChannel(CHANNEL);
  channel.onmessage = ({ data }: MessageEvent<Message>) => {
    if ("answer" in data) return take(data.answer, data);
    const whole = find(data.ask);
    if (whole) channel.postMessage({ answer: data.ask, ...whole } satisfies Message);
  };
  return channel;
}

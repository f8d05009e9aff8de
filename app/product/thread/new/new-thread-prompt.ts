import { defineStore } from "pinia";
import { markRaw, type Ref, shallowRef } from "vue";
import { createPromptBox, type PromptBox } from "../../conversation/composer/prompt-box.ts";

/** A thread whose start may have arrived although its answer did not. */
export type LostStart = { projectId: string; text: string; threadId: string };

/** The thread that the same prompt was to start before: sent again after that, it must not start a second one. */
export function takeLostThreadId(lostStart: Ref<LostStart | null>, projectId: string, { text }: { text: string }) {
  const lost = lostStart.value;
  lostStart.value = null;
  return lost?.projectId === projectId && lost.text === text ? lost.threadId : undefined;
}

/** A prompt for a new thread, and the start that it may have had already. */
export type NewThreadPrompt = PromptBox & { lostStart: Ref<LostStart | null> };

export const createNewThreadPrompt = (): NewThreadPrompt => ({ ...createPromptBox(), lostStart: shallowRef(null) });

/** What the person has begun to write. It is still there when they come back from another page. */
export const useNewThreadDraft = defineStore("new-thread-draft", () => ({ draft: markRaw(createNewThreadPrompt()) }));

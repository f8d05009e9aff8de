import { defineStore } from "pinia";
import { markRaw, type Ref, shallowRef } from "vue";
import type { DraftRecord } from "../../conversation/composer/drafts/draft-records.ts";
import { createPromptBox, type PromptBox } from "../../conversation/composer/prompt-box.ts";
import { useShellLayout } from "../../shell/base/shell-layout.ts";
import type { ComposerPrompt } from "../../shell/services/conversation/run-intent.ts";
import { isSamePrompt } from "./new-thread-starter.ts";

/** Clocks and stores round differently. */
const SLACK = 5_000;

/** Whether a prompt began a thread: the window may have gone before it heard so. */
export function useArrivedPrompts() {
  const { sidebarThreads } = useShellLayout();
  return ({ prompt, at }: NonNullable<DraftRecord["sent"]>): boolean =>
    sidebarThreads.value.some(
      ({ latestHumanPrompt, createdAt }) => latestHumanPrompt === prompt && createdAt.getTime() > at - SLACK,
    );
}

/** A thread whose start may have arrived although its answer did not. */
export type LostStart = { projectId: string; prompt: ComposerPrompt; threadId: string };

/** The thread that the same prompt was to start before: sent again after that, it must not start a second one. */
export function takeLostThreadId(lostStart: Ref<LostStart | null>, projectId: string, prompt: ComposerPrompt) {
  const lost = lostStart.value;
  lostStart.value = null;
  return lost?.projectId === projectId && isSamePrompt(lost.prompt, prompt) ? lost.threadId : undefined;
}

/** A prompt for a new thread, and the start that it may have had already. */
export type NewThreadPrompt = PromptBox & { lostStart: Ref<LostStart | null> };

export const createNewThreadPrompt = (): NewThreadPrompt => ({ ...createPromptBox(), lostStart: shallowRef(null) });

/** What the person has begun to write. It is still there when they come back from another page. */
export const useNewThreadDraft = defineStore("new-thread-draft", () => ({ draft: markRaw(createNewThreadPrompt()) }));

import { computed, nextTick, onScopeDispose, type Ref, shallowReadonly, shallowRef, watch } from "vue";
import { toast } from "#kit/toast.ts";
import { addresses } from "../autocomplete/mention-token.ts";
import { type PromptFile, withoutMarkers } from "../input/prompt-files.ts";
import type { PromptInputContext } from "../input/prompt-input-context.ts";
import { type DraftRecord, draftRecords, SAVED } from "./draft-records.ts";
import { useDraftScope } from "./draft-scope.ts";
import { useFilesElsewhere } from "./files-elsewhere.ts";
import { type ListedDraft, usePromptDrafts } from "./prompt-drafts.ts";

type ComposerDraftOptions = {
  /** Whose window this is, once it is known. */
  scopeKey: Readonly<Ref<string | null>>;
  /** The place in which the composer stands, such as a thread. */
  slotKey: string;
  /** The text came from the earlier prompts, and not from the person's hand. */
  isRecalled?: (text: string) => boolean;
  /** Whether a prompt that left before the window went has arrived. */
  hasArrived?: (sent: NonNullable<DraftRecord["sent"]>) => boolean;
  /** Whether a text can ask a model or a specialist here. */
  canAsk?: () => boolean;
  /** The question of an agent that the text is to answer. */
  answers?: () => string | undefined;
};

export type ComposerDraft = ReturnType<typeof useComposerDraft>;

/**
 * The composers whose place has been read, with how many files the draft had that they go on with: from then on the
 * place holds what was written in them.
 */
const settled = new WeakMap<PromptInputContext, Readonly<Ref<number>>>();

/** Whether a composer goes on with a draft that had files, which are not kept with it. */
export const lacksDraftFiles = (composer: PromptInputContext): boolean => (settled.get(composer)?.value ?? 0) > 0;

/** The files of prompts that were put aside: they last as long as the window. */
const filesAside = new Map<string, readonly PromptFile[]>();

/** Makes room for another prompt. Any composer can take this one up again; false when it can't be kept. */
export function putPromptAside(
  { files, clearFiles }: Pick<PromptInputContext, "files" | "clearFiles">,
  scopeKey: string,
  draft: DraftRecord,
  slotKey = SAVED + crypto.randomUUID(),
): boolean {
  if (!draftRecords.putAside(scopeKey, draft, slotKey)) return false;
  filesAside.set(slotKey, files.value);
  clearFiles();
  return true;
}

/**
 * Keeps the text of a composer from its first letter until it is sent, so that it is there again in the next window
 * that shows the same place: after a restart, or when its tab moves there.
 */
export function useComposerDraft(
  composer: PromptInputContext,
  {
    scopeKey: owner,
    slotKey,
    isRecalled = () => false,
    hasArrived = () => false,
    canAsk = () => true,
    answers = () => undefined,
  }: ComposerDraftOptions,
) {
  const { textInput, mention, files, inFlightSubmitText, isLoading } = composer;
  const scopeKey = useDraftScope(owner);
  /** What was put back here, while the person may want to be rid of it. */
  const restored = shallowRef<DraftRecord | null>(null);
  const missingFiles = computed(() => (files.value.length === 0 ? (restored.value?.attachmentCount ?? 0) : 0));
  /** What stands here, when it was sent before it came back: its answer never came. */
  const sentBefore = shallowRef<DraftRecord | null>(null);
  const list = usePromptDrafts(scopeKey);
  /** The draft that the person took from those put aside and goes on with: put aside again, it takes its own place. */
  let takenFrom: string | null = null;
  /** The one that was on its way with the last prompt, and goes when that arrives. */
  let sentFrom: { place: string; text: string | undefined } | null = null;

  const record = (text: string, answered = answers()): DraftRecord => ({
    text: withoutMarkers(text),
    attachmentCount: files.value.length,
    editedAt: Date.now(),
    ...(mention.value && addresses(text, mention.value.handle) && { mention: mention.value }),
    ...(answered && { answers: answered }),
  });
  /** Where this is kept: the slot may have the text of another window. */
  const ownSlot = () => (scopeKey.value === null ? slotKey : draftRecords.ownSlot(scopeKey.value, slotKey));
  const isOwn = (listed: ListedDraft) => listed.slotKey === ownSlot();
  let isRestoring = false;
  let isTyped = false;
  function keep(): void {
    const text = textInput.value;
    if (isRestoring) return;
    if (text.trim() === "") {
      restored.value = null;
      takenFrom = null;
    }
    if (scopeKey.value === null || (text !== "" && text === inFlightSubmitText.value)) return;
    const wasTyped = isTyped;
    isTyped = !isRecalled(text) && !composer.isPrefilled();
    // An earlier prompt is no draft, and what was typed before it is none any more.
    if (isTyped || wasTyped) draftRecords.write(scopeKey.value, slotKey, record(isTyped ? text : ""));
  }
  watch([textInput, mention], keep, { flush: "sync" });

  const elsewhere = useFilesElsewhere(composer, slotKey);
  function show(draft: DraftRecord | null): void {
    unrecorded(() => composer.setTextInput(draft?.text ?? ""));
    if (draft?.attachmentCount) elsewhere.ask();
    restored.value = draft;
    sentBefore.value = draft;
    void nextTick().then(() => unrecorded(() => ask(draft?.mention)));
  }
  function unrecorded(change: () => void): void {
    isRestoring = true;
    change();
    isRestoring = false;
  }
  /** Comes a moment after the text: for a composer, a text that changes is another question. */
  function ask(asked: DraftRecord["mention"]): void {
    if (asked && addresses(textInput.value, asked.handle)) mention.value = asked;
  }
  function restore(scope: string | null, before?: string | null): void {
    if (scope === null) return;
    const earlier = draftRecords.take(scope, slotKey);
    const isFirst = Boolean(before) || !settled.has(composer);
    settled.set(composer, missingFiles);
    if (textInput.value.trim() !== "") {
      // The person was faster, or came with a prompt.
      const isOther = earlier && earlier.text !== withoutMarkers(textInput.value);
      const isDone = earlier?.sent && hasArrived(earlier.sent);
      if (isFirst && isOther && !isDone && draftRecords.putAside(scope, earlier)) draftRecords.remove(scope, ownSlot());
      if (isOther || !earlier?.sent) return keep();
      sentBefore.value = earlier;
      return;
    }
    show(earlier);
  }
  function tellNotSaved(): void {
    toast.error("Could not save draft", {
      description: "Your prompt is still in the composer. Please try again.",
    });
  }
  watch(scopeKey, restore, { immediate: true });
  const sentElsewhere = ({ text }: DraftRecord) => {
    if (isLoading.value || text !== withoutMarkers(textInput.value)) return;
    discard();
    composer.clearFiles();
  };
  onScopeDispose(draftRecords.onArrived(() => scopeKey.value, slotKey, sentElsewhere));
  // Sent once more, it would be done twice.
  watch(
    () => sentBefore.value?.sent && textInput.value === sentBefore.value.text && hasArrived(sentBefore.value.sent),
    (arrived) => arrived && discard(),
    { immediate: true },
  );
  function discard(): void {
    takenFrom = null;
    restored.value = null;
    composer.clearInput();
  }

  return {
    restored: shallowReadonly(restored),
    /** How many files it had that are not here. */
    missingFiles,
    discard,

    /** The prompt leaves now. Should its answer never come, the next window can tell whether it arrived. */
    noteSent(prompt: string): void {
      if (scopeKey.value === null) return;
      const text = takenFrom ? draftRecords.read(scopeKey.value, takenFrom)?.text : undefined;
      sentFrom = takenFrom ? { place: takenFrom, text } : null;
      const sent = { prompt, at: Date.now() };
      draftRecords.write(scopeKey.value, slotKey, { ...record(textInput.value), sent });
    },
    /** The prompt has arrived. The composer may be gone by then, and with it what would see its box become empty. */
    noteArrived(prompt: string): void {
      if (scopeKey.value === null) return;
      if (sentFrom) {
        const { place, text } = sentFrom;
        // Meanwhile another text may have been put there.
        if (draftRecords.read(scopeKey.value, place)?.text === text) draftRecords.remove(scopeKey.value, place);
        // What was typed behind it is another text too.
        if (takenFrom === place) takenFrom = null;
        sentFrom = null;
      }
      list.refresh();
      if (draftRecords.read(scopeKey.value, ownSlot())?.sent?.prompt === prompt)
        draftRecords.arrive(scopeKey.value, slotKey);
    },

    /** Puts the text aside, for any composer to take up again. */
    save(): void {
      const text = textInput.value;
      if (scopeKey.value === null || isLoading.value || text.trim() === "") return;
      if (!draftRecords.putAside(scopeKey.value, record(text), takenFrom ?? undefined)) return tellNotSaved();
      const hasFiles = files.value.length > 0;
      discard();
      toast.success("Draft saved", {
        id: SAVED,
        description: hasFiles
          ? "Text saved in Prompt drafts. Attachments remain in the composer and are not saved."
          : "Find it in Prompt drafts whenever you’re ready.",
      });
    },

    /** All that was begun and not sent. */
    drafts: list.drafts,
    /** What was begun elsewhere or put aside. */
    others: computed(() => list.drafts.value.filter((listed) => !isOwn(listed))),
    refreshDrafts: list.refresh,
    /** Writes a listed draft into this composer. What stood there takes its place in the list. */
    select({ slotKey: from, text, mention: asked }: ListedDraft): void {
      const current = record(textInput.value);
      list.refresh();
      const isListed = list.drafts.value.some((listed) => !isOwn(listed) && listed.text === current.text);
      let isReplaced = false;
      if (scopeKey.value !== null && current.text.trim() !== "" && !isListed) {
        if (!putPromptAside(composer, scopeKey.value, current, takenFrom ?? undefined)) return tellNotSaved();
        isReplaced = from === takenFrom;
        list.refresh();
      }
      takenFrom = from.startsWith(SAVED) && !isReplaced ? from : null;
      if (takenFrom && scopeKey.value !== null) draftRecords.take(scopeKey.value, takenFrom);
      composer.setTextInput(text);
      for (const file of filesAside.get(from) ?? []) composer.restoreFile(file);
      restored.value = { ...record(text), attachmentCount: 0 };
      if (canAsk()) void nextTick().then(() => ask(asked));
    },
    remove({ slotKey: from, text }: ListedDraft): void {
      if (scopeKey.value === null) return;
      if (from === ownSlot() && textInput.value === text) discard();
      draftRecords.remove(scopeKey.value, from);
    },
  };
}

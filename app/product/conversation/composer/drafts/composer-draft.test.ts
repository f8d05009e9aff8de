/*
 * Checks how drafts are kept, restored, put aside and given up. Each call of `open` stands for a
 * window: it makes a composer with its draft over the one stubbed `localStorage`, so what one
 * window writes the next can find. Most tests therefore write in one and read the result in a
 * freshly opened other. Thread and `scopeKey` decide which draft a window gets.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import { toast } from "#kit/toast.ts";
import { attachmentMarker } from "../input/prompt-files.ts";
import { createPromptInputContext } from "../input/prompt-input-context.ts";
import { createRecallNavigator } from "../recall/recall-navigator.ts";
import { useComposerDraft } from "./composer-draft.ts";

// With a journal that notes and replays nothing, no text in these tests can come back from there.
vi.mock("../../../shell/services/unsent-words/words-journal.ts", () => ({
  createWordsJournal: () => ({ note() {}, replay: async () => {} }),
}));
vi.mock("#kit/toast.ts", () => ({ toast: { success: vi.fn(), error: vi.fn() } }));

let stored: Map<string, string>;
/**
 * The one key that stays in storage when no draft is left; without it a window can't tell whose
 * drafts to show before `scopeKey` is known.
 */
const SCOPE = "tarn-local:draft-scope";
beforeEach(() => {
  stored = new Map();
  // Reads as empty and drops what is written, so it can't stand in for `localStorage`.
  vi.stubGlobal("sessionStorage", { getItem: () => null, setItem() {}, removeItem() {} });
  // Reads `stored` anew on each call, and offers `key` and `length` as well, so that the entries
  // can be walked through.
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
    key: (index: number) => [...stored.keys()][index] ?? null,
    get length() {
      return stored.size;
    },
  });
  // Vitest runs a function that `beforeEach` returns after the test, so the stubs don't reach the
  // next one.
  return () => vi.unstubAllGlobals();
});

/** A window that shows the thread. */
function open(
  thread: string,
  {
    scopeKey = ref<string | null>("me"),
    onSubmit = (): unknown => null,
    hasArrived = (): boolean => false,
    isRecalled = (_text: string): boolean => false,
    canAsk = (): boolean => true,
    prefilled = "",
  } = {},
) {
  // The scope owns the watchers, as there is no component here. It is never stopped, so windows
  // that were opened earlier stay live beside later ones.
  return effectScope().run(() => {
    const composer = createPromptInputContext({ onSubmit });
    // Has to come before `useComposerDraft`, which then meets a composer that already has a text.
    composer.prefill(prefilled);
    const draft = useComposerDraft(composer, { scopeKey, slotKey: thread, hasArrived, isRecalled, canAsk });
    return { ...composer, draft };
  })!;
}

test("what was written for a thread is there in the next window, until it is sent", async () => {
  const composer = open("a");
  composer.setTextInput("Half a sentence");
  expect(open("a").textInput.value).toBe("Half a sentence");
  expect(open("b").textInput.value).toBe("");
  expect(open("a", { scopeKey: ref("somebody else") }).textInput.value).toBe("");
  await composer.submitForm();
  expect(open("a").textInput.value).toBe("");
  // Sending takes the entry out of storage and doesn't leave an empty one behind.
  expect([...stored.keys()]).toEqual([SCOPE]);
});

test("a text that the person began before it was known whose window this is counts, and the older one is put aside", () => {
  open("a").setTextInput("Older");
  // Makes the windows below start without knowing whose they are, although a draft of `me` is
  // already stored.
  stored.delete(SCOPE);
  const scopeKey = ref<string | null>(null);
  const [writing, waiting] = [open("a", { scopeKey }), open("b", { scopeKey })];
  writing.setTextInput("Newer");
  // This window has the default scope, so it stores a draft for `me` while `waiting` still has
  // none and stays empty.
  open("b").setTextInput("Kept");
  scopeKey.value = "me";
  // The draft takes up the new scope some time after the assignment, so the result is polled for.
  return vi.waitFor(() => {
    expect(writing.textInput.value).toBe("Newer");
    expect(waiting.textInput.value).toBe("Kept");
    expect(open("a").textInput.value).toBe("Newer");
    // `Older` lost its place in thread `a` to `Newer` but is still listed. Sorting leaves the
    // order out of the check.
    expect(waiting.draft.drafts.value.map(({ text }) => text).sort()).toEqual(["Kept", "Newer", "Older"]);
  });
});

test("what is written while the controller is away is there in the next window", () => {
  open("a").setTextInput("Half a");
  const away = { scopeKey: ref<string | null>(null) };
  const composer = open("a", away);
  // The scope is null, but its stored key is still there, so the draft shows at once.
  expect(composer.textInput.value).toBe("Half a");
  composer.setTextInput("Half a sentence");
  expect(open("a", away).textInput.value).toBe("Half a sentence");
  away.scopeKey.value = "somebody else";
  // The last window is `me` again: the text stays with the one it was written for, even after the
  // other window turned out to be somebody else's.
  expect(open("a").textInput.value).toBe("Half a sentence");
});

test("a question is still one for whom it asks after a reload, and taken up where they can be asked", async () => {
  const specialist = { slug: "qa", handle: "qa", name: "QA" };
  const mention = { ...specialist, key: "bot:qa", kind: "specialist", specialist, submissionId: "1" } as const;
  const asking = open("a");
  asking.setTextInput("@qa is this right?");
  asking.mention.value = mention;
  const next = open("a");
  await nextTick();
  expect(next.mention.value).toEqual(mention);

  // Both take up the same draft. Where `canAsk` says no, the mention is dropped.
  const [elsewhere, nobody] = [open("b"), open("c", { canAsk: () => false })];
  for (const { draft } of [elsewhere, nobody]) draft.select(draft.drafts.value[0]!);
  await nextTick();
  expect([elsewhere.mention.value, nobody.mention.value]).toEqual([mention, null]);
  next.setTextInput("Is this right?");
  expect(open("a").draft.restored.value).not.toHaveProperty("mention");
});

test("a prompt that is given to go on from puts the draft aside, and becomes one when it is changed", () => {
  open("a").setTextInput("Changed for an hour");
  const given = open("a", { prefilled: "Given" });
  const texts = () => given.draft.drafts.value.map(({ text }) => text);
  // The composer keeps the given text, nothing counts as restored, and the older draft can still
  // be found in the list.
  expect([given.textInput.value, given.draft.restored.value, texts()]).toEqual([
    "Given",
    null,
    ["Changed for an hour"],
  ]);
  given.setTextInput("Given!");
  expect(open("a").textInput.value).toBe("Given!");
});

test("a full or broken storage keeps nobody from writing", () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // The first value is no JSON at all; the second is, but its text is a number. Both must read as
  // no draft.
  for (const key of ["{", '{"text":1}']) {
    stored.set("tarn-local:prompt-draft:me:a", key);
    expect(open("a").textInput.value).toBe("");
  }
  localStorage.setItem = () => {
    throw new DOMException("Full", "QuotaExceededError");
  };
  const composer = open("a");
  composer.setTextInput("Text");
  expect(composer.textInput.value).toBe("Text");
  // Storage refuses each write by now, so this text can only come from what the page holds in
  // memory.
  expect(open("a").textInput.value).toBe("Text");
  composer.setTextInput("");
});

test("files stay out of a draft, and leave no trace in its text", () => {
  const marker = attachmentMarker("a");
  open("a").setTextInput(`${marker} The total on ${marker} is wrong`);
  expect(open("a").textInput.value).toBe("The total on is wrong");
});

test("an earlier prompt is no draft, and what is deleted after a look at one does not come back", () => {
  const recall = createRecallNavigator(() => [{ id: "1", text: "Earlier" }]);
  // The draft asks the same navigator that puts the earlier prompts in, so it knows which texts
  // are not the person's new words.
  const { textInput, setTextInput } = open("a", { isRecalled: recall.ownsText });
  // Plays a key with the cursor at the end of the text and writes the answer into the composer.
  // The `!` holds only for keys that the navigator handles.
  const press = (key: string) => {
    const text = textInput.value;
    const modifiers = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
    const state = { composing: false, handled: false, menuOpen: false, attachmentCount: 0, visualLine: {} };
    const selection = { start: text.length, end: text.length };
    setTextInput(recall.keydown({ key, text, selection, ...modifiers, ...state })!.text);
  };
  const kept = () => open("a").textInput.value;
  press("ArrowUp");
  expect([textInput.value, kept()]).toEqual(["Earlier", ""]);
  setTextInput("Earlier!");
  expect(kept()).toBe("Earlier!");
  // Changed back to exactly the earlier prompt, the text stops being a draft.
  setTextInput("Earlier");
  expect(kept()).toBe("");
  press("Escape");
  setTextInput("Typed");
  setTextInput("");
  expect(kept()).toBe("");
});

test("what was put back can be discarded or put aside, and taken up again anywhere", () => {
  open("a").setTextInput("Half a sentence");
  const composer = open("a");
  expect(composer.draft.restored.value?.text).toBe("Half a sentence");
  composer.draft.save();
  // Saving empties the composer and ends the restoring. The thread opens blank afterwards, and the
  // text lives on in the list.
  expect([composer.textInput.value, composer.draft.restored.value]).toEqual(["", null]);
  expect(open("a").textInput.value).toBe("");

  const other = open("b");
  const [saved] = other.draft.drafts.value;
  other.draft.select(saved!);
  expect(other.textInput.value).toBe("Half a sentence");
  other.setTextInput("A whole sentence");
  other.draft.save();
  // The draft was taken up, changed and saved, so the new text replaces the old entry.
  expect(other.draft.drafts.value.map(({ text }) => text)).toEqual(["A whole sentence"]);
  other.draft.remove(other.draft.drafts.value[0]!);
  expect([...stored.keys()]).toEqual([SCOPE]);
});

test("a draft that is taken up changes places with what stands in the composer", () => {
  open("a").setTextInput("Begun elsewhere");
  const { addFiles, draft, files, setTextInput, textInput } = open("b");
  const texts = () => draft.drafts.value.map(({ text }) => text).sort();
  // Finds a draft by its text, which has to be in the list.
  const take = (text: string) => draft.select(draft.drafts.value.find((listed) => listed.text === text)!);
  setTextInput("Begun here");
  addFiles([new File(["a"], "a.png", { type: "image/png" })]);
  take("Begun elsewhere");
  // The text is there twice because thread `a` keeps its own while `b` now has it too. What stood
  // in `b` was put aside.
  expect([textInput.value, texts()]).toEqual(["Begun elsewhere", ["Begun elsewhere", "Begun elsewhere", "Begun here"]]);
  // Files go aside together with their text, and come back with it below.
  expect(files.value).toEqual([]);
  take("Begun here");
  expect(files.value).toMatchObject([{ filename: "a.png" }]);
  setTextInput("Begun here, and changed");
  take("Begun elsewhere");
  expect(texts()).toEqual(["Begun elsewhere", "Begun elsewhere", "Begun here, and changed"]);
});

test("a draft that was taken up goes when it is sent, and stays when another text is written in its place", async () => {
  // Plays a submit during which the person types on: the prompt is noted as sent, the text grows,
  // and then the arrival is noted.
  const { draft, setTextInput, submitForm } = open("a", {
    onSubmit() {
      draft.noteSent("Kept");
      setTextInput("Kept, and the next");
      draft.noteArrived("Kept");
    },
  });
  const texts = () => draft.drafts.value.map(({ text }) => text).sort();
  const take = () => draft.select(draft.drafts.value.find(({ text }) => text === "Kept")!);
  setTextInput("Kept");
  draft.save();
  take();
  setTextInput("");
  setTextInput("Another");
  draft.save();
  // Emptying the composer cut the tie to the draft that was taken up, so saving `Another` adds an
  // entry and leaves `Kept`.
  expect(texts()).toEqual(["Another", "Kept"]);
  take();
  await submitForm();
  draft.save();
  // The arrived prompt is cut from the front of the text, so `Kept, and the next` leaves `, and
  // the next`. The draft that was sent is gone.
  expect(texts()).toEqual([", and the next", "Another"]);
});

test("a draft that is taken up once more leaves what was made of it", () => {
  const { draft, setTextInput } = open("a");
  setTextInput("Kept");
  draft.save();
  const [kept] = draft.drafts.value;
  draft.select(kept!);
  setTextInput("Kept, and changed");
  // Taking up the same draft again first puts the changed text aside as an entry of its own, so
  // both remain.
  draft.select(kept!);
  draft.save();
  expect(draft.drafts.value.map(({ text }) => text).sort()).toEqual(["Kept", "Kept, and changed"]);
});

test("no draft takes the place of a text that can't be put aside", () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  open("a").setTextInput("Begun elsewhere");
  const { draft, setTextInput, textInput } = open("b");
  setTextInput("Begun here");
  const elsewhere = draft.drafts.value.find(({ text }) => text === "Begun elsewhere")!;
  // From here on nothing can be put aside, so `select` has to leave the composer as it is and
  // report the failure.
  localStorage.setItem = () => {
    throw new DOMException("Full", "QuotaExceededError");
  };
  draft.select(elsewhere);
  expect(textInput.value).toBe("Begun here");
  expect(toast.error).toHaveBeenCalledWith("Could not save draft", expect.anything());
});

test("the ten newest drafts are listed", () => {
  vi.useFakeTimers();
  for (let n = 1; n <= 12; n++) {
    // Gives each draft a time of its own, from 1 to 12 ms, so that newest first is well defined.
    // The two oldest, 1 and 2, fall out of the list.
    vi.setSystemTime(n);
    open(`thread ${n}`).setTextInput(`${n}`);
  }
  vi.useRealTimers();
  const listed = open("new").draft.drafts.value.map(({ text }) => Number(text));
  expect(listed).toEqual([12, 11, 10, 9, 8, 7, 6, 5, 4, 3]);
});

test("a prompt that arrived although the window went before the answer is not offered again", async () => {
  // An answer that never comes, as for a window that closes too early. The submit below is not
  // awaited, since it would never end.
  const composer = open("a", { onSubmit: () => new Promise(() => {}) });
  composer.setTextInput("/ask why");
  void composer.submitForm();
  // What is sent differs from what was written, so the arrival has to be recognized by the sent
  // text and not by `/ask why`.
  composer.draft.noteSent("Answer: why");
  expect(open("a").textInput.value).toBe("/ask why");
  const runs = ref<string[]>([]);
  // Reads a ref, so the draft can notice a run that turns up after the window has opened.
  const hasArrived = () => runs.value.includes("Answer: why");
  const next = open("a", { hasArrived });
  // Nothing shows yet that the prompt arrived, so it is offered again.
  expect(next.textInput.value).toBe("/ask why");
  // The page was left meanwhile, and is there again.
  effectScope().run(() => useComposerDraft(next, { scopeKey: ref("me"), slotKey: "a", hasArrived }));
  // The note of what was sent outlives the second setup; without it the later run could not be
  // matched.
  expect(open("a").draft.restored.value?.sent?.prompt).toBe("Answer: why");
  runs.value = ["Answer: why"];
  // The composer is cleared in reaction to the changed ref, which takes a tick.
  await nextTick();
  expect(next.textInput.value).toBe("");
});

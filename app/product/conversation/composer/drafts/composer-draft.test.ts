import { beforeEach, expect, test, vi } from "vitest";
import { effectScope, ref } from "vue";
import { createPromptInputContext } from "../input/prompt-input-context.ts";
import { useComposerDraft } from "./composer-draft.ts";

let stored: Map<string, string>;
beforeEach(() => {
  stored = new Map();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  });
  return () => vi.unstubAllGlobals();
});

/** A window that shows the thread. */
function open(thread: string, { scopeKey = ref<string | null>("me"), onSubmit = () => {} } = {}) {
  return effectScope().run(() => {
    const composer = createPromptInputContext({ onSubmit });
    useComposerDraft(composer, { scopeKey, slotKey: thread });
    return composer;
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
  expect(stored.size).toBe(0);
});

test("a text that the person began before it was known whose window this is counts, not the older one", () => {
  open("a").setTextInput("Older");
  const scopeKey = ref<string | null>(null);
  const [writing, waiting] = [open("a", { scopeKey }), open("b", { scopeKey })];
  writing.setTextInput("Newer");
  open("b").setTextInput("Kept");
  scopeKey.value = "me";
  return vi.waitFor(() => {
    expect(writing.textInput.value).toBe("Newer");
    expect(waiting.textInput.value).toBe("Kept");
    expect(open("a").textInput.value).toBe("Newer");
  });
});

test("a full or broken storage keeps nobody from writing", () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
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
});

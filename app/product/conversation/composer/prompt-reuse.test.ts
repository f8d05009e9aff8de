/*
 * Runs usePromptReuse against a real prompt input context, with file loading, thread creation and
 * toasts replaced by mocks. Each test opens a fresh composer, calls reusePrompt or recovery.retry,
 * and then checks the draft, the files and the toast titles gathered in `told`. The ids of the
 * runs in progress are checked where calls overlap or retry. Loads that fail, hang or type into
 * the draft are queued for one call each, so the next call gets the picture again.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createSSRApp, effectScope } from "vue";
import { renderToString } from "vue/server-renderer";
import { toast } from "#kit/toast.ts";
import type { AttachmentContent } from "#shared/product/prompt-attachments.ts";
import { createPromptInputContext, type PromptInputOptions } from "./input/prompt-input-context.ts";
import { usePromptReuse } from "./prompt-reuse.ts";

const record = { runId: "r", prompt: "Look at [Image 1: shot.png]", attachments: [{ id: "a" }] };
const picture: AttachmentContent = { filename: "shot.png", mediaType: "image/png", url: "data:image/png;base64,YQ==" };

let told: string[];
beforeEach(() => {
  told = [];
  for (const kind of ["success", "warning", "error"] as const) {
    vi.spyOn(toast, kind).mockImplementation((title) => {
      told.push(title);
      return "";
    });
  }
});

/**
 * The composable provides to its descendants, so it has to be called in a component's setup.
 * Rendering to a string runs that setup without a DOM, and `reuse` is assigned only then, which is
 * why the render is awaited before the result is spread.
 */
async function open(options: PromptInputOptions = {}) {
  const composer = effectScope().run(() => createPromptInputContext(options))!;
  const loadAttachment = vi.fn(async () => picture);
  const wordsToRepeat = vi.fn(({ prompt }: { prompt: string }) => prompt);
  const startNewThread = vi.fn();
  const disabled = vi.fn(() => false);
  let reuse!: ReturnType<typeof usePromptReuse>;
  const setup = () => {
    reuse = usePromptReuse({
      composer: () => composer,
      disabled,
      focus: () => {},
      loadAttachment,
      wordsToRepeat,
      startNewThread,
      changeModel: () => {},
      timeout: 50,
    });
    return () => null;
  };
  await renderToString(createSSRApp({ setup }));
  return { ...reuse, composer, loadAttachment, wordsToRepeat, startNewThread, disabled };
}

test("an earlier prompt comes back with its files where they were", async () => {
  const { composer, reusePrompt, loadAttachment } = await open();
  await reusePrompt(record, "current-thread");
  const [file] = composer.files.value;
  // The label "[Image 1: shot.png]" becomes a marker with the id that the composer gave the file,
  // not the attachment's id "a" from the record.
  expect(composer.textInput.value).toBe(`Look at {{attachment:${file!.id}}}`);
  expect(file!.filename).toBe("shot.png");
  expect(loadAttachment).toHaveBeenCalledWith({ queryId: "r", attachmentId: "a" }, { signal: expect.anything() });
  expect(told).toEqual(["Prompt ready to use again."]);
});

test("a retry is sent at once", async () => {
  const onSubmit = vi.fn();
  const { recovery, composer, wordsToRepeat } = await open({ onSubmit });
  // These words replace the record's prompt altogether, so the submission shows that retry goes
  // through wordsToRepeat.
  wordsToRepeat.mockReturnValue("Look again");
  const retrying = recovery.retry(record);
  // reusePrompt sets the id before its first await, so it can be read while the retry is still
  // pending.
  expect(recovery.retryingRunId.value).toBe("r");
  await retrying;
  expect(onSubmit.mock.calls).toMatchObject([[{ text: "Look again" }]]);
  expect([composer.textInput.value, recovery.retryingRunId.value, told]).toEqual(["", null, []]);
});

test("a draft is never overwritten", async () => {
  const { composer, reusePrompt, recovery, candidates, loadAttachment } = await open();
  composer.setTextInput("Mine");
  await reusePrompt(record, "current-thread");
  await recovery.retry(record);
  expect(candidates.fill("A or B")).toBe(false);
  // Emptied so that the next call passes the check for an empty draft and reaches the load, where
  // the second comparison of drafts takes over.
  composer.setTextInput("");
  // Typing during the load makes the draft differ from the one noted before it, so the files are
  // dropped and the typed words stay.
  loadAttachment.mockImplementationOnce(async () => {
    composer.setTextInput("Typed meanwhile");
    return picture;
  });
  await reusePrompt(record, "current-thread");
  expect(composer.textInput.value).toBe("Typed meanwhile");
  expect(told).toEqual([
    "Clear the current draft before using another prompt.",
    "Clear the current draft before retrying this prompt.",
    "Clear the current draft before preparing a candidate selection.",
    "The draft changed, so the earlier prompt was not loaded.",
  ]);
});

test("what can't be loaded, takes too long or is not taken is told, and leaves nothing behind", async () => {
  const { composer, reusePrompt, loadAttachment } = await open({ accept: "text/*" });
  loadAttachment.mockRejectedValueOnce(new Error("That file is gone."));
  await reusePrompt(record, "current-thread");
  // This load never settles, so only the deadline of 50 ms can end the call.
  loadAttachment.mockReturnValueOnce(new Promise(() => {}));
  await reusePrompt(record, "current-thread");
  await reusePrompt(record, "current-thread");
  expect([composer.textInput.value, composer.files.value]).toEqual(["", []]);
  expect(told).toEqual([
    "That file is gone.",
    "Prompt attachments took too long to load.",
    "One or more attachments could not be reused.",
  ]);
});

test("another prompt takes the place of one that is still loading, and new threads begin elsewhere", async () => {
  const { composer, reusePrompt, loadAttachment, startNewThread, reusingPromptRunId } = await open();
  loadAttachment.mockReturnValueOnce(new Promise(() => {}));
  // Not awaited, since it has to be still loading when the second prompt aborts it. An aborted
  // call ends without a toast and leaves the ids to its successor.
  const first = reusePrompt(record, "current-thread");
  await reusePrompt({ runId: "s", prompt: "Other", attachments: [] }, "current-thread");
  await first;
  expect([composer.textInput.value, reusingPromptRunId.value, told]).toEqual([
    "Other",
    null,
    ["Prompt ready to use again."],
  ]);
  // The composer still holds "Other", which does not matter: a new thread is begun before the
  // draft is looked at.
  await reusePrompt(record, "new-thread");
  expect(startNewThread).toHaveBeenCalledWith(record);
});

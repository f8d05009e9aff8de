/*
 * Goes one file over the limit to set the refusal: a text that merely gains chips keeps the
 * message, and one that loses a chip clears it.
 */
import { expect, test } from "vitest";
import { effectScope, nextTick } from "vue";
import { MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import { attachmentMarker } from "./input/prompt-files.ts";
import { createPromptBox } from "./prompt-box.ts";

test("says that some files were left out until the person changes the prompt", async () => {
  const scope = effectScope();
  const { prompt, error } = scope.run(() => createPromptBox())!;
  const write = async (text: string) => {
    prompt.setTextInput(text);
    // The watcher that clears the message runs in Vue's queue, so reading before the tick would
    // give the old state.
    await nextTick();
    return error.value?.message;
  };
  await write("Compare with the first");
  const files = Array.from({ length: MAX_RUN_ATTACHMENTS + 1 }, (_, n) => new File(["x"], `${n}.txt`));
  const chips = prompt.addFiles(files).map(({ id }) => attachmentMarker(id));
  expect(await write(`Compare ${chips.join(" ")} with the first`)).toBe("Too many files. Some were not added.");
  expect(await write(`Compare ${chips.slice(1).join(" ")} with the first`)).toBeUndefined();
  scope.stop();
});

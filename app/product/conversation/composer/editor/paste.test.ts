/*
 * Drives takePasted with a stubbed clipboard against a real prompt box, for texts that can't be
 * attached and so come back as text or not at all.
 */
import { expect, test } from "vitest";
import { effectScope } from "vue";
import { PROMPT_MAX } from "#ipc/runs.ts";
import { MAX_RUN_ATTACHMENT_BYTES } from "#shared/product/prompt-attachment-limits.ts";
import { createPromptBox } from "../prompt-box.ts";
import { takePasted } from "./paste.ts";

test("a pasted text that is too large for a file is written out only if a prompt can carry it", () => {
  const scope = effectScope();
  const { prompt, error } = scope.run(() => createPromptBox())!;
  const paste = (text: string) =>
    takePasted({ getData: () => text, types: ["text/plain"], files: [] } as unknown as DataTransfer, prompt);
  expect(paste("x".repeat(MAX_RUN_ATTACHMENT_BYTES + 1))).toEqual({ text: "", hasFiles: false });
  expect(error.value?.message).toBe("All files exceed the maximum size.");

  // Attaches files until the box refuses one, so that the pastes below can only be written out or
  // dropped.
  while (paste("x".repeat(PROMPT_MAX)).hasFiles);
  // Exactly PROMPT_MAX is still written out, since only a greater length counts as lost.
  expect(paste("x".repeat(PROMPT_MAX)).text).toHaveLength(PROMPT_MAX);
  expect(paste("x".repeat(PROMPT_MAX + 1))).toEqual({ text: "", hasFiles: false });
  scope.stop();
});

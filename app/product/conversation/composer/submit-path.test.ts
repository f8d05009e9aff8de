/*
 * Checks which texts submitWritten lets go and which it keeps back with a reason. Its options are
 * stubs, and the helper folds each outcome into whether it was sent, whether submit was left
 * uncalled, and the last message given to refuse.
 */
import { expect, test, vi } from "vitest";
import type { ChosenMention } from "./autocomplete/mention-search.ts";
import type { PromptFile } from "./input/prompt-files.ts";
import { submitWritten } from "./submit-path.ts";

const ada: ChosenMention = {
  kind: "specialist",
  key: "ada",
  name: "Ada",
  handle: "ada",
  submissionId: "s",
  specialist: { slug: "ada", handle: "ada", name: "Ada" },
};
const file = new File(["a"], "a.png", { type: "image/png" });
const picture: PromptFile = {
  id: "a",
  type: "file",
  url: "data:image/png;base64,YQ==",
  mediaType: "image/png",
  filename: "a.png",
  file,
};

function submit(text: string, files: PromptFile[] = []) {
  const refuse = vi.fn((_message: string): false => false);
  const submit = vi.fn(async () => true);
  const sent = submitWritten(
    { text, files },
    {
      refuse,
      submit,
      commands: () => [],
      commandsLoaded: async () => {},
      // Ada is found for any text, but submitWritten drops her when the sent text does not address
      // her handle. That is why the rows of x count as plain prompts.
      mention: async () => ada,
      sendAs: () => undefined,
      seesPictures: () => true,
      runSettings: () => undefined,
      onLeave: () => () => {},
    },
  );
  return sent.then((isSent) => ({ isSent, isLeft: submit.mock.calls.length === 0, reason: refuse.mock.lastCall?.[0] }));
}

test.each([
  [
    "a prompt that is too long",
    "x".repeat(200_001),
    [],
    "A prompt has at most 200,000 characters. Attach the long text as a file instead.",
  ],
  [
    "a question that is too long",
    `@ada ${"x".repeat(64_000)}`,
    [],
    "A question to Ada has at most 64,000 characters. Shorten it first.",
  ],
  ["a question with a picture", "@ada Why?", [picture], "No files can go with a question to Ada. Remove them first."],
])("%s stays in the composer, with the reason", async (_, text, files, reason) => {
  expect(await submit(text, files)).toEqual({ isSent: false, isLeft: true, reason });
});

test("what just fits is sent", async () => {
  // Exactly at the limit still passes, and the picture may go along since nobody is asked.
  expect(await submit("x".repeat(200_000), [picture])).toMatchObject({ isSent: true, reason: undefined });
});

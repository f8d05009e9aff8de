/*
 * Checks the summary of what a model is handed: the labels of the system prompt's blocks and the
 * count of native messages for each reply.
 */
import { expect, test } from "vitest";
import { BLOCK_SEPARATOR } from "#lib/agent-runs/system-prompt/separate-block.ts";
import type { ContextMessage, RunPayload } from "../run-payload.ts";
import { contextManifest } from "./context-manifest.ts";

test("what a model is handed is told by short names, and a reply with its tools only when it used some", () => {
  const payload = { engineId: "codex:gpt", input: { model: "gpt", prompt: "Go" }, modelRow: null } as RunPayload;
  const systemPrompt = [
    `You are ${"a very helpful agent ".repeat(9)}. You work.`,
    "Rules:\n- One\n\nEnvironment (Tarn Local):\n- A container",
  ].join(BLOCK_SEPARATOR);
  const reply = (...roles: string[]): ContextMessage => ({
    role: "assistant",
    text: "Done",
    messages: roles.map((role) => ({ role, content: "" })),
  });
  // The first reply holds one message and used no tool, the second holds three around a tool
  // result.
  const history = [reply("assistant"), reply("assistant", "tool", "assistant")];
  const told = contextManifest(
    payload,
    { prompt: { text: "Go", images: [] }, systemPrompt },
    { history, folded: [], isSummarized: false },
  );
  // The long label is 15 fixed characters, 44 more and the ellipsis, 60 in all. The second block
  // gives two labels, since its blank line is followed by another heading.
  expect(told.systemPromptBlocks.map(({ label }) => label)).toEqual([
    expect.stringMatching(/^You are a very .{44}…$/),
    "Rules",
    "Environment (Tarn Local)",
  ]);
  // The plain reply counts as 0 although it has a message, and the one with a tool counts as 1
  // rather than 3.
  expect(told.entries.map(({ native }) => native)).toEqual([0, 1]);
});

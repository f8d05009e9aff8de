/*
 * Runs hand-made events through the reducer and checks what later readers get from the resulting
 * state: model messages, a plain text, search entries, changed files and the reads that keep their
 * contents. Most expectations hang on limits and name lists in the replay code, so the sizes of
 * the made-up results are chosen to fall just past them.
 */
import { expect, test } from "vitest";
import { project } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { ToolCall } from "#shared/events/tools.ts";
import { extractFileOps } from "../summary/file-operations.ts";
import { transcriptHistoryEntries } from "./history-entries.ts";
import { renderTranscriptAsAssistantText, renderTranscriptAsModelMessages } from "./render-transcript.ts";
import { retainedHistoryReads } from "./tool-replay.ts";

const said = (partId: string, text: string): TarnEvent => ({
  kind: "message.part",
  data: { partId, type: "text", text, final: true },
});

function called(name: ToolCall["name"], id: string, args: ToolCall["args"], end: { result?: unknown; error?: string }) {
  // Success follows from the absence of an error, so a call made with an empty `end` counts as
  // successful without output.
  const ok = end.error === undefined;
  return [
    { kind: "tool.call", data: { id, name, args, startedAt: 1 } },
    { kind: "tool.result", data: { id, ok, elapsedMs: 1, ...end } },
  ] satisfies TarnEvent[];
}

const RUN = "0f0e0d0c-1111-2222-3333-444444444444";
/**
 * One character over the 600 that a replayed result may have, which gives the "(+1 chars)" below.
 */
const long = "x".repeat(601);

test("a run is replayed as messages in which calls and results stay together", () => {
  const state = project([
    said("p1", " I look. "),
    ...called("Bash", "call:1", { command: "ls" }, { result: long }),
    ...called("Write", "2", { path: "a.md", content: "secret" }, { result: "written" }),
    said("p2", "Done."),
    { kind: "prompt.injected", data: { runId: "r2", text: "And the tests?", ts: 2 } },
  ]);
  const messages = renderTranscriptAsModelMessages(state, RUN, { runId: RUN });
  // Results are held back until the next text or added prompt, so both calls join the first text
  // in one message, their two results follow in another, and "Done." has to open a new one.
  expect(messages.map(({ role, content }) => `${role} ${content.length}`)).toEqual([
    "assistant 3",
    "tool 2",
    "assistant 1",
    "user 1",
  ]);
  const [, tools] = messages;
  // The id is the first 8 characters of the run id without dashes, then the call id with its colon
  // made an underscore.
  expect(tools!.content[0]).toMatchObject({ toolCallId: "0f0e0d0c-call_1", toolName: "Bash" });
  // The history key keeps the call's own id, colon included, because the entry is stored under it;
  // `:0` is its first piece. The backslashes come from stringifying a text that already holds
  // JSON.
  expect(JSON.stringify(tools)).toContain(
    `history_read({\\"runId\\":\\"${RUN}\\",\\"entryKey\\":\\"tool:call:1:0\\"})`,
  );
  expect(JSON.stringify(messages)).not.toContain("secret");

  // Without a `runId` the shortened result points to no history entry and tells only how much is
  // missing.
  expect(renderTranscriptAsAssistantText(state, {})).toBe(
    `I look.\n↳ Bash ls → ${"x".repeat(600)}… (+1 chars)\n↳ Write a.md\nDone.\n(user added mid-turn: And the tests?)`,
  );
});

test("instructions that were loaded are replayed whole, or are to be loaded again, but never in part", () => {
  const loaded = (id: string, originalName: string): TarnEvent[] =>
    called("Fallback", id, { name: "hats" }, { result: long }).map((event) =>
      event.kind === "tool.call" ? { ...event, data: { ...event.data, originalName } } : event,
    );
  const state = project([...loaded("1", "tarn__skill"), ...loaded("2", "tarn__load_guidance")]);
  // The part of the name after the last `__` decides: `skill` gives the notice to load again,
  // while `load_guidance` keeps all 601 characters and, being uncut, needs no reference.
  expect(renderTranscriptAsAssistantText(state, { runId: RUN })).toBe(
    `↳ tarn__skill → [Instructions loaded in an earlier turn. They still apply: load them again before related work.]\n↳ tarn__load_guidance → ${long}`,
  );
});

test("a run is told with the files that its patches changed, and with the questions that were answered", () => {
  // A move names its file twice, under the old path in the update header and the new one in the
  // move header, and both are listed.
  const patch =
    "*** Begin Patch\n*** Update File: a.ts\n*** Move to: b.ts\n-secret\n*** Add File: c.ts\n+secret\n*** End Patch";
  const changes = [{ path: "d.ts", kind: { type: "delete" }, diff: "secret" }];
  const asked = {
    id: "3",
    name: "Fallback",
    originalName: "AskUser",
    args: { prompt: "Delete it?" },
    startedAt: 1,
  } as const;
  const state = project([
    ...called("ApplyPatch", "1", { patch }, { result: "Changed." }),
    ...called("ApplyPatch", "2", { changes }, { result: changes }),
    { kind: "tool.call", data: asked },
    { kind: "tool.result", data: { id: "3", ok: true, result: "No", elapsedMs: 1 } },
  ]);
  expect(renderTranscriptAsAssistantText(state, {})).toBe(
    "↳ ApplyPatch a.ts, b.ts, c.ts\n↳ ApplyPatch d.ts\n(asked: Delete it? → answered: No)",
  );
  const [message] = renderTranscriptAsModelMessages(state, RUN, {});
  const input = (part: object) => ("input" in part ? part.input : null);
  // Patches and change lists shrink to their file names, which keeps the diffs out of the replay;
  // the question's arguments pass through as they are.
  expect(message!.content.map(input)).toEqual([{ files: ["a.ts", "b.ts", "c.ts"] }, { files: ["d.ts"] }, asked.args]);
  // The deleted `d.ts` and the moved `a.ts` count as modified as well.
  expect(extractFileOps(state).modified).toEqual(["a.ts", "b.ts", "c.ts", "d.ts"]);
});

test("a call of a tool that a model made up is replayed under a name that every provider takes", () => {
  const originalName = "repo_browser.read_file";
  // No result event follows, yet a result part is expected below, so that the call does not stand
  // without its answer.
  const state = project([
    { kind: "tool.call", data: { id: "1", name: "Fallback", originalName, args: {}, startedAt: 1 } },
  ]);
  const parts = renderTranscriptAsModelMessages(state, RUN, {}).map(({ content }) => content[0]);
  const toolName = "repo_browser_read_file";
  expect(parts).toMatchObject([
    { type: "tool-call", toolName },
    { type: "tool-result", toolName },
  ]);
});

test("the latest file reads keep their contents", () => {
  // The fifth read brings the total to 150,000, past the upper mark of 128,000, so the oldest are
  // dropped until it is at most 80,000: 120,000, 90,000, 60,000. The sixth makes 90,000, which is
  // under the upper mark, and three reads stay.
  const reads = Array.from({ length: 6 }, (_, index) =>
    called("Read", `${index}`, { path: `${index}` }, { result: "y".repeat(30_000) }),
  );
  const state = project(reads.flat());
  const kept = [...retainedHistoryReads([state])].map(({ call }) => call.id);
  expect(kept).toEqual(["3", "4", "5"]);
});

test("a run's entries for search hold its texts in pieces, and no media", () => {
  const state = project([
    ...called("Fallback", "t".repeat(200), { url: "x" }, { result: { screenshotJpegB64: "abc", title: "Shop" } }),
  ]);
  // The empty prompt yields no entry, and the 70,000 characters of the answer split into 32,000,
  // 32,000 and 6,000.
  const entries = transcriptHistoryEntries("", state, "z".repeat(70_000));
  expect(entries.map(({ key, text }) => [key.replace(/^[0-9a-f]{64}/, "hash"), text.length])).toEqual([
    ["hash:0", expect.any(Number)],
    ["final:0", 32_000],
    ["final:1", 32_000],
    ["final:2", 6_000],
  ]);
  // This field counts as media by its name alone, so even three characters are replaced.
  expect(entries[0]!.text).toContain("screenshotJpegB64: [media in original transcript]\ntitle: Shop");
});

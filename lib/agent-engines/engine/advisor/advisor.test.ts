/*
 * Runs a Claude Code lead with a Codex advisor against scripted model answers, once without and
 * once with a look into the code. The test and the scripts wait for each other: the advisor's note
 * frees the lead's second step, and the lead keeps calling tools until a request of its own holds
 * the note. Only then can it say its last word.
 */
import { expect, test } from "vitest";
import { agentRuns, transcriptOf } from "#test/agent-runs.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";

const advisor = { kind: "cli" as const, engineId: "codex:gpt-5.5", model: "gpt-5.5", provider: "codex" };
const globs = (count: number) => ({ tools: Array(count).fill({ tool: "Glob", input: { pattern: "*" } }) });

const NOTE = "[Note of your advisor, concern]";

/**
 * A run whose advisor answers from its own script. The lead's second step waits until the advisor has answered, and from
 * then on it works until it has heard of that: the agent's program takes a note in between two steps, sooner or later.
 */
async function advisedRun(inspectCode: boolean, advice: ModelStep[]) {
  // Resolved by the test once the note was emitted. Until then the lead hangs in its second step
  // and cannot finish before the advisor has spoken.
  const answered = Promise.withResolvers<void>();
  // Six results are what the advisor waits for before it looks, so the first step alone sets it
  // off.
  const lead: ModelStep[] = [globs(6), { ...globs(1), until: answered.promise }];
  const { start, server } = await agentRuns("claude-code", ({ body }) => {
    const asked = JSON.stringify(body);
    // Both models ask the same server, and only the advisor's instructions hold these words.
    if (asked.includes("You advise an AI agent")) return advice.shift();
    return lead.shift() ?? (asked.includes(NOTE) ? { text: "Thanks." } : globs(1));
  });
  const run = await start({ input: { advisor: { ...advisor, inspectCode } } });
  return { server, run, answered };
}

describeWith("Codex and Claude Code", "an advisor", () => {
  test.for([false, true])(
    "looks on and tells the lead what it overlooks (with a look into the code: %s)",
    async (inspects) => {
      const look = { tools: [{ tool: "workspace_glob", input: { pattern: "*" } }] };
      const note = { text: "CONCERN: There is a test for this. Run it." };
      const { run, server, answered } = await advisedRun(inspects, inspects ? [look, note] : [note]);
      expect(await run.next("advisor.note")).toMatchObject({ severity: "concern", model: "gpt-5.5" });
      answered.resolve();
      const { events, log, markers } = await run.end();
      expect(log).toBe("");
      const { state, shown } = transcriptOf(events);
      // The six Globs take up places 0 to 5, so the note stands at 6, before the Glob that was
      // held back.
      expect([shown[6], shown.at(-1)]).toEqual(["advisor-note", "Thanks."]);
      expect(state.advisorNotes).toMatchObject([{ text: "There is a test for this. Run it." }]);
      expect(JSON.stringify(server.prompts.at(-1)!.body)).toContain(NOTE);
      const calls = markers.filter((marker) => JSON.stringify(marker).includes('"role":"advisor"'));
      expect(calls.at(-1)).toMatchObject({ usage: { payload: { status: "complete", engineId: "codex:gpt-5.5" } } });
    },
  );
});

/*
 * Runs the real Codex and Claude Code programs against a model server that answers from a script,
 * and checks what the person sees, what the model was sent and what the usage ledger holds. Most
 * cases run for both agents, with AGENTS giving the tool names and wordings in which they differ.
 * A script is a list with one step for each request, or a function that chooses by the request.
 * Where order matters, promises, files and awaited events hold one side back until the other has
 * got far enough.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { AGENTS, agentRuns, type RealAgent, transcriptOf } from "#test/agent-runs.ts";
import { resumeAfter } from "#test/engine-runs.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";
import { waitingPrompts } from "#test/waiting-prompts.ts";
import { fieldsOf } from "../../loose-json.ts";

/**
 * Goes out as an attachment and is looked for unchanged in the request to the model.
 */
const PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
const BOTH: RealAgent[] = ["codex", "claude-code"];

type Markers = { markers: Record<string, unknown>[] };

/** What the usage ledger has of a run's processes: the latest word on each call counts. */
function recordedInput(...processes: Markers[]): number {
  // Records of one call share its id and carry growing totals, so a later one replaces the
  // earlier. Processes must therefore be given in the order they ran.
  const calls = new Map<unknown, number>();
  for (const marker of processes.flatMap(({ markers }) => markers)) {
    const { kind, payload } = fieldsOf(marker["usage"]);
    const { callId, tokens } = fieldsOf(payload);
    // Records without tokens, such as the one that a call starts with, are passed over.
    if (kind === "modelCall" && tokens) calls.set(callId, Number(fieldsOf(tokens)["inputTokens"]));
  }
  return [...calls.values()].reduce((sum, tokens) => sum + tokens, 0);
}

describeWith("Codex and Claude Code", "a run that an agent leads", () => {
  test.for(BOTH)("changes a file with our tools (%s)", async (agent) => {
    const { write } = AGENTS[agent];
    const { start, folder, leftSessions } = await agentRuns(agent, [
      {
        reasoning: "A file.",
        text: "I write it.",
        tools: [{ tool: write, input: { path: "a.txt", content: "Hello" } }],
      },
      { text: "Written.", usage: { input: 100, cached: 60, output: 7 } },
    ]);
    const { events, log, markers } = await (await start()).end();
    const { state, shown } = transcriptOf(events);
    expect(log).toBe("");
    expect(shown).toEqual(["A file.", "I write it.", 'Write: "Created a.txt."', "Written."]);
    expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("Hello");
    // The sum of both steps. The first counts 10 in and 5 out by default. The second has 100 in,
    // of which 60 were cached, and 7 out: 10 + 40 = 50, and 5 + 7 = 12. The context is the last
    // request alone, with its cached part, so 100.
    const tokens = { inputTokens: 50, cacheRead: 60, outputTokens: 12, cacheCreate: 0 };
    expect(state).toMatchObject({
      status: "done",
      fileChanges: [{ path: "a.txt", kind: "create" }],
      result: { outcome: "done", finalMessage: "Written.", usage: tokens, contextTokens: 100, failedToolCalls: 0 },
    });
    expect(markers.at(-1)).toMatchObject({ usage: { kind: "modelCall", payload: { status: "complete", tokens } } });
    // A run that has ended for good leaves no session of the agent behind.
    expect(leftSessions()).toEqual([]);
  });

  test.for(BOTH)("knows what was said before (%s)", async (agent) => {
    const { start, server } = await agentRuns(agent, [{ text: "8080." }]);
    const contextMessages = [
      { role: "user" as const, text: "Remember 8080." },
      { role: "assistant" as const, text: "I will." },
    ];
    const url = `data:image/png;base64,${PIXEL}`;
    const attachments = [{ filename: "a.png", mediaType: "image/png", byteSize: 70, url }];
    await (await start({ input: { contextMessages, attachments, prompt: "Which port?" } })).end();
    const request = JSON.stringify(server.prompts[0]!.body);
    expect(request).toContain("You are a test.");
    // The body is JSON on one line, so the pattern spans messages and proves their order: history
    // first, the new prompt last.
    expect(request).toMatch(/Remember 8080.*I will.*Which port\?/);
    expect(request).toContain(PIXEL);
  });

  test("goes on without a mark in its history once a version of Claude Code could not send that", async () => {
    const message = "A maximum of 4 blocks with cache_control may be provided. Found 5.";
    let isRefused = true;
    // Read at each request, so the same server refuses the first run and answers the second.
    const { start, server } = await agentRuns("claude-code", () =>
      isRefused ? { error: { status: 400, type: "invalid_request_error", message } } : { text: "8080." },
    );
    const contextMessages = [{ role: "user" as const, text: "Remember 8080.", runId: "r1" }];
    // Each call starts a run of its own with the same history. What the first one learned has to
    // outlast it.
    const ask = async () => transcriptOf((await (await start({ input: { contextMessages } })).end()).events).state;
    expect((await ask()).error?.message).toMatch(/Send the prompt again/);
    isRefused = false;
    expect(await ask()).toMatchObject({ status: "done", result: { finalMessage: "8080." } });
    const [known] = server.prompts.at(-1)!.body.messages[0].content;
    // Compares the whole block, so a cache_control left on it would fail here.
    expect(known).toEqual({ type: "text", text: expect.stringContaining("Remember 8080.") });
  });

  test.for(BOTH)("has failed when it ends without a word (%s)", async (agent) => {
    // A function, since the agent may ask again after an empty answer, and must get another empty
    // one.
    const { start } = await agentRuns(agent, () => ({}));
    const { state } = transcriptOf((await (await start()).end()).events);
    expect(state).toMatchObject({ status: "error", result: { error: { message: expect.stringMatching(/./) } } });
  });

  test.for(BOTH)("asks the person and goes on with the answer (%s)", async (agent) => {
    const { ask } = AGENTS[agent];
    const question = { prompt: "Red or blue?", options: ["Red", "Blue"] };
    const { start, server } = await agentRuns(agent, [{ tools: [{ tool: ask, input: question }] }, { text: "Blue." }]);
    const run = await start();
    // The token is needed to answer, and is no part of the question that the person sees.
    const { token, ...asked } = await run.next("question.ask");
    expect(asked).toEqual(question);
    await run.answer(token, "Blue, please");
    const { events } = await run.end();
    expect(transcriptOf(events).shown).toEqual(['AskUser: "Blue, please"', "Blue."]);
    // The transcript alone would not show that the answer also reached the model.
    expect(JSON.stringify(server.prompts[1]!.body)).toContain("Blue, please");
  });

  test.for(BOTH)("pauses on a question, and goes on in another process that knows everything (%s)", async (agent) => {
    const { ask } = AGENTS[agent];
    const { start, server, leftSessions } = await agentRuns(agent, [
      { text: "Let me ask.", tools: [{ tool: ask, input: { prompt: "Red or blue?" } }] },
      { text: "And?", tools: [{ tool: ask, input: { prompt: "Dark?" } }], usage: { input: 30 } },
      { text: "Dark blue.", usage: { input: 40 } },
    ]);
    const first = await start();
    const { runId } = first;
    await first.next("question.ask");
    // Stopping a run while its question is open pauses it: the last thing it tells is a
    // checkpoint, not an error.
    await first.cancel();
    const pause = await first.end();
    expect(pause.last).toMatchObject({ __suspend__: true, checkpoint: { ask: { toolName: "AskUser" } } });
    // The session has to stay, as the next process goes on from it.
    expect(leftSessions()).not.toEqual([]);

    // Still the same run, under the next generation, and started with the checkpoint and the
    // answer to it.
    const second = await start({ runId, generation: 2, input: { resume: resumeAfter(pause.last, "Blue") } });
    await second.next("question.ask");
    await second.cancel();
    const again = await second.end();
    const last = await start({ runId, generation: 3, input: { resume: resumeAfter(again.last, "Yes") } });
    const third = await last.end();

    const { shown, state } = transcriptOf([...pause.events, ...again.events, ...third.events]);
    expect(shown).toEqual(["Let me ask.", 'AskUser: "Blue"', "And?", 'AskUser: "Yes"', "Dark blue."]);
    expect(state.status).toBe("done");
    // Each of the three steps counts once, whichever process tells of it.
    expect(recordedInput(pause, again, third)).toBe(10 + 30 + 40);
    const request = JSON.stringify(server.prompts[2]!.body);
    // The last process has to know the first prompt, the words, the question and both answers, in
    // this order.
    expect(request).toMatch(/Do it\..*Let me ask\..*Red or blue\?.*answered: Blue.*answered: Yes/);
    expect(leftSessions()).toEqual([]);
  });

  test.for(BOTH)(
    "gets further prompts between two steps, and goes on for one after its last word (%s)",
    async (agent) => {
      const { prompts, localChannel } = await waitingPrompts();
      const { shell } = AGENTS[agent];
      // Keeps the tool at work until the test writes the file, so the first prompt surely arrives
      // during the step.
      const command = "until [ -e go ]; do sleep 0.05; done";
      const last = Promise.withResolvers<void>();
      const { start, folder, server } = await agentRuns(agent, [
        { tools: [{ tool: shell, input: { command } }] },
        { text: "I see.", until: last.promise, usage: { input: 20 } },
        { text: "Really done.", usage: { input: 30 } },
      ]);
      const contextMessages = [{ role: "user" as const, text: "Earlier.", runId: "r1" }];
      const run = await start({ input: { localChannel, contextMessages } });
      await run.next("tool.call");
      prompts.push({ runId: "p1", prompt: "Also b." });
      await run.signal("prompt-waiting:p1");
      writeFileSync(join(folder, "go"), "");
      // The second request is out and held open by its promise. A prompt pushed earlier could have
      // gone along with the first one.
      await vi.waitFor(() => expect(server.prompts).toHaveLength(2));
      // No signal tells of this one. It has to be found when the agent has said its last word and
      // is asked whether it goes on.
      prompts.push({ runId: "p2", prompt: "And c." });
      last.resolve();

      const { events, log } = await run.end();
      const { shown, state } = transcriptOf(events);
      expect(log).toBe("");
      expect(shown.slice(1)).toEqual(["person: Also b.", "I see.", "person: And c.", "Really done."]);
      // 10 by default, 20 and 30: the answer to the late prompt counts towards the same run.
      expect(state.result).toMatchObject({ finalMessage: "Really done.", usage: { inputTokens: 60 } });
      // The agent finished twice, but the run tells of its end once.
      expect(events.filter(({ kind }) => kind === "done")).toHaveLength(1);
      const requests = server.prompts.map(({ body }) => JSON.stringify(body));
      expect(requests[1]).toContain("Also b.");
      expect(requests[2]).toContain("And c.");
    },
  );

  test.for(BOTH)("takes a prompt at once that may not wait, whatever it does (%s)", async (agent) => {
    const { prompts, localChannel } = await waitingPrompts();
    const { ask, stopped } = AGENTS[agent];
    const { start } = await agentRuns(agent, [
      { text: "I write a long answer.", restUntil: new Promise(() => {}) },
      { tools: [{ tool: ask, input: { prompt: "How brief?" } }] },
      { text: "Done." },
    ]);
    const run = await start({ input: { localChannel } });
    await run.next("message.part");
    prompts.push({ runId: "p1", prompt: "Be brief." });
    await run.signal("steer-now:p1");
    // The second prompt meets an open question instead of a speaking model, and has to cut that
    // tool call short.
    await run.next("question.ask");
    prompts.push({ runId: "p2", prompt: "Never mind." });
    await run.signal("steer-now:p2");
    const { events } = await run.end();
    const { shown, state } = transcriptOf(events);
    expect(state).toMatchObject({ status: "done", result: { finalMessage: "Done." } });
    // Only "I" of the long answer was out when the first prompt came. How the question that was
    // cut reads differs between the agents.
    expect(shown).toEqual(["I", "person: Be brief.", expect.stringMatching(stopped), "person: Never mind.", "Done."]);
  });

  test("waits for the workflows that Claude Code starts by itself, and hears the person meanwhile", async () => {
    const { prompts, localChannel } = await waitingPrompts();
    const script = "export const meta = { name: 'look', description: 'Looks' }\nreturn await agent('SUBTASK')";
    const steps = [{ tools: [{ tool: "Workflow", input: { script } }] }, { text: "It runs." }, { text: "Heard." }];
    // Holds back the sub-agent's answer, so the workflow is still running while the person writes.
    const found = Promise.withResolvers<void>();
    const { start } = await agentRuns("claude-code", ({ body }) => {
      const [first] = body.messages;
      // The sub-agent asks the same server, and is known by the task in its first message. Its
      // requests must not use up the lead's steps.
      if (JSON.stringify(first).includes("SUBTASK")) return { text: "Red", until: found.promise };
      return steps.shift() ?? { text: "It is red." };
    });
    const reasoning = { providerOptions: { "claude-code": { effort: "ultracode" } } };
    const run = await start({ input: { reasoning, localChannel } });
    // Skips parts until this text is out. From then on the lead waits for its workflow.
    while ((await run.next("message.part")).text !== "It runs.");
    prompts.push({ runId: "p1", prompt: "Only the red ones." });
    await run.signal("prompt-waiting:p1");
    while ((await run.next("message.part")).text !== "Heard.");
    // Released only after "Heard.", which proves that the prompt did not wait for the workflow.
    found.resolve();
    const { shown, state } = transcriptOf((await run.end()).events);
    expect(shown.slice(1)).toEqual(["It runs.", "person: Only the red ones.", "Heard.", "It is red."]);
    expect(state.result).toMatchObject({ finalMessage: "It is red." });
  });

  test.for(BOTH)("ends at once when it is cancelled, and leaves nothing behind (%s)", async (agent) => {
    const { shell } = AGENTS[agent];
    const { start, leftSessions } = await agentRuns(agent, [
      { tools: [{ tool: shell, input: { command: "echo begun; sleep 600" } }] },
    ]);
    const run = await start();
    // Output shows that the command is running, so the cancel has a live process to end.
    await run.next("tool.output");
    await run.cancel();
    expect((await run.end()).last).toMatchObject({
      kind: "error",
      data: { code: "CANCELLED" },
    });
    // Waits, since the session may go a moment after the run's last event.
    await vi.waitFor(() => expect(leftSessions()).toEqual([]));
  });

  test.for(BOTH)("tells what it used when it is stopped while a tool works (%s)", async (agent) => {
    const { shell } = AGENTS[agent];
    const { start } = await agentRuns(agent, [
      { tools: [{ tool: shell, input: { command: "echo begun; sleep 600" } }], usage: { input: 3_000 } },
    ]);
    const run = await start();
    await run.next("tool.output");
    await run.cancel();
    const end = await run.end();
    expect(end.last).toMatchObject({ kind: "error", data: { code: "CANCELLED", usage: { inputTokens: 3_000 } } });
    // The ledger has to agree with the error that the person gets.
    expect(recordedInput(end)).toBe(3_000);
  });

  const failure = (status: number, type: string, message: string) =>
    Array(12).fill({ error: { status, type, message } });
  // The second entry only completes the test's title. The patterns follow what the person reads,
  // which need not be the provider's words: "Wrong key" turns into a refused sign-in.
  test.for<[RealAgent, string, ModelStep[], RegExp]>([
    ["codex", "throttles", failure(429, "usage_limit_reached", "Enough"), /usage limit/],
    ["claude-code", "throttles", failure(429, "rate_limit_error", "Enough"), /Enough/],
    ["claude-code", "refuses the key", failure(401, "authentication_error", "Wrong key"), /sign-in was refused/],
    ["codex", "knows no such model", failure(404, "not_found_error", "No such model"), /No such model/],
    ["claude-code", "knows no such model", failure(404, "not_found_error", "No such model"), /model/],
  ])("of %s whose provider %s ends with the reason", async ([agent, , steps, reason]) => {
    const { start } = await agentRuns(agent, steps);
    const { events } = await (await start()).end();
    const { state } = transcriptOf(events);
    expect(state.status).toBe("error");
    expect(state.error?.message).toMatch(reason);
  });
});

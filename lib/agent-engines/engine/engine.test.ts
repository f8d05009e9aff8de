/*
 * Runs the whole engine against a model server that answers from a script, and checks both sides:
 * the events that a run tells and the requests that the model got. The steps of a script are used
 * up in the order of the requests, and a request for a summary takes one as well. A test starts a
 * run, waits with `next` for the event that shows it has come far enough, and only then answers,
 * signals or cancels. `end` gives all events, the last one and the usage markers, while
 * `model.prompts` keeps the requests for comparison.
 */
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { project } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { builtEngine, engineRuns, resumeAfter } from "#test/engine-runs.ts";
import { modelServer } from "#test/model-server.ts";
import { withShop } from "#test/shop-server.ts";
import { waitingPrompts } from "#test/waiting-prompts.ts";

/**
 * Only final parts count, so the pieces of a text that is still streaming do not show up as texts
 * of their own.
 */
const said = (events: TarnEvent[]) =>
  events.flatMap((event) => (event.kind === "message.part" && event.data.final ? event.data.text : []));
/**
 * Parts of messages and usage are left out, so that an expected string holds just the order of the
 * steps and does not depend on how a text was cut into pieces.
 */
const kinds = (events: TarnEvent[]) =>
  events.flatMap(({ kind }) => (kind.startsWith("message.part") || kind === "usage" ? [] : kind)).join(" ");
const ask = { tool: "AskUser", input: { prompt: "Red or blue?", options: ["Red", "Blue"] } };

/** The first prompt, as a model reads it. */
const DO_IT = expect.stringMatching(/^Today is \d{4}-\d\d-\d\d \(.+\)\.\n\nDo it\.$/);

test("a model works with tools until it is done, and its run tells everything", async () => {
  // The second answer holds two calls that must fail, a `Read` without its path and a tool that
  // does not exist. Neither ends the run: the model gets both results and goes on to its third
  // answer.
  const model = await modelServer([
    { reasoning: "Let me look.", text: "I look.", tools: [{ tool: "Read", input: { path: "a.txt" } }] },
    { tools: [{ tool: "Read" }, { tool: "sky.fly" }] },
    { text: "It says hello.", usage: { input: 50, cached: 40, output: 7 } },
  ]);
  const { folder, start } = await engineRuns(model);
  await writeFile(join(folder, "a.txt"), "hello");
  const { events, last, log, markers } = await (await start()).end();
  expect(log).toBe("");
  expect(kinds(events)).toBe("tool.call tool.result tool.call tool.call tool.result tool.result done");
  expect(said(events)).toEqual(["Let me look.", "I look.", "It says hello."]);
  // The last request reads 50 tokens, 40 of them from the cache, so it adds 10 to `inputTokens`;
  // the two before it add the other 20. `contextTokens` is the full 50 of that last request, not a
  // sum over the run. Output is 7 plus 10 for the first two answers.
  expect(last).toMatchObject({
    kind: "done",
    data: {
      result: {
        outcome: "done",
        stopReason: "stop",
        finalMessage: "It says hello.",
        usage: { inputTokens: 30, cacheRead: 40, outputTokens: 17 },
        contextTokens: 50,
        firstRequestTokens: 10,
        failedToolCalls: 2,
      },
    },
  });
  const calls = ["started", "complete"].map((status) => ({ usage: { kind: "modelCall", payload: { status } } }));
  // The lengths have to match too: one manifest for the whole run, then a started and a complete
  // marker for each of the three model calls.
  expect(markers).toMatchObject([{ usage: { kind: "contextManifest" } }, ...calls, ...calls, ...calls]);
  // Some providers refuse a request over the name that their own model made up.
  expect(model.prompts[2]!.body.messages.at(-3).tool_calls).toMatchObject([
    { function: { name: "Read" } },
    { function: { name: "sky_fly" } },
  ]);
});

test("tool calls stay apart when the model's server numbers them anew in each answer", async () => {
  // Both answers use the id "0" for their call, as a server does that counts from the start each
  // time.
  const read = (path: string) => ({ tools: [{ tool: "Read", input: { path }, id: "0" }] });
  const model = await modelServer([read("a.txt"), read("b.txt"), { text: "Read." }]);
  const { start } = await engineRuns(model);
  const { tools } = project((await (await start()).end()).events);
  // `tools` is a map by call id. If the engine took over the server's ids, the second call would
  // fall on the first and only one entry would be left.
  expect([...tools.values()].map(({ call }) => call.args)).toEqual([{ path: "a.txt" }, { path: "b.txt" }]);
  // The third request carries both results, and they must bear the same ids as the events do, in
  // the same order.
  const results = model.prompts[2]!.body.messages.filter(({ role }: { role: string }) => role === "tool");
  expect(results).toMatchObject([...tools.keys()].map((tool_call_id) => ({ tool_call_id })));
});

test("a model learns what is wrong with its arguments, and its calls are told whatever they are", async () => {
  const write = (call: object) => ({ tool: "Write", ...call });
  // Four kinds of arguments in one answer: JSON that is cut off, JSON that is no object, an
  // argument that `Write` does not have, and an extra `description`, which is let through. Each
  // call gets its own result, so a bad one does not keep the last from writing its file.
  const model = await modelServer([
    {
      tools: [
        write({ json: '{"path":"a.txt","content":"Hel' }),
        write({ json: '["a.txt"]' }),
        write({ input: { path: "a.txt", content: "", force: true } }),
        write({ input: { path: "a.txt", content: "", description: "Makes a file" } }),
      ],
    },
    {},
  ]);
  const { start } = await engineRuns(model);
  const { tools } = project((await (await start()).end()).events);
  expect([...tools.values()].map(({ result }) => result!.error ?? result!.result)).toEqual([
    expect.stringMatching(/^The arguments must be one whole JSON object\. They end with: .*"Hel\n/),
    expect.stringMatching(/^The arguments must be one whole JSON object\. They end with: \["a\.txt"\]\n/),
    "Write has no argument force. It takes path, content.",
    "Created a.txt.",
  ]);
  // The last five messages are the model's answer with its four calls and then the four results.
  const [answer] = model.prompts[1]!.body.messages.slice(-5);
  const written = answer.tool_calls.map(
    ({ function: { arguments: json } }: { function: { arguments: string } }) => json,
  );
  // Arguments that could not be read go back to the model as an empty object, so the history holds
  // valid JSON although the model wrote none. What was wrong with them stands in the result
  // instead.
  expect(written.slice(0, 2)).toEqual(["{}", "{}"]);
});

test("a model begins while its run's tools still have to leave the workspace as it is", async () => {
  const model = await modelServer([{ tools: [{ tool: "Write", input: { path: "a.txt", content: "a" } }] }, {}]);
  const { start, folder } = await engineRuns(model);
  // As long as this promise is open the tools are held back, while the model is already being
  // asked.
  const seen = Promise.withResolvers<void>();
  const run = await start({ holdTools: seen.promise });
  await run.next("tool.call");
  // The call has been told by now, so a missing file shows that the tool itself is waiting and not
  // the model.
  expect(existsSync(join(folder, "a.txt"))).toBe(false);
  seen.resolve();
  await run.next("tool.result");
  expect(existsSync(join(folder, "a.txt"))).toBe(true);
});

test("a question waits for its answer, and the next one for its turn", async () => {
  // Both questions come in one answer, so the engine could ask them at once; it must ask the
  // second only after the first has its answer.
  const model = await modelServer([{ tools: [ask, { ...ask, input: { prompt: "Sure?" } }] }, { text: "Fine." }]);
  const { start } = await engineRuns(model);
  const run = await start();
  // The token differs from run to run, so it is taken out before the rest is compared exactly.
  const { token, ...question } = await run.next("question.ask");
  expect(question).toEqual(ask.input);
  // A question is no command that could go on in the background. The signal must leave it open and
  // only bring a status.
  await run.signal("background-now:1");
  expect(await run.next("status")).toEqual({ label: "Nothing to move to the background" });
  await run.answer(token, "Blue");
  expect(await run.next("question.answered")).toMatchObject({ token, answer: "Blue" });
  await run.answer((await run.next("question.ask")).token, "Yes");
  const { events } = await run.end();
  const asked = "tool.call question.ask question.answered tool.result";
  // The one status from the signal is cut out first. What remains shows that the second call is
  // not even told before the first has its result.
  expect(kinds(events).replace(" status", "")).toBe(`${asked} ${asked} done`);
  expect(model.prompts[1]!.body.messages.slice(-2)).toMatchObject([{ content: "Blue" }, { content: "Yes" }]);
});

test("a run that stops while it asks goes on with the answer, in another process", async () => {
  // The question stands between two other calls, so the pause falls in the middle of an answer:
  // one call is done, one is open and one has not begun.
  const calls = [{ tool: "Glob", input: { pattern: "*" } }, ask, { tool: "Glob", input: { pattern: "*.ts" } }];
  const model = await modelServer([{ reasoning: "Which one?", tools: calls }, { text: "Blue it is." }]);
  const { start } = await engineRuns(model);
  const payload = {
    engineId: "api:anthropic/claude",
    modelRow: { provider: "anthropic" as const, modelId: "claude" },
    credential: { kind: "api-key" as const, apiKey: "made-up", baseUrl: `${model.url}/v1` },
  };
  const first = await start({ payload });
  const { token } = await first.next("question.ask");
  await first.cancel();
  const { last: pause, events: before } = await first.end();
  // Stopping during a question ends in a checkpoint and not in a cancelled run. It names the token
  // of the open question, so that the answer can be matched to it later.
  expect(pause).toMatchObject({ __suspend__: true, checkpoint: { ask: { token, toolName: "AskUser" } } });
  expect(kinds(before)).toBe("tool.call tool.result tool.call question.ask");

  // The second process keeps the run's id under a higher generation and gets the answer with the
  // checkpoint.
  const resume = resumeAfter(pause, "Blue");
  const { events } = await (await start({ payload, runId: first.runId, generation: 2, input: { resume } })).end();
  // It begins with the result of the question, whose call was already told, and then makes the
  // third call. The first `Glob` is not run again, and the model is not asked before all three
  // results are there.
  expect(kinds(events)).toBe("tool.result tool.call tool.result done");
  expect(events[0]!.data).toMatchObject({ ok: true, result: "Blue" });
  const [, answer, results] = model.prompts[1]!.body.messages;
  // This provider refuses tool calls without the reasoning that led to them.
  expect(answer.content[0]).toMatchObject({ type: "thinking", signature: expect.any(String) });
  // All three results stand in one message in the order of the calls, though two processes made
  // them.
  expect(results.content).toMatchObject([{ type: "tool_result" }, { content: "Blue" }, { type: "tool_result" }]);
});

test("prompts that wait are taken at the next step, and the one that may not wait stops the answer", async () => {
  // The first prompt waits from the start, so it must go along with the very first request.
  const { prompts, localChannel } = await waitingPrompts({ runId: "p1", prompt: "Also check b." });
  const rest = Promise.withResolvers<void>();
  const model = await modelServer([
    { text: "I write a long answer.", restUntil: rest.promise },
    { text: "Short, then." },
    { text: "Never asked for." },
  ]);
  const { start } = await engineRuns(model);
  const run = await start({ input: { localChannel } });
  expect(await run.next("prompt.injected")).toMatchObject({ runId: "p1", text: "Also check b." });
  // Some of the answer has to be there before the signal comes, or there would be no begun answer
  // to keep.
  await run.next("message.part");
  // The prompt has to lie in the queue before the signal names it.
  prompts.push({ runId: "p2", prompt: "Be brief." });
  await run.signal("steer-now:p2");
  const { events, last } = await run.end();
  // The server has held back the rest of the first answer until now. Freeing it only after the
  // run's end shows that the run did not wait for it.
  rest.resolve();
  expect(last).toMatchObject({ data: { result: { finalMessage: "Short, then." } } });
  expect(kinds(events)).toBe("prompt.injected prompt.injected done");
  // The system prompt comes first in each request and is left out here.
  const [first, second] = model.prompts.map(({ body }) => body.messages.slice(1));
  expect(first).toMatchObject([{ content: DO_IT }, { content: "Also check b." }]);
  // The part that had arrived, "I", stays in the history as the model's own message, and the new
  // prompt follows it. The third step is never used, so one signal leads to one new request.
  expect(second.slice(2)).toMatchObject([{ role: "assistant", content: "I" }, { content: "Be brief." }]);
});

test("a tool that was stopped before it could begin never does", async () => {
  const { prompts, localChannel } = await waitingPrompts();
  // The command would leave a file at once and then sleep for ten minutes, so both the file and a
  // run that does not end would give it away.
  const command = { tool: "Bash", input: { command: "touch begun; sleep 600" } };
  const { folder, start } = await engineRuns(await modelServer([{ tools: [command] }, { text: "As you like." }]));
  const workspaceSeen = Promise.withResolvers<void>();
  const run = await start({ input: { localChannel }, holdTools: workspaceSeen.promise });
  await run.next("tool.call");
  prompts.push({ runId: "p1", prompt: "Don't." });
  await run.signal("steer-now:p1");
  // The stopped call gets its failed result while the tools are still held, so the model can go on
  // without waiting for them.
  expect(await run.next("tool.result")).toMatchObject({ ok: false });
  // Only now could a command that was merely waiting begin. The file is looked for after the run's
  // end, which gives such a late start time to show.
  workspaceSeen.resolve();
  expect((await run.end()).last).toMatchObject({ data: { result: { finalMessage: "As you like." } } });
  expect(existsSync(join(folder, "begun"))).toBe(false);
});

test("a cancelled run ends at once, with what it used", async () => {
  const model = await modelServer([
    { tools: [{ tool: "Read", input: { path: "a" } }] },
    { until: new Promise(() => {}) },
  ]);
  const { start } = await engineRuns(model);
  const run = await start();
  await run.next("tool.result");
  // Without this wait the cancelling could come before the second request and would not meet a
  // model call under way.
  await expect.poll(() => model.prompts).toHaveLength(2);
  await run.cancel();
  const { last } = await run.end();
  // Only the first call has finished, and its 10 input tokens must not be lost with the one that
  // was broken off.
  expect(last).toMatchObject({ kind: "error", data: { code: "CANCELLED", usage: { inputTokens: 10 } } });
});

test("a provider that fails for a while is asked again, and takes back what it began", async () => {
  // A wait of zero seconds keeps the new attempts from slowing the test.
  const soon = { "retry-after": "0" };
  const connection = Promise.withResolvers<void>();
  const model = await modelServer([
    { text: "I begin and break.", restUntil: connection.promise },
    { error: { status: 429, message: "Too many requests" }, headers: soon },
    { error: { status: 500 }, headers: soon },
    { text: "Here." },
  ]);
  const { start } = await engineRuns(model);
  const run = await start();
  // The connection may break only after a part was told, since otherwise there would be nothing to
  // take back.
  const { partId } = await run.next("message.part");
  connection.reject(new Error("The connection breaks."));
  const { events, last, log } = await run.end();
  expect(log).toBe("");
  // Three failures in a row, the break, the 429 and the 500, bring one `rate-limit` each, and the
  // last of them counts as attempt 3. Only the first had told any text, so there is a single
  // retraction.
  expect(kinds(events)).toBe("transcript.retract rate-limit rate-limit rate-limit done");
  expect(events.find(({ kind }) => kind === "transcript.retract")!.data).toMatchObject({ partIds: [partId] });
  expect(events.findLast(({ kind }) => kind === "rate-limit")!.data).toMatchObject({ attempt: 3 });
  // Four requests were sent, yet two calls count as started and one as completed: a request is not
  // a started call just because it went out.
  expect(last).toMatchObject({ data: { result: { usageAccounting: { startedCalls: 2, completedCalls: 1 } } } });
});

test.each(["custom-openai", "anthropic"] as const)(
  "a run goes on when its provider (%s) sends what nobody here knows yet",
  async (provider) => {
    // An event of a made-up type is mixed into both answers. It must neither end the run nor show
    // among its texts.
    const news = { type: "wonder.started" };
    const model = await modelServer([
      { text: "I look.", tools: [{ tool: "Todo" }], news },
      { text: "Done.", news },
    ]);
    const { start } = await engineRuns(model);
    const credential = { kind: "api-key" as const, apiKey: "made-up", baseUrl: `${model.url}/v1` };
    const payload = { engineId: `api:${provider}/m`, modelRow: { provider, modelId: "m" }, credential };
    const { events, last } = await (await start({ payload })).end();
    expect(said(events)).toEqual(["I look.", "Done."]);
    expect(last).toMatchObject({ data: { result: { outcome: "done" } } });
  },
);

test("a request that the provider refuses ends the run with its reason", async () => {
  // The script has one step, as a refusal with status 400 is not tried again, unlike the 429 and
  // 500 above.
  const model = await modelServer([{ error: { status: 400, message: "No such model" } }]);
  const { start } = await engineRuns(model);
  expect((await (await start()).end()).last).toMatchObject({
    kind: "error",
    data: { message: "Ollama: No such model" },
  });
});

// Here the provider did answer, so the failure stands in the run's result with a code, while a
// refused request ends in a bare error message. Reasoning alone does not count as an answer.
test.each([
  [{ text: "It says", stop: "length" }, "MODEL_STOPPED", "The answer became too long and was cut off."],
  [{ text: "I", stop: "content_filter" }, "MODEL_STOPPED", "The provider's content filter stopped the answer."],
  [{ reasoning: "Hm." }, "EMPTY_MODEL_RESPONSE", "The model gave no answer."],
])("a run whose model ends with %j has failed, and says why", async (step, code, reason) => {
  const { start } = await engineRuns(await modelServer([step]));
  expect((await (await start()).end()).last).toMatchObject({
    data: { result: { outcome: "error", error: { code, message: expect.stringContaining(`Ollama: ${reason}`) } } },
  });
});

test("a conversation that grows too long goes on with a summary of its beginning", async () => {
  // The first request reports 7,000 tokens in a window of 8,000, which makes the engine sum up
  // before it asks again. The second step is therefore the summary and the third the answer.
  const model = await modelServer([
    { tools: [{ tool: "Read", input: { path: "a.txt" } }], usage: { input: 7_000 } },
    { text: "## Goal\nTo read.\n## Next Steps\n- Read on" },
    { text: "Read." },
  ]);
  const { start } = await engineRuns(model);
  const modelRow = { provider: "custom-openai" as const, modelId: "scripted", contextWindow: 8_000 };
  const contextMessages = [{ role: "user" as const, text: "Remember 8080.", runId: "r0", source: "thread-history" }];
  const { events, markers } = await (await start({ payload: { modelRow }, input: { contextMessages } })).end();
  expect(kinds(events)).toBe("tool.call tool.result summarization.start summarization.end done");
  const summarized = events.find(({ kind }) => kind === "summarization.end")!.data;
  // The headings of the summary become fields: the text under "Goal" is a string, and the points
  // under "Next Steps" are a list.
  expect(summarized).toMatchObject({ summarized: true, structured: { goal: "To read.", nextSteps: ["Read on"] } });
  expect(markers).toContainEqual(
    expect.objectContaining({ usage: expect.objectContaining({ kind: "compactionSummary" }) }),
  );
  expect(model.prompts[1]!.body.messages.at(-1).content).toContain("Remember 8080.");
  const { messages } = model.prompts[2]!.body;
  // The first user message is the summary and the second the run's own prompt. Only what came
  // before the run is folded; its prompt, the call and the result stay as they were.
  expect(messages.map(({ role }: { role: string }) => role).join(" ")).toBe("system user user assistant tool");
  expect(messages[1].content).toMatch(/^\[earlier in conversation, summarized\]\n## Goal/);
  expect(messages[2].content).toEqual(DO_IT);
});

test("a model with a small context window gets no more than it holds, whatever the latest messages are", async () => {
  const read = (path: string) => ({ tool: "Read", input: { path } });
  // Requests for a summary carry no tools, which tells them from the turn's own. The request is
  // already in `model.prompts` when this is called, so a count of 1 means the first one with
  // tools.
  const model = await modelServer(({ body }) =>
    body.tools && model.prompts.filter(({ body }) => body.tools).length === 1
      ? { tools: [read("a.txt"), read("b.txt"), read("c.txt")] }
      : { text: "Read." },
  );
  const { start, folder } = await engineRuns(model);
  // Each file has about 22,800 characters, or 5,700 tokens at four characters each. Any one fits
  // into the window of 16,000, but the three together, at about 17,100, do not.
  for (const name of ["a", "b", "c"])
    await writeFile(join(folder, `${name}.txt`), `${name} begins\n${"words of it\n".repeat(1_900)}${name} ends`);
  const modelRow = { provider: "custom-openai" as const, modelId: "scripted", contextWindow: 16_000 };
  // The old answer alone comes to some 154,000 characters, far more than the window, and it is
  // also the latest message of the history. So leaving out older messages is not enough: it has to
  // be shortened itself.
  const contextMessages = [
    { role: "user" as const, text: "Tell me all.", runId: "r0", source: "thread-history" },
    { role: "assistant" as const, text: `It begins. ${"And so on. ".repeat(14_000)}It ends.`, runId: "r0" },
  ];
  await (await start({ payload: { modelRow }, input: { contextMessages } })).end();
  // As JSON each request is a single line, with its line breaks escaped, so the `.*` below can
  // reach across whole texts. The beginning and the end of each text must both survive the cut.
  const [first, second] = model.prompts.filter(({ body }) => body.tools).map(({ body }) => JSON.stringify(body));
  expect(first).toMatch(/It begins\. And.*characters left out here.*The whole text is in .*It ends\..*Do it\./);
  expect(second).toMatch(/a begins.*a ends.*b begins.*b ends.*c begins.*c ends/);
  // Measured over the whole request, so the system prompt and the descriptions of the tools have
  // to fit as well.
  for (const request of [first!, second!]) expect(request.length / 4).toBeLessThan(16_000);
});

test("turns that no longer fit into the history are summarized first, and without a summary they go", async () => {
  // The refusal meets the request for the summary, which goes out before the turn's first one.
  const model = await modelServer([{ error: { status: 400, message: "Too long" } }, { text: "Yes." }]);
  const { start } = await engineRuns(model);
  // The source marks the first message as one that the history had no room for; only such a
  // message is lost when the summary fails.
  const contextMessages = [
    { role: "user" as const, text: "An old question", runId: "r0", source: "thread-history-overflow" },
    { role: "user" as const, text: "A newer one", runId: "r1", source: "thread-history" },
  ];
  const { events, markers } = await (await start({ input: { contextMessages } })).end();
  expect(events.find(({ kind }) => kind === "summarization.end")!.data).toMatchObject({
    summarized: false,
    reason: "summarizer error: Too long",
  });
  // Exactly two messages follow the system prompt. The old question is gone without a trace, and
  // the run still goes on.
  expect(model.prompts[1]!.body.messages.slice(1)).toMatchObject([{ content: "A newer one" }, { content: DO_IT }]);
  expect(markers).toContainEqual(
    expect.objectContaining({ usage: expect.objectContaining({ kind: "contextManifest" }) }),
  );
});

test("the tools of the run's MCP servers are the model's as well", async () => {
  // The model calls the tool by its short name, while the event also keeps the name with the
  // server's in front.
  const model = await modelServer([{ tools: [{ tool: "find_hats", input: { size: 58 } }] }, { text: "Done." }]);
  const { start } = await engineRuns(model);
  const { events } = await (await start({ input: await withShop("A bowler") })).end();
  expect(events.find(({ kind }) => kind === "tool.call")!.data).toMatchObject({ originalName: "shop__find_hats" });
  expect(events.find(({ kind }) => kind === "tool.result")!.data).toMatchObject({ result: "A bowler" });
});

test("what was sent with a prompt stands in it or lies in the workspace, hidden from the person's Git", async () => {
  const file = (filename: string, mediaType: string, content: string) => {
    const url = `data:${mediaType};base64,${Buffer.from(content).toString("base64")}`;
    return { filename, mediaType, byteSize: content.length, url };
  };
  // At 50,000 characters this file is too long to stand in the prompt, unlike the two small texts.
  const log = "line\n".repeat(10_000);
  const attachments = [
    file("a.md", "text/markdown", "# Small"),
    file("b.log", "text/plain", log),
    file("c.png", "image/png", "png"),
    file("d.svg", "image/svg+xml", "<svg/>"),
  ];
  const model = await modelServer([{ text: "Seen." }]);
  const { folder, start } = await engineRuns(model);
  // The model has to be known to take pictures for one to be sent along as a picture.
  const metadata = { capabilities: { input: { image: true } } };
  const modelRow = { provider: "custom-openai" as const, modelId: "scripted", metadata };
  const run = await start({
    payload: { modelRow },
    input: {
      attachments,
      earlierFiles: [{ path: ".tarn/run-inputs/r0/attachments/01-a.csv", url: "data:text/csv;base64,YQ==" }],
    },
  });
  await run.end();
  const [text, image, ...others] = model.prompts[0]!.body.messages[1].content;
  const inputs = `.tarn/run-inputs/${run.runId}/attachments`;
  expect(text.text).toContain("# Small");
  expect(text.text).not.toContain(log);
  // A `.*` does not cross a line break, so the list holds exactly these two files. The small texts
  // are not listed, but they still count in the numbering, which is why it begins at 02.
  expect(text.text).toMatch(
    new RegExp(
      `^Today is .*\\n\\n<run-input-files>\\n- ${inputs}/02-b.log .*\\n- ${inputs}/03-c.png .*\\n</run-input-files>`,
    ),
  );
  expect(image.image_url.url).toBe(attachments[2]!.url);
  expect(text.text).toContain("<svg/>");
  // The prompt is one text and one picture; the SVG went into the text and not in as a second
  // picture.
  expect(others).toEqual([]);
  expect(await readFile(join(folder, inputs, "02-b.log"), "utf8")).toBe(log);
  expect(await readFile(join(folder, ".tarn/run-inputs/r0/attachments/01-a.csv"), "utf8")).toBe("a");
  // The pattern matches everything in the folder, the `.gitignore` itself included, so Git shows
  // none of it and the person's own ignore file stays untouched.
  expect(await readFile(join(folder, ".tarn/run-inputs/.gitignore"), "utf8")).toBe("*\n");
});

test("a payload that ends in the middle ends the run with the reason", async () => {
  const program = join(await builtEngine(), "engine.cjs");
  // The built program is started directly, since the usual helper would hand it a whole payload.
  // The input ends inside a string, before the JSON is closed.
  const { stdout } = spawnSync(process.execPath, [program], { input: '{"engineId":"api:' });
  // All of standard output is parsed as one value, so the error event must be the only thing
  // written there.
  expect(JSON.parse(stdout.toString())).toMatchObject({ kind: "error", data: { code: "INCOMPLETE_PAYLOAD" } });
});

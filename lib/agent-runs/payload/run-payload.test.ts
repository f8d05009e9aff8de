/*
 * Pins down what buildRunPayload makes of three inputs: a run in a folder, one in a container and
 * one on a local model. The latter two spread the first, and single tests spread these again with
 * the few fields they are about, so a change to a base input reaches many tests. Nothing is
 * mocked, so prompt texts, tool lists and engine rules are checked together. The later tests ask
 * that a payload parses against the engine's schema, that its prompt repeats exactly, and that
 * unusable engine ids throw.
 */
import { expect, test } from "vitest";
import { runPayloadSchema } from "#lib/agent-engines/run-payload.ts";
import { buildModelRow } from "#lib/ai-models/model-row.ts";
import { THREAD_TOOLS } from "#lib/mcp/tools/table.ts";
import { project } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { PreparationInput } from "./preparation.ts";
import { buildRunPayload } from "./run-payload.ts";

/**
 * Has no threadMcp and no apps, so its payload carries no servers, no channel and no preview
 * addresses. The empty shellEnv and the cwd equal to path are both cases that engineTarget leaves
 * out.
 */
const inFolder: PreparationInput = {
  runId: "r1",
  threadId: "t1",
  installationId: "i1",
  intent: { engineId: "claude-code:sonnet", prompt: "/goal Sell shoes", reasoningLevel: "high" },
  target: { place: "directory", path: "/shop", cwd: "/shop", shellEnv: {} },
  roles: { input: {} },
};
/**
 * Offers the name of every thread tool, so a tool that is absent from a payload was withheld by
 * the run's own rules, not by the application.
 */
const threadMcp = {
  serverUrl: "http://127.0.0.1:1",
  token: "twtm_key",
  scriptsDir: "/app",
  tools: Object.keys(THREAD_TOOLS),
  latestRecap: "We began.",
};
/**
 * Of the two apps only the one that is up counts for previews, as "exited" is not among the
 * statuses a browser may open. Having apps at all makes containerFacts answer "declared".
 */
const inContainer: PreparationInput = {
  ...inFolder,
  intent: { engineId: "codex:gpt-5.5", prompt: "Go", mode: "asking" },
  target: { place: "sandbox", container: "c1" },
  threadMcp,
  apps: {
    apps: [
      { status: "up", hostUrl: "https://a.test" },
      { status: "exited", hostUrl: "x" },
    ],
    services: [],
  },
  skills: [{ slug: "draw", name: "draw", description: "Draws.", files: new Map([["SKILL.md", "Draw."]]) }],
};
/**
 * Keeps the folder target of inFolder. The mode is deliberately no known one, and localModel must
 * be there because no apiModel brings a row.
 */
const onOllama: PreparationInput = {
  ...inFolder,
  intent: { engineId: "api:custom-openai/qwen3:8b", prompt: "Go", mode: "dreaming" },
  localModel: { contextWindow: 32_768, vision: true },
  unattended: true,
};

test("an agent is told what its copy lacks, what came into it, and that it waits no longer", () => {
  const copy = { leftBehind: "libs/one (It is a repository of its own)", projectNews: "One commit", copyRenewed: true };
  const input = { ...inContainer, ...copy, endedWait: "The build" };
  const { contextMessages } = buildRunPayload(input).payload.input as { contextMessages: { text: string }[] };
  // The order is left open, and other messages such as the recap may stand among these four.
  expect(contextMessages.map(({ text }) => text)).toEqual(
    expect.arrayContaining(
      ["libs/one", "One commit", "The build", "not committed is gone"].map((text) => expect.stringContaining(text)),
    ),
  );
});

test("an agent in the person's folder gets what it needs to work there, and nothing of other runs", () => {
  // Comparing the rest as a whole shows that nothing but family, model and mode is returned beside
  // the payload.
  const { payload, ...rest } = buildRunPayload(inFolder);
  expect(rest).toEqual({ family: "claude-code", model: "sonnet", mode: "implementing" });
  // The two long texts are taken out so that all other fields can be compared exactly; they are
  // sampled further down.
  const { systemPrompt, workerContext, ...input } = payload.input;
  // A surplus key with a value fails here, so this also proves that no mcp, localChannel or
  // sandboxContext slips into a run without thread tools.
  expect({ ...payload, input }).toEqual({
    engineId: "claude-code:sonnet",
    input: {
      queryId: "r1",
      threadId: "t1",
      prompt: "Standing goal for this thread (set with /goal):\n\nSell shoes",
      executionDevice: { installationId: "i1" },
      model: "sonnet",
      mode: "implementing",
      modeSource: "user_picked",
      contextMessages: [],
      threadHistoryLoaded: true,
      workspaceContainerCwd: "/shop",
      workspaceHostPath: "/shop",
      hostShellAccess: "workspace",
      promptCacheKey: "thread:t1",
      localPreviews: { origins: [] },
      reasoning: expect.objectContaining({ effective: "high", resolution: "explicit" }),
    },
    fork: { local: true },
    suspendOnAsk: true,
    claudePermissionPolicy: "allowlist",
    engineSeqBase: 0,
    modelRow: null,
    askUser: true,
  });
  expect(systemPrompt).toContain("Your tools run directly in the person's folder, `/shop`.");
  expect(workerContext).toMatch(/^Environment facts \(Tarn Local\):\n- Your tools run directly/);
});

test("a run in a container reaches its thread's tools and its apps", () => {
  const { input, fork } = buildRunPayload(inContainer).payload;
  expect(fork).toEqual({ container: "c1" });
  expect(input).toMatchObject({
    workspaceContainerCwd: "/workspace",
    localChannel: { serverUrl: "http://127.0.0.1:1", token: "twtm_key" },
    sandboxContext: { token: "twtm_key" },
    localPreviews: { origins: ["https://a.test"] },
    mcp: { api: { names: ["Thread"] } },
  });
  // The recap comes last only because this input has no news and no appsPrompt: the order is
  // history, recaps, news, apps state.
  expect(input.contextMessages.at(-1)).toMatchObject({
    source: "thread-recap",
    text: expect.stringContaining("We began."),
  });
  // The token belongs in localChannel and sandboxContext, which the engine reads; the prompt is
  // text that the model sees.
  expect(input.systemPrompt).not.toContain("twtm_key");
});

test("a question beside a thread's work sees its apps and its pull request, and changes neither", () => {
  // The apps stay declared as in inContainer, so what is missing below is missing because of the
  // bot, not for want of apps.
  const beside = { botSlug: "contextual-ask", unattended: true, threadMcp: { ...threadMcp, github: true } };
  const { input } = buildRunPayload({ ...inContainer, ...beside }).payload;
  expect(input).toMatchObject({ localPreviews: { origins: ["https://a.test"] } });
  expect(input).not.toHaveProperty("sandboxContext");
  expect(input.systemPrompt).not.toContain("SandboxStart");
  // The pattern collects all GitHub tool names in the order they are served, so an additional
  // tool, above all one that writes, breaks the test.
  expect(JSON.stringify(input.mcp).match(/github_\w+/g)).toEqual([
    "github_get_pr",
    "github_get_pr_checks",
    "github_get_check_failures",
    "github_read_job_log",
  ]);
});

// The last column is the sentence the prompt must hold, or null where the commit tool must be
// neither served nor mentioned.
test.each<[string, Partial<PreparationInput>, string | null]>([
  ["commits by itself", {}, "Committing is automatic when you finish."],
  ["commits when the person asks", { autoCommit: false }, "nothing is committed after this run."],
  ["has nothing to commit to", { hasRepository: false }, null],
  ["has nothing to commit to, nor is asked", { hasRepository: false, autoCommit: false }, null],
  ["only answers", { autoCommit: false, mode: "asking" }, null],
])("a run that %s is told so, and of no tool that it lacks", (_, changed, told) => {
  // The mode set here outranks the "asking" in the intent of inContainer. The row that only
  // answers puts "asking" back, since its changes are spread last.
  const { systemPrompt, mcp } = buildRunPayload({ ...inContainer, mode: "implementing", ...changed }).payload.input;
  const served = JSON.stringify(mcp).includes("thread_commit");
  // Both sides are compared at once: a prompt that names a tool which is not served fails just as
  // a served tool that the prompt keeps quiet about.
  expect([served, systemPrompt.includes("thread_commit")]).toEqual([told !== null, told !== null]);
  expect(systemPrompt).toContain(told ?? "");
});

test("a local model is described, and asks nobody where nobody answers", () => {
  const { payload, mode } = buildRunPayload(onOllama);
  // The unknown mode "dreaming" falls back to implementing.
  expect(mode).toBe("implementing");
  expect(payload).toMatchObject({
    suspendOnAsk: false,
    modelRow: { modelId: "qwen3:8b", contextWindow: 32_768, metadata: { capabilities: { input: { image: true } } } },
    credential: { kind: "desktop-local", provider: "custom-openai", label: "Ollama" },
    input: { omitAskUser: true },
  });
  // askUser is set for the claude-code family only, and the key has to be absent, not merely
  // undefined.
  expect(payload).not.toHaveProperty("askUser");
});

test("a provider is told in its own words how fast to work and how hard to think", () => {
  const optionsOf = (provider: "openai" | "groq", modelId = "m") => {
    const row = buildModelRow({ provider, modelId, metadata: {} });
    const wanted = { speed: "fast", reasoningLevel: "high" } as const;
    const intent = { engineId: `api:${provider}/${modelId}`, prompt: "Go", ...wanted };
    const apiModel = { row, credential: { kind: "api-key" as const, apiKey: "key" } };
    return buildRunPayload({ ...inFolder, intent, apiModel }).payload.input.reasoning?.providerOptions;
  };
  // For the made-up model "m" only the speed is passed on. With "gpt-5.5" the high effort joins it
  // under the same provider key, and groq, which has no entry for fast work, gets neither.
  expect(optionsOf("openai")).toEqual({ openai: { serviceTier: "priority" } });
  expect(optionsOf("openai", "gpt-5.5")).toEqual({ openai: { serviceTier: "priority", reasoningEffort: "high" } });
  expect(optionsOf("groq")).toBeUndefined();
});

test("what is built is what an engine reads, and the same input gives the same text", () => {
  const answer: TarnEvent = { kind: "message.part", data: { partId: "p", type: "text", text: "ok", final: true } };
  for (const input of [inFolder, inContainer, onOllama]) {
    const prior = [{ id: "r0", prompt: "Before", transcript: project([answer]), asked: [] }];
    const { payload } = buildRunPayload({ ...input, prior });
    // The payload leaves answerPath to the engine's host, so one is filled in before parsing. The
    // earlier prompt must be the first context message.
    expect(runPayloadSchema.parse({ ...payload, answerPath: "/a" }).input.contextMessages[0]?.text).toBe("Before");
    // A second build from an equal input would differ if a clock, a random value or an unstable
    // order got into the prompt.
    expect(buildRunPayload({ ...input, prior }).payload.input.systemPrompt).toBe(payload.input.systemPrompt);
    // Catches leftovers of assembly: values turned into text by accident, empty sections that
    // leave a gap, and slots that were not filled.
    expect(payload.input.systemPrompt).not.toMatch(/undefined|\[object|\n\n\n|<!-- slot|\[\[[a-z_]+\]\]/);
  }
});

// The fourth id names a usable engine, but inFolder brings neither localModel nor apiModel, so
// rowOf refuses it.
test.each([
  [null, "Choose a model for this run."],
  ["api:custom-openai/", "This model is not available in Tarn Local."],
  ["mock:anything", "This model is not available in Tarn Local."],
  ["api:custom-openai/qwen3:8b", "This local model is not ready on this Mac."],
  [
    "codex:0f0e0d0c-1111-4222-8333-444444444444/gpt-5.5",
    "This Codex model belongs to a Tarn Desktop machine, not this app.",
  ],
])("a run on %s is refused: %s", (engineId, message) => {
  expect(() => buildRunPayload({ ...inFolder, intent: { prompt: "", engineId } })).toThrow(message);
});

/*
 * Measures or prints the instructions and tools that a run would get, by building a real run
 * payload without starting a turn. The options are parsed at the top level, and `givenTo` reads
 * `values` and `botSlug` from there. `servedTools` must come first, since its tool names go into
 * the payload. `givenTo` then builds the payload, gathers the tools around it and hands both to
 * one of the printers. The functions below the dispatch are hoisted, but the constants are not, so
 * those have to stay above it.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { contextTools } from "#lib/agent-engines/engine/api/fresh-context.ts";
import { askUserTool } from "#lib/agent-engines/engine/ask-user.ts";
import { instructionsOf } from "#lib/agent-engines/engine/codex/codex-turn.ts";
import { inputSchemaOf } from "#lib/agent-engines/engine/input-schema.ts";
import { toolsOfServer } from "#lib/agent-engines/engine/mcp-servers.ts";
import { openPlace } from "#lib/agent-engines/engine/place-of-run.ts";
import { RunningWork } from "#lib/agent-engines/engine/running-work.ts";
import type { EngineTool } from "#lib/agent-engines/engine/tool.ts";
import { toolsFor } from "#lib/agent-engines/engine/tools/tools-for.ts";
import { teamTools } from "#lib/agent-engines/engine/workers/team-tools.ts";
import type { RunPayload } from "#lib/agent-engines/run-payload.ts";
import { agentHome } from "#lib/agent-memory/agent-home.ts";
import { renderAgentMemory } from "#lib/agent-memory/agent-memory.ts";
import { wikiMemory } from "#lib/agent-memory/wiki-memory.ts";
import { buildRunPayload } from "#lib/agent-runs/payload/run-payload.ts";
import { promptSections } from "#lib/agent-runs/system-prompt/prompt-sections.ts";
import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import { FIRST_PARTY_SKILLS } from "#lib/skills-library/first-party-skills.ts";
import { FORUM_AGENT_SLUGS, type ForumAgentSlug, isForumAgentSlug } from "#shared/forum-agents/roster.ts";
import { type RunMode, runModeSchema } from "#shared/product/conversation.ts";
import { threadRunSettingsSchema } from "#shared/product/run-settings.ts";
import { CHARACTERS_PER_TOKEN, estimateTokens } from "#shared/product/token-estimate.ts";
import { Execution } from "../src/controller/execution/execution.ts";
import { localAppsPrompt } from "../src/controller/execution/preparation/apps-prompt.ts";
import { Controller } from "../src/controller/facade/controller.ts";
import { CONTEXTUAL_ASK_BOT_SLUG } from "../src/controller/storage/runs/run-kinds.ts";

/**
 * The keys are the names that `--engine` takes, and their order is the order of the rows in the
 * overview table.
 */
const ENGINES = {
  "claude-code": "claude-code:sonnet",
  codex: "codex:gpt-5.5",
  api: "api:custom-openai/qwen3:8b",
} as const;
type Engine = keyof typeof ENGINES;

/** Those whose turns have tools and instructions of their own. */
const BOTS: Partial<Record<string, string>> = {
  tarn: COORDINATOR_BOT,
  ...Object.fromEntries(FORUM_AGENT_SLUGS.map((slug) => [slug, slug])),
  ask: CONTEXTUAL_ASK_BOT_SLUG,
};
/**
 * `Object.hasOwn` keeps inherited names such as "toString" from passing as engines, which `in`
 * would let through.
 */
const isEngine = (name: string): name is Engine => Object.hasOwn(ENGINES, name);

/** Tools are only listed here, so nobody has to answer their calls. */
const NOBODY = undefined as never;
const NO_CONTEXT = { runId: "", channel: NOBODY, messages: [], inputBudget: 1, size: () => 0, onFresh() {} };

/**
 * The engines, modes and agents are filled in from the code, but the strategies and brevities are
 * written out here and have to be changed by hand.
 */
const HELP = `Shows what a model is given with the first prompt of a thread, and what that costs.

  npm run prompt                      the tokens for each engine in each mode
  npm run prompt -- --engine codex    what they go to: each section and each tool
  npm run prompt -- --text            the instructions and tools themselves, to be read

  --engine    ${Object.keys(ENGINES).join(", ")}
  --mode      ${runModeSchema.options.join(", ")}
  --strategy  direct, delegated, orchestrated
  --brevity   standard, terse, detailed
  --folder    for a thread that works in the person's folder, not in a copy
  --as        for the turn of another agent: ${Object.keys(BOTS).join(", ")} (a question beside the thread)

The project has no apps. Tokens are estimates, of ${CHARACTERS_PER_TOKEN} characters each.`;

/**
 * An unknown option makes `parseArgs` throw before the help can be shown. `strategy` and `brevity`
 * are plain strings here; `givenTo` passes them through `threadRunSettingsSchema`.
 */
const { values } = parseArgs({
  options: {
    help: { type: "boolean", short: "h", default: false },
    text: { type: "boolean", default: false },
    engine: { type: "string" },
    mode: { type: "string" },
    folder: { type: "boolean", default: false },
    as: { type: "string" },
    strategy: { type: "string", default: "direct" },
    brevity: { type: "string", default: "standard" },
  },
});
const botSlug = values.as && BOTS[values.as];
/**
 * The defaults go into `engine` and `mode` only. `values.engine` and `values.mode` stay undefined,
 * and by that the dispatch tells a choice from a default.
 */
const { engine = "claude-code", mode = botSlug ? "asking" : "implementing" } = values;

// The help comes first because its check also narrows `engine` to `Engine` for the branches after
// it. `--folder`, `--strategy` and `--brevity` alone still lead to the overview, whose figures
// they change.
if (values.help || (values.as && !botSlug) || !isEngine(engine) || !runModeSchema.safeParse(mode).success)
  console.log(HELP);
else if (values.text) printText(await givenTo(engine, runModeSchema.parse(mode), await servedTools()));
else if (values.engine || values.mode || botSlug)
  printCosts(await givenTo(engine, runModeSchema.parse(mode), await servedTools()));
else await printOverview();

type Tool = { name: string; description: string; inputSchema: object };
type Given = { instructions: string; tools: Tool[] };

/**
 * The served tools are fetched once for the whole table, since each call of `servedTools` opens a
 * controller.
 */
async function printOverview(): Promise<void> {
  const served = await servedTools();
  console.log("engine       mode          instructions   tools     all");
  for (const name of Object.keys(ENGINES).filter(isEngine))
    for (const each of runModeSchema.options) {
      const { instructions, tools } = await givenTo(name, each, served);
      const [first, second] = [estimateTokens(instructions), sum(tools.map(costOf))];
      // The widths 13, 14, 12, 8 and 8 match the header above, so a change to one needs the other.
      const costs = [String(first).padStart(12), ...[second, first + second].map((cost) => String(cost).padStart(8))];
      console.log(name.padEnd(13) + each.padEnd(14) + costs.join(""));
    }
}

/**
 * Sections are estimated one by one and named by their first line. Their total need not equal the
 * overview's figure, which is estimated from the whole text at once.
 */
function printCosts({ instructions, tools }: Given): void {
  printList(promptSections(instructions).map((section) => [section.split("\n", 1)[0]!, estimateTokens(section)]));
  printList(tools.map((tool) => [tool.name, costOf(tool)]));
}

/**
 * Names are cut at 100 characters. Rows of 12 and 30 tokens end in "42  together", and an empty
 * list in 0.
 */
function printList(rows: [name: string, tokens: number][]): void {
  for (const [name, tokens] of rows) console.log(`${String(tokens).padStart(6)}  ${name.slice(0, 100)}`);
  console.log(`${String(sum(rows.map(([, tokens]) => tokens))).padStart(6)}  together\n`);
}

function printText({ instructions, tools }: Given): void {
  console.log(instructions);
  for (const tool of tools) console.log(`\n# ${tool.name}\n${tool.description}\n${JSON.stringify(tool.inputSchema)}`);
}

/**
 * Counts the whole object as JSON, so a further property on a tool would raise its cost. That is
 * why `givenTo` copies just the three fields of `Tool`.
 */
function costOf(tool: Tool): number {
  return estimateTokens(JSON.stringify(tool));
}

function sum(costs: number[]): number {
  return costs.reduce((all, cost) => all + cost, 0);
}

async function givenTo(engine: Engine, mode: RunMode, served: string[]): Promise<Given> {
  // With `--folder` the spread of `false` adds no `appsPrompt` at all. A forum agent gets its own
  // memory, rendered as empty, and other turns get `wikiMemory`.
  const { payload } = buildRunPayload({
    runId: "run",
    threadId: "thread",
    installationId: "installation",
    intent: { engineId: ENGINES[engine], prompt: "", mode },
    target: values.folder ? { place: "directory", path: tmpdir() } : { place: "sandbox", container: "container" },
    localModel: { contextWindow: 32_768, vision: false },
    roles: { input: {} },
    runSettings: threadRunSettingsSchema.parse({
      brevity: values.brevity,
      orchestration: { strategy: values.strategy },
    }),
    ...(!values.folder && { appsPrompt: (tools) => localAppsPrompt(null, tools, { state: "none" }) }),
    memory: isForumAgentSlug(botSlug) ? () => renderAgentMemory(newMemory(botSlug)) : wikiMemory,
    ...(botSlug && { botSlug }),
    unattended: botSlug === CONTEXTUAL_ASK_BOT_SLUG,
    skills: FIRST_PARTY_SKILLS,
    threadMcp: { serverUrl: "file:///nowhere", token: "token", scriptsDir: "/app", tools: served },
  });
  const run = payload as RunPayload;
  const { systemPrompt, mcp } = run.input;
  const own = await engineTools(run, engine);
  // The servers are asked at the same time, but `Promise.all` keeps their order, so the output
  // does not depend on which answers first.
  const connected = await Promise.all(
    Object.entries(mcp?.api.servers ?? {}).map(async ([server, entry]) =>
      (await toolsOfServer(entry).list()).map(({ name, description = "", inputSchema }) => {
        // The prefix keeps equal names of two servers apart: "search" of a server "docs" becomes
        // "docs__search". A missing description becomes empty text, so that `printText` does not
        // write "undefined".
        return { name: `${server}__${name}`, description, inputSchema };
      }),
    ),
  );
  // Codex is given tools under their `wireName`, so the lists show that name for it.
  // `instructionsOf` below still gets the unmapped tools.
  const tools = own.map((tool) => ({
    name: engine === "codex" ? tool.wireName : tool.name,
    description: tool.description,
    inputSchema: inputSchemaOf(tool),
  }));
  const context = engine === "api" ? contextTools(NO_CONTEXT) : [];
  return {
    instructions: engine === "codex" ? instructionsOf({ systemPrompt, tools: own }) : systemPrompt,
    tools: [
      ...tools,
      ...connected.flat(),
      ...context.map(({ name, description, inputSchema }) => ({ name, description, inputSchema })),
    ],
  };
}

function newMemory(slug: ForumAgentSlug) {
  return { home: agentHome(slug), readme: null, pages: [], hasMore: false, unavailable: false };
}

/** The engine's own tools, as the turn of a run gets them. */
async function engineTools(payload: RunPayload, engine: Engine): Promise<EngineTool[]> {
  // Disposed when the function is left, also by an error, and before the caller has the tools.
  // They may therefore be described afterwards, but not called.
  await using ending = new AsyncDisposableStack();
  const tools = await toolsFor({
    payload,
    place: await openPlace(payload, {}),
    environment: {},
    channel: null,
    work: new RunningWork(),
    ending,
    record() {},
    log() {},
  });
  // `NOBODY` is undefined at run time, so `askUserTool` and `teamTools` would throw here if they
  // read a member of it while building their tools.
  return [
    ...tools,
    ...(payload.input.omitAskUser ? [] : [askUserTool(NOBODY)]),
    ...(engine === "api" ? [] : teamTools(NOBODY, payload.input)),
  ];
}

/** The thread's tools that the application has. */
async function servedTools(): Promise<string[]> {
  // A new folder for each call keeps the controller away from existing data, and two runs of the
  // script away from each other.
  const dataDir = mkdtempSync(join(tmpdir(), "tarnwick-prompt-"));
  const controller = await Controller.open(dataDir);
  try {
    return new Execution(controller, { env: process.env, engineDir: "", repoRoot: null, capturePlaywrightDir: null })
      .agentTools.threadMcp.tools;
  } finally {
    // The list is already read when this runs. The controller is closed before its folder is
    // deleted, so that it does not lose files while it still has them open.
    await controller.close();
    rmSync(dataDir, { recursive: true });
  }
}

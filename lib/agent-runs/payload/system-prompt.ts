/*
 * Builds the system prompt of a run together with the facts that it rests on. The tools of the
 * engine and of the thread are worked out first, and the surface derived from them steers which
 * sections are written, so the prompt speaks of what the run really has. Changeable matter, the
 * recaps and the state of the apps, is returned beside the prompt for the caller to send as
 * messages. containerFacts and mayStartApps are exported because the payload must judge the apps
 * by the same rules as the prompt.
 */
import { localRunToolNames } from "#lib/agent-engines/run-tool-names.ts";
import { localRunSettings } from "#lib/agent-runs/run-roles.ts";
import { assembleRunSystemPrompt, buildRunBasePrompt } from "#lib/agent-runs/run-sections/run-prompt.ts";
import {
  resolveThreadRunContext,
  type ThreadRunContextSource,
} from "#lib/agent-runs/run-sections/thread-run-context.ts";
import { deriveLocalSurface, type RunSurface } from "#lib/agent-runs/run-surface.ts";
import { appendBrevityClosingNote } from "#lib/agent-runs/system-prompt/brevity.ts";
import { runBrevity } from "#lib/agent-runs/system-prompt/run-strategy.ts";
import { BOT_PERSONA, getHardcodedSystemBotPrompt } from "#lib/bots/bot-seeds.ts";
import { COORDINATOR_BOT, isCoordinationAgent } from "#lib/bots/coordination-agents.ts";
import { threadToolsOf } from "#lib/mcp/thread-mcp-config.ts";
import { buildSkillToolsNote } from "#lib/skills-library/skills-note.ts";
import type { RunMode } from "#shared/product/conversation.ts";
import type { LocalEngine } from "./engine.ts";
import {
  type ContainerFacts,
  containerEnvironmentPrompt,
  directoryEnvironmentPrompt,
  manualGitPrompt,
  previewPrompt,
} from "./environment-text.ts";
import type { PreparationInput } from "./preparation.ts";
import { isBesideWork, threadMcpRun } from "./thread-mcp-run.ts";

/**
 * The caller needs more than the text: it reads the surface for the question channel and turns
 * recapContext and appsState into context messages.
 */
export type LocalSystemPrompt = {
  systemPrompt: string;
  surface: RunSurface;
  /** The engine's own tools, then those of the thread. */
  tools: string[];
  /** What the run gets as messages, since it is no instruction. */
  recapContext: string[];
  /** The same for what is different when the next run begins. */
  appsState: string;
};

/** The run's whole instructions. The same input gives the same text, byte for byte: providers keep it per thread. */
export function buildLocalSystemPrompt(
  input: PreparationInput,
  engine: LocalEngine,
  { mode, modeSource, historyTexts }: { mode: RunMode; modeSource: string; historyTexts: readonly string[] },
): LocalSystemPrompt {
  const { target, threadMcp, botSlug } = input;
  const { family } = engine;
  const folder = target.place === "directory" ? target : null;
  // Coordination agents count as not interactive even if the run is attended.
  const interactive = !input.unattended && !isCoordinationAgent(botSlug);

  // The sandbox tools need both the thread's access and declared apps that this run may start.
  // Host tools are considered in a folder only, and without a report both count as missing.
  const engineTools = localRunToolNames(family, mode, modeSource, {
    askUser: interactive,
    sandbox: Boolean(threadMcp) && mayStartApps(input),
    preview: input.intent.previewContext !== undefined,
    host: folder ? (input.hostTools ?? { symbolSearch: false, structuralEdit: false }) : undefined,
  });
  // The payload builder makes the same call with the same arguments, so the tools named in the
  // prompt match those served.
  const thread = threadMcpRun(input, family, mode);
  const mcpTools = thread ? threadToolsOf(thread) : [];
  const surface = deriveLocalSurface(family, mode, engineTools, mcpTools, interactive);
  const commitsByHand = input.manualGit || input.autoCommit === false;
  // Has to be read before surface.commit is cleared on the next line, or a container run that
  // commits by hand would never get its instructions. In a folder only manualGit counts:
  // autoCommit false alone adds no text there.
  const canCommit = folder ? input.manualGit : surface.commit;
  if (commitsByHand) surface.commit = false;

  const settings = localRunSettings(input.runSettings);
  // The fixed prompt of a coordination agent replaces the usual persona; if there is none,
  // BOT_PERSONA stands in.
  const basePrompt = buildRunBasePrompt({
    persona: (isCoordinationAgent(botSlug) && getHardcodedSystemBotPrompt(botSlug)) || BOT_PERSONA,
    kind: botSlug === COORDINATOR_BOT ? "tarn" : threadMcp?.kind,
    mode,
    modeSource,
    settings,
    family,
    threadMcpPresent: mcpTools.length > 0,
    surface,
  });
  // Filled by the onRecap callback below, so it is empty until the thread's context has been
  // resolved.
  const recapContext: string[] = [];
  const threadRunContext = resolveThreadRunContext(contextSource(input), {
    log: () => {},
    onRecap: (text) => recapContext.push(text),
  });
  // The person's prompt and the history texts go in as conditionalTexts, and the servers are named
  // only if the thread offers at least one tool.
  const assembled = assembleRunSystemPrompt({
    basePrompt,
    questionChannel: surface.questionChannel,
    ...(mcpTools.length > 0 && {
      mcpServerNames: [...(input.connectedMcp?.api.names ?? []), "Thread"],
      mcpThreadTools: mcpTools,
    }),
    previewPrompt: engineTools.includes("BrowserPreview") ? previewPrompt(input.intent.previewContext) : "",
    mode,
    conditionalTexts: [input.intent.prompt, ...historyTexts],
    workspaceActive: !folder,
    threadRunContext,
  });

  const tools = [...engineTools, ...mcpTools];
  // Without an appsPrompt both texts are empty, and the caller then sends no message on the state
  // of the apps.
  const { instructions: appsPrompt = "", state: appsState = "" } =
    input.appsPrompt?.(tools, { hasShell: !surface.readOnlyShell }) ?? {};
  const readOnly = mode !== "implementing";
  const environment = folder
    ? directoryEnvironmentPrompt(folder, { readOnly })
    : containerEnvironmentPrompt(containerFacts(input), { readOnly });
  const sections = [
    assembled,
    environment,
    commitsByHand && canCommit ? manualGitPrompt(Boolean(folder)) : "",
    input.workspaceContext,
    appsPrompt,
    input.memory?.(tools),
  ];
  // Empty and missing sections are dropped before joining, so they leave no gap of blank lines.
  // The brevity note closes the joined text and must therefore be added after it.
  const prompt = appendBrevityClosingNote(sections.filter(Boolean).join("\n\n"), runBrevity(settings));
  // The note on skills follows even the closing note, and only if the thread serves the skill
  // tools.
  const systemPrompt = thread?.skillTools ? `${prompt}\n\n${buildSkillToolsNote(input.skills ?? [])}` : prompt;
  return { systemPrompt, surface, tools, recapContext, appsState };
}

/** What holds of the container, for the run and its workers. */
export function containerFacts(input: PreparationInput): ContainerFacts {
  const { gitIntegration = false, hasRepository, apps, appsPrompt } = input;
  // Not knowing the apps differs from having none: without facts the answer is "none" if there is
  // an appsPrompt, else "unknown".
  if (!apps) return { gitIntegration, hasRepository, apps: appsPrompt ? "none" : "unknown" };
  // Services without a kind do not count: no apps and one service of kind null still give "none".
  const isDeclared = apps.apps.length > 0 || apps.services.some(({ kind }) => kind !== null);
  return { gitIntegration, hasRepository, apps: isDeclared ? "declared" : "none" };
}

/** A question beside a thread's work only looks at what runs there. */
export function mayStartApps(input: PreparationInput): boolean {
  // Both "none" and "unknown" rule out starting apps.
  return containerFacts(input).apps === "declared" && !isBesideWork(input);
}

/** Without the thread's tools a run neither keeps a recap nor works towards a goal. */
function contextSource({ threadMcp, botSlug }: PreparationInput): ThreadRunContextSource {
  // Without threadMcp the four getters give undefined, so the prompt is built without thread
  // context instead of failing.
  return {
    runOrigin: () => threadMcp && { status: "streaming", botSlug, promptOrigin: threadMcp.promptOrigin },
    latestRecap: () => threadMcp?.latestRecap,
    latestHumanPrompt: () => threadMcp?.latestHumanPrompt,
    goal: () => threadMcp?.goal,
  };
}

/*
 * Turns what is known of a run into the payload for its engine. buildRunPayload settles engine,
 * mode, model row and history first, because the system prompt is built from the engine, the mode
 * and the history texts; the surface that comes back with the prompt then decides whether the run
 * may ask questions. Recaps, news and the state of the apps travel as context messages, apart from
 * the prompt. The exported helpers also serve the builder of stage payloads, which needs the same
 * target, model row, credential and preview addresses.
 */
import type { RunPayload } from "#lib/agent-engines/run-payload.ts";
import { buildLocalHistory } from "#lib/agent-runs/history/build-history.ts";
import { buildLocalModelRow, type ModelRow } from "#lib/ai-models/model-row.ts";
import { resolveVisionCapability } from "#lib/ai-models/vision.ts";
import { goalPromptForModel } from "#lib/goals/slash-command.ts";
import {
  localThreadMcpConfig,
  type McpConfig,
  mergeMcpConfigs,
  type ThreadMcpRun,
} from "#lib/mcp/thread-mcp-config.ts";
import { promptText } from "#lib/prompt-text.ts";
import { quoted } from "#lib/quoted.ts";
import { localLeadReasoning } from "#lib/reasoning/local-lead-reasoning.ts";
import { marlowModelId } from "#shared/engines/marlow-model.ts";
import { given } from "#shared/events/given.ts";
import type { RunMode } from "#shared/product/conversation.ts";
import { deepTestPromptForModel } from "./deep-test-prompt.ts";
import { type LocalEngine, localRunMode, resolveLocalEngine } from "./engine.ts";
import { localWorkerContext } from "./environment-text.ts";
import type { PreparationInput, RunTarget } from "./preparation.ts";
import { buildLocalSystemPrompt, containerFacts, mayStartApps } from "./system-prompt.ts";
import { threadMcpRun } from "./thread-mcp-run.ts";

/** How the providers that work faster for more money are asked to. */
const FAST_PROCESSING: Partial<Record<string, object>> = {
  anthropic: { speed: "fast" },
  openai: { serviceTier: "priority" },
};

/** Marks the message that tells how the apps stand. */
const APPS_STATE = "apps-state";

/** The apps that a capture browser may open. */
const PREVIEWED = ["up", "starting", "unhealthy"];

/** All but the place of the answers, which the engine's host adds. */
type EnginePayload = Pick<
  RunPayload,
  | "engineId"
  | "input"
  | "fork"
  | "suspendOnAsk"
  | "claudePermissionPolicy"
  | "engineSeqBase"
  | "modelRow"
  | "askUser"
  | "credential"
>;

/**
 * Family, model and mode are repeated beside the payload as they were resolved, so a caller need
 * not parse the engine id again.
 */
export type PreparedPayload = {
  payload: EnginePayload;
  family: LocalEngine["family"];
  model: string;
  mode: RunMode;
};

/** Puts together the one record that a run's engine gets. Fails with a sentence for the person. */
export function buildRunPayload(input: PreparationInput): PreparedPayload {
  // Comes first, so an id that cannot be used throws before any history or prompt is built.
  const engine = resolveLocalEngine(input.intent.engineId);
  const { family, model, engineId } = engine;
  // A mode decided earlier wins over the one in the intent; the thread's mode is passed apart, and
  // localRunMode weighs the two.
  const mode = localRunMode({ mode: input.mode ?? input.intent.mode }, input.threadMode);
  const modeSource = input.modeSource ?? "user_picked";
  // Only the api family has a row. Null is kept for the others and later also switches off the
  // credential and the fast processing.
  const modelRow = family === "api" ? rowOf(input, model) : null;

  // Must precede the system prompt, which takes the history texts as input. Without a model row
  // the history is built as for a model that sees no images.
  const history = buildLocalHistory(input.prior ?? [], {
    visionCapable: modelRow !== null && resolveVisionCapability(modelRow.metadata, modelRow.modelId),
    context: input.historyContext,
  });
  const { systemPrompt, surface, recapContext, appsState } = buildLocalSystemPrompt(input, engine, {
    mode,
    modeSource,
    historyTexts: history.map(({ text }) => text),
  });
  // Recaps carry the id of the present run and the role of the assistant, while news and apps
  // state speak as the user.
  const recaps = recapContext.map((text) => ({
    role: "assistant" as const,
    text,
    runId: input.runId,
    source: "thread-recap",
  }));
  // Kept out of the system prompt, which has to stay the same between runs, and placed last among
  // the context messages.
  const state = appsState ? [{ role: "user" as const, text: appsState, source: APPS_STATE }] : [];
  // Read from the surface and not from input.unattended, because coordination agents have nobody
  // to ask either.
  const unattended = surface.questionChannel === "unattended";
  const { threadMcp, attachments, target } = input;
  const folder = target.place === "directory" ? target : null;
  const channel = threadMcp && { serverUrl: threadMcp.serverUrl, token: threadMcp.token };
  const { fork, workspace } = engineTarget(target);

  // Fields that do not apply are set to undefined, and given leaves them out. The order matters:
  // the roles' input is spread late and so overrides the fields above it, but not resume and
  // reasoning.
  const engineInput = given({
    queryId: input.runId,
    threadId: input.threadId,
    prompt: deepTestPromptForModel(goalPromptForModel(input.intent.prompt)),
    attachments: attachments?.length ? [...attachments] : undefined,
    earlierFiles: input.earlierFiles?.length ? [...input.earlierFiles] : undefined,
    executionDevice: { installationId: input.installationId },
    omitAskUser: unattended || undefined,
    model,
    mode,
    modeSource,
    systemPrompt,
    manualGit: input.manualGit || undefined,
    contextMessages: [...history, ...recaps, ...newsOf(input), ...state],
    threadHistoryLoaded: true,
    ...workspace,
    promptCacheKey: `thread:${input.threadId}`,
    localPreviews: { origins: previewOrigins(input.apps) },
    livePreview: input.intent.previewContext ? true : undefined,
    localChannel: channel,
    sandboxContext: mayStartApps(input) ? channel : undefined,
    mcp: runMcp(input, threadMcpRun(input, family, mode)),
    librarySkills: family === "api" ? librarySkillsOf(input.skills) : undefined,
    workerContext:
      family === "api" ? undefined : localWorkerContext(containerFacts(input), input.workspaceContext, folder),
    ...input.roles.input,
    resume: input.resume,
    reasoning: modelOptions(input.intent, engineId, modelRow),
  });
  // Pausing for an answer needs both somebody who can answer and an ordinary run: with a botSlug
  // suspendOnAsk is false even when the run is attended.
  const payload = given({
    engineId,
    input: engineInput as RunPayload["input"],
    fork,
    suspendOnAsk: !unattended && !input.botSlug,
    claudePermissionPolicy: "allowlist",
    engineSeqBase: 0,
    modelRow,
    askUser: (family === "claude-code" && surface.questionChannel === "AskUser") || undefined,
    credential: modelRow ? credentialOf(input, engineId) : undefined,
  });
  return { payload: payload as EnginePayload, family, model, mode };
}

/** What is no longer as the agent may take it to be. */
function newsOf({ copyRenewed, endedWait, leftBehind, projectNews }: PreparationInput) {
  // The source tags the kind of news. The inserted facts pass through quoted, as they come from
  // outside the prompt texts.
  const told = (text: string, source: string) => ({ role: "user" as const, text, source });
  const texts = "agent-runs/payload/texts";
  return [
    ...(leftBehind ? [told(promptText(`${texts}/left-behind.md`, { paths: quoted(leftBehind) }), "left-behind")] : []),
    ...(copyRenewed ? [told(promptText(`${texts}/copy-renewed.md`), "copy-renewed")] : []),
    ...(projectNews
      ? [told(promptText(`${texts}/project-news.md`, { news: quoted(projectNews) }), "project-news")]
      : []),
    ...(endedWait ? [told(promptText(`${texts}/ended-wait.md`, { reason: quoted(endedWait) }), "ended-wait")] : []),
  ];
}

export function rowOf(
  { apiModel, localModel }: Pick<PreparationInput, "apiModel" | "localModel">,
  model: string,
): ModelRow {
  // An API model wins if both are given; its row is used as it is, while a local row is built from
  // the context window and vision.
  if (apiModel) return apiModel.row;
  if (!localModel) throw new Error("This local model is not ready on this Mac.");
  return buildLocalModelRow({ model, ...localModel });
}

/**
 * Local models have no key, so the fallback only names the provider and a label, which is "Marlow"
 * if marlowModelId knows the engine id and "Ollama" otherwise.
 */
export function credentialOf({ apiModel }: Pick<PreparationInput, "apiModel">, engineId: string) {
  const label = marlowModelId(engineId) === null ? "Ollama" : "Marlow";
  return apiModel?.credential ?? { kind: "desktop-local", provider: "custom-openai", label };
}

/** Says where the engine's tools work. */
export function engineTarget(target: RunTarget) {
  // The path inside a container is fixed, and there is no host path or host shell access to
  // report.
  if (target.place === "sandbox")
    return { fork: { container: target.container }, workspace: { workspaceContainerCwd: "/workspace" } };
  // The start folder is told only if it differs: path "/shop" with cwd "/shop/web" gives
  // workspaceStartDir "/shop/web", whereas cwd "/shop" gives none.
  const { path, cwd, shellAccess = "workspace", shellEnv } = target;
  return {
    fork: { local: true as const },
    workspace: {
      workspaceContainerCwd: path,
      workspaceHostPath: path,
      hostShellAccess: shellAccess,
      workspaceStartDir: cwd && cwd !== path ? cwd : undefined,
      env: shellEnv && Object.keys(shellEnv).length > 0 ? shellEnv : undefined,
    },
  };
}

/** Models without an agent program find them in their engine. */
function librarySkillsOf(skills: PreparationInput["skills"]): RunPayload["input"]["librarySkills"] {
  // Files are held in a Map, which JSON would write as an empty object, so they become pairs such
  // as ["SKILL.md", "Draw."].
  return skills?.length ? skills.map(({ slug, files }) => ({ slug, files: [...files] })) : undefined;
}

/** How hard the model is to think, and how fast to work, in its provider's own words. */
function modelOptions(
  { reasoningLevel, speed }: PreparationInput["intent"],
  engineId: string,
  row: ModelRow | null,
): object | undefined {
  // Only a level that resolves as explicit is passed on; otherwise the engine gets no reasoning
  // field, unless fast work is asked for.
  const reasoning = localLeadReasoning({ engineId, reasoningLevel });
  const effort = reasoning.resolution === "explicit" ? reasoning : undefined;
  // Needs a row, so a wish for speed has no effect on engines outside the api family, nor on
  // providers without an entry in the table.
  const fast = speed === "fast" && row && FAST_PROCESSING[row.provider];
  if (!fast) return effort;
  const { provider } = row;
  // Merges below the provider's key so that neither setting displaces the other: for openai,
  // reasoningEffort "high" and serviceTier "priority" end up side by side.
  return { ...effort, providerOptions: { [provider]: { ...effort?.providerOptions[provider], ...fast } } };
}

/** The addresses at which a browser may open the thread's apps. */
export function previewOrigins(apps: PreparationInput["apps"]): string[] {
  // An app without an address is skipped even if it is up, and missing apps give an empty list.
  return (apps?.apps ?? []).flatMap(({ status, hostUrl }) => (hostUrl && PREVIEWED.includes(status) ? [hostUrl] : []));
}

/** The servers that the run starts. Connected ones are reached through the thread's own, so it needs that first. */
function runMcp({ connectedMcp }: PreparationInput, thread: ThreadMcpRun | null): McpConfig | undefined {
  // Undefined here means that the input has no mcp field at all.
  return thread ? mergeMcpConfigs(connectedMcp, localThreadMcpConfig(thread)) : undefined;
}

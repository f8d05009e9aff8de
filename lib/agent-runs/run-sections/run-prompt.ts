import type { QuestionChannel, RunSurface } from "#lib/agent-runs/run-surface.ts";
import { buildEngineSystemPrompt } from "#lib/agent-runs/system-prompt/engine-prompt.ts";
import {
  isDelegatedRun,
  isOrchestratedRun,
  type OrchestrationRuntime,
  runBrevity,
} from "#lib/agent-runs/system-prompt/run-strategy.ts";
import { asSeparateBlock } from "#lib/agent-runs/system-prompt/separate-block.ts";
import type { EngineFamily } from "#shared/engines/engine-id.ts";
import type { RunMode } from "#shared/product/conversation.ts";
import type { RunKind } from "#shared/product/run-rules.ts";
import type { ThreadRunSettings } from "#shared/product/run-settings.ts";
import { appendMcpSystemPrompt } from "./mcp-section.ts";
import {
  appendRepositoryInstructionDiscoveryPrompt,
  BUILDING_FROM_WIREFRAMES,
  DATABASE_SCHEMA_CHANGES,
  PROJECT_REPOSITORY_ACCESS,
  textsContainTwireframe,
} from "./repositories.ts";
import { appendThreadRunContextSections, type ThreadRunContext } from "./thread-run-context.ts";

export type BasePromptInput = {
  persona: string;
  kind?: RunKind | undefined;
  mode: RunMode;
  modeSource: string;
  settings: ThreadRunSettings | null | undefined;
  family: EngineFamily;
  /** The run has its thread's tools. */
  threadMcpPresent: boolean;
  surface: RunSurface;
};

/** The installed agents organise a team themselves; for all others the engine sees to it. */
export function orchestrationRuntimeFor(family: EngineFamily): OrchestrationRuntime {
  return family === "codex" || family === "claude-code" ? "advisory" : "enforced";
}

/** What every run is told, whatever its workspace and its thread are. */
export function buildRunBasePrompt({ settings, family, threadMcpPresent, ...input }: BasePromptInput): string {
  return buildEngineSystemPrompt({
    ...input,
    orchestrated: isOrchestratedRun(settings),
    delegated: isDelegatedRun(settings),
    orchestrationRuntime: orchestrationRuntimeFor(family),
    threadTools: threadMcpPresent,
    brevity: runBrevity(settings),
  });
}

export type RunPromptParts = {
  basePrompt: string;
  questionChannel: QuestionChannel;
  /** Both are absent when the run has no tools of its thread. */
  mcpServerNames?: readonly string[];
  mcpThreadTools?: readonly string[];
  /** How to drive the preview that the prompt was sent with, if any. */
  previewPrompt: string;
  mode: RunMode;
  /** The prompt and the history: what they hold decides on some sections. */
  conditionalTexts: readonly string[];
  /** The run works in the thread's own copy, not in the person's folder. */
  workspaceActive: boolean;
  threadRunContext: ThreadRunContext;
};

/** Adds to the base prompt what this run's tools, repositories and thread call for. */
export function assembleRunSystemPrompt(parts: RunPromptParts): string {
  const { mode, workspaceActive, previewPrompt } = parts;
  let prompt = appendMcpSystemPrompt(parts.basePrompt, parts.mcpServerNames, parts.mcpThreadTools);
  if (previewPrompt) prompt += `\n\n${previewPrompt}`;
  prompt = appendRepositoryInstructionDiscoveryPrompt(prompt);
  // A copy's commits are made by the thread's tools alone.
  if (workspaceActive && parts.mcpThreadTools?.includes("thread_commit"))
    prompt = asSeparateBlock(prompt, `${prompt}\n\n${PROJECT_REPOSITORY_ACCESS}`);
  if (mode === "implementing") {
    if (textsContainTwireframe(parts.conditionalTexts)) prompt += `\n\n${BUILDING_FROM_WIREFRAMES}`;
    if (workspaceActive) prompt += `\n\n${DATABASE_SCHEMA_CHANGES}`;
  }
  const withThread = appendThreadRunContextSections(prompt, parts.threadRunContext, parts.questionChannel);
  return asSeparateBlock(prompt, withThread);
}

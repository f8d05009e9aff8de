/*
 * Turns the names of a run's tools into the flags that the prompt builders read. For the CLI
 * families the names are checked first, so a misnamed tool fails loudly instead of leaving its
 * flag false. The flags then come from the engine's tools, from the thread's tools or, for the
 * shell and the question channel, from a tool together with the mode, the family or whether
 * somebody attends the run.
 */
import { isCliToolName } from "#lib/agent-engines/tool-catalog.ts";
import type { RunMode } from "#shared/product/conversation.ts";

/** How a run asks the person: with which tool, or not at all. */
export type QuestionChannel = "unattended" | "request_user_input" | "AskUser";

/** What a run's tools allow its prompt to speak of. */
export type RunSurface = {
  questionChannel: QuestionChannel;
  commit: boolean;
  codeReviewRequest: boolean;
  sandboxSecrets: boolean;
  workspacePullBase: boolean;
  /**
   * False for an implementing run with Bash as well, so false does not mean that there is no
   * shell.
   */
  readOnlyShell: boolean;
  webTools: boolean;
  browser: boolean;
  languageServer: boolean;
  task: boolean;
  c4: boolean;
  richVisuals: boolean;
  planSubmission: boolean;
  planBuild: boolean;
  planReview: boolean;
};

/** Reads a run's surface off the tools that it really gets: its engine's own and those of its thread. */
export function deriveLocalSurface(
  family: "api" | "codex" | "claude-code",
  mode: RunMode,
  tools: readonly string[],
  mcpTools: readonly string[] = [],
  interactive = true,
): RunSurface {
  const unknown = family === "api" ? [] : tools.filter((name) => !isCliToolName(name));
  if (unknown.length > 0)
    throw new Error(`${family} catalogs use canonical desktop tool names; unknown: ${unknown.join(", ")}`);

  // One of the names is enough: `WebFetch` without `WebSearch` sets `webTools`.
  const has = (...names: string[]) => names.some((name) => tools.includes(name));
  const serves = (name: string) => mcpTools.includes(name);
  return {
    questionChannel: questionChannel(family, has("AskUser"), interactive),
    commit: serves("thread_commit"),
    codeReviewRequest: serves("enable_code_review"),
    sandboxSecrets: serves("sandbox_secret_promote"),
    workspacePullBase: serves("workspace_pull_base"),
    readOnlyShell: mode !== "implementing" && has("Bash"),
    webTools: has("WebFetch", "WebSearch"),
    browser: has("BrowserCapture"),
    languageServer: has("SymbolSearch", "Diagnose"),
    task: has("Task"),
    c4: serves("load_guidance"),
    richVisuals: serves("load_guidance"),
    planSubmission: serves("submit_plan"),
    planBuild: serves("build_plan"),
    planReview: serves("review_plan"),
  };
}

function questionChannel(family: string, hasAskUser: boolean, interactive: boolean): QuestionChannel {
  if (!interactive) return "unattended";
  // Codex gets its channel whether or not `AskUser` is among the tools; the other families need
  // that tool.
  if (family === "codex") return "request_user_input";
  return hasAskUser ? "AskUser" : "unattended";
}

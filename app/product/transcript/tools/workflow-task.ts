/*
 * Turns a call and its result into what is shown of a workflow or a sub-agent, and gives null for
 * other calls. The original name decides between the two. The result is read either as plain text
 * or as an object with fields, and the arguments fill in some of what it lacks.
 */
import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import { engineLabel } from "../../shell/services/providers/engine-model.ts";
import { objectForm, resultText } from "./command-results.ts";
import { textArgument } from "./tool-arguments.ts";

/** Work that an agent program runs by itself, in several steps or through an agent of its own. */
export type WorkflowTask = {
  kind: "workflow" | "agent";
  label: string;
  description: string | undefined;
  script: string | undefined;
  prompt: string | undefined;
  phase: string | undefined;
  model: string | undefined;
  tokens: number | undefined;
  toolCalls: number | undefined;
  lastActivity: string | undefined;
  result: string | undefined;
  error: string | undefined;
  rawResult: string | undefined;
  /**
   * The description, prompt, script, answer, error and raw result, as far as they aren't empty,
   * with a blank line between them.
   */
  copyText: string;
};

export function workflowTaskDisplay({ call, result }: Pick<ToolInvocation, "call" | "result">): WorkflowTask | null {
  const { name, originalName, args, model } = call;
  const isOne = originalName === "Workflow" || originalName === "Workflow agent";
  if ((name !== "Task" && name !== "Fallback") || !isOne) return null;
  const kind = originalName === "Workflow" ? "workflow" : "agent";
  const value = result?.result;
  const fields = objectForm(value);
  // The result's number wins over the one in the arguments. A 0 is a number too, so it is kept.
  const number = (field: string) =>
    [fields[field], args[field]].find((count) => typeof count === "number") as number | undefined;

  const isPlainText = typeof value === "string" && Object.keys(fields).length === 0;
  const written = isPlainText ? value : textArgument(fields, "text");
  const answer = written?.trim() ? written : undefined;
  // A null result means that there is no answer yet, which is not a failure.
  const hasFailed = result !== null && !result.ok;
  const error = hasFailed
    ? (result.error ?? textArgument(fields, "error") ?? "This task did not complete.")
    : undefined;
  // Set when a value came back but gave no answer, such as a blank text.
  const rawResult = value !== undefined && answer === undefined ? resultText(value) : undefined;
  const [script, prompt, description] = ["script", "prompt", "description"].map((field) => textArgument(args, field));
  return {
    kind,
    label: kind === "workflow" ? "Claude workflow" : "Claude sub-agent",
    description,
    script,
    prompt,
    error,
    rawResult,
    phase: textArgument(fields, "phase") ?? textArgument(args, "phase"),
    model: model && (engineLabel(model) ?? model),
    tokens: number("tokens"),
    toolCalls: number("toolCalls"),
    lastActivity: textArgument(args, "lastToolSummary") ?? textArgument(args, "lastTool"),
    result: answer,
    copyText: [description, prompt, script, answer, error, rawResult].filter(Boolean).join("\n\n"),
  };
}

/*
 * Turns the raw result of a tool that runs something into a display record: a headline, labelled
 * rows, output, error and a text to copy. commandToolDisplay brings the result into object form
 * with objectForm, looks up each text there or in the arguments, and has commandResultRows build
 * the rows. hasCommandFailed stands apart from that path: it judges a result by its ok flag,
 * timeout and exit code and remembers the verdict for that result object.
 */
import type { Tone } from "#kit/tones.ts";
import type { ToolResult } from "#shared/events/tools.ts";
import { sizeText } from "../../shell/base/figure-texts.ts";
import { asJson, humanize, isRecord, type ToolArguments, textArgument } from "./tool-arguments.ts";

export type ResultRow = { label: string; value: string; tone?: Tone };

export type CommandDisplay = {
  kind: string;
  actionLabel: string;
  headline: string;
  payload: Record<string, unknown>;
  rows: ResultRow[];
  command: string | undefined;
  cwd: string | undefined;
  output: string | undefined;
  error: string | undefined;
  copyText: string;
};

/** Tools that run something in the thread's environment. The shell has a drawing of its own. */
const COMMAND_TOOLS: Record<string, string> = {
  sandboxstart: "Start the sandbox",
  sandboxlogs: "Read logs",
  sandboxpreview: "Open the preview",
  verify: "Verify",
};

/**
 * Own keys only: a plain lookup would also find what objects inherit, and a tool named
 * `constructor` would pass.
 */
export const isCommandTool = (rawName: string): boolean => Object.hasOwn(COMMAND_TOOLS, rawName);

const TONES: Record<string, Tone> = {
  completed: "success",
  succeeded: "success",
  ready: "success",
  up: "success",
  running: "active",
  starting: "active",
  failed: "danger",
  error: "danger",
  stopped: "neutral",
};

type CommandCall = { rawName: string; args: ToolArguments; result: unknown; error: string | undefined };

/** How the call of a command tool is shown, or null for any other. */
export function commandToolDisplay({ rawName, args, result, error: given }: CommandCall): CommandDisplay | null {
  if (!isCommandTool(rawName)) return null;
  const actionLabel = COMMAND_TOOLS[rawName]!;
  // A result that is neither an object nor the JSON text of one becomes `{}`, so the lookups below
  // give undefined instead of throwing.
  const payload = objectForm(result);
  const command = textArgument(args, "command") ?? textArgument(payload, "command");
  const cwd = textArgument(args, "cwd") ?? textArgument(payload, "cwd");
  const output = textArgument(payload, "output") ?? textArgument(payload, "logs");
  // Only a missing text moves on to the next source; an empty string counts as given.
  const error = given ?? textArgument(payload, "error") ?? textArgument(payload, "message");
  const status = textArgument(payload, "status");
  // The status is named only where there is no command: `verify` with the status `timed_out` gives
  // "Verify · Timed out".
  const headline = [actionLabel, command ?? (status && humanize(status))].filter(Boolean).join(" · ");
  return {
    kind: rawName,
    actionLabel,
    headline,
    payload,
    rows: commandResultRows(rawName, payload, cwd),
    command,
    cwd,
    output,
    error,
    copyText: [headline, command, output, error].filter(Boolean).join("\n\n"),
  };
}

/** What is known of a command beside its output. */
export function commandResultRows(_kind: string, payload: ToolArguments, cwd: string | undefined): ResultRow[] {
  // None of these has been checked. A row appears only when its field has the expected type, so an
  // exit code of 0 gets one and an exit code sent as "1" does not.
  const { exitCode, durationMs, outputBytes } = payload;
  const status = textArgument(payload, "status");
  // The tone is found by the status in lower case, while the row shows the status as it came. An
  // unknown status has a row without a tone.
  const tone = status && Object.hasOwn(TONES, status.toLowerCase()) ? TONES[status.toLowerCase()] : undefined;
  return [
    ...(status ? [{ label: "status", value: status, ...(tone && { tone }) }] : []),
    ...(cwd ? [{ label: "cwd", value: cwd }] : []),
    ...(typeof exitCode === "number"
      ? [{ label: "exit", value: String(exitCode), tone: exitCode === 0 ? ("success" as const) : ("danger" as const) }]
      : []),
    ...(typeof durationMs === "number" ? [{ label: "duration", value: `${durationMs}ms` }] : []),
    ...(typeof outputBytes === "number" ? [{ label: "output", value: sizeText(outputBytes) }] : []),
    ...(payload["timedOut"] === true ? [{ label: "timed out", value: "yes", tone: "attention" as const }] : []),
    ...(payload["outputTruncated"] === true ? [{ label: "truncated", value: "yes", tone: "attention" as const }] : []),
  ];
}

/** A result as an object: itself, the JSON that it holds, or an empty one. */
export function objectForm(value: unknown): Record<string, unknown> {
  if (isRecord(value)) return value;
  // The look at the first brace spares plain output a parse that is bound to throw.
  if (typeof value !== "string" || !/^\s*\{/.test(value)) return {};
  try {
    const parsed: unknown = JSON.parse(value);
    return isRecord(parsed) ? parsed : {};
  } catch {
    return {};
  }
}

/**
 * Keyed by the object itself, so an entry goes when its result does. A result changed in place
 * would keep its old verdict.
 */
const failures = new WeakMap<ToolResult, boolean>();

/** Whether a command ended in failure. Long output is read once. */
export function hasCommandFailed(result: ToolResult): boolean {
  const known = failures.get(result);
  if (known !== undefined) return known;
  // A call that is not ok has failed whatever its payload says, so the payload is not parsed then.
  const { exitCode, timedOut } = result.ok ? objectForm(result.result) : {};
  const failed = !result.ok || timedOut === true || (typeof exitCode === "number" && exitCode !== 0);
  failures.set(result, failed);
  return failed;
}

/** A result as a text that a person can read. */
export const resultText = (value: unknown): string => (typeof value === "string" ? value : asJson(value ?? undefined));

/*
 * Breaks a tool call down into typed blocks to show when it is opened, and turns the same blocks
 * into plain text for copying. toolDetailBlocks lets blocksOfTool choose the blocks by tool, which
 * hands `Fallback` calls on to blocksOfOther; then it adds live output or the reason of a failure.
 * toolCallText goes through the same blocks and has detailBlockText word each one. Many kinds
 * carry a ready `content`, so only the others need wording of their own.
 */
import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import {
  parseWorkerReportTrailer,
  parseWorkerReportValue,
  type WorkerReport,
} from "#shared/worker-management/worker-report.ts";
import { browserPreviewRequest, browserStepDetail } from "./browser-tools.ts";
import { commandToolDisplay, objectForm, type ResultRow, resultText } from "./command-results.ts";
import { type PatchFile, toolPatchFiles } from "./patches.ts";
import { rawToolName } from "./raw-tool-name.ts";
import { parseReadResult, type ReadResult } from "./read-result.ts";
import { parseSearchResult, type SearchMatch } from "./search-result.ts";
import { argumentSummary, asJson, isRecord, textArgument, wordOf } from "./tool-arguments.ts";
import { type AskedQuestion, askUserQuestions, toolCallHeadline } from "./tool-headline.ts";
import { labelToolCall } from "./tool-labels.ts";
import { parseToolSearchResult, type ToolSearchDisplay } from "./tool-search-result.ts";
import { type ChecklistItem, checklistItems } from "./tool-summaries.ts";
import { webArtifactResult } from "./web-artifact-result.ts";
import { workflowTaskDisplay } from "./workflow-task.ts";

/** A piece of what a call shows when it is opened. */
export type DetailBlock =
  | { kind: "bash-output"; output: unknown }
  | {
      kind: "run-script";
      script?: string | undefined;
      output?: unknown;
      rawOutput?: string | undefined;
      error?: string | undefined;
    }
  | { kind: "task-meta"; subagentType?: string | undefined; prompt?: string | undefined }
  | { kind: "task-report" | "skill-call" | "skill-result"; content: string }
  | { kind: "worker-trailer"; trailer: WorkerReport }
  | { kind: "askuser"; options: string[]; questions: AskedQuestion[]; answer?: string | undefined }
  | { kind: "artifact-embed"; viewUrl: string }
  | { kind: "read-image"; path: string }
  | ({ kind: "read"; path: string } & ReadResult)
  | { kind: "matches"; pattern: string; matches: SearchMatch[]; hasMore: boolean; content: string }
  | { kind: "patch"; files: PatchFile[]; content: string }
  | { kind: "checklist"; items: ChecklistItem[]; content: string }
  | { kind: "tool-search"; display: ToolSearchDisplay; content: string }
  | { kind: "rows"; rows: ResultRow[]; content: string }
  | { kind: "markdown" | "text" | "json" | "error"; content: string };

/** What there is to see of a call. Whatever its agent wrote, something readable comes of it. */
export function toolDetailBlocks(invocation: ToolInvocation): DetailBlock[] {
  const { result, partialOutput } = invocation;
  const blocks = blocksOfTool(invocation);
  // All of stdout comes before all of stderr; the order in which the two were written is not kept.
  const live = partialOutput ? partialOutput.stdout + partialOutput.stderr : "";
  // Live output is shown only until there is a result, which then takes its place.
  if (!result && live) blocks.push({ kind: "bash-output", output: live });
  // A script block has a field for its error, and an error block is one already, so the reason is
  // not told twice.
  const hasTold = blocks.some(({ kind }) => kind === "run-script" || kind === "error");
  const reason = result && !result.ok && !hasTold ? reasonOf(result) : "";
  return reason ? [...blocks, { kind: "error", content: reason }] : blocks;
}

/**
 * With `||` an empty error also falls back on the text of the result.
 */
const reasonOf = ({ error, result }: NonNullable<ToolInvocation["result"]>) => error || resultText(result);

const errorBlock = (content: string | undefined): DetailBlock[] => (content ? [{ kind: "error", content }] : []);

function blocksOfTool(invocation: ToolInvocation): DetailBlock[] {
  const { call, result } = invocation;
  const { args, name } = call;
  const rawName = rawToolName(call);
  // The value of a failed call is left out here, so `text` is empty for it and the branches below
  // show no result. Its reason is added in toolDetailBlocks.
  const value = result?.ok ? result.result : undefined;
  const text = value === undefined ? "" : resultText(value);

  // Asked before the switch: a call that reads as a workflow task never gets to the branch of its
  // tool's name.
  const workflow = workflowTaskDisplay(invocation);
  if (workflow) {
    const { prompt, script, result: report, error, rawResult, tokens, toolCalls } = workflow;
    // The order here is the order of the rows, and facts without a value are dropped below. Counts
    // become text first, so a zero is kept as "0".
    const facts = {
      phase: workflow.phase,
      model: workflow.model,
      tokens: tokens?.toLocaleString(),
      "tool calls": toolCalls?.toLocaleString(),
      "last activity": workflow.lastActivity,
    };
    return [
      ...(prompt ? [{ kind: "task-meta" as const, prompt }] : []),
      ...rowsBlock(Object.entries(facts).flatMap(([label, value]) => (value ? { label, value } : []))),
      ...(script ? [{ kind: "run-script" as const, script }] : []),
      ...(report ? [{ kind: "task-report" as const, content: report }] : []),
      ...(rawResult && !error ? [{ kind: "json" as const, content: rawResult }] : []),
      ...errorBlock(error),
    ];
  }

  switch (name) {
    case "Bash":
    case "BashOutput":
    case "BashKill": {
      // An `output` in the record goes before the whole text: `{"output":"ok","exitCode":0}` shows
      // just `ok`. An empty `output` counts as found and gives no block.
      const record = objectForm(value);
      const output = textArgument(record, "output") ?? text;
      return output ? [{ kind: "bash-output", output }] : [];
    }
    case "Read": {
      const path = textArgument(args, "path") ?? textArgument(args, "file_path") ?? "";
      // Decided by the path alone, before the result is looked at, so the image block is there for
      // a call that is still running too.
      if (/\.(?:png|jpe?g|gif|webp)$/i.test(path)) return [{ kind: "read-image", path }];
      const read = parseReadResult(text);
      return read ? [{ kind: "read", path, ...read }] : [];
    }
    case "Grep": {
      const found = parseSearchResult(text);
      const pattern = textArgument(args, "pattern") ?? "";
      // A result with any line that is no match is shown as text. An empty result is no match
      // either and gives no block.
      return found ? [{ kind: "matches", pattern, ...found, content: text }] : textBlock(text);
    }
    case "Edit":
    case "MultiEdit":
    case "Write":
    case "ApplyPatch": {
      // The patch is read from the arguments, not the result, so it can be seen before the call
      // ends and also when it fails. The result's text is used only if no change can be read.
      const files = toolPatchFiles(invocation);
      const content = files.map(({ diff, note }) => diff ?? note).join("\n");
      return files.length > 0 ? [{ kind: "patch", files, content }] : textBlock(text);
    }
    case "Task": {
      // The report is looked for in the text first, then in the value itself.
      const trailer = parseWorkerReportTrailer(text) ?? parseWorkerReportValue(value);
      // The report has a block of its own, so its tagged part is cut out of the text that is shown
      // above it.
      const content = text.replace(/<worker-report>[\s\S]*?<\/worker-report>/g, "").trim();
      return [
        { kind: "task-meta", subagentType: textArgument(args, "subagent_type"), prompt: textArgument(args, "prompt") },
        ...(content && isReadable(value) ? [{ kind: "task-report" as const, content }] : []),
        ...(trailer ? [{ kind: "worker-trailer" as const, trailer }] : []),
      ];
    }
    case "WebFetch":
    case "WebSearch":
      return text ? [{ kind: "markdown", content: text }] : [];
    case "Glob":
      return textBlock(text);
    case "Fallback":
      return blocksOfOther(invocation, rawName, value, text);
  }
}

/**
 * A structured value would show as raw JSON, so the Task branch makes a report only of a plain
 * string.
 */
const isReadable = (value: unknown) => typeof value === "string";

/**
 * The cases are written in lower case because rawToolName lowers the name; one with a capital
 * would never match. A name without a case goes on to the readers after the switch, where the
 * first that recognizes the call decides.
 */
function blocksOfOther({ call, result }: ToolInvocation, rawName: string, value: unknown, text: string): DetailBlock[] {
  const { args } = call;
  switch (rawName) {
    case "todo": {
      const items = checklistItems(args);
      // For copying, a done item reads "[x] text" and an item in any other state "[ ] text".
      const content = items.map((item) => `[${item.status === "done" ? "x" : " "}] ${item.text}`).join("\n");
      return items.length > 0 ? [{ kind: "checklist", items, content }] : textBlock(text);
    }
    case "askuser": {
      const options = Array.isArray(args["options"])
        ? args["options"].filter((option) => typeof option === "string")
        : [];
      // The block is there even without an answer, so the questions can be read while the person
      // has yet to reply.
      return [{ kind: "askuser", options, questions: askUserQuestions(args), answer: text || undefined }];
    }
    case "run_script": {
      // A script that gave back the text `42` has no record, so `output` stays undefined and
      // `rawOutput` holds "42".
      const output = objectForm(value);
      return [
        {
          kind: "run-script",
          script: textArgument(args, "script") ?? textArgument(args, "code"),
          output: output["output"] ?? output["result"],
          rawOutput: text,
          error: result && !result.ok ? reasonOf(result) : undefined,
        },
      ];
    }
    case "skill":
      return text ? [{ kind: "skill-result", content: text }] : [];
  }

  const search = parseToolSearchResult(rawName, value);
  if (search) return [{ kind: "tool-search", display: search, content: text }];
  const artifact = webArtifactResult(rawName, text);
  if (artifact) return [{ kind: "artifact-embed", ...artifact }];
  // Takes the result whether or not the call was ok, unlike `value`: the exit code and the logs of
  // a failed command are worth showing.
  const command = commandToolDisplay({ rawName, args, result: result?.result, error: result?.error });
  if (command) {
    const { rows, output, error } = command;
    const told = [...rowsBlock(rows), ...(output ? [{ kind: "bash-output" as const, output }] : [])];
    // The raw text comes only when there are no rows, no output and no error, as it would
    // otherwise repeat what they were read from.
    return [...told, ...errorBlock(error), ...(told.length === 0 && !error ? textBlock(text) : [])];
  }
  // An agent may write anything as `steps`; entries that are no objects are passed over.
  const steps = Array.isArray(args["steps"]) ? args["steps"].filter(isRecord) : [];
  const asked = browserPreviewRequest(rawName, args)?.details;
  // A step's `kind` may be an object whose `toString` can't be called, so it goes through wordOf
  // rather than straight into a text.
  const stepLines = steps.map((step) =>
    [wordOf(step["kind"] ?? ""), browserStepDetail(step)].filter(Boolean).join(" "),
  );
  const told = [asked, stepLines.join("\n")].filter(Boolean).join("\n\n");
  if (told) return [{ kind: "text", content: told }, ...textBlock(text)];
  const values = Object.values(args);
  // A sole argument that its summary gives back unchanged is not repeated: `{ path: "src/a.ts" }`
  // makes no JSON block. A text over 80 characters is cut in the summary, so it differs and is
  // shown whole.
  const isInTitle = values.length === 1 && values[0] === argumentSummary(args);
  return [
    ...(values.length > 0 && !isInTitle ? [{ kind: "json" as const, content: asJson(args) }] : []),
    ...textBlock(text),
  ];
}

/**
 * No rows make no block, so callers can spread the outcome without a check.
 */
const rowsBlock = (rows: ResultRow[]): DetailBlock[] =>
  rows.length > 0
    ? [{ kind: "rows", rows, content: rows.map(({ label, value }) => `${label}: ${value}`).join("\n") }]
    : [];

/**
 * Judged by the first visible character without parsing, so a cut-off `[1, 2` counts as JSON too.
 */
const textBlock = (text: string): DetailBlock[] =>
  text ? [{ kind: /^\s*[{[]/.test(text) ? "json" : "text", content: text }] : [];

/** The whole call as plain text, for the clipboard. */
export function toolCallText(invocation: ToolInvocation): string {
  const { name, originalName, args } = invocation.call;
  const server = labelToolCall({ rawName: originalName || name, callArgs: args });
  const blocks = toolDetailBlocks(invocation);
  // What is said of a server's tool has its arguments already.
  const others = server ? blocks.filter((block) => block.kind !== "json" || block.content !== asJson(args)) : blocks;
  // Empty pieces are dropped before joining, so a block with nothing to say leaves no gap.
  return [server?.copyText ?? toolCallHeadline(invocation), ...others.map(detailBlockText)]
    .filter(Boolean)
    .join("\n\n");
}

/**
 * Kinds with a `content` are served by the default case. A new kind without one doesn't pass the
 * type check there until it has a case of its own.
 */
function detailBlockText(block: DetailBlock): string {
  switch (block.kind) {
    case "bash-output":
      return resultText(block.output);
    case "run-script": {
      // Structured output goes first, then the raw text, then the error. A failed call has neither
      // of the first two, so its error is what gets copied.
      const { script, output, rawOutput, error } = block;
      const came =
        output === undefined ? (rawOutput ? `output:\n${rawOutput}` : error && `error:\n${error}`) : resultText(output);
      return [script && `script:\n${script}`, came].filter(Boolean).join("\n\n");
    }
    case "task-meta":
      return [block.subagentType && `Sub-agent: ${block.subagentType}`, block.prompt].filter(Boolean).join("\n\n");
    case "worker-trailer":
      return asJson(block.trailer);
    case "askuser":
      // Parts that don't apply come out as false or undefined, and the filter removes them. A
      // question with labels reads "Which? (a, b)".
      return [
        block.options.length > 0 && `Options: ${block.options.join(", ")}`,
        ...block.questions.map(({ question, labels }) =>
          labels.length > 0 ? `${question} (${labels.join(", ")})` : question,
        ),
        block.answer && `Answer: ${block.answer}`,
      ]
        .filter(Boolean)
        .join("\n");
    case "artifact-embed":
      return block.viewUrl;
    case "read-image":
      return block.path;
    default:
      return block.content;
  }
}

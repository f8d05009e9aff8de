/*
 * Turns a tool call into the single line of text by which it is shown. toolCallHeadline asks a
 * chain of sources in turn: server labels, command display, browser text, the raw name, and at
 * last the call's own name. A source that does not know the call gives null or undefined, which
 * passes it on, so the order decides who wins. headlineByName closes the chain and must give a
 * string. toolPrimaryArgument is a separate, plainer choice that may give null.
 */
import { cutText } from "#shared/cut-text.ts";
import type { ToolCall } from "#shared/events/tools.ts";
import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import { counted } from "../../shell/base/figure-texts.ts";
import { browserPreviewRequest, browserToolLine } from "./browser-tools.ts";
import { commandToolDisplay } from "./command-results.ts";
import { rawToolName } from "./raw-tool-name.ts";
import { isRecord, oneLine, pickText, shortPath, type ToolArguments, textArgument } from "./tool-arguments.ts";
import { labelToolCall } from "./tool-labels.ts";
import { checklistLine, fallbackLabel } from "./tool-summaries.ts";

/** What a call was about, in its tool's own terms. */
export function toolCallHeadline({ call, result }: Pick<ToolInvocation, "call" | "result">): string {
  const args = call.args ?? {};
  const rawName = rawToolName(call);
  // labelToolCall gets the name as the call spells it, with || so that an empty originalName falls
  // back to name; the other two sources get rawName.
  const special =
    labelToolCall({ rawName: call.originalName || call.name, callArgs: args }) ??
    commandToolDisplay({ rawName, args, result: result?.result, error: result?.error }) ??
    browserPreviewRequest(rawName, args);
  // A result of null, and no other value, tells browserToolLine that the call still runs. Since ??
  // passes on only null and undefined, a source that gave an empty string would end the chain with
  // an empty line.
  return (
    special?.headline ??
    browserToolLine(rawName, args, result === null) ??
    headlineByRawName(rawName, args) ??
    headlineByName(call, args)
  );
}

function headlineByRawName(rawName: string, args: ToolArguments): string | undefined {
  switch (rawName) {
    case "glob":
      return globDescription(args);
    case "codesearch":
      // With only a query of "tax" this gives "search · tax"; with neither query nor repo,
      // "search" stands alone.
      return [textArgument(args, "action") ?? "search", textArgument(args, "query") ?? textArgument(args, "repo")]
        .filter(Boolean)
        .join(" · ");
    case "getcontextremaining":
      return "Remaining working context";
    case "newcontext":
      return textArgument(args, "goal") ?? "Continue with fresh working context";
    case "createskill":
      // A blank name becomes undefined, so the chain goes on to headlineByName instead of stopping
      // at an empty string.
      return textArgument(args, "name")?.trim() || undefined;
    case "askuser": {
      const prompt = textArgument(args, "prompt");
      if (prompt?.trim()) return prompt;
      // Three readable questions give the first one followed by "(+2 more)"; with none, first is
      // undefined and the call is handed on.
      const [first, ...others] = askUserQuestions(args);
      return first && (others.length > 0 ? `${first.question} (+${others.length} more)` : first.question);
    }
    case "todo":
      return checklistLine(args, { in_progress: "Starting", done: "Finished", pending: "Starting" }) ?? "Todo";
    default:
      return undefined;
  }
}

function headlineByName(call: Pick<ToolCall, "name" | "originalName">, args: ToolArguments): string {
  const text = (name: string) => textArgument(args, name);
  const { name } = call;
  switch (name) {
    case "Bash":
      return text("command") ?? text("cmd") ?? "bash";
    case "BashOutput":
      return text("jobId") === undefined ? name : `read ${text("jobId")}`;
    case "BashKill":
      return text("jobId") === undefined ? name : `stop ${text("jobId")}`;
    case "Read":
    case "Write":
    case "Edit":
    case "MultiEdit":
      return text("path") ?? name;
    case "ApplyPatch": {
      // With the g flag, match returns one entry for each header line, so its length is the number
      // of files named, and null becomes 0. One Update and two Add headers count as 3.
      const files = text("patch")?.match(/^\*\*\* (?:Update|Add|Delete) File:/gm)?.length ?? 0;
      return files === 0 ? "apply_patch" : `patch · ${counted(files, "file")}`;
    }
    case "Glob":
      return globDescription(args);
    case "Grep":
      return text("pattern") === undefined ? name : `/${text("pattern")}/`;
    case "WebFetch":
      return text("url") ?? name;
    case "WebSearch": {
      const queries = args["queries"];
      // Entries that are not strings are left out; if nothing remains, the empty string lets ||
      // move on to the tool's name.
      const several = Array.isArray(queries) ? queries.filter((query) => typeof query === "string").join(", ") : "";
      return text("query") ?? (several || name);
    }
    case "Task": {
      const prompt = text("prompt")?.trim();
      // Exactly 80 characters stay whole; from 81 on the prompt is cut with a limit of 77 and gets
      // the ellipsis.
      const short = prompt && prompt.length > 80 ? `${cutText(prompt, 77)}…` : prompt;
      return text("description") || text("subagent_type") || short || (text("title") ?? name);
    }
    default:
      return text("path") ?? fallbackLabel(call);
  }
}

/** "**\/*.ts in src" */
function globDescription(args: ToolArguments): string {
  const pattern = pickText(args, "pattern", "glob", "query");
  const folder = pickText(args, "path");
  // A folder of "." says nothing and is dropped; without a pattern, a folder of "src" gives "files
  // in src".
  return `${pattern ?? "files"}${folder && folder !== "." ? ` in ${folder}` : ""}`;
}

/** The one argument that stands for a call of a built-in tool. */
export function toolPrimaryArgument(call: Pick<ToolCall, "name" | "originalName" | "args">): string | null {
  const args = call.args ?? {};
  const pick = (...names: string[]) => pickText(args, ...names);
  // Callers expect null for a missing argument, while pickText reports it as undefined.
  const short = (text: string | undefined) => (text === undefined ? null : oneLine(text));
  switch (call.name) {
    case "Read":
    case "Write":
    case "Edit": {
      const path = pick("file_path", "path", "filePath");
      return path ? shortPath(path) : null;
    }
    case "Bash":
      return short(pick("command", "cmd"));
    case "Glob":
      return short(pick("pattern", "glob"));
    case "Grep":
      return short(pick("pattern", "query"));
    case "WebFetch":
      return short(pick("url"));
    case "WebSearch":
      return short(pick("query", "q"));
    case "Task":
      // Either half may be missing, and then no colon is written; with both missing the empty join
      // becomes null.
      return [pick("subagent_type"), pick("description", "name")].filter(Boolean).join(": ") || null;
    case "Fallback":
      return call.originalName ?? null;
    default:
      return null;
  }
}

export type AskedQuestion = { question: string; labels: string[] };

/** The questions of a call that asks the person, with the answers that it offers. */
export function askUserQuestions(args: ToolArguments): AskedQuestion[] {
  const { questions } = args;
  if (!Array.isArray(questions)) return [];
  // An entry without a usable question is dropped through the empty array while its neighbours
  // stay. Options without a text label are dropped one by one, so a question can come back with no
  // labels.
  return questions.filter(isRecord).flatMap(({ question, options }) => {
    if (typeof question !== "string" || !question.trim()) return [];
    const labels = Array.isArray(options) ? options.filter(isRecord).map(({ label }) => label) : [];
    return [{ question, labels: labels.filter((label) => typeof label === "string") }];
  });
}

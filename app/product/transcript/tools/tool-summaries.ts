/*
 * Puts tool calls into sentences, one at a time or counted by family. toolSummaryLine tries the
 * server label, then the raw name, then the call's name, and the last step has an answer for
 * unknown tools too. For groups, toolFamily gives the key, countedIn the weight of a call and
 * countedToolSummary the words, so the strings of toolFamily must agree with the keys and phrases
 * in the tables here. The checklist and command helpers at the end also serve the headline and the
 * outcome.
 */
import type { ToolCall } from "#shared/events/tools.ts";
import { counted } from "../../shell/base/figure-texts.ts";
import { browserToolLine } from "./browser-tools.ts";
import { rawToolName } from "./raw-tool-name.ts";
import {
  argumentSummary,
  humanize,
  isRecord,
  oneLine,
  pickText,
  shortPath,
  type ToolArguments,
  wordOf,
} from "./tool-arguments.ts";
import { labelToolCall, toolLabelOf } from "./tool-labels.ts";

type Call = Pick<ToolCall, "name" | "originalName" | "args">;

/** What a call is or was about, in one sentence. */
export function toolSummaryLine(call: Call, running = false): string {
  const args = call.args ?? {};
  const rawName = rawToolName(call);
  const server = labelToolCall({ rawName: call.originalName || call.name, callArgs: args });
  if (server) {
    const { serverLabel, actionLabel, detail } = server;
    return `${serverLabel}: ${actionLabel}${detail ? ` · ${oneLine(detail)}` : ""}`;
  }
  return summaryByRawName(rawName, args, running) ?? summaryByName(call, args, running);
}

/**
 * Gives undefined for a name it does not know, which sends the call on to summaryByName.
 */
function summaryByRawName(rawName: string, args: ToolArguments, running: boolean): string | undefined {
  const say = (now: string, then: string) => (running ? now : then);
  const query = pickText(args, "query");
  switch (rawName) {
    case "todo":
      return todoProgressLine(args) ?? "Updated the checklist";
    case "askuser":
      return "Asked a follow-up question";
    case "skill":
      return `Activated ${pickText(args, "name") ?? "a skill"}`;
    case "skill_read":
      return `Read ${pickText(args, "path") ?? "a skill file"}`;
    case "skill_search":
      return query ? `Searched skills for ${oneLine(query)}` : "Searched skills";
    case "browserscreenshot":
      return say("Checking the page visually", "Checked the page visually");
    case "browsercapture":
      return say("Testing the page in a browser", "Tested the page in a browser");
    case "codesearch":
      // A running search for "tax" reads "Searching the code index for tax"; without a query the
      // sentence ends at "index".
      return `${say("Searching", "Searched")} the code index${query ? ` for ${oneLine(query)}` : ""}`;
    case "getcontextremaining":
      return say("Checking the context budget", "Checked the context budget");
    case "newcontext":
      return say("Preparing fresh working context", "Prepared fresh working context");
    case "sandboxlogs":
      return say("Reading sandbox logs", "Read sandbox logs");
    default:
      // browserToolLine may give null; it is turned into undefined to suit the return type.
      return browserToolLine(rawName, args, running) ?? undefined;
  }
}

function summaryByName(call: Call, args: ToolArguments, running: boolean): string {
  const say = (now: string, then: string) => (running ? now : then);
  const path = pickText(args, "path", "file_path");
  switch (call.name) {
    case "Read":
      return `${say("Reading", "Read")} ${path ? shortPath(path) : "a file"}`;
    case "Glob": {
      const pattern = pickText(args, "pattern", "glob", "query");
      return `${say("Looking", "Looked")} for ${pattern ? oneLine(pattern) : "matching files"}`;
    }
    case "Grep": {
      const pattern = pickText(args, "pattern", "query");
      return pattern
        ? `${say("Searching", "Searched")} for ${oneLine(pattern)}`
        : `${say("Searching", "Searched")} the codebase`;
    }
    case "Bash":
      return commandSummary(pickText(args, "command", "cmd"), running);
    case "Edit":
    case "MultiEdit":
      return `${say("Updating", "Updated")} ${path ? shortPath(path) : "code"}`;
    case "Write":
      return `${say("Writing", "Wrote")} ${path ? shortPath(path) : "a file"}`;
    case "ApplyPatch":
      return say("Applying code changes", "Applied code changes");
    case "WebFetch":
      return `Opened ${pickText(args, "url") ?? "a web page"}`;
    case "WebSearch": {
      const query = pickText(args, "query");
      return query ? `Searched the web for ${oneLine(query)}` : "Searched the web";
    }
    case "Task": {
      const work = pickText(args, "description", "subagent_type", "title");
      // Three workstreams and a description of "find the tests" give "Asked 3 sub-agents to find
      // the tests", whether or not the call still runs.
      const count = countedIn(call);
      const asked = count > 1 ? `Asked ${count} sub-agents` : "Asked a sub-agent";
      if (work) return `${asked} to ${work}`;
      return say(
        count > 1 ? `${count} sub-agents investigating` : "Sub-agent investigating",
        `${asked} to investigate`,
      );
    }
    default: {
      const detail = argumentSummary(args);
      return `${fallbackLabel(call)}${detail ? ` ${detail}` : ""}`;
    }
  }
}

/** The name of a tool that nothing else is known of. */
export function fallbackLabel({ name, originalName }: Pick<ToolCall, "name" | "originalName">): string {
  const called = originalName || name;
  if (called === "Fallback") return "Tool";
  return toolLabelOf(called)?.label ?? humanize(called);
}

/**
 * The first word opens the sentence and the second is the singular that counted receives.
 * countedFile also tests for the noun "file", so changing that noun changes which calls count as
 * files.
 */
const FAMILIES: Record<string, [string, string]> = {
  Read: ["Read", "file"],
  Write: ["Wrote", "file"],
  Edit: ["Edited", "file"],
  MultiEdit: ["Edited", "file"],
  ApplyPatch: ["Applied", "patch"],
  Bash: ["Ran", "command"],
  Grep: ["Ran", "search"],
  Glob: ["Ran", "lookup"],
  WebFetch: ["Opened", "page"],
  WebSearch: ["Searched the web", "time"],
  "Sub-agent": ["Dispatched", "sub-agent"],
  "Web artifact": ["Published", "web artifact"],
};

/** What work with the thread's own tools comes to, whichever of them an agent used. */
const OWN_FAMILIES: Record<string, string> = {
  Artifacts: "Looked at web artifacts",
  Environment: "Set up the environment",
  Forum: "Worked in the forum",
  GitHub: "Worked with GitHub",
  Goal: "Kept track of the goal",
  Guidance: "Read guidance",
  Skills: "Looked at skills",
  Tarn: "Worked with Tarn",
  Thread: "Looked through the thread",
  Video: "Worked on a video",
  "Wake-ups": "Planned when to go on",
  Wiki: "Worked in the wiki",
};
/**
 * toolFamily returns these phrases themselves as family names, so they are recognised by value and
 * not by key.
 */
const OWN_PHRASES = new Set(Object.values(OWN_FAMILIES));

/** Whether a summary names the family, and not only how many steps there were. */
export const isNamedFamily = (family: string): boolean => Object.hasOwn(FAMILIES, family) || OWN_PHRASES.has(family);

/** So many calls of one family. */
export function countedToolSummary(family: string, count: number): string {
  // A phrase of the thread's own tools is a whole sentence and takes no number, however large the
  // count.
  if (OWN_PHRASES.has(family)) return family;
  // A family outside the table gets only a multiplier: "Report" counted twice is "Report ×2", and
  // once it is "Report".
  if (!Object.hasOwn(FAMILIES, family)) return count > 1 ? `${family} ×${count}` : family;
  const [words, noun] = FAMILIES[family]!;
  // WebSearch with 3 joins "Searched the web" with the counted noun "time".
  return `${words} ${counted(count, noun)}`;
}

/** The file that a call is about. However often it is read or edited, it is one. */
export function countedFile(call: Call): string | undefined {
  // Gives undefined for families that are not about files, and also when a file call carries no
  // path.
  return FAMILIES[toolFamily(call)]?.[1] === "file" ? pickText(call.args ?? {}, "path", "file_path") : undefined;
}

/** As how many of its family a call is counted: one can send out several sub-agents. */
export function countedIn({ name, args }: Call): number {
  const streams = name === "Task" && args?.["workstreams"];
  // Entries that are not records do not count, and the minimum of 1 keeps a call with an empty
  // list from vanishing from the total.
  return Array.isArray(streams) ? Math.max(1, streams.filter(isRecord).length) : 1;
}

/** The family in which a call is counted. */
export function toolFamily(call: Call): string {
  const rawName = rawToolName(call);
  // The special names come before the table lookup: FAMILIES has "Sub-agent" and not "Task", so a
  // Task call would otherwise miss its wording.
  if (call.name === "Task") return "Sub-agent";
  // The optional underscores let "createwebartifact" and "publish_web_artifact" fall into one
  // family. "getwebartifact" does not fit, since it publishes nothing.
  if (/(?:create|publish)_?web_?artifact/.test(rawName)) return "Web artifact";
  // Both kinds of edit share one family, so their counts add up in a single "Edited" sentence.
  if (Object.hasOwn(FAMILIES, call.name)) return call.name === "MultiEdit" ? "Edit" : call.name;
  // Only the labels are used here, so the arguments are left out and cannot split a family.
  const server = labelToolCall({ rawName: call.originalName || call.name, callArgs: {} });
  // The keys of OWN_FAMILIES must equal the labels in THREAD_TOOLS; a label without a match falls
  // through to "server: action".
  const own = server?.serverId === "thread" && OWN_FAMILIES[server.serverLabel];
  if (own) return own;
  return server ? `${server.serverLabel}: ${server.actionLabel}` : fallbackLabel(call);
}

export type ChecklistItem = { text: string; status: string };

/** The items of a checklist call, as far as they are any. */
export function checklistItems(args: ToolArguments): ChecklistItem[] {
  const items = args["items"];
  if (!Array.isArray(items)) return [];
  return items
    .filter(isRecord)
    .flatMap(({ text, status }) => (typeof text === "string" ? [{ text, status: wordOf(status) }] : []));
}

/** Where a checklist stands. */
export function todoProgressLine(args: ToolArguments): string | null {
  return checklistLine(args, { in_progress: "Started", done: "Finished", pending: "Queued" });
}

export function checklistLine(
  args: ToolArguments,
  words: { in_progress: string; done: string; pending: string },
): string | null {
  const items = checklistItems(args);
  // The order is the priority: work in progress, then the last item done, then the first one
  // waiting. The caller supplies the verbs, which is how the headline and the summary word the
  // same state differently.
  const steps = [
    [words.in_progress, items.find(({ status }) => status === "in_progress")],
    [words.done, items.findLast(({ status }) => status === "done")],
    [words.pending, items.find(({ status }) => status === "pending")],
  ] as const;
  // A candidate with blank text is passed over for the next kind, not for another item of its own
  // kind. With no candidate left, the empty array makes item undefined and the result null.
  const [word, item] = steps.find(([, found]) => found?.text.trim()) ?? [];
  return item ? `${word} ${item.text.trim()}` : null;
}

/**
 * The first pattern that fits names the whole command, so "pnpm lint && pnpm test" is summed up as
 * a style check. The patterns are in lower case because commandSummary lowers the command before
 * it tests.
 */
const COMMANDS: [RegExp, string, string][] = [
  [/\b(?:typecheck|vue-tsc|tsc)\b/, "Checking types", "Checked types"],
  [/\b(?:eslint|lint)\b/, "Checking code style", "Checked code style"],
  [/\b(?:vitest|playwright|rspec|pytest|test)\b/, "Running tests", "Ran tests"],
  [/\b(?:pnpm|npm|yarn|bun)\s+(?:install|i)\b/, "Installing dependencies", "Installed dependencies"],
  [/\bgit\s+status\b/, "Checking git status", "Checked git status"],
  [/\bgit\s+diff\b/, "Reviewing code changes", "Reviewed code changes"],
];

/** What a shell command is for. */
export function commandSummary(command: string | undefined, running = false): string {
  // The null only fills the place of the pattern, so that both sources can be taken apart alike. A
  // missing command is tested as an empty string, fits nothing and becomes "Ran a command".
  const [, now, then] = COMMANDS.find(([test]) => test.test((command ?? "").toLowerCase())) ?? [
    null,
    "Running a command",
    "Ran a command",
  ];
  return running ? now : then;
}

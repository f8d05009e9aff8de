/*
 * Names tool calls for display: which server or family a call belongs to, what it does there and
 * which icon it gets. labelToolCall is the centre: it tries the tool-search calls first, then the
 * thread's own tools, then names of the form server__action, and returns null for the rest. A
 * branch that recognises a call passes a Label through labelled, which derives headline, detail,
 * JSON and clipboard text from the arguments. Nothing is kept between calls, but the lookups rely
 * on lower-case keys and on the order of the patterns.
 */
import {
  PhAppWindow,
  PhArrowsClockwise,
  PhBook,
  PhBookmarkSimple,
  PhBookOpen,
  PhBracketsCurly,
  PhBrowser,
  PhCamera,
  PhChatCircleDots,
  PhChats,
  PhCheckCircle,
  PhClipboardText,
  PhClockCountdown,
  PhCodeBlock,
  PhCube,
  PhCursorClick,
  PhFileCode,
  PhFilePdf,
  PhFiles,
  PhFilmStrip,
  PhGauge,
  PhGithubLogo,
  PhLightning,
  PhListChecks,
  PhMagnifyingGlass,
  PhNotebook,
  PhPlayCircle,
  PhPlug,
  PhPulse,
  PhPuzzlePiece,
  PhScroll,
  PhTarget,
  PhTreeStructure,
} from "@phosphor-icons/vue";
import type { Component } from "vue";
import type { ToolCall } from "#shared/events/tools.ts";
import { argumentSummary, asJson, humanize, isRecord, type ToolArguments, textArgument } from "./tool-arguments.ts";

type ToolLabel = { label: string; icon: Component };

/** The product's own tools, by their names in lower case. */
const TOOL_LABELS: Record<string, ToolLabel> = {
  glob: { label: "Glob", icon: PhFiles },
  skill: { label: "Skill", icon: PhPuzzlePiece },
  skill_read: { label: "Skill file", icon: PhBookOpen },
  skill_search: { label: "Skill search", icon: PhMagnifyingGlass },
  todo: { label: "Todo", icon: PhListChecks },
  askuser: { label: "Ask user", icon: PhChatCircleDots },
  report: { label: "Report", icon: PhClipboardText },
  symbolsearch: { label: "Symbol search", icon: PhBracketsCurly },
  codesearch: { label: "Code search", icon: PhFileCode },
  run_script: { label: "Code mode", icon: PhCodeBlock },
  create_pdf: { label: "Create PDF", icon: PhFilePdf },
  browserscreenshot: { label: "Browser screenshot", icon: PhCamera },
  browsercapture: { label: "Browser capture", icon: PhCursorClick },
  browserpreview: { label: "Browser preview", icon: PhBrowser },
  sandboxstart: { label: "Sandbox start", icon: PhPlayCircle },
  sandboxpreview: { label: "Sandbox preview", icon: PhBrowser },
  sandboxlogs: { label: "Sandbox logs", icon: PhScroll },
  createskill: { label: "Save skill", icon: PhBookmarkSimple },
  diagnose: { label: "Diagnose", icon: PhPulse },
  structuraledit: { label: "Structural edit", icon: PhTreeStructure },
  verify: { label: "Verify", icon: PhCheckCircle },
  toolsearch: { label: "Tool search", icon: PhMagnifyingGlass },
  toolschema: { label: "Tool schema", icon: PhBracketsCurly },
  getcontextremaining: { label: "Context budget", icon: PhGauge },
  newcontext: { label: "Fresh context", icon: PhArrowsClockwise },
  parallel: { label: "Parallel tools", icon: PhLightning },
  createwebartifact: { label: "Create web artifact", icon: PhAppWindow },
  getwebartifact: { label: "Get web artifact", icon: PhAppWindow },
};

export const PRODUCT_TOOLS: readonly string[] = Object.keys(TOOL_LABELS);

/**
 * Object.hasOwn keeps a tool called "constructor" from finding what plain objects inherit. The
 * name is lowered here, so callers may pass any spelling, but a new key must be in lower case to
 * be found.
 */
export const toolLabelOf = (rawName: string): ToolLabel | undefined =>
  Object.hasOwn(TOOL_LABELS, rawName.toLowerCase()) ? TOOL_LABELS[rawName.toLowerCase()] : undefined;

/** How a call of a tool that belongs to a server is shown. */
export type LabelledCall = {
  /**
   * "thread" marks the thread's own tools; toolFamily tests for it before it looks up serverLabel
   * in its own table.
   */
  serverId: string;
  serverLabel: string;
  actionLabel: string;
  headline: string;
  detail: string | null;
  /**
   * Null for a search, and for a schema request that names no tool.
   */
  rawName: string | null;
  icon: Component;
  /**
   * Null when the call has no arguments, which also leaves the "args:" part out of copyText.
   */
  argsJson: string | null;
  /** For the clipboard. */
  copyText: string;
};

type Label = Pick<LabelledCall, "serverId" | "serverLabel" | "actionLabel" | "rawName" | "icon">;

/**
 * Completes a Label from the arguments. An actionLabel of "Search" with a detail of "tax" gives
 * the headline "Search · tax"; without a detail it is "Search" alone.
 */
function labelled(label: Label, args: ToolArguments): LabelledCall {
  const { serverLabel, actionLabel, rawName } = label;
  const detail = argumentSummary(args);
  const argsJson = Object.keys(args).length > 0 ? asJson(args) : null;
  return {
    ...label,
    headline: detail ? `${actionLabel} · ${detail}` : actionLabel,
    detail,
    argsJson,
    copyText: [
      `${serverLabel}: ${actionLabel}`,
      ...(rawName ? [`raw: ${rawName}`] : []),
      ...(argsJson ? [`args:\n${argsJson}`] : []),
    ].join("\n"),
  };
}

/** The thread's own tools, by how their names begin. */
const THREAD_TOOLS: { start: RegExp; label: string; action?: string; icon: Component }[] = [
  { start: /^wiki_/, label: "Wiki", icon: PhBook },
  { start: /^forum_/, label: "Forum", icon: PhChats },
  { start: /^github_/, label: "GitHub", icon: PhGithubLogo },
  { start: /^(?:sandbox|environment)_/, label: "Environment", icon: PhCube },
  { start: /^video_/, label: "Video", icon: PhFilmStrip },
  { start: /^tarn_/, label: "Tarn", icon: PhChats },
  { start: /^(?:get|report|set|summarize)_goal/, label: "Goal", icon: PhTarget },
  { start: /^(?:create|publish|get)_web_artifact$/, label: "Artifacts", icon: PhAppWindow },
  { start: /^thread_wakeup$/, label: "Wake-ups", action: "Set", icon: PhClockCountdown },
  { start: /^thread_schedule$/, label: "Wake-ups", icon: PhClockCountdown },
  { start: /^skill/, label: "Skills", icon: PhPuzzlePiece },
  { start: /^(?:load_guidance|wireframe_vocabulary)$/, label: "Guidance", icon: PhBookOpen },
  {
    start: /^(?:thread_|save_thread|set_thread|history_|view_attachment$|send_to_main)/,
    label: "Thread",
    icon: PhNotebook,
  },
];

function threadToolOf(rawName: string): (ToolLabel & { action: string }) | null {
  // Both "mcp__thread__wiki_read" and "wiki_read" become "wiki_read", so the patterns need to know
  // only the bare names.
  const name = rawName.toLowerCase().replace(/^(?:mcp__)?thread__/, "");
  // The first pattern that fits wins. The narrow ones for thread_wakeup and thread_schedule must
  // therefore stand before the wide thread_ pattern at the end of the table.
  const family = THREAD_TOOLS.find(({ start }) => start.test(name));
  if (!family) return null;
  // A fixed action wins, as "Set" does for thread_wakeup. Otherwise the family's prefix is cut
  // off, so "wiki_read" hands "read" to humanize, while "get_goal" has no such prefix and goes in
  // whole.
  const action =
    family.action ??
    humanize(name.replace(/^(?:wiki|forum|github|sandbox|environment|video|tarn|thread|history)_/, ""));
  return { label: family.label, icon: family.icon, action };
}

const KNOWN_SERVERS: Record<string, ToolLabel> = {
  github: { label: "GitHub", icon: PhGithubLogo },
  thread: { label: "Thread", icon: PhNotebook },
};
const knownServer = (id: string): ToolLabel | undefined =>
  Object.hasOwn(KNOWN_SERVERS, id.toLowerCase()) ? KNOWN_SERVERS[id.toLowerCase()] : undefined;
/** Servers that the person added, and those of a project, are known by their names between what keeps them apart. */
const serverLabelOf = (id: string): string =>
  humanize(id.replace(/^custom[-_](.+)[-_][\da-f]{8}$/, "$1").replace(/^project[-_]/, ""));

function parseMcpToolName(rawName: string): { serverId: string; action: string } | null {
  // The id cannot hold a double underscore, so the first one after the optional prefix ends it:
  // "mcp__my_server__do__it" gives "my_server" and "do__it". Single underscores do not split, so
  // "run_script" does not match and the empty array leaves both parts undefined.
  const [, serverId, action] = /^(?:mcp__)?([a-z\d]+(?:[-_][a-z\d]+)*?)__(.+)$/i.exec(rawName) ?? [];
  return serverId && action ? { serverId, action } : null;
}

const SEARCHES: Record<string, [string, string]> = {
  toolsearch: ["tools", "Tools"],
  mcptoolsearch: ["mcp", "MCP tools"],
  codemodetoolsearch: ["code-mode", "Code mode tools"],
};

/** The calls by which an agent looks for tools, reads how they are used, and calls them by their ids. */
function labelToolSearchCall(name: string, callArgs: ToolArguments): LabelledCall | null {
  // Only this copy is lowered, so the tables and the pattern below can be written in lower case.
  const kind = name.toLowerCase();
  if (Object.hasOwn(SEARCHES, kind)) {
    const [serverId, serverLabel] = SEARCHES[kind]!;
    return labelled({ serverId, serverLabel, actionLabel: "Search", rawName: null, icon: PhMagnifyingGlass }, callArgs);
  }
  // "mcptoolcall" yields "mcp" and "call"; "toolschema" yields undefined and "schema". Any other
  // name leaves act undefined and ends the method with null.
  const [, mcp, act] = /^(mcp)?tool(schema|call)$/.exec(kind) ?? [];
  if (!act) return null;

  const ids = callArgs["toolIds"];
  // Of several ids only the first names the label, and toolId goes before it.
  const first = Array.isArray(ids) ? ids[0] : undefined;
  const target = textArgument(callArgs, "toolId") ?? (typeof first === "string" ? first : null);
  // The target is itself a tool name, so it is read by the same two parsers as a direct call. The
  // thread's tools win over the parsed server where both know it.
  const own = target === null ? null : threadToolOf(target);
  const parsed = target === null ? null : parseMcpToolName(target);
  const server = parsed ? knownServer(parsed.serverId) : undefined;
  const action = own?.action ?? (parsed ? humanize(parsed.action) : undefined);
  const isCall = act === "call";
  // Each part falls back on its own. A call without a target becomes "MCP" with the action "Call";
  // a schema request without one becomes "MCP tools" with "Schema".
  const label: Label = {
    serverId: parsed?.serverId ?? "mcp",
    serverLabel:
      own?.label ?? server?.label ?? (parsed ? serverLabelOf(parsed.serverId) : isCall ? "MCP" : "MCP tools"),
    actionLabel: isCall ? (action ?? "Call") : action ? `Schema · ${action}` : "Schema",
    rawName: target ?? (isCall ? (mcp ? "McpToolCall" : "ToolCall") : null),
    icon: own?.icon ?? server?.icon ?? (isCall ? PhPlug : PhBracketsCurly),
  };
  const given = callArgs["arguments"];
  // A call shows the arguments meant for the inner tool, not the wrapper with its toolId, and
  // anything but a record counts as none. A schema request shows its own arguments.
  return labelled(label, isCall ? (isRecord(given) ? given : {}) : callArgs);
}

/** The call of a tool that belongs to a server, or null: then the tool is one of ours. */
export function labelToolCall({
  rawName,
  callArgs,
}: {
  rawName: string;
  callArgs: ToolArguments;
}): LabelledCall | null {
  // This must come first: "toolsearch" is also a key of TOOL_LABELS, but here it is shown as a
  // search with its own server label.
  const search = labelToolSearchCall(rawName, callArgs);
  if (search) return search;
  const parsed = parseMcpToolName(rawName);
  // Names that belong to another server are kept from the thread's patterns, even if their action
  // begins with "wiki_".
  const own = !parsed || parsed.serverId.toLowerCase() === "thread" ? threadToolOf(rawName) : null;
  // A product tool wins over a family. "skill_read" fits the skill pattern but has its own label,
  // so it ends in null, while "thread__skill_read" has none and is labelled under Skills.
  if (own && !toolLabelOf(rawName)) {
    const { label: serverLabel, action: actionLabel, icon } = own;
    return labelled({ serverId: "thread", serverLabel, actionLabel, rawName, icon }, callArgs);
  }
  if (!parsed) return null;
  // Ids outside the table go through serverLabelOf, which cuts "custom_notes_1a2b3c4d" down to
  // "notes" before humanize sees it.
  const server = knownServer(parsed.serverId);
  return labelled(
    {
      serverId: parsed.serverId,
      serverLabel: server?.label ?? serverLabelOf(parsed.serverId),
      actionLabel: humanize(parsed.action),
      rawName,
      icon: server?.icon ?? PhPlug,
    },
    callArgs,
  );
}

/**
 * Must remain a key of TOOL_LABELS, since toolCallSearchLabel reads its label without a check.
 */
const CODE_MODE = "run_script";

/** The words by which find knows a call. */
export function toolCallSearchLabel({
  name,
  originalName,
  args,
}: Pick<ToolCall, "name" | "originalName" | "args">): string {
  const called = name === "Fallback" && originalName ? originalName : name;
  // Only a Fallback call with an original name can add server words; for the others the last two
  // entries stay undefined.
  const server = name === "Fallback" && originalName ? labelToolCall({ rawName: originalName, callArgs: args }) : null;
  const words = [
    called,
    name === "Task" && "Sub-agent",
    called.toLowerCase() === CODE_MODE && TOOL_LABELS[CODE_MODE]!.label,
    toolLabelOf(called)?.label,
    server?.serverLabel,
    server?.actionLabel,
  ];
  // The Set removes repeats: "Glob" is both name and label but appears once, and run_script gives
  // "run_script · Code mode" although its label is collected twice.
  return [...new Set(words.filter(Boolean))].join(" · ");
}

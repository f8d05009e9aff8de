import type { RunMode } from "#shared/product/conversation.ts";
import type { HostToolAvailability } from "./host-tools.ts";

type DesktopTool = {
  /** What Codex calls it. */
  wireName: string;
  /** It changes the workspace. */
  mutates?: true;
  needs?: "container" | "preview" | "sandbox" | "subagents";
  /** Calls of it may run side by side. */
  parallelSafe?: true;
};

/** The workspace tools that this application offers a command-line agent, in their order. */
export const DESKTOP_TOOL_CATALOG = {
  Read: { wireName: "workspace_read" },
  Glob: { wireName: "workspace_glob" },
  Grep: { wireName: "workspace_grep" },
  Bash: { wireName: "workspace_shell", mutates: true },
  Write: { wireName: "workspace_write", mutates: true },
  Edit: { wireName: "workspace_edit", mutates: true },
  MultiEdit: { wireName: "workspace_multi_edit", mutates: true },
  ApplyPatch: { wireName: "workspace_apply_patch", mutates: true },
  BrowserScreenshot: { wireName: "browser_screenshot" },
  BrowserCapture: { wireName: "browser_capture" },
  BrowserPreview: { wireName: "browser_preview", needs: "preview" },
  DesktopCapture: { wireName: "desktop_capture", needs: "container" },
  WebFetch: { wireName: "web_fetch" },
  WebSearch: { wireName: "web_search" },
  Todo: { wireName: "todo" },
  CreateSkill: { wireName: "create_skill", mutates: true },
  Task: { wireName: "task", needs: "subagents" },
  TaskMessage: { wireName: "task_message", needs: "subagents" },
  TaskStop: { wireName: "task_stop", needs: "subagents" },
  SandboxStart: { wireName: "sandbox_start", needs: "sandbox" },
  SandboxPreview: { wireName: "sandbox_preview", needs: "sandbox" },
  SandboxLogs: { wireName: "sandbox_logs", needs: "sandbox" },
} as const satisfies Record<string, DesktopTool>;

/** The tools that engines of every family can be given. */
export const SHARED_DESKTOP_TOOLS = {
  create_pdf: { wireName: "create_pdf" },
  SymbolSearch: { wireName: "symbol_search", parallelSafe: true },
  StructuralEdit: { wireName: "structural_edit", mutates: true },
  Diagnose: { wireName: "diagnose", parallelSafe: true },
  Bash: { wireName: "workspace_shell", mutates: true },
  BashOutput: { wireName: "bash_output", mutates: true },
  BashKill: { wireName: "bash_kill", mutates: true },
  Guide: { wireName: "guide" },
  GuidePlan: { wireName: "guide_plan" },
  GuideFindings: { wireName: "guide_findings" },
  AskUser: { wireName: "ask_user" },
} as const satisfies Record<string, DesktopTool>;

type CatalogToolName = keyof typeof DESKTOP_TOOL_CATALOG;
export type SharedToolName = keyof typeof SHARED_DESKTOP_TOOLS;

/** The shell, which some runs get in a form that changes nothing. */
const READ_ONLY_SHELL_TOOLS: readonly string[] = ["Bash", "BashOutput", "BashKill"] satisfies SharedToolName[];
const DECIDED_BY = ["classifier", "user_picked", "forced_downgrade"];

/** Whether a run that must not change the workspace still gets a shell, in which it cannot. */
export function offersReadOnlyShell({
  mode,
  toolSurface,
  modeSource = "",
}: {
  mode: RunMode;
  toolSurface?: string | undefined;
  modeSource?: string | undefined;
}): boolean {
  if (mode !== "asking" && mode !== "research") return false;
  return toolSurface === "verify" || DECIDED_BY.includes(modeSource);
}

/** The shared tools of a run that a command-line agent leads. `host` is given when it works in the person's folder. */
export function cliSharedToolNames(
  mode: RunMode,
  run: {
    host?: HostToolAvailability | undefined;
    readOnlyShell?: boolean;
    askUser?: boolean;
    guide?: boolean;
    artifactAccess?: boolean;
  },
): SharedToolName[] {
  const isImplementing = mode === "implementing";
  const { host = { symbolSearch: true, structuralEdit: true } } = run;
  const offered: [SharedToolName[], boolean | undefined][] = [
    [["SymbolSearch"], host.symbolSearch],
    [["Diagnose"], true],
    [["Bash", "BashOutput", "BashKill"], isImplementing || run.readOnlyShell],
    [["StructuralEdit"], isImplementing && host.structuralEdit],
    [["AskUser"], run.askUser],
    [["GuidePlan", "Guide", "GuideFindings"], run.guide],
    [["create_pdf"], run.artifactAccess],
  ];
  return offered.flatMap(([names, isOffered]) => (isOffered ? names : []));
}

export type RunCapabilities = {
  /** They come after the tools of the catalog, and in place of those with the same name. */
  sharedTools?: readonly string[];
  readOnlyShell?: boolean;
  subagents?: boolean;
  /** The project declares apps or services. */
  sandbox?: boolean;
  /** The prompt was sent with a Live Preview open. */
  preview?: boolean;
  /** The run works in the person's folder, not in a container. */
  host?: boolean;
};

/** The names of all workspace tools of a run that a command-line agent leads. */
export function cliRunToolNames(mode: RunMode, run: RunCapabilities): string[] {
  const { sharedTools = [], subagents, sandbox, preview, host, readOnlyShell } = run;
  const catalog = Object.entries<DesktopTool>(DESKTOP_TOOL_CATALOG).filter(
    ([name]) => !(run.sharedTools && isSharedTool(name)),
  );
  const shared = sharedTools.map((name): [string, DesktopTool] => {
    if (!isSharedTool(name)) throw new Error(`${name} is not a shared desktop tool`);
    const tool: DesktopTool = SHARED_DESKTOP_TOOLS[name];
    return [name, readOnlyShell && READ_ONLY_SHELL_TOOLS.includes(name) ? { wireName: tool.wireName } : tool];
  });
  const has = { container: !host, preview, sandbox, subagents };
  return [...catalog, ...shared]
    .filter(([, { mutates, needs }]) => (mode === "implementing" || !mutates) && (!needs || has[needs]))
    .map(([name]) => name);
}

/** Whether this is the name of a tool that a command-line agent can have from this application. */
export function isCliToolName(name: string): name is CatalogToolName | SharedToolName {
  return Object.hasOwn(DESKTOP_TOOL_CATALOG, name) || isSharedTool(name);
}

function isSharedTool(name: string): name is SharedToolName {
  return Object.hasOwn(SHARED_DESKTOP_TOOLS, name);
}

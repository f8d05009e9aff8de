import type { RunMode } from "#shared/product/conversation.ts";
import type { HostToolAvailability } from "./host-tools.ts";
import { cliRunToolNames, cliSharedToolNames, offersReadOnlyShell } from "./tool-catalog.ts";

export type RunToolOptions = {
  /** Somebody can answer questions. */
  askUser: boolean;
  /** The run can look at its thread's apps. */
  sandbox: boolean;
  /** The run can drive the person's Live Preview. */
  preview?: boolean | undefined;
  /** What the run can have on this machine, when it works in the person's own folder. */
  host?: HostToolAvailability | undefined;
  toolSurface?: string | undefined;
};

/** The workspace tools of a run. The prompt names the same ones that the engine offers, since both ask here. */
export function localRunToolNames(
  family: "api" | "codex" | "claude-code",
  mode: RunMode,
  modeSource: string,
  { askUser, sandbox, preview = false, host, toolSurface }: RunToolOptions,
): string[] {
  const readOnlyShell = offersReadOnlyShell({ mode, modeSource, toolSurface });
  const implementing = mode === "implementing";
  if (family !== "api") {
    const toolMode = implementing ? "implementing" : "asking";
    const sharedTools = cliSharedToolNames(toolMode, {
      host,
      readOnlyShell,
      askUser: askUser && family === "claude-code",
    });
    const capabilities = { sharedTools, readOnlyShell, subagents: true, sandbox, preview, host: host !== undefined };
    return cliRunToolNames(toolMode, capabilities);
  }
  const offered: [string[], boolean][] = [
    [["Read", "Glob", "Grep"], true],
    [["AskUser"], askUser],
    [["Bash"], implementing || readOnlyShell],
    [["Write", "Edit"], implementing],
    [["Todo", "WebFetch", "WebSearch"], true],
    [["SymbolSearch"], host?.symbolSearch ?? true],
    [["StructuralEdit"], implementing && (host?.structuralEdit ?? true)],
    [["Diagnose"], true],
    [["SandboxStart", "SandboxPreview", "SandboxLogs"], sandbox],
  ];
  return offered.flatMap(([names, isOffered]) => (isOffered ? names : []));
}

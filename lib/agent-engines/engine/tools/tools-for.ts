/*
 * Decides which tools a run gets and puts them together. The names come first, from the engine's
 * family, the mode and what the place offers; then a toolkit is made that the tools share, and
 * each name is matched with its body and its entry in the catalog. Skills from the library are
 * added at the end, without that step. Since the toolkit is made anew for each run, what one run
 * has read or stored in it does not reach another.
 */
import { runEngineFamily } from "#shared/engines/engine-id.ts";
import { hostSharedToolAvailability } from "../../host-tools.ts";
import { localRunToolNames } from "../../run-tool-names.ts";
import { DESKTOP_TOOL_CATALOG, offersReadOnlyShell, SHARED_DESKTOP_TOOLS } from "../../tool-catalog.ts";
import type { EngineTool } from "../tool.ts";
import type { ToolRun } from "../tool-run.ts";
import { applyPatchTool } from "./apply-patch.ts";
import { browserTools } from "./browser-capture.ts";
import { browserPreviewTool } from "./browser-preview.ts";
import { createSkillTool } from "./create-skill.ts";
import { desktopCaptureTool } from "./desktop-capture.ts";
import { diagnoseTool } from "./diagnose.ts";
import { editTool, multiEditTool } from "./edit.ts";
import { globTool } from "./glob.ts";
import { grepTool } from "./grep.ts";
import { librarySkillTools } from "./library-skills.ts";
import { LongResults } from "./long-results.ts";
import { ReachableAddresses } from "./reachable-addresses.ts";
import { readTool } from "./read.ts";
import { sandboxTools } from "./sandbox.ts";
import { SeenFiles } from "./seen-files.ts";
import { shellTools } from "./shell.ts";
import { structuralEditTool } from "./structural-edit.ts";
import { symbolSearchTool } from "./symbol-search.ts";
import { todoTool } from "./todo.ts";
import type { ToolBody, Toolkit } from "./toolkit.ts";
import { webFetchTool } from "./web-fetch.ts";
import { webSearchTool } from "./web-search.ts";
import { writeTool } from "./write.ts";

/** Makes the tools of a run: those that its prompt speaks of, but the question to the person and sub-agents. */
export async function toolsFor(run: ToolRun): Promise<EngineTool[]> {
  const { engineId, input } = run.payload;
  const { mode, modeSource, toolSurface } = input;
  const isInFolder = run.place.kind === "folder";
  const family = runEngineFamily(engineId);
  // A mock engine gets the names of an API engine. What the host offers is asked only for a run in
  // a folder, and is left undefined otherwise.
  const names = localRunToolNames(family === "mock" ? "api" : family, mode, modeSource, {
    askUser: false,
    sandbox: input.sandboxContext !== undefined,
    preview: input.livePreview,
    host: isInFolder ? await hostSharedToolAvailability(run.environment) : undefined,
    toolSurface,
  });
  // One object for all tools, because they depend on each other's traces: Write can refuse a file
  // that Read has not shown only if both use the same `seen`.
  const kit: Toolkit = {
    ...run,
    names: new Set(names),
    seen: new SeenFiles(run.place),
    results: new LongResults(run),
    addresses: new ReachableAddresses({
      previewOrigins: input.localPreviews?.origins ?? [],
      channel: run.channel,
    }),
    readOnlyShell: offersReadOnlyShell({ mode, modeSource, toolSurface }),
  };
  const bodies = toolBodies(kit);
  // The order of the names is kept. A name without a body here is left out silently.
  const tools = names.flatMap((name) => {
    const body = bodies[name];
    return body ? [finished(name, body, kit)] : [];
  });
  return [...tools, ...librarySkillTools(input.librarySkills)];
}

/**
 * Makes every body, even for tools that the run will not offer, so these functions should do no
 * costly work until a tool is called.
 */
function toolBodies(kit: Toolkit): Record<string, ToolBody | undefined> {
  return {
    Read: readTool(kit),
    Glob: globTool(kit),
    Grep: grepTool(kit),
    Write: writeTool(kit),
    Edit: editTool(kit),
    MultiEdit: multiEditTool(kit),
    ApplyPatch: applyPatchTool(kit),
    ...shellTools(kit),
    SymbolSearch: symbolSearchTool(kit),
    StructuralEdit: structuralEditTool(kit),
    Diagnose: diagnoseTool(kit),
    Todo: todoTool(),
    WebFetch: webFetchTool(kit),
    WebSearch: webSearchTool(kit),
    ...browserTools(kit),
    BrowserPreview: browserPreviewTool(kit),
    DesktopCapture: desktopCaptureTool(kit),
    ...sandboxTools(kit),
    CreateSkill: createSkillTool(kit),
  };
}

/**
 * If both catalogs have a name, the entry of the second one counts.
 */
const CATALOG: Record<string, { wireName: string; mutates?: true }> = {
  ...DESKTOP_TOOL_CATALOG,
  ...SHARED_DESKTOP_TOOLS,
};

function finished(name: string, body: ToolBody, { readOnlyShell }: Toolkit): EngineTool {
  // A name with a body but no catalog entry would throw here, so a new tool needs both.
  const { wireName, mutates = false } = CATALOG[name]!;
  // In a run with a read-only shell, even a tool that the catalog marks as mutating is reported as
  // changing nothing.
  return { ...body, name, wireName, changes: mutates && !readOnlyShell };
}

/*
 * Tests which tools a run is offered, and in what order. The cases pass the result of
 * `cliSharedToolNames` on to `cliRunToolNames`, so both are checked together, once for an
 * implementing run and once for an asking one.
 */
import { expect, test } from "vitest";
import { cliRunToolNames, cliSharedToolNames, isCliToolName, offersReadOnlyShell } from "./tool-catalog.ts";

const READING = ["Read", "Glob", "Grep", "BrowserScreenshot", "BrowserCapture"];
const SHELL = ["Bash", "BashOutput", "BashKill"];

test("an implementing run in a container gets every tool that it has a use for", () => {
  const sharedTools = cliSharedToolNames("implementing", { askUser: true });
  // Bash stands near the end, not after Grep: a shared tool replaces the catalog's entry of the
  // same name and comes after the catalog.
  expect(cliRunToolNames("implementing", { sharedTools, subagents: true, sandbox: true, preview: true })).toEqual([
    ...["Read", "Glob", "Grep", "Write", "Edit", "MultiEdit", "ApplyPatch"],
    ...["BrowserScreenshot", "BrowserCapture", "BrowserPreview", "DesktopCapture", "WebFetch", "WebSearch", "Todo"],
    ...["CreateSkill", "Task", "TaskMessage", "TaskStop", "SandboxStart", "SandboxPreview", "SandboxLogs"],
    ...["SymbolSearch", "Diagnose", ...SHELL, "StructuralEdit", "AskUser"],
  ]);
});

test.each([true, false])("an asking run in the person's folder, with a read-only shell: %s", (readOnlyShell) => {
  // `structuralEdit` is on here and still missing from the expected names, because only an
  // implementing run is offered it.
  const host = { symbolSearch: false, structuralEdit: true };
  const sharedTools = cliSharedToolNames("asking", { host, readOnlyShell });
  expect(cliRunToolNames("asking", { sharedTools, readOnlyShell, host: true })).toEqual([
    ...READING,
    ...["WebFetch", "WebSearch", "Todo", "Diagnose"],
    ...(readOnlyShell ? SHELL : []),
  ]);
});

test("only a shared tool can be given as one", () => {
  expect(() => cliRunToolNames("asking", { sharedTools: ["Read"] })).toThrow("Read is not a shared desktop tool");
  // `toString` is inherited by every plain object, so a lookup with `in` would wrongly accept it.
  expect(["Read", "Diagnose", "toString"].map(isCliToolName)).toEqual([true, true, false]);
});

test.each([
  [{ mode: "asking", modeSource: "classifier" }, true],
  [{ mode: "research", toolSurface: "verify" }, true],
  [{ mode: "asking", modeSource: "agent" }, false],
  [{ mode: "planning", modeSource: "user_picked" }, false],
  [{ mode: "implementing", toolSurface: "verify" }, false],
] as const)("%o gets a read-only shell: %s", (run, offered) => {
  expect(offersReadOnlyShell(run)).toBe(offered);
});

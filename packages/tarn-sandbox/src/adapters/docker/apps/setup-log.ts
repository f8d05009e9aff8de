import { repoOfSetupUnit } from "#shared/sandbox/unit-names.ts";
import { shellQuote } from "../../../definition/service-health.ts";
import { sandboxFile } from "../../../sandbox-file.ts";
import type { UnitState } from "./app-records.ts";

/** Defines `_twk_capture <file> <command...>`, which runs a setup and keeps what it prints in a log of its own. */
export const CAPTURE_SETUP_LOG = sandboxFile("adapters/docker/apps/scripts/capture-setup-log.sh");
const SETUP_COMMANDS = sandboxFile("adapters/docker/apps/scripts/setup-commands.sh");

const SETUP = /^=== Tarnwick: (?:repo setup(?: in .+?)?|setup for .+?)( failed \(exit \d+\))? ===$/;
const STARTUP = /^=== Tarnwick: starting .+ ===$/;
const END_MARKER = /^@@TWK_(?:SETUP_)?END /;
/** Whatever begins like this ends the part of the setup before it. */
const NEXT_PART = /^=== Tarnwick: (?:starting |setup for |repo setup)/;

/** One shell text that runs the commands until one fails, and marks in the log where each begins and how it ended. */
export function instrumentCommands(commands: readonly string[]): string {
  return SETUP_COMMANDS.replace("COMMANDS", () => commands.map(shellQuote).join(" "));
}

/** What a unit's log holds of its setups and of its startup. */
export function splitUnitLog(
  lines: readonly string[],
  phase: UnitState["phase"],
): { setup: string[]; startup: string[]; latestSetup: string[] } {
  const parts = { setup: [] as string[], startup: [] as string[], latestSetup: [] as string[] };
  const begun = leadingSetup(lines, phase);
  let kind: "setup" | "startup" = "setup";
  lines.forEach((line, index) => {
    const before = kind;
    if (SETUP.test(line)) kind = "setup";
    else if (STARTUP.test(line) || index === begun) kind = "startup";
    if (kind === "setup" && before === "startup") parts.latestSetup = [];
    parts[kind].push(line);
    if (kind === "setup") parts.latestSetup.push(line);
  });
  return parts;
}

/** How many lines at the beginning belong to a setup whose heading the log has lost. */
function leadingSetup(lines: readonly string[], phase: UnitState["phase"]): number {
  const first = lines.findIndex((line) => SETUP.test(line) || STARTUP.test(line));
  const isAllSetup = first < 0 ? phase === "setup" || phase === "done" : SETUP.exec(lines[first]!)?.[1] !== undefined;
  const leading = first < 0 ? lines : lines.slice(0, first);
  return isAllSetup ? leading.length : leading.findLastIndex((line) => END_MARKER.test(line)) + 1;
}

/** The latest run of a unit's setup in a log that holds more than that; empty when it holds none. */
export function legacySetupLog(content: string, unit: string): string {
  const dir = repoOfSetupUnit(unit);
  const label = dir === undefined ? `setup for ${unit}` : dir === null ? "repo setup" : `repo setup in ${dir}`;
  const lines = content.split("\n");
  const start = lines.lastIndexOf(`=== Tarnwick: ${label} ===`);
  if (start < 0) return "";
  const isNext = (line: string) => NEXT_PART.test(line) && !line.startsWith(`=== Tarnwick: ${label} failed`);
  const end = lines.findIndex((line, index) => index > start && isNext(line));
  return lines.slice(start, end < 0 ? undefined : end).join("\n");
}

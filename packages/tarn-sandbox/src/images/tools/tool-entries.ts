import { createHash } from "node:crypto";
import type { AppsConfig } from "../../definition/apps-config.ts";
import { workspaceLanguageServerInstallRecipe } from "../../definition/language-servers.ts";
import { honoredToolPinSpec, PACKAGE_MANAGER_VERSION_RE, packageManagerOfTool } from "../../definition/tool-pins.ts";
import { TOOL_ATTR_RE } from "../../definition/tools.ts";

// An entry is a Nix attribute, `<attribute>@<version>` for a pinned package manager, or `run:<command>` for a command
// that root runs.

const ROOT_COMMAND = "run:";
const SUPABASE_TOOLS = ["postgresql_17", "python3"];
const MAX_LABEL = 60;

/** The entries of one repository's apps file. */
export function l1ToolAttrs({ tools, rootCommands = [], languageServers, services }: AppsConfig): string[] {
  return [
    ...tools.map((tool) => honoredToolPinSpec(tool) ?? tool.attrName),
    ...(services.some(({ supabase }) => supabase) ? SUPABASE_TOOLS : []),
    ...languageServers.flatMap((id) => workspaceLanguageServerInstallRecipe(id).l1Tools),
    ...rootCommands.map(rootCommandSpec),
  ];
}

export function rootCommandSpec(command: string): string {
  return ROOT_COMMAND + command;
}

export function isRootCommandSpec(entry: string): boolean {
  return entry.startsWith(ROOT_COMMAND);
}

/** The Nix attribute of an entry that is no root command. */
export function nixAttrOf(entry: string): string {
  return entry.split("@", 1)[0]!;
}

/** What follows the first "@"; none for an entry without a pin. */
export function pinnedVersionOf(entry: string): string | undefined {
  const at = entry.indexOf("@");
  return at === -1 ? undefined : entry.slice(at + 1);
}

/** Whether a Nix entry can be written into the scripts as it is. */
export function isL1ToolSpec(entry: string): boolean {
  const attrName = nixAttrOf(entry);
  const version = pinnedVersionOf(entry);
  if (!TOOL_ATTR_RE.test(attrName)) return false;
  if (version === undefined) return true;
  const tool = { spec: entry, attrName, requestedVersion: version };
  return packageManagerOfTool(tool) !== null && PACKAGE_MANAGER_VERSION_RE.test(version);
}

export function splitToolSpecs(entries: readonly string[]): { tools: string[]; commands: string[] } {
  return {
    tools: entries.filter((entry) => !isRootCommandSpec(entry)),
    commands: entries.filter(isRootCommandSpec).map((entry) => entry.slice(ROOT_COMMAND.length)),
  };
}

/** The same tools in the same order, however they were declared. Only commands depend on the order of one another. */
export function orderToolSpecs(entries: readonly string[]): string[] {
  const distinct = [...new Set(entries)];
  // By code unit: a language's order would change with the system's language, and all images with it.
  const tools = distinct.filter((entry) => !isRootCommandSpec(entry)).sort();
  return [...tools, ...distinct.filter(isRootCommandSpec)];
}

/** Stands for an entry where a container tells which tools it holds. */
export function toolSpecToken(entry: string): string {
  if (!isRootCommandSpec(entry)) return entry;
  return ROOT_COMMAND + createHash("sha256").update(entry).digest("hex").slice(0, 16);
}

/** An entry as people read it. */
export function toolSpecLabel(entry: string): string {
  if (!isRootCommandSpec(entry)) return entry;
  const line = entry.slice(ROOT_COMMAND.length).trim().split("\n", 1)[0]!;
  return `run: ${line.length > MAX_LABEL ? `${line.slice(0, MAX_LABEL)}…` : line}`;
}

import type { ToolSpec } from "./apps-config.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import { isFilledText } from "./value-rules.ts";
import type { YamlMapping, YamlValue } from "./yaml-document.ts";

/** An attribute of the Nix package set. */
export const TOOL_ATTR_RE = /^[A-Za-z_][A-Za-z0-9_.-]*$/;

const ROOT_COMMAND_MAX_BYTES = 16 * 1024;

/** Reads `tools`: packages for the tools image, and the commands that are run on it as root. */
export function parseTools(value: YamlValue): { tools: ToolSpec[]; rootCommands: string[] } {
  const tools = new Map<string, ToolSpec>();
  const rootCommands = new Set<string>();
  if (value !== null && !Array.isArray(value))
    throw new AppsYamlError("tools must be a list of Nix package attributes.");
  for (const [index, item] of (value ?? []).entries()) {
    if (item instanceof Map) {
      rootCommands.add(rootCommand(item, `tools[${index}]`));
    } else {
      const tool = toolSpec(item, `tools[${index}]`);
      if (!tools.has(tool.spec)) tools.set(tool.spec, tool);
    }
  }
  return { tools: [...tools.values()], rootCommands: [...rootCommands] };
}

function rootCommand(item: YamlMapping, path: string): string {
  const command = item.get("run") ?? null;
  if (item.size !== 1 || !isFilledText(command))
    throw new AppsYamlError(
      `${path} must be a Nix package attribute, or \`run: <command>\` for a command to run as root.`,
    );
  if (new TextEncoder().encode(command).length > ROOT_COMMAND_MAX_BYTES)
    throw new AppsYamlError(
      `${path} run is too long (at most 16 KB); put a long script in the repository and call it from setup.`,
    );
  return command.trim();
}

function toolSpec(item: YamlValue, path: string): ToolSpec {
  if (!isFilledText(item)) throw new AppsYamlError(`${path} must be a non-empty string, or \`run: <command>\`.`);
  const spec = item.trim();
  const at = spec.indexOf("@");
  const attrName = at === -1 ? spec : spec.slice(0, at);
  const requestedVersion = at === -1 ? null : spec.slice(at + 1);
  if (!TOOL_ATTR_RE.test(attrName)) throw new AppsYamlError(`${path} has invalid Nix package attribute "${attrName}".`);
  if (requestedVersion?.trim() === "") throw new AppsYamlError(`${path} has an empty version.`);
  return { spec, attrName, requestedVersion };
}

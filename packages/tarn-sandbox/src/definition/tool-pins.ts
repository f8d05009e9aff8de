import type { ToolSpec } from "./apps-config.ts";

export type PackageManager = "pnpm" | "yarn";

export const PNPM_TOOL_ATTRS = ["pnpm", "nodePackages.pnpm", "nodePackages_latest.pnpm", "nodejs_22.pkgs.pnpm"];
export const YARN_TOOL_ATTRS = ["yarn", "nodePackages.yarn", "nodePackages_latest.yarn", "nodejs_22.pkgs.yarn"];
export const NODE_TOOL_ATTR_RE = /^nodejs(?:_\d+|_latest)?$/;
export const PACKAGE_MANAGER_VERSION_RE = /^[A-Za-z0-9^~<>=*][A-Za-z0-9._+~^*<>=-]{0,63}$/;

/** Package managers write the hash of a release behind its version. */
const PIN_BUILD_METADATA_RE = /^(v?\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?)\+[0-9A-Za-z.-]+$/;

export const PACKAGE_MANAGER_PIN_EXAMPLES: Record<PackageManager, string> = {
  pnpm: "pnpm@9 or pnpm@9.12.3",
  yarn: "yarn@1.22 or yarn@4",
};

const PACKAGE_SEARCH = "search.nixos.org";

export function packageManagerOfTool({ attrName }: ToolSpec): PackageManager | null {
  if (PNPM_TOOL_ATTRS.includes(attrName)) return "pnpm";
  return YARN_TOOL_ATTRS.includes(attrName) ? "yarn" : null;
}

/** Whether "@version" chooses a version of the tool. All others are chosen by their attribute alone. */
export function toolHonorsVersionPin(tool: ToolSpec): boolean {
  return packageManagerOfTool(tool) !== null;
}

/** The attribute and version that the tools image installs for a pinned tool; null without a pin that it honours. */
export function honoredToolPinSpec(tool: ToolSpec): string | null {
  if (tool.requestedVersion === null || !toolHonorsVersionPin(tool)) return null;
  const version = PIN_BUILD_METADATA_RE.exec(tool.requestedVersion)?.[1] ?? tool.requestedVersion;
  return PACKAGE_MANAGER_VERSION_RE.test(version) ? `${tool.attrName}@${version}` : null;
}

/** Says that a tool's pin would be ignored, and what to write instead; null when there is nothing to say. */
export function ignoredToolPinMessage(tool: ToolSpec): string | null {
  const { spec, attrName, requestedVersion } = tool;
  if (requestedVersion === null || honoredToolPinSpec(tool) !== null) return null;
  const manager = packageManagerOfTool(tool);
  if (manager)
    return `"${spec}": a ${manager} version may not contain spaces or quotes, so "@${requestedVersion}" would be ignored. Use a version, range or tag (for example ${PACKAGE_MANAGER_PIN_EXAMPLES[manager]}).`;
  const suggestion = `${attrName}_${requestedVersion.replace(/[^A-Za-z0-9]+/g, "_")}`;
  return `"${spec}": Nix tools are chosen by attribute name, so "@${requestedVersion}" would be ignored and install the default ${attrName}. Use the versioned attribute instead (for example ${suggestion} — check ${PACKAGE_SEARCH} for the exact name). "@version" pins only pnpm and yarn.`;
}

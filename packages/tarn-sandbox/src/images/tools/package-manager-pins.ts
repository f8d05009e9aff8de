import type { ToolSpec } from "../../definition/apps-config.ts";
import type { PackageManager } from "../../definition/tool-pins.ts";
import { honoredToolPinSpec, PACKAGE_MANAGER_PIN_EXAMPLES, packageManagerOfTool } from "../../definition/tool-pins.ts";
import { nixAttrOf, pinnedVersionOf } from "./tool-entries.ts";

const PART = "(?:[xX*]|0|[1-9]\\d*)";
const IDENTIFIERS = "[0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*";
const SEMVER_RANGE_RE = new RegExp(
  `^(?:[<>]=?|=|~>?|\\^)?[v=]*${PART}(?:\\.${PART}(?:\\.${PART}(?:-${IDENTIFIERS})?(?:\\+${IDENTIFIERS})?)?)?$`,
);
const FLOOR_RE = /^(>(?!=)|>=|=|~>?|\^)?[v=]*(\d+)(\.)?/;

export type PinnedManager = { manager: PackageManager; version: string };

/** The package manager that a pinned entry names. */
export function pinnedManager(entry: string): PinnedManager {
  const version = pinnedVersionOf(entry)!;
  return {
    manager: packageManagerOfTool({ spec: entry, attrName: nixAttrOf(entry), requestedVersion: version })!,
    version,
  };
}

/** The lowest major version that a range allows; null when it has none. */
function rangeFloorMajor(version: string): number | null {
  const [, operator, major, dot] = (SEMVER_RANGE_RE.test(version) && FLOOR_RE.exec(version)) || [];
  if (major === undefined) return null;
  return Number(major) + (operator === ">" && !dot ? 1 : 0);
}

/** What npm installs for a pin. Since version 2 yarn is published under another name. */
export function packageManagerNpmSpec({ manager, version }: PinnedManager): string {
  if (manager === "yarn" && version === "stable") return "@yarnpkg/cli-dist@latest";
  if (manager === "yarn" && (rangeFloorMajor(version) ?? 0) >= 2) return `@yarnpkg/cli-dist@${version}`;
  return `${manager}@${version}`;
}

/** Says that npm could not read a tool's pin, and what to write instead; null when there is nothing to say. */
export function uninstallableToolPinMessage(tool: ToolSpec): string | null {
  const pin = honoredToolPinSpec(tool);
  const manager = packageManagerOfTool(tool);
  const version = pin && pinnedVersionOf(pin);
  if (!manager || !version || !/^(?:[<>=~^]|v?\d)/.test(version) || SEMVER_RANGE_RE.test(version)) return null;
  return `"${tool.spec}": npm cannot read "${version}" as a version or range, so the tools build would keep Nix's ${manager} (its log says so). Use a version, range or tag (for example ${PACKAGE_MANAGER_PIN_EXAMPLES[manager]}).`;
}

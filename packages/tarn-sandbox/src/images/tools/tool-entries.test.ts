/*
 * Checks, without a container, how declared tools turn into an ordered list, a spec, labels and
 * npm packages.
 */
import { expect, test } from "vitest";
import { parseAppsYaml } from "../../definition/parse-apps-yaml.ts";
import { packageManagerNpmSpec, pinnedManager, uninstallableToolPinMessage } from "./package-manager-pins.ts";
import { toolchainSpec, toolSpecOf } from "./sandbox-toolchain.ts";
import { l1ToolAttrs, toolSpecLabel } from "./tool-entries.ts";

test("the same tools are the same however they are declared, but commands keep their order", () => {
  const commands = ["run:apt-get install -y b\necho", "run:a"];
  // Entries are trimmed, emptied of duplicates and sorted with capitals first, while the commands
  // stay as declared, "b" before "a".
  const { tools, invalid } = toolchainSpec([" jq ", "Zig", commands[0]!, "jq", "", "$(reboot)", "jq@1", commands[1]!]);
  expect([tools, invalid]).toEqual([
    ["Zig", "jq", ...commands],
    ["$(reboot)", "jq@1"],
  ]);
  // A command stands as a hash, since its own spaces and line breaks would blur a list that is
  // joined by spaces.
  expect(toolSpecOf(tools)).toMatch(/^Zig jq run:[0-9a-f]{16} run:[0-9a-f]{16}$/);
  expect(tools.map(toolSpecLabel)).toEqual(["Zig", "jq", "run: apt-get install -y b", "run: a"]);
});

test("an apps file's tools come with what its languages and services need", () => {
  const config = parseAppsYaml(`
tools: [pnpm@9.1.0+sha.1, go@1, { run: echo }]
language_servers: [ruby]
services: { supabase: { preset: supabase, version: 1 } }
`);
  // The pnpm pin loses its build suffix, and go loses its version altogether.
  expect(l1ToolAttrs(config)).toEqual(["pnpm@9.1.0", "go", "postgresql_17", "python3", "ruby_3_3", "run:echo"]);
});

// The lowest major version decides for yarn: ">1" starts at 2, but ">1.5" still allows 1.x, and
// "<3" has no floor, which counts as 0.
test.each([
  ["pnpm@9", "pnpm@9"],
  ["yarn@4", "@yarnpkg/cli-dist@4"],
  ["yarn@1.22", "yarn@1.22"],
  ["yarn@stable", "@yarnpkg/cli-dist@latest"],
  ["yarn@>1", "@yarnpkg/cli-dist@>1"],
  ["yarn@>1.5", "yarn@>1.5"],
  ["yarn@<3", "yarn@<3"],
  ["yarn@latest", "yarn@latest"],
])("%s is installed as %s", (entry, npmPackage) => {
  expect(packageManagerNpmSpec(pinnedManager(entry))).toBe(npmPackage);
});

// Four parts or a leading zero make no version, while "latest" passes as a tag because it starts
// with neither a digit nor an operator.
test.each([
  ["9.1.0.1", true],
  ["09", true],
  ["latest", false],
  ["^9.x", false],
  ["1.2.3+build", false],
])("npm cannot read the version %s: %s", (requestedVersion, isUnreadable) => {
  const message = uninstallableToolPinMessage({ spec: `pnpm@${requestedVersion}`, attrName: "pnpm", requestedVersion });
  expect(message?.startsWith(`"pnpm@${requestedVersion}": npm cannot read`) ?? false).toBe(isUnreadable);
});

/*
 * Collects advice about a valid apps file: commands whose program no tool brings, pins and ports
 * that can't take effect, variables and routes that do nothing. Tools and the preview's root are
 * judged for the whole project, while commands, ports and environments are read from the one file
 * alone. The first checks push onto one list in turn, and the small helpers below add theirs when
 * it is returned. The list is empty when there is nothing to tell.
 */
import { uninstallableToolPinMessage } from "../../images/tools/package-manager-pins.ts";
import type { AppConfig, AppsConfig } from "../apps-config.ts";
import type { PackageManager } from "../tool-pins.ts";
import { honoredToolPinSpec, ignoredToolPinMessage, NODE_TOOL_ATTR_RE, packageManagerOfTool } from "../tool-pins.ts";
import { previewRootGap } from "./preview-routes.ts";
import { HIGHEST_PORT, isPort } from "./published-ports.ts";

const MANAGERS: PackageManager[] = ["pnpm", "yarn"];

/** Whether a command runs the program, as far as its text shows. */
export function commandUses(command: string, program: string): boolean {
  // The program goes into the pattern unescaped, so it must be a plain word. It has to stand
  // between separators: `pnpm-lock` doesn't count as pnpm, nor `bin/npm` as npm.
  return new RegExp(`(?:^|[\\s;&|()])${program}(?=$|[\\s;&|()])`).test(command);
}

/**
 * Tells what an apps file lacks for its commands and previews, although it is valid. The tools and apps of the whole
 * project count: repositories share them.
 */
export function appsYamlWarnings(config: AppsConfig, project: readonly AppsConfig[] = [config]): string[] {
  // A caller that passes `project` must include this config in it, or the file's own tools are not
  // counted.
  const projectTools = project.flatMap((one) => one.tools);
  const projectApps = project.flatMap((one) => one.apps);
  const { apps, desktop, ignored = [], setup, tools } = config;
  const commands = [...setup, ...apps.flatMap((app) => [...app.setup, ...app.startup])];
  const hasNode = projectTools.some(({ attrName }) => NODE_TOOL_ATTR_RE.test(attrName));
  const managed = (manager: PackageManager) => projectTools.filter((tool) => packageManagerOfTool(tool) === manager);
  const warnings: string[] = [];

  const programs: [program: string, label: string, isProvided: boolean][] = [
    ["pnpm", "pnpm", managed("pnpm").length > 0],
    ["yarn", "yarn", managed("yarn").length > 0],
    ["npm", "Node.js", hasNode],
    ["node", "Node.js", hasNode],
    ["python", "Python", projectTools.some(({ attrName }) => /^python3\d*$/.test(attrName))],
  ];
  for (const [program, label, isProvided] of programs)
    if (!isProvided && commands.some((command) => commandUses(command, program)))
      warnings.push(`Commands use ${program} but tools does not include ${label}.`);

  if (desktop && desktop.provider !== "virtual")
    warnings.push(
      `desktop.provider ${desktop.provider} is not available yet, so no desktop runs. Use provider: virtual (a Linux screen) for now.`,
    );
  for (const manager of MANAGERS)
    if (!hasNode && managed(manager).length > 0)
      warnings.push(`${manager} requires a Node.js tool, for example nodejs_22.`);
  for (const tool of tools)
    for (const message of [ignoredToolPinMessage(tool), uninstallableToolPinMessage(tool)])
      if (message) warnings.push(`tools ${message}`);
  for (const manager of MANAGERS) {
    const versions = managed(manager).flatMap((tool) => honoredToolPinSpec(tool)?.slice(tool.attrName.length) ?? []);
    const pins = [...new Set(versions)].map((version) => manager + version);
    if (pins.length > 1)
      warnings.push(
        `tools pin ${manager} more than once (${pins.join(", ")}): only one ${manager} can be on PATH, and npm picks which. Keep one pin.`,
      );
  }
  // Root commands count too, since a project may install its programs with them and name no
  // package.
  const hasTools = projectTools.length > 0 || project.some(({ rootCommands = [] }) => rootCommands.length > 0);
  if (!hasTools && commands.length > 0)
    warnings.push("No tools configured. Add Nix packages needed by setup and startup commands.");

  const environments = [
    { at: "env", env: config.env },
    ...apps.map(({ name, env }) => ({ at: `apps.${name}.env`, env })),
  ];
  for (const { at, env } of environments)
    if (Object.hasOwn(env, "PATH"))
      warnings.push(
        `${at}.PATH has no effect: shells find programs by their own path, and in the folders bin and node_modules/.bin of an app.`,
      );

  // The tests compare whole lists, so this order is part of the result.
  return [
    ...warnings,
    ...routesWithoutPort(apps),
    ...impossiblePorts(apps),
    ...ignored,
    ...rootWarning(apps, projectApps),
  ];
}

function routesWithoutPort(apps: readonly AppConfig[]): string[] {
  return apps.flatMap(({ name, port, routes }) =>
    port === null && routes.length > 0 ? `App "${name}" has routes but no port.` : [],
  );
}

function impossiblePorts(apps: readonly AppConfig[]): string[] {
  // The keys are spelled as in the apps file because they end up in the message. Null means that
  // no port was asked for.
  return apps.flatMap(({ name, port, hmrPort }) =>
    Object.entries({ port, hmr_port: hmrPort }).flatMap(([key, value]) =>
      value === null || isPort(value)
        ? []
        : `apps.${name}.${key} is ${value}, but ports end at ${HIGHEST_PORT}, so it is left out.`,
    ),
  );
}

function rootWarning(apps: readonly AppConfig[], projectApps: readonly AppConfig[]): string[] {
  // Apps that nothing starts are left out before the gap is sought. It is told only for a file
  // that holds one of the apps it names, or every repository of the project would repeat it.
  const gap = previewRootGap(projectApps.filter(({ startup }) => startup.length > 0));
  return gap && apps.some(({ name }) => gap.apps.includes(name)) ? [gap.message] : [];
}

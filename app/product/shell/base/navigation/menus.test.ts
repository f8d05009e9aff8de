/*
 * Pins what the menus offer once pages without a place in this window are dropped, including their
 * order and the absence of duplicates.
 */
import { expect, test } from "vitest";
import { menus } from "./menus.ts";

const labels = (items: { label: string }[]) => items.map(({ label }) => label);

test("the tools are those that this application has, without empty groups", () => {
  // No developer page has a fixed destination here, so that whole group is missing.
  expect(menus.tools.map(({ label, items }) => [label, ...labels(items)])).toEqual([
    ["Create & find", "Artifacts", "Knowledge", "Todos"],
    ["Collaborate", "Forum"],
    ["Tools", "Saved prompts", "Skills"],
  ]);
  expect(labels(menus.shortcuts)).toEqual(["Tarn", "Projects"]);
});

test("the palette leads to every page once", () => {
  // "Settings" already leads to `settings/ai`, so that section is not added again. "Appearance"
  // and those after it come from the window's own settings.
  expect(labels(menus.palette)).toEqual([
    "Tarn",
    "New thread",
    "Notifications",
    "Threads",
    "Artifacts",
    "Projects",
    "Knowledge",
    "Todos",
    "Forum",
    "Saved prompts",
    "Skills",
    "Settings",
    "Templates",
    "Notification settings",
    "GitHub",
    "MCP",
    "Appearance",
    "Thread defaults",
    "Usage & budgets",
    "Storage",
    "Backups",
  ]);
  expect(new Set(menus.palette.map(({ id }) => id)).size).toBe(menus.palette.length);
  // Compared as JSON, since a Set would count two equal objects as different.
  expect(new Set(menus.palette.map(({ to }) => JSON.stringify(to))).size).toBe(menus.palette.length);
});

test("the settings stand in their own order", () => {
  expect(menus.settings.map(({ id }) => id)).toEqual(
    ["ai", "projects", "appearance", "thread-defaults", "account", "mcp", "installations"]
      .concat("usage", "storage", "backups")
      .map((id) => `settings/${id}`),
  );
});

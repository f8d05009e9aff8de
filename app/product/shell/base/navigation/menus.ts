/*
 * Turns the catalogue of pages into menu items that lead to destinations of this window.
 * `menuItems` drops pages without one, and the remaining items fill the shortcuts, the tools and
 * the palette. The local settings sections become items directly, and the palette adds those whose
 * path it does not list yet. Everything is computed once at load.
 */
import type { Component } from "vue";
import { appPathDestination } from "./app-paths.ts";
import { type AppSection, appSections } from "./app-sections.ts";
import { type Destination, destinationPath } from "./destinations.ts";
import { type LocalSettingsSection, localSettingsSections } from "./settings-sections.ts";

export type MenuItem = {
  /** Unique within its menu. */
  id: string;
  label: string;
  icon: Component;
  to: Destination;
  /** Words by which a search finds the item. */
  keywords: string;
  description?: string;
};
export type MenuGroup = { label: string; items: MenuItem[] };

const { home, work, project, organisation, more, developer, developerSettings, settings } = appSections;

const settingsMenu = localSettingsSections.map(settingsItem);

const listed = menuItems(
  [home, work, project, organisation, more, developer, developerSettings, settings].flatMap((list): AppSection[] =>
    Object.values(list),
  ),
);

/** What the window's menus offer. The palette lists every page, and each section of the settings, once. */
export const menus = {
  shortcuts: menuItems([home.tarn, project.projects]),
  tools: [
    { label: "Create & find", items: menuItems([work.artifacts, project.knowledge, project.ideate, project.todos]) },
    { label: "Collaborate", items: menuItems([project.forum, project.lead, project.activity]) },
    {
      label: "Tools",
      items: menuItems([project.bots, project.automations, organisation.integrations, project.skills]),
    },
    { label: "Developer tools", items: menuItems(Object.values(developer)) },
  ].filter(({ items }) => items.length > 0) satisfies MenuGroup[],
  palette: [
    ...listed,
    ...settingsMenu.filter(({ to }) => !listed.some((item) => destinationPath(item.to) === destinationPath(to))),
  ],
  settings: settingsMenu,
};

/** The pages that this window has, of those listed. */
function menuItems(sections: AppSection[]): MenuItem[] {
  // Path and `adminOnly` are taken out here so that the spread below does not carry them into the
  // item.
  return sections.flatMap(({ path, adminOnly, ...section }) => {
    // Pages for administrators are dropped even when their path has a destination.
    const to = adminOnly ? null : appPathDestination(path);
    // `/app/thread/ask` gets the id `thread/ask`. The empty array makes `flatMap` leave the page
    // out.
    return to ? [{ ...section, id: path.replace("/app/", ""), to }] : [];
  });
}

function settingsItem(section: LocalSettingsSection): MenuItem {
  // The id stands after the spread to replace the section's bare one: `mcp` becomes
  // `settings/mcp`, just as `menuItems` makes it from `/app/settings/mcp`.
  return { ...section, id: `settings/${section.id}`, to: { kind: "settings", section: section.id } };
}

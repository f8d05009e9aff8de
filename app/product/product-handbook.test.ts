/*
 * Holds the agents' handbook against the window's own menus and tools, so a page, tool or setting
 * that is added, renamed or removed without the handbook fails here.
 */
import { expect, test } from "vitest";
import { createMemoryHistory } from "vue-router";
import { PRODUCT_HANDBOOK_GUIDE } from "#lib/agent-runs/guidance/product-handbook.ts";
import { createAppRouter } from "./router.ts";
import { hasPage } from "./shell/base/navigation/has-page.ts";
import { menus } from "./shell/base/navigation/menus.ts";
import { TOOL_VIEWS } from "./workspace/tool-views.ts";
import { isWorkspaceSurface, workspaceTool } from "./workspace/tools.ts";

const router = createAppRouter(createMemoryHistory());
/**
 * Settings sections are in the palette too; they are left out of the pages because they have a
 * heading of their own.
 */
const isSetting = ({ id }: { id: string }) => id.startsWith("settings/");

test.each<[string, string[]]>([
  ["Pages", menus.palette.filter((item) => hasPage(router, item.to) && !isSetting(item)).map(({ label }) => label)],
  [
    "Tools beside a thread",
    Object.keys(TOOL_VIEWS)
      .filter(isWorkspaceSurface)
      .map((id) => workspaceTool(id).label),
  ],
  ["Settings", menus.settings.map(({ label }) => label)],
])("agents can tell of all that the window has: %s", (heading, labels) => {
  // Takes the text from this heading to the next and reads the bold label at the start of each
  // list item. A missing heading yields no labels at all.
  const [, section = ""] = PRODUCT_HANDBOOK_GUIDE.split(`\n## ${heading}\n`);
  const told = section.split("\n## ", 1)[0]!.matchAll(/^- \*\*(.+?)\*\*/gm);
  // Both sides are sorted, so order is free, but a label listed twice fails.
  expect(Array.from(told, ([, label]) => label).sort()).toEqual(labels.toSorted());
});

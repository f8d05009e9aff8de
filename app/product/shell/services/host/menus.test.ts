/*
 * Checks that menu entries follow the router's present routes, by emptying a real router, reading
 * the menus, adding two routes and reading them again.
 */
import { expect, test } from "vitest";
import { createApp } from "vue";
import { createMemoryHistory } from "vue-router";
import { createAppRouter } from "../../../router.ts";
import { createNavigation } from "../../base/navigation/navigation.ts";
import { useMenus } from "./menus.ts";
import { installProductServices, type ProductServices } from "./product-services.ts";

test("a place is offered from the moment the router has its page", () => {
  const router = createAppRouter(createMemoryHistory());
  const app = createApp({});
  app.use(router);
  installProductServices(app, { navigation: createNavigation({ router }) } as ProductServices);
  const offered = () => {
    // The menus inject the router and the product services, which works outside of a component
    // only within the app's context.
    const { shortcuts, tools, palette } = app.runWithContext(useMenus);
    return [shortcuts, tools.flatMap(({ items }) => items), palette].map((items) => items.map(({ label }) => label));
  };

  // Leaves "new-thread" in place, so the palette has one entry to keep while the others vanish.
  for (const { name, meta } of router.getRoutes()) {
    if (name && name !== "new-thread" && !meta.absent) router.removeRoute(name);
  }
  const [shortcuts, tools, pages] = offered();
  expect(shortcuts).not.toContain("Projects");
  expect(tools).not.toContain("Knowledge");
  expect(pages).toContain("New thread");

  router.addRoute({ path: "/wiki", name: "wiki", component: {} });
  router.addRoute({ path: "/settings/:section", name: "settings", component: {} });
  // Read anew, because the menus are plain arrays filtered at the time of the call.
  const [shortcutsNow, toolsNow, pagesNow] = offered();
  expect(shortcutsNow).toContain("Projects");
  expect(toolsNow).toContain("Knowledge");
  expect(pagesNow).toEqual(expect.arrayContaining(["Knowledge", "Projects", "Appearance"]));
});

/*
 * Filters the navigation's menus by the routes that exist when it is called, and drops tool groups
 * left empty.
 */
import { useRouter } from "vue-router";
import { hasPage } from "../../base/navigation/has-page.ts";
import type { MenuItem } from "../../base/navigation/menus.ts";
import { useProductServices } from "./product-services.ts";

/** The window's menus, with the places alone that it has a page for. */
export function useMenus() {
  // Injection needs a component's setup or an app context; routes added later show only after
  // another call.
  const router = useRouter();
  const { menus } = useProductServices().navigation;
  const present = (items: readonly MenuItem[]) => items.filter(({ to }) => hasPage(router, to));

  return {
    shortcuts: present(menus.shortcuts),
    tools: menus.tools
      .map(({ label, items }) => ({ label, items: present(items) }))
      .filter(({ items }) => items.length > 0),
    palette: present(menus.palette),
  };
}

import { type Router, useRouter } from "vue-router";
import { useProductServices } from "../host/product-services.ts";
import { type Destination, destinationPath } from "../navigation/destinations.ts";
import type { MenuItem } from "../navigation/menus.ts";

/** Whether the router has a page for the destination. What has none is offered nowhere. */
export function hasPage(router: Router, destination: Destination): boolean {
  return !router.resolve(destinationPath(destination)).meta["absent"];
}

/** The window's menus, with the places alone that it has a page for. */
export function useMenus() {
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

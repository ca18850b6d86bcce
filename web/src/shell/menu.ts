import type { Menu } from "../api/roles";
import { pageExists } from "../router";

// The entries whose page this editor has. A group without such entries is left out.
export function menusWithPages(menus: Menu[]): Menu[] {
  return menus
    .filter((menu) => menu.isVisible)
    .map((menu) => ({ ...menu, children: menusWithPages(menu.children ?? []) }))
    .filter((menu) => menu.children.length > 0 || pageExists(menu.routePath));
}

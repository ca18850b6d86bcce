import type { RouteLocationNormalized, Router } from "vue-router";
import type { Menu } from "../api/accounts/roles";

// The entries whose page this editor has. A group without such entries is left out.
export function menusWithPages(menus: Menu[], router: Router): Menu[] {
  const hasPage = ({ routePath }: Menu) => routePath !== "" && router.resolve(routePath).name !== "unknown";
  return menus
    .filter((menu) => menu.isVisible)
    .map((menu) => ({ ...menu, children: menusWithPages(menu.children ?? [], router) }))
    .filter((menu) => menu.children.length > 0 || hasPage(menu));
}

// The entry that a page belongs to. Two entries may share a path and differ in the tab.
export function menuOf(menus: Menu[], { path, query }: RouteLocationNormalized): Menu | undefined {
  const address = `/${path.split("/")[1]}${query.tab ? `?tab=${query.tab}` : ""}`;
  return menus.flatMap((menu) => [menu, ...(menu.children ?? [])]).find(({ routePath }) => routePath === address);
}

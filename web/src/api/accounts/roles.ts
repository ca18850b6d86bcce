import { call, read } from "../call";
import { fetchAll, type Page, type Query } from "../page";
import type { Versioned } from "../versions";

export interface Role extends Versioned {
  id: number;
  name: string;
  description: string;
  isSystem: boolean;
  users: string[] | null;
}

export interface Menu {
  key: string;
  name: string;
  routePath: string;
  icon: string;
  isVisible: boolean;
  children: Menu[] | null;
}

type MenuList = { list: Menu[] | null };

// Holders of this role see every menu and look after accounts and roles.
export const administrator = "administrator";
// The built-in role of those who build workflows.
export const editor = "editor";

export const listRoles = (query: Query) => read<Page<Role>>("role/list", { body: query });
export const allRoles = () => fetchAll(listRoles);
export const createRole = (name: string, description: string) =>
  call<Role>("role/create", { body: { name, description } });
export const updateRole = (role: { id: number; name: string; description: string; version: string }) =>
  call<Versioned>("role/update", { body: role });
export const deleteRole = (id: number) => call("role/delete", { body: { id } });

export const fetchMenus = async () => (await read<MenuList>("menu/list")).list ?? [];
export const fetchMyMenus = async () => (await read<MenuList>("menu/user_menus")).list ?? [];

// The granted entries without the groups above them.
export const fetchGrants = (roleId: number) =>
  read<{ menuKeys: string[] | null } & Versioned>("role/menus", { body: { roleId } });

// The server shows an entry only when its group is granted too.
export function storeGrants(roleId: number, menus: Menu[], granted: string[], version: string) {
  const groups = menus.filter((menu) => menu.children?.some((child) => granted.includes(child.key)));
  const menuKeys = [...new Set([...groups.map((group) => group.key), ...granted])];
  return call<Versioned>("role/assign_menus", { body: { roleId, menuKeys, version } });
}

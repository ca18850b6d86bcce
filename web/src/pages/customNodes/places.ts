import type { StoredNode } from "../../api/workflows/customNodes";
import { mayChange } from "../../session/rights";

// The page of a new custom node.
export const editPath = "/custom_app_list/edit";
export const pathOf = (id: number): string => `${editPath}?id=${id}`;
export const copyOf = (id: number): string => `${editPath}?from=${id}`;

export const isMine = ({ may_change }: StoredNode): boolean => mayChange.value && may_change;

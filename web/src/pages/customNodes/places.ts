import type { StoredNode } from "../../api/workflows/customNodes";
import { mayChange } from "../../session/rights";
import { session } from "../../session/session";

// The page of a new custom node.
export const editPath = "/custom_app_list/edit";
export const pathOf = (id: number): string => `${editPath}?id=${id}`;
export const copyOf = (id: number): string => `${editPath}?from=${id}`;

// Only its author changes a custom node, and only in the project where it was made.
export const isMine = ({ project, user }: StoredNode): boolean =>
  mayChange.value && user === session.me?.user && project === session.project;

import type { Role } from "../../api/accounts/roles";
import { t } from "../../state/language";

// The server's own words for its built-in roles are English. Once somebody has changed them, theirs are shown.
const seeded: Record<string, string> = {
  "Super administrator with all system permissions": "roles.administrator",
  "Editor with most features (excluding system administration)": "roles.editor",
  "Viewer with read-only access": "roles.viewer",
};

export const describeRole = ({ description }: Role): string =>
  seeded[description] ? t(seeded[description]) : description;

import { computed } from "vue";
import { session } from "./session";

// Some members of a project have read-only access.
export const mayChange = computed(
  () => session.projects.find(({ uuid }) => uuid === session.project)?.mayWrite ?? true,
);

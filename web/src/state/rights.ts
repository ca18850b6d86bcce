import { computed } from "vue";
import { session } from "./session";

// Some members of a project may only look.
export const mayChange = computed(
  () => session.projects.find(({ uuid }) => uuid === session.project)?.mayWrite ?? true,
);

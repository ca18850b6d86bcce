import { computed } from "vue";
import { session } from "./session";

// Not everybody's role has the pages of runs.
export const seesRuns = computed(() =>
  session.menus.some(({ children }) => children?.some(({ key }) => key === "execution_list")),
);

// Some members of a project have read-only access.
export const mayChange = computed(
  () => session.projects.find(({ uuid }) => uuid === session.project)?.mayWrite ?? true,
);

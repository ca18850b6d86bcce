import { onScopeDispose } from "vue";
import { onBeforeRouteLeave, onBeforeRouteUpdate, type RouteLocationNormalized } from "vue-router";
import { mayLeave } from "../../forms/confirm";
import type { Editor } from "../state/useEditor";
import type { Saving } from "./useSaving";

// Asks before unsaved work is left behind.
export function useLeaving({ workflowId }: Editor, { changed, draft }: Saving) {
  async function ask(to: RouteLocationNormalized) {
    // When the session has expired, unsaved changes stay in this browser as a draft.
    if (!changed.value || to.meta.open || to.path === `/workflow/${workflowId.value}`) return true;
    if (!(await mayLeave())) return false;
    draft.drop();
    return true;
  }
  onBeforeRouteLeave(ask);
  onBeforeRouteUpdate(ask);

  const warn = (event: BeforeUnloadEvent) => {
    if (changed.value) event.preventDefault();
  };
  addEventListener("beforeunload", warn);
  onScopeDispose(() => removeEventListener("beforeunload", warn));
}

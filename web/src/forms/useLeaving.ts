import { onScopeDispose, type Ref } from "vue";
import { onBeforeRouteLeave, onBeforeRouteUpdate, type RouteLocationNormalized } from "vue-router";
import { isReloading } from "../state/parts";
import { mayLeave } from "./confirm";

// Where somebody has agreed to go. Unsaved work may lie above other unsaved work: one question counts for both.
let agreed: RouteLocationNormalized | undefined;

const open = new Set<Ref<boolean>>();
// Whether anything on this window's page is unsaved.
export const isPageChanged = () => [...open].some(({ value }) => value);

// Asks before unsaved work is left behind. "drop" then forgets the copy of it in this browser.
export function useLeaving(
  changed: Ref<boolean>,
  drop?: () => void,
  stays: (to: RouteLocationNormalized) => boolean = () => false,
) {
  async function ask(to: RouteLocationNormalized) {
    // When the session has expired there is no choice. What is kept as a draft stays in this browser.
    if (!changed.value || to.meta.open || stays(to)) return true;
    if (to !== agreed && !(await mayLeave())) return false;
    agreed = to;
    drop?.();
    return true;
  }
  onBeforeRouteLeave(ask);
  onBeforeRouteUpdate(ask);

  const warn = (event: BeforeUnloadEvent) => {
    if (changed.value && !(drop && isReloading)) event.preventDefault();
  };
  addEventListener("beforeunload", warn);
  open.add(changed);
  onScopeDispose(() => {
    removeEventListener("beforeunload", warn);
    open.delete(changed);
  });
}

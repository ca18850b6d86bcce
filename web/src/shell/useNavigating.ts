import { onScopeDispose, ref, watch } from "vue";
import { isNavigationFailure, NavigationFailureType, useRouter } from "vue-router";

// Whether another page has been chosen whose script is still on its way. The one in view takes no more input then: it would
// be lost with it, or meant for the next one.
export function useNavigating() {
  const router = useRouter();
  const navigating = ref(false);
  const end = () => void (navigating.value = false);
  const listening = [
    // Whoever has unsaved work has been asked before.
    router.beforeEach((to, from) => void (navigating.value = to.path !== from.path)),
    router.afterEach((_to, _from, failure) => {
      // Unless a third page was chosen meanwhile.
      if (!isNavigationFailure(failure, NavigationFailureType.cancelled)) end();
    }),
    router.onError(end),
  ];
  onScopeDispose(() => listening.forEach((stop) => stop()));

  // Browsers take the focus away from where no input is taken. It comes back when the page stays.
  let focused: Element | null = null;
  watch(navigating, (isOn) => isOn && (focused = document.activeElement), { flush: "sync" });
  watch(
    navigating,
    (isOn) => {
      if (!isOn && focused?.isConnected && document.activeElement === document.body) (focused as HTMLElement).focus();
    },
    { flush: "post" },
  );
  return navigating;
}

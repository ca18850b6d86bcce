import { onScopeDispose, ref, watch } from "vue";
import { countUnread } from "../api/accounts/messages";
import { tasksChanged } from "../people/approvalStates";

const interval = 30_000;

// How many notices the signed-in person hasn't read. Asks again now and then, but only while somebody can see it.
export function useUnread() {
  const unread = ref(0);
  let askedAt = 0;

  async function refresh() {
    askedAt = Date.now();
    // Fails silently: what the person does next shows the error.
    unread.value = await countUnread().catch(() => unread.value);
  }

  async function look() {
    if (document.hidden || Date.now() - askedAt < interval) return;
    const before = unread.value;
    await refresh();
    if (unread.value !== before) tasksChanged.value++;
  }
  watch(tasksChanged, refresh);
  // Shorter than the interval, so that a page that comes back into view is up to date soon.
  const timer = setInterval(look, interval / 10);
  document.addEventListener("visibilitychange", look);
  onScopeDispose(() => {
    clearInterval(timer);
    document.removeEventListener("visibilitychange", look);
  });
  void refresh();
  return { unread, refresh };
}

import { onScopeDispose, ref, watch } from "vue";
import type { List } from "./useList";

const interval = 3000;

// Keeps the rows of a list up to date. They never move under the pointer: true when new ones wait to be shown.
export function useNews<Item>(list: List<Item>, keyOf: (item: Item) => string) {
  const news = ref(false);
  let looking = false;

  async function look() {
    if (document.hidden || looking || list.loading.value || list.problem.value) return;
    const shown = list.items.value;
    looking = true;
    // Background refreshes fail silently; the user's next request shows the error.
    const answer = await list.fetchPage().catch(() => null);
    looking = false;
    if (!answer || list.loading.value || shown !== list.items.value) return;
    if (shown.length === 0) return answer.total > 0 && list.refresh();
    const fresh = new Map(answer.list?.map((item) => [keyOf(item), item]));
    list.items.value = shown.map((item) => fresh.get(keyOf(item)) ?? item);
    const keys = new Set(shown.map(keyOf));
    news.value = [...fresh.keys(), ...keys].some((key) => !keys.has(key) || !fresh.has(key));
  }

  const timer = setInterval(look, interval);
  onScopeDispose(() => clearInterval(timer));
  watch(list.loading, () => (news.value = false));
  return news;
}

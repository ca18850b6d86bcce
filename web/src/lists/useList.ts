import { computed, ref, shallowRef, watch } from "vue";
import { explain } from "../api/explain";
import type { Page, Query } from "../api/page";

export const pageSize = 20;

// A searched and paged list. A late answer never replaces that of a newer question.
export function useList<Item>(load: (query: Query) => Promise<Page<Item>>) {
  const keyword = ref("");
  const page = ref(1);
  const items = shallowRef<Item[]>([]);
  const total = ref(0);
  const loading = ref(true);
  const problem = ref("");
  const pages = computed(() => Math.max(1, Math.ceil(total.value / pageSize)));
  let question = 0;
  let typing = 0;

  async function refresh(): Promise<void> {
    const asked = ++question;
    loading.value = true;
    try {
      const query = { keyword: keyword.value.trim(), limit: pageSize, offset: (page.value - 1) * pageSize };
      const answer = await load(query);
      if (asked !== question) return;
      items.value = answer.list ?? [];
      total.value = answer.total;
      problem.value = "";
      // The last entry of the last page has gone.
      if (items.value.length === 0 && page.value > 1) {
        page.value = pages.value < page.value ? pages.value : 1;
        return refresh();
      }
    } catch (error) {
      if (asked === question) problem.value = explain(error);
    }
    if (asked === question) loading.value = false;
  }

  function turnTo(number: number) {
    page.value = number;
    void refresh();
  }

  watch(keyword, () => {
    clearTimeout(typing);
    typing = window.setTimeout(() => turnTo(1), 250);
  });

  void refresh();
  return { keyword, page, pages, items, total, loading, problem, refresh, turnTo };
}

export type List = Omit<ReturnType<typeof useList>, "items">;

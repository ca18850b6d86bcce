import { ElMessage } from "element-plus";
import { computed, reactive, ref, shallowRef, watch } from "vue";
import { onBeforeRouteLeave, useRoute } from "vue-router";
import { explain } from "../api/explain";
import type { Page, Query } from "../api/page";
import { confirmed, type Question } from "../forms/confirm";
import { useAddress } from "../state/address";
import { composed } from "../state/composed";
import { t } from "../state/language";
import type { Action } from "./Actions.vue";

export const pageSize = 20;

// A searched, filtered and paged list. The query is kept in the page's URL; a filter that is "" doesn't narrow it. A
// late answer never replaces that of a newer query. One with a `size` has only so many entries to a page, and from then
// on all pages have.
export function useList<Item, Filter extends string = never>(
  load: (query: Query, filters: Record<Filter, string>) => Promise<Page<Item> & { size?: number }>,
  filterNames: Filter[] = [],
  firstSize = pageSize,
) {
  const route = useRoute();
  const { path } = route;
  const { read: asked, write, choice } = useAddress();
  // A new query begins on the first page.
  const anew = { page: "" };
  const askFor = (changes: Record<string, string>) => write({ ...anew, ...changes });

  const keyword = ref(asked("search"));
  const choices = Object.fromEntries(filterNames.map((name) => [name, choice(name, anew)]));
  const filters = reactive(choices) as unknown as Record<Filter, string>;
  const filtered = computed(() => filterNames.some(asked));
  const page = computed(() => Math.max(1, Math.floor(Number(asked("page"))) || 1));
  const items = shallowRef<Item[]>([]);
  const total = ref(0);
  const size = ref(firstSize);
  const loading = ref(true);
  const problem = ref("");
  const pages = computed(() => Math.max(1, Math.ceil(total.value / size.value)));
  let question = 0;
  let typing = 0;

  const fetchPage = () =>
    load({ keyword: composed(asked("search")), limit: size.value, offset: (page.value - 1) * size.value }, filters);
  const turnTo = (number: number) => askFor({ page: number > 1 ? String(number) : "" });
  const showAll = () => askFor(Object.fromEntries(["search", ...filterNames].map((name) => [name, ""])));

  async function refresh() {
    const mine = ++question;
    loading.value = true;
    try {
      const answer = await fetchPage();
      if (mine !== question) return;
      items.value = answer.list ?? [];
      total.value = answer.total;
      size.value = answer.size ?? size.value;
      problem.value = "";
      // The last entry of the last page has gone.
      if (items.value.length === 0 && page.value > 1) return void turnTo(Math.min(pages.value, page.value - 1));
    } catch (error) {
      if (mine === question) problem.value = explain(error);
    }
    if (mine === question) loading.value = false;
  }

  // Changes one row in place, also when it no longer fits the filters: so a slip can be undone.
  function change(item: Item, changed: Item) {
    items.value = items.value.map((other) => (other === item ? changed : other));
  }

  // The entry of a row's menu that deletes it, once "ask" has done so.
  const deletion = (
    name: string,
    consequence: string | Pick<Question, "text" | "link">,
    work: () => Promise<unknown>,
    shown = true,
    ask = confirmed,
  ): Action => ({
    label: t("form.delete"),
    danger: true,
    shown,
    async run() {
      const about = typeof consequence === "string" ? { text: consequence } : consequence;
      const question = { title: t("form.delete_title", { name }), action: t("form.delete"), ...about };
      if (!(await ask(question, work))) return;
      ElMessage.success(t("form.deleted", { name }));
      await refresh();
    },
  });

  watch(keyword, () => {
    clearTimeout(typing);
    const search = keyword.value.trim();
    if (search !== asked("search")) typing = window.setTimeout(askFor, 250, { search });
  });
  watch(
    () => asked("search"),
    (search) => {
      if (search !== keyword.value.trim()) keyword.value = search;
    },
  );
  watch(
    () => route.fullPath,
    () => route.path === path && refresh(),
    { immediate: true },
  );
  // Nothing that is under way may change the address of the next page.
  onBeforeRouteLeave(() => {
    clearTimeout(typing);
    ++question;
  });

  const state = {
    keyword,
    filters,
    filtered,
    page,
    pages,
    size,
    items,
    total,
    loading,
    problem,
  };
  return { ...state, fetchPage, refresh, turnTo, showAll, change, deletion };
}

export type List<Item> = Omit<ReturnType<typeof useList<Item>>, "filters">;

import { computed } from "vue";
import { formatNumber } from "../state/formats";
import { t } from "../state/language";
import type { List } from "./useList";

// How much a search or filter has left, for those who don't see the list change below the field.
export const useFound = <Item>({ keyword, filtered, loading, problem, total }: List<Item>) =>
  computed(() => {
    if (loading.value || problem.value || !(keyword.value || filtered.value)) return "";
    return total.value > 0 ? t("list.found", { count: formatNumber(total.value) }) : t("list.nothing");
  });

import { defineAsyncComponent } from "vue";

// Its library is large: the page around a chart doesn't wait for it.
export const Chart = defineAsyncComponent(() => import("./Chart.vue"));

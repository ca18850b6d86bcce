import { defineAsyncComponent } from "vue";

// Loaded lazily, because the chart library is large.
export const Chart = defineAsyncComponent(() => import("./Chart.vue"));

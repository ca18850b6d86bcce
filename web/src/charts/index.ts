import { lazily } from "../layout/lazily";

// Loaded lazily, because the chart library is large.
export const Chart = lazily(() => import("./Chart.vue"));

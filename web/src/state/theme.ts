import { ref, watchEffect } from "vue";
import { recall, remember } from "./stored";

const system = matchMedia("(prefers-color-scheme: dark)");
const chosen = recall("theme");

export const dark = ref(chosen ? chosen === "dark" : system.matches);

// Follows the system until the person has chosen.
system.addEventListener("change", () => {
  if (!recall("theme")) dark.value = system.matches;
});

watchEffect(() => document.documentElement.classList.toggle("dark", dark.value));

export function toggleTheme() {
  dark.value = !dark.value;
  remember("theme", dark.value ? "dark" : "light");
}

import { shallowRef } from "vue";

export const announcements = shallowRef<{ id: number; text: string }[]>([]);
let lastId = 0;

// Has screen readers say what only eyes would notice. It goes away again, as the page shows it in its own place. Each text
// has its own time: one that another replaces at once is never said.
export function announce(text: string) {
  const one = { id: ++lastId, text };
  announcements.value = [...announcements.value, one];
  setTimeout(() => (announcements.value = announcements.value.filter((other) => other !== one)), 3000);
}

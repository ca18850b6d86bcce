import { shallowRef } from "vue";

export const announcement = shallowRef({ id: 0, text: "" });

// Has screen readers say what only eyes would notice. It goes away again, as the page shows it in its own place.
export function announce(text: string) {
  const id = announcement.value.id + 1;
  announcement.value = { id, text };
  setTimeout(() => announcement.value.id === id && (announcement.value = { id, text: "" }), 3000);
}

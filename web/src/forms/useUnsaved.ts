import { computed, ref, type Ref } from "vue";
import { isAsking } from "./confirm";
import { useLeaving } from "./useLeaving";

// Tells whether a page's form differs from what is stored, and asks before such a page is left. "markStored" says that
// the two are the same.
export function useUnsaved(form: () => unknown, busy: Ref<boolean>) {
  const read = () => JSON.stringify(form());
  const stored = ref(read());
  const changed = computed(() => read() !== stored.value);
  // Saving may itself lead to another page.
  useLeaving(computed(() => changed.value && (!busy.value || isAsking.value)));
  return {
    changed,
    markStored: () => {
      stored.value = read();
    },
  };
}

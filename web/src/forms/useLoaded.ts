import { ref, shallowRef, watch } from "vue";
import { explain } from "../api/explain";

// What "load" gives, loaded again whenever something that it reads at once changes. A late answer never replaces a
// newer one.
export function useLoaded<Content>(load: () => Promise<Content>) {
  const content = shallowRef<Content>();
  const problem = ref("");

  watch(
    // Wrapped, because Vue writes to the console when a promise fails that it has been handed.
    () => ({ answer: load() }),
    async ({ answer }, _, onStale) => {
      let stale = false;
      onStale(() => (stale = true));
      const [loaded, failure] = await answer.then(
        (loaded) => [loaded, ""] as const,
        (error) => [undefined, explain(error)] as const,
      );
      if (stale) return;
      content.value = loaded;
      problem.value = failure;
    },
    { immediate: true },
  );
  return { content, problem };
}

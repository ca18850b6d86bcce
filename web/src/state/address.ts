import { computed } from "vue";
import { useRoute, useRouter } from "vue-router";

// A page's filters and choices are kept in its URL, so that a link, a reload and the back button show the same. "" is
// left out.
export function useAddress() {
  const route = useRoute();
  const router = useRouter();

  const read = (name: string) => String(route.query[name] ?? "");

  function write(changes: Record<string, string>) {
    const query = Object.entries({ ...route.query, ...changes }).filter(([, value]) => value !== "");
    return router.replace({ query: Object.fromEntries(query) });
  }

  // For a field. "also" is written with each change.
  const choice = (name: string, also: Record<string, string> = {}) =>
    computed({ get: () => read(name), set: (value) => write({ ...also, [name]: value ?? "" }) });

  return { read, write, choice };
}

import { computed, reactive, watch } from "vue";
import { isRefusal } from "../api/call";
import { deleteWorkflows } from "../api/workflows";
import { session } from "./session";

// Some members of a project may only look. The server doesn't say who, but deleting nothing needs the same right as
// every change.
const known = reactive(new Map<string, boolean>());
const key = () => `${session.me?.user} ${session.project}`;

export const mayChange = computed(() => known.get(key()) ?? true);

watch(
  key,
  async (asked) => {
    if (!session.me || known.has(asked)) return;
    try {
      await deleteWorkflows([]);
      known.set(asked, true);
    } catch (error) {
      // Whatever else went wrong will be told by what the person does next.
      if (isRefusal(error, "permissionDenied")) known.set(asked, false);
    }
  },
  { immediate: true },
);

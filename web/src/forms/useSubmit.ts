import { ref } from "vue";
import { explain } from "../api/explain";

// One form's way to the server: "busy" until the answer is there, "problem" when it was refused.
export function useSubmit(save: () => Promise<unknown>) {
  const busy = ref(false);
  const problem = ref("");

  async function submit() {
    if (busy.value) return;
    busy.value = true;
    problem.value = "";
    try {
      await save();
    } catch (error) {
      problem.value = explain(error);
    } finally {
      busy.value = false;
    }
  }

  return { busy, problem, submit };
}

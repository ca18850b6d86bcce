import { provide, ref, shallowRef, type InjectionKey, type Ref } from "vue";
import { explain, InputError } from "../api/explain";

// The refusal that one of the form's fields shows.
export const fieldErrorKey: InjectionKey<Ref<InputError | null>> = Symbol("fieldError");

// Submits a form: "busy" until the response arrives, "problem" when it was refused.
export function useSubmit(save: () => Promise<unknown>) {
  const busy = ref(false);
  const problem = ref("");
  const fieldError = shallowRef<InputError | null>(null);
  provide(fieldErrorKey, fieldError);

  async function submit() {
    if (busy.value) return;
    busy.value = true;
    problem.value = "";
    fieldError.value = null;
    try {
      await save();
    } catch (error) {
      if (error instanceof InputError && error.field) fieldError.value = error;
      else problem.value = explain(error);
    } finally {
      busy.value = false;
    }
  }

  return { busy, problem, submit };
}

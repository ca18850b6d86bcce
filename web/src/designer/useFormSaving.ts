import { computed, ref, shallowRef, type Ref } from "vue";
import { isRefusal } from "../api/call";
import { fetchForm, saveForm, type Form } from "../api/workspace/forms";
import { saveCheck } from "../forms/saveCheck";
import type { FormData } from "../workflow/forms/formData";

// A form with its title.
export interface Design {
  name: string;
  form: FormData;
}

type Stored = Pick<Form, "name" | "jsonStr">;

const toStore = ({ name, form }: Design): Stored => ({ name: name.trim(), jsonStr: JSON.stringify(form) });
const markOf = ({ name, jsonStr }: Stored) => JSON.stringify([name, jsonStr]);

// Keeps the form on the server, without silently writing over what somebody else has saved.
export function useFormSaving(design: Ref<Design>, opened?: Form) {
  const uid = ref(opened?.uid ?? "");
  const saved = shallowRef(design.value);
  const changed = computed(() => design.value !== saved.value);
  const busy = ref(false);
  // What the server had when this design began.
  const origin = ref(opened ? markOf(opened) : "");

  async function store(sent: Design) {
    const stored = toStore(sent);
    uid.value = await saveForm(uid.value, stored.name, stored.jsonStr);
    origin.value = markOf(stored);
    saved.value = sent;
  }

  async function fetchMark(): Promise<string> {
    try {
      return markOf(await fetchForm({ uid: uid.value }));
    } catch (error) {
      // Somebody has deleted it meanwhile, so it becomes a new form.
      if (isRefusal(error, "requestError.invalidParams")) uid.value = "";
      throw error;
    }
  }

  // False when it was left for later.
  async function save(): Promise<boolean> {
    if (busy.value) return false;
    busy.value = true;
    try {
      const sent = design.value;
      const maySave = saveCheck(origin.value, fetchMark);
      if (uid.value && !(await maySave(markOf(toStore(sent))))) return false;
      await store(sent);
      return true;
    } finally {
      busy.value = false;
    }
  }

  return { uid, saved, changed, busy, origin, save };
}

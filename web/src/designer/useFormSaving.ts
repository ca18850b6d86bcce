import { computed, ref, shallowRef, type Ref } from "vue";
import { isRefusal } from "../api/call";
import { changeForm, createForm, fetchForm, type Form } from "../api/workspace/forms";
import { checkedSave } from "../forms/saveCheck";
import type { FormData } from "../workflow/forms/formData";

// A form with its title.
export interface Design {
  name: string;
  form: FormData;
}

// Keeps the form on the server, without silently writing over what somebody else has saved.
export function useFormSaving(design: Ref<Design>, opened?: Form) {
  const uid = ref(opened?.uid ?? "");
  const saved = shallowRef(design.value);
  const changed = computed(() => design.value !== saved.value);
  const busy = ref(false);
  // The version from which this design comes.
  const origin = ref(opened?.currentVersion ?? "");

  async function create(name: string, jsonStr: string) {
    const created = await createForm(name, jsonStr);
    uid.value = created.uid;
    return created;
  }

  // False when it was left for later.
  async function save(): Promise<boolean> {
    if (busy.value) return false;
    busy.value = true;
    try {
      const sent = design.value;
      const store = checkedSave<{ name: string; jsonStr: string }>(
        { currentVersion: origin.value },
        () => fetchForm({ uid: uid.value }),
        async ({ name, jsonStr, version }) => {
          const stored = uid.value
            ? await changeForm({ uid: uid.value, name, jsonStr, version }).catch((error) => {
                if (!isRefusal(error, "requestError.notExist")) throw error;
                // Somebody has deleted it meanwhile, so it becomes a new form.
                return create(name, jsonStr);
              })
            : await create(name, jsonStr);
          origin.value = stored.currentVersion;
          return stored;
        },
      );
      if (!(await store({ name: sent.name.trim(), jsonStr: JSON.stringify(sent.form) }))) return false;
      saved.value = sent;
      return true;
    } finally {
      busy.value = false;
    }
  }

  return { uid, saved, changed, busy, origin, save };
}

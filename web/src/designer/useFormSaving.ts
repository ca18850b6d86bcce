import { computed, ref, shallowRef, type Ref } from "vue";
import { isRefusal } from "../api/call";
import { changeForm, createForm, fetchForm, type Form } from "../api/workspace/forms";
import type { Versioned } from "../api/versions";
import { checkedSave } from "../forms/saveCheck";
import { session } from "../session/session";
import { readForm, type FormData } from "../workflow/forms/formData";

export type OpenedForm = Pick<Form, "uid" | "name" | "jsonStr" | "currentVersion">;

// A form with its title.
export interface Design {
  name: string;
  form: FormData;
}

// Names of unsaved forms. Whose they are is still known when the session has ended.
export function draftNames() {
  const owner = `${session.me?.user}.${session.project}`;
  return (uid: string) => `form.${owner}.${uid || "new"}`;
}

interface Content {
  name: string;
  jsonStr: string;
}

function withChanges(design: Design, { name = design.name, jsonStr }: Partial<Content>): Design {
  return { name, form: (jsonStr && readForm(jsonStr)) || design.form };
}

// Keeps the form on the server, without silently writing over what somebody else has saved.
export function useFormSaving(design: Ref<Design>, opened?: OpenedForm) {
  const uid = ref(opened?.uid ?? "");
  const saved = shallowRef(design.value);
  const changed = computed(() => design.value !== saved.value);
  const busy = ref(false);
  // The version from which this design comes.
  const origin = ref(opened?.currentVersion ?? "");
  let stored: Content & Versioned = opened ?? { name: "", jsonStr: "", currentVersion: "" };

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
      let latest = sent;
      const follow = (changes: Partial<Content>) => {
        latest = withChanges(sent, changes);
        design.value = design.value === sent ? latest : withChanges(design.value, changes);
      };
      const isOfStored = stored.currentVersion === origin.value;
      const store = checkedSave<Content>(
        // What an earlier visit has left may come from a version that isn't known any more.
        isOfStored ? stored : { currentVersion: origin.value },
        () => fetchForm({ uid: uid.value }),
        async ({ name, jsonStr, version }) => {
          const answer = uid.value
            ? await changeForm({ uid: uid.value, name, jsonStr, version }).catch((error) => {
                if (!isRefusal(error, "requestError.notExist")) throw error;
                // Somebody has deleted it meanwhile, so it becomes a new form.
                return create(name, jsonStr);
              })
            : await create(name, jsonStr);
          origin.value = answer.currentVersion;
          stored = { name, jsonStr, currentVersion: answer.currentVersion };
          return answer;
        },
        { follow },
      );
      const jsonStr = isOfStored && sent.form === saved.value.form ? stored.jsonStr : JSON.stringify(sent.form);
      if (!(await store({ name: sent.name.trim(), jsonStr }))) return false;
      saved.value = latest;
      return true;
    } finally {
      busy.value = false;
    }
  }

  return { uid, saved, changed, busy, origin, save };
}

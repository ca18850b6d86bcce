import { computed, ref, shallowRef, type Ref } from "vue";
import { formThings, type Form } from "../api/workspace/forms";
import { storingOf } from "../forms/storing";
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
  // What is on its way to the server, with what others have changed meanwhile.
  let latest = design.value;

  function follow(changes: Partial<Content>) {
    const sent = latest;
    latest = withChanges(sent, changes);
    design.value = design.value === sent ? latest : withChanges(design.value, changes);
  }
  const storing = storingOf<string, Content, OpenedForm>(formThings, { follow });

  // Says which version this design is a change of. An earlier visit may have left one of which only the version is known.
  const origin = () => storing.stored()?.currentVersion ?? "";
  function comeFrom(version = "") {
    const isStored = opened?.currentVersion && version;
    const known = version === opened?.currentVersion ? opened : ({ currentVersion: version } as OpenedForm);
    storing.begin(opened?.uid, isStored ? known : undefined);
  }
  comeFrom(opened?.currentVersion);

  // False when it was left for later.
  async function save(): Promise<boolean> {
    if (busy.value) return false;
    busy.value = true;
    try {
      latest = design.value;
      const { name, form } = latest;
      if (!(await storing.save({ name: name.trim(), jsonStr: JSON.stringify(form) }))) return false;
      uid.value = storing.id()!;
      saved.value = latest;
      return true;
    } finally {
      busy.value = false;
    }
  }

  return { uid, saved, changed, busy, origin, comeFrom, save };
}

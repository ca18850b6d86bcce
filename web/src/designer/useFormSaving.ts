import { computed, ref, shallowRef } from "vue";
import type { Versioned } from "../api/versions";
import { formThings, type Form } from "../api/workspace/forms";
import type { Clash } from "../forms/merge";
import { storingOf } from "../forms/storing";
import { session } from "../session/session";
import type { History } from "../state/useHistory";
import { readForm, type FormData } from "../workflow/forms/formData";
import { changedQuestions } from "./changes";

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

// Changes that aren't stored, and the form of which they are changes.
export interface UnsavedDesign {
  design: Design;
  from?: OpenedForm;
}

const formIn = (jsonStr: unknown) => readForm(typeof jsonStr === "string" ? jsonStr : "");
const contentOf = ({ name, form }: Design): Content => ({ name: name.trim(), jsonStr: JSON.stringify(form) });

function withChanges(design: Design, { name = design.name, jsonStr }: Partial<Content>): Design {
  return { name, form: (jsonStr && readForm(jsonStr)) || design.form };
}

// With the document as this page writes it. Else it would count as changed here.
function asWritten<Stored extends OpenedForm>(form: Stored): Stored {
  const read = readForm(form.jsonStr);
  return read ? { ...form, jsonStr: JSON.stringify(read) } : form;
}
const things = { ...formThings, fetch: async (uid: string) => asWritten(await formThings.fetch(uid)) };

// The questions that somebody else has changed.
function partsOf({ field, before, theirs, mine }: Clash): string[] {
  const [old, now] = [formIn(before ?? mine), formIn(theirs)];
  return field === "jsonStr" && old && now ? changedQuestions(old, now) : [];
}

// Keeps the form on the server, without silently writing over what somebody else has saved.
export function useFormSaving(history: History<Design>, opened?: OpenedForm) {
  const design = history.value;
  const uid = ref(opened?.uid ?? "");
  const saved = shallowRef(design.value);
  const changed = computed(() => design.value !== saved.value);
  const busy = ref(false);
  // One's own changes, each time that somebody has left the form as others have saved it.
  const declined = shallowRef<UnsavedDesign[]>([]);
  // What is on its way to the server, with what others have changed meanwhile.
  let latest = design.value;

  function follow(changes: Partial<Content>) {
    const sent = latest;
    if (Object.keys(changes).length > 0) {
      latest = withChanges(sent, changes);
      // Undo is for one's own steps: it would take back what others have saved, too.
      history.restart(design.value === sent ? latest : withChanges(design.value, changes));
    }
    return contentOf(latest);
  }

  function decline(stored: Versioned) {
    const { name, jsonStr } = stored as OpenedForm;
    declined.value = [...declined.value, unsaved()];
    saved.value = { name, form: readForm(jsonStr) ?? { fields: [] } };
    history.restart(saved.value);
    storing.begin(uid.value, stored as OpenedForm);
  }

  const storing = storingOf<string, Content, OpenedForm>(things, { partsOf, follow, decline });
  const unsaved = (): UnsavedDesign => ({ design: design.value, from: storing.stored() });

  const first = opened && asWritten(opened);

  // Says which version this design is a change of.
  function comeFrom(form = first) {
    storing.begin(opened?.uid, opened?.currentVersion && form?.currentVersion ? form : undefined);
  }
  comeFrom();

  const giveUpLast = () => (declined.value = declined.value.slice(0, -1));

  // What is unsaved by now can be brought back in turn. The next save asks again.
  function bringBackLast() {
    const { design: own, from } = declined.value.at(-1)!;
    declined.value = [...(changed.value ? [unsaved()] : []), ...declined.value.slice(0, -1)];
    history.change(own);
    storing.begin(uid.value, from);
  }

  // False when it was left for later.
  async function save(): Promise<boolean> {
    if (busy.value) return false;
    busy.value = true;
    try {
      latest = design.value;
      if (!(await storing.save(contentOf(latest)))) return false;
      uid.value = storing.id()!;
      saved.value = latest;
      return true;
    } finally {
      busy.value = false;
    }
  }

  return { uid, saved, changed, busy, declined, unsaved, comeFrom, giveUpLast, bringBackLast, save };
}

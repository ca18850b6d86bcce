import { computed, onMounted, ref, watch, type Ref } from "vue";
import type { RouteLocationNormalized } from "vue-router";
import { isRecord } from "../api/json";
import type { Versioned } from "../api/versions";
import { session } from "../session/session";
import { leftUnder } from "../state/unsaved";
import { useKept } from "../state/useKept";
import { attempt } from "./attempt";
import { isAsking } from "./confirm";
import type { SaveOptions } from "./saveCheck";
import { storingOf, unlessDeleted, type Things } from "./storing";
import { useLeaving } from "./useLeaving";

// The name of unsaved work begins with its kind, such as "snippet", and ends with the id of what it changes, or with "new".
// Some ids are names that people choose, and a dot divides the parts of the whole name.
const beginningOf = (kind: string) => `${kind}.${session.me?.user}.${session.project}.`;
const coded = (id: unknown) => encodeURIComponent(String(id ?? "new")).replaceAll(".", "%2E");

interface Work<Form, Id, Content, Stored> {
  kind: string;
  things: Things<Id, Content, Stored>;
  // The whole form, and the way back into its fields.
  read: () => Form;
  write: (form: Form) => void;
  // Names of members that never get into the browser's storage.
  secrets?: string[];
  // Whether it is worth a question before it goes.
  isMuch?: () => boolean;
  busy?: Ref<boolean>;
  // Which addresses show the same form.
  stays?: (to: RouteLocationNormalized) => boolean;
  nameOf?: SaveOptions["nameOf"];
}

// What the dialog or page around the form needs.
export interface Unsaved {
  changed: Ref<boolean>;
  // The key of the text that explains where the form's content comes from, or "".
  note: Ref<string>;
  discard: () => void;
  drop: () => void;
}

// Leaves out the members with these names, also of inner objects.
const without = <Content>(content: Content, names: string[]): Content =>
  JSON.parse(JSON.stringify(content, (name, value) => (names.includes(name) ? undefined : value)));

// What is filled in under these names, as one text.
function filledIn(content: object, names: string[]): string {
  const found: unknown[] = [];
  JSON.stringify(content, (name, value) => {
    if (value && names.includes(name)) found.push(value);
    return value;
  });
  return JSON.stringify(found);
}

// What was left out when "kept" was stored is taken from "present".
function complete<Content>(kept: Content, present: Content): Content {
  if (!isRecord(kept) || !isRecord(present)) return kept;
  const members = Object.entries(kept).map(([name, value]) => [name, complete(value, present[name])]);
  return { ...present, ...Object.fromEntries(members) };
}

// Saves a form, and keeps what is typed there in this browser until it is saved or given up. It comes back when the form
// opens again: after the end of the session, a reload, an upgrade, and also when somebody has deleted what it belongs to.
export function useUnsaved<Form extends object, Id, Content extends object, Stored extends object>({
  kind,
  things,
  read,
  write,
  secrets = [],
  isMuch = () => true,
  busy = ref(false),
  stays,
  nameOf,
}: Work<Form, Id, Content, Stored>) {
  let others: object = {};
  // As far as the form has members of these names.
  const follow = (changes: object) =>
    (others = Object.fromEntries(Object.entries(changes).filter(([member]) => member in read())));
  const storing = storingOf(things, { nameOf, follow });
  // Still known when the session has ended.
  const beginning = beginningOf(kind);
  let name = "";
  let opened: (Stored & Versioned) | undefined;

  const text = computed(() => JSON.stringify(read()));
  const savedText = ref(text.value);
  const changed = computed(() => text.value !== savedText.value && isMuch());
  const note = ref("");
  // Secrets were typed that this form doesn't show any more, since the browser hasn't kept them.
  let lacksSecrets = false;
  const hasNewSecrets = () => filledIn(read(), secrets) !== filledIn(JSON.parse(savedText.value), secrets);

  const { keepSoon, drop, restore } = useKept<{ form: Form; from?: Stored & Versioned; lacksSecrets?: boolean }>(
    () => name,
    () => ({
      ...without({ form: read(), from: storing.stored() }, secrets),
      lacksSecrets: lacksSecrets || hasNewSecrets(),
    }),
  );

  const restoreForm = () =>
    restore((kept) => {
      write(complete(kept.form, read()));
      lacksSecrets = kept.lacksSecrets ?? false;
      if (text.value === savedText.value && !lacksSecrets) return false;
      // If somebody has saved a newer version meanwhile, the next save asks about it.
      if (opened) storing.begin(storing.id(), complete(kept.from ?? opened, opened));
      return true;
    });

  // To be called when the form shows what is stored. What is new has no id, and what somebody has deleted is not stored:
  // false when this browser has nothing of that, either.
  function open(id?: Id, stored?: Stored & Versioned): boolean {
    name = beginning + coded(id);
    opened = stored;
    lacksSecrets = false;
    savedText.value = text.value;
    storing.begin(id, stored);
    const isRestored = restoreForm();
    if (!isRestored || !changed.value) drop();
    const isGone = id !== undefined && !stored;
    const restored = lacksSecrets ? "form.restored_without_secrets" : "workflows.restored";
    note.value = isRestored ? (isGone ? "form.deleted_kept" : restored) : "";
    return isRestored || !isGone;
  }

  // Shows what others have changed.
  function showOthers() {
    if (Object.keys(others).length > 0) write({ ...read(), ...others });
    others = {};
  }

  // False when it is left for later. What is typed meanwhile stays unsaved.
  async function save(content: Content): Promise<boolean> {
    const sent = text.value;
    const isSaved = await storing.save(content);
    const isSent = text.value === sent;
    showOthers();
    if (!isSaved) return false;
    drop();
    name = beginning + coded(storing.id());
    savedText.value = isSent ? text.value : sent;
    note.value = "";
    lacksSecrets = false;
    if (changed.value) keepSoon();
    return true;
  }

  function discard() {
    lacksSecrets = false;
    note.value = "";
    write(JSON.parse(savedText.value));
    storing.begin(storing.id(), opened);
  }

  watch([text, savedText], () => {
    if (!name) return;
    if (changed.value) return keepSoon();
    drop();
    if (!lacksSecrets) note.value = "";
  });
  // Saving may itself lead to another page.
  const asks = computed(() => changed.value && (!busy.value || isAsking.value));
  useLeaving(asks, drop, stays);

  return { changed, note, open, save, discard, drop, id: storing.id };
}

// Opens a form again, with the page, that was left without a decision of its author. "open" gets the id of what it changes,
// and what is stored of that: nothing when somebody has deleted it.
export function useReopening<Stored>(
  kind: string,
  fetch: (id: string) => Promise<Stored>,
  open: (id?: string, stored?: Stored) => void,
) {
  const beginning = beginningOf(kind);
  onMounted(() => {
    const left = leftUnder(beginning)?.slice(beginning.length);
    if (left === "new") open();
    else if (left) {
      const id = decodeURIComponent(left);
      void attempt(async () => open(id, await unlessDeleted(fetch(id))));
    }
  });
}

import { forget, onChangeElsewhere, recall, remember, storedNames } from "./stored";

// What a person has written and not yet saved or sent. Under one name, each window has an entry of its own: nothing that is
// done in one replaces or deletes what is in another. A new window shows the latest entry that it finds, and takes it over
// with the first change. It can't know whether the window that wrote it is still open: if so, that one stores it again.
interface Entry {
  key: string;
  work: string; // "" while this is the entry of another window
}
const entries = new Map<string, Entry>();

const newKey = (name: string) => `${name}.${Date.now()}`;

function store(name: string, entry: Entry) {
  entries.set(name, entry);
  remember(entry.key, entry.work);
  // For this window, when it is loaded again.
  remember(name, entry.key, "sessionStorage");
}

export function recallUnsaved(name: string): string | null {
  const keys = storedNames().filter((key) => `${key}.`.startsWith(`${name}.`));
  const own = recall(name, "sessionStorage");
  const key = keys.find((each) => each === own) ?? keys.sort().at(-1);
  const work = key ? recall(key) : null;
  if (key) entries.set(name, { key, work: key === own ? (work ?? "") : "" });
  return work;
}

export function rememberUnsaved(name: string, work: string) {
  const entry = entries.get(name);
  if (entry?.work) return store(name, { ...entry, work });
  if (entry) forget(entry.key);
  store(name, { key: newKey(name), work });
}

export function forgetUnsaved(name: string) {
  const entry = entries.get(name);
  if (!entry) return;
  entries.delete(name);
  forget(entry.key);
  forget(name, "sessionStorage");
}

onChangeElsewhere((key, work) => {
  for (const [name, entry] of entries)
    // A browser's copy of a window begins with the same entry, and writes there.
    if (entry.key === key && entry.work && entry.work !== work)
      store(name, work === null ? entry : { ...entry, key: newKey(name) });
});

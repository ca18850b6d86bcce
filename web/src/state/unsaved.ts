import { isGone, isOf, onSignOut } from "./people";
import { forget, onChangeElsewhere, recall, remember, storedNames } from "./stored";

// What a person has written and not yet saved or sent. Under one name, each window has an entry of its own: nothing that is
// done in one replaces or deletes what is in another. A new window takes over the latest entry that a closed one has left.
interface Entry {
  key: string;
  work: string; // "" while this may be the entry of another window
}
const entries = new Map<string, Entry>();

// Each window locks its entries while it is open. Browsers have no locks for pages that came over plain HTTP from another
// machine. There, a new window shows the latest entry of all, and takes it over with the first change. If the window that
// wrote it is still open, that one stores it again.
const locks: LockManager | undefined = navigator.locks;
const releases = new Map<string, () => void>();
let locked = new Set<string | undefined>();

function lock({ key }: Entry) {
  if (!locks || releases.has(key)) return;
  const released = new Promise<void>((release) => releases.set(key, release));
  // A browser that refuses locks also keeps nothing.
  locks.request(key, () => released).catch(() => {});
}

function release({ key }: Entry) {
  releases.get(key)?.();
  releases.delete(key);
}

function remove(entry: Entry) {
  forget(entry.key);
  release(entry);
}

// Leaves all that this window has kept to others, since its writer isn't signed in here any more.
export const releaseUnsaved = () => entries.forEach(release);

onSignOut((person) => {
  for (const [name, entry] of entries) {
    if (!isOf(person, name)) continue;
    entries.delete(name);
    release(entry);
  }
});

// To be called before a page opens that may recall something.
export async function findOpenWindows() {
  const found = await locks?.query().catch(() => undefined);
  locked = new Set(found?.held?.map(({ name }) => name));
}

const newKey = (name: string) => `${name}.${Date.now()}`;

function own(name: string, entry: Entry) {
  lock(entry);
  entries.set(name, entry);
  // For this window, when it is loaded again.
  remember(name, entry.key, "sessionStorage");
}

function store(name: string, entry: Entry) {
  if (isGone(name)) return;
  own(name, entry);
  remember(entry.key, entry.work);
}

export function recallUnsaved(name: string): string | null {
  const former = recall(name, "sessionStorage");
  const keys = storedNames().filter((key) => `${key}.`.startsWith(`${name}.`) && (key === former || !locked.has(key)));
  const key = keys.find((each) => each === former) ?? keys.sort().at(-1);
  const work = key ? recall(key) : null;
  if (key && (key === former || locks)) own(name, { key, work: work ?? "" });
  else if (key) entries.set(name, { key, work: "" });
  return work;
}

// Whether a page that opens now will recall something.
export const isLeft = (name: string) => recallUnsaved(name) !== null;

// The latest name, of those that begin like this, under which a closed window has left something, or this one before it was
// loaded again. Without locks nobody knows which other windows are closed. Only a name that "suits" counts.
export function leftUnder(beginning: string, suits = (_name: string) => true): string | undefined {
  const nameOf = (key: string) => key.slice(0, key.lastIndexOf("."));
  const timeOf = (key: string) => Number(key.slice(key.lastIndexOf(".") + 1));
  const isFree = (key: string) =>
    recall(nameOf(key), "sessionStorage") === key || (locks !== undefined && !locked.has(key));
  const keys = storedNames().filter((key) => key.startsWith(beginning) && suits(nameOf(key)) && isFree(key));
  const latest = keys.sort((a, b) => timeOf(a) - timeOf(b)).at(-1);
  return latest && nameOf(latest);
}

export function rememberUnsaved(name: string, work: string) {
  const entry = entries.get(name);
  if (entry?.work) return store(name, { ...entry, work });
  if (entry) remove(entry);
  store(name, { key: newKey(name), work });
}

export function forgetUnsaved(name: string) {
  const entry = entries.get(name);
  if (!entry) return;
  entries.delete(name);
  remove(entry);
  forget(name, "sessionStorage");
}

onChangeElsewhere((key, work) => {
  if (locks && work !== null) locked.add(key);
  for (const [name, entry] of entries)
    // A browser's copy of a window begins with the same entry, and writes there.
    if (entry.key === key && entry.work && entry.work !== work)
      store(name, work === null ? entry : { ...entry, key: newKey(name) });
});

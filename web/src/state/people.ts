import { forget, onChangeElsewhere, recall, remember, storedNames, type Place } from "./stored";

// What this browser keeps of a person stays when the session expires, and goes when that person signs out. Its names begin
// with a kind and the person, as "draft.ann.0.7" does. While there is anything, there is the project that was open last.
const project = "project.";
export const recallProject = (person: string) => recall(project + person);
export const rememberProject = (person: string, uuid: string) => remember(project + person, uuid);

const people = () => storedNames().flatMap((name) => (name.startsWith(project) ? name.slice(project.length) : []));

// People's names may hold dots, so one may begin with all of another.
function ownerOf(name: string, known = people()) {
  const rest = `${name.slice(name.indexOf(".") + 1)}.`;
  const fitting = known.filter((person) => rest.startsWith(`${person}.`));
  return fitting.sort().at(-1);
}

// Whether the person has signed out, perhaps in another window, and nothing may be kept under this name any more.
export const isGone = (name: string) => ownerOf(name) === undefined;

export const isOf = (person: string, name: string) => ownerOf(name, [...people(), person]) === person;
const namesOf = (person: string, place?: Place) => storedNames(place).filter((name) => isOf(person, name));

export const hasUnsaved = (person: string) => namesOf(person).some((name) => name !== project + person);

const listeners: ((person: string) => void)[] = [];
// Calls `drop` in each window when a person signs out, for what only the window itself remembers.
export const onSignOut = (drop: (person: string) => void) => void listeners.push(drop);

function forgetInWindow(person: string) {
  for (const name of namesOf(person, "sessionStorage")) forget(name, "sessionStorage");
  for (const drop of listeners) drop(person);
}

export function forgetPerson(person: string) {
  // First, so that no window stores again what goes now.
  forget(project + person);
  for (const name of namesOf(person)) forget(name);
  forgetInWindow(person);
}

// A window that was asleep hears of it late, when the same person may have signed in and written something again.
onChangeElsewhere((name, value) => {
  if (value === null && name.startsWith(project)) forgetInWindow(name.slice(project.length));
});

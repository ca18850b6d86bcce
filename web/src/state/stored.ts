// Local storage, or that of this window alone. In a browser that forbids it, values are just not kept.
const prefix = "quenrift.";
export type Place = "localStorage" | "sessionStorage";

export function recall(name: string, place: Place = "localStorage"): string | null {
  try {
    return window[place].getItem(prefix + name);
  } catch {
    return null;
  }
}

export function remember(name: string, value: string, place: Place = "localStorage") {
  try {
    window[place].setItem(prefix + name, value);
  } catch {
    // The choice holds until the page is closed.
  }
}

export function forget(name: string, place: Place = "localStorage") {
  try {
    window[place].removeItem(prefix + name);
  } catch {
    // Storage is unavailable, so there is nothing to remove.
  }
}

export function storedNames(place: Place = "localStorage"): string[] {
  try {
    return Object.keys(window[place]).flatMap((key) => (key.startsWith(prefix) ? key.slice(prefix.length) : []));
  } catch {
    return [];
  }
}

// Calls `changed` when another window has changed or removed a value.
export const onChangeElsewhere = (changed: (name: string, value: string | null) => void) =>
  addEventListener("storage", ({ storageArea, key, newValue }) => {
    if (storageArea === localStorage && key?.startsWith(prefix)) changed(key.slice(prefix.length), newValue);
  });

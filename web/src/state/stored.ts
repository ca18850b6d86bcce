// What this browser remembers. A browser that forbids storage only forgets.
const prefix = "quenrift.";

export function recall(name: string): string | null {
  try {
    return localStorage.getItem(prefix + name);
  } catch {
    return null;
  }
}

export function remember(name: string, value: string) {
  try {
    localStorage.setItem(prefix + name, value);
  } catch {
    // The choice holds until the page is closed.
  }
}

export function forget(name: string) {
  try {
    localStorage.removeItem(prefix + name);
  } catch {
    // There was nothing.
  }
}

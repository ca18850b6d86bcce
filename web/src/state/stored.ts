// Local storage. In a browser that forbids it, values are just not kept.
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
    // Storage is unavailable, so there is nothing to remove.
  }
}

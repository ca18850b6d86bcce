import { isOutdated, type Versioned } from "../api/versions";
import { t } from "../state/language";
import { asked } from "./confirm";

// Asks before a save replaces what somebody else has saved since this person opened it.
const mayReplace = () =>
  asked({ title: t("form.replace_title"), text: t("form.replace_text"), action: t("form.replace") });

// False when it is to stay as somebody else has saved it.
export type CheckedSave<Content> = (wanted: Content) => Promise<boolean>;

// Whether this was stored, as far as both have the same members.
function holds(stored: object, sent: object): boolean {
  const [there, wanted] = [new Map(Object.entries(stored)), Object.entries(sent)];
  const shared = wanted.filter(([key]) => there.has(key) && !["currentVersion", "updateAt"].includes(key));
  return shared.length > 0 && shared.every(([key, value]) => JSON.stringify(there.get(key)) === JSON.stringify(value));
}

// For what is edited and saved as a whole. "read" gives what is stored by now.
export function checkedSave<Content extends object>(
  { currentVersion: version }: Versioned,
  read: () => Promise<Versioned>,
  store: (wanted: Content & { version: string }) => Promise<Versioned>,
): CheckedSave<Content> {
  // It may be stored even if the answer was lost, or was a refusal.
  const unconfirmed: Content[] = [];

  return async (wanted) => {
    for (;;) {
      try {
        version = (await store({ ...wanted, version })).currentVersion;
        unconfirmed.length = 0;
        return true;
      } catch (error) {
        if (!isOutdated(error)) {
          unconfirmed.push(wanted);
          throw error;
        }
        const stored = await read();
        if (!unconfirmed.some((sent) => holds(stored, sent)) && !(await mayReplace())) return false;
        version = stored.currentVersion;
      }
    }
  };
}

import { ApiError } from "../api/call";
import { isOutdated, type Versioned } from "../api/versions";
import { session } from "../session/session";
import { t } from "../state/language";
import { excerpts } from "../workflow/changes/valueChange";
import { asked } from "./confirm";
import { nameOfField } from "./fieldNames";
import { merge, textOf, type Clash } from "./merge";

// False when it is to stay as somebody else has saved it.
export type CheckedSave<Content> = (wanted: Content) => Promise<boolean>;

export interface SaveOptions {
  nameOf?: typeof nameOfField;
  // For a member that is a whole document: names what others have changed in it.
  partsOf?: (clash: Clash) => string[];
  // The members that only make sense together.
  together?: string[];
  // Hears which members others have changed, so that the form can show them. May return those that it does show: what this
  // person makes of them later is no change of an older content.
  follow?: (changes: object) => object | void;
  // Hears what is stored when it is to stay so, instead of "follow".
  decline?: (stored: Versioned) => void;
}

function describe({ field, theirs, mine }: Clash, nameOf: typeof nameOfField): string {
  const { name, isReadable } = nameOf(field);
  if (!isReadable || typeof theirs === "boolean" || typeof theirs === "object") return name;
  const { lead, changed, tail } = excerpts(String(mine ?? ""), String(theirs ?? ""))[1];
  const value = (lead + changed + tail).replace(/^\n+|\s+$/g, "") || t("value.empty");
  return `${name}:${value.includes("\n") ? "\n" : " "}${value}`;
}

// Asks before a save replaces what has been saved since this person opened it. The author is "" if nobody knows.
function mayReplace(clashes: Clash[], author: string, linesOf: (clash: Clash) => string[]): Promise<boolean> {
  const isOwn = author !== "" && author === session.me?.user;
  const text = isOwn ? t("form.replace_own_text") : author ? t("form.replace_by", { author }) : t("form.replace_text");
  return asked({
    title: t(isOwn ? "form.replace_own_title" : "form.replace_title"),
    text: `${text} ${t("form.replace_these")}`,
    warnings: [...new Set(clashes.flatMap(linesOf))],
    more: "roles.more",
    action: t("form.replace"),
  });
}

// Whether this was stored, as far as both have the same members.
export function holds(stored: object, sent: object): boolean {
  const [there, wanted] = [new Map(Object.entries(stored)), Object.entries(sent)];
  const shared = wanted.filter(([key]) => there.has(key) && !["currentVersion", "updateAt"].includes(key));
  return shared.length > 0 && shared.every(([key, value]) => textOf(there.get(key)) === textOf(value));
}

// Without what this person wants anyway.
const othersChanges = (merged: Record<string, unknown>, wanted: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(merged).filter(([key, value]) => textOf(value) !== textOf(wanted[key])));

// For what is edited and saved as a whole. A save takes only the fields that this person has changed since it was opened;
// where somebody else has changed the same field, it asks. "read" gives what is stored by now.
export function checkedSave<Content extends object>(
  opened: Versioned,
  read: () => Promise<Versioned>,
  store: (wanted: Content & { version: string }) => Promise<Versioned>,
  { nameOf = nameOfField, partsOf, together, follow, decline }: SaveOptions = {},
): CheckedSave<Content> {
  function linesOf(clash: Clash): string[] {
    const parts = partsOf?.(clash) ?? [];
    return parts.length > 0 ? parts : [describe(clash, nameOf)];
  }
  // What the form began with, or has saved, and what is stored as far as this page knows.
  let before: object = opened;
  let stored = opened;
  let author = "";
  // It may be stored even if the answer was lost, or was a refusal.
  const unconfirmed: { wanted: Content; sent: Content }[] = [];

  return async (wanted) => {
    for (;;) {
      const mine = { ...wanted } as Record<string, unknown>;
      const [merged, clashes] = merge({ ...before }, { ...stored }, mine, { together });
      const sent = merged as Content;
      const showOthers = () => follow?.(othersChanges(merged, mine));
      if (clashes.length > 0 && !(await mayReplace(clashes, author, linesOf))) {
        if (decline) decline(stored);
        else showOthers();
        return false;
      }
      try {
        const { currentVersion } = await store({ ...sent, version: stored.currentVersion });
        stored = { ...stored, ...sent, currentVersion };
        before = { ...before, ...wanted, ...showOthers() };
        unconfirmed.length = 0;
        return true;
      } catch (error) {
        if (!isOutdated(error)) {
          unconfirmed.push({ wanted, sent });
          throw error;
        }
        author = error instanceof ApiError ? (error.text?.values.author ?? "") : "";
        stored = await read();
        const own = unconfirmed.find((each) => holds(stored, each.sent));
        if (own) before = { ...before, ...own.wanted };
      }
    }
  };
}

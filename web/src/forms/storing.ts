import { isMissing, isRefusal } from "../api/call";
import type { Versioned } from "../api/versions";
import { t } from "../state/language";
import { asked } from "./confirm";
import { checkedSave, holds, type CheckedSave, type SaveOptions } from "./saveCheck";

// How the pages read, change and make one kind of thing. There is only one of some, such as a project's alerts: nobody
// makes or deletes it.
export interface Things<Id, Content, Stored> {
  fetch: (id: Id) => Promise<Stored & Versioned>;
  change: (id: Id, content: Content & { version: string }) => Promise<Versioned>;
  create?: (content: Content) => Promise<Id>;
  // The ids of those that may have been made of this content. By these members one is known again, or by all: the server
  // may write others in its own way.
  search?: (content: Content) => Promise<Id[]>;
  marks?: (keyof Content)[];
  // The members that only make sense together, such as those of a schedule.
  together?: (keyof Content & string)[];
  // Whether something was made although the server says that it has failed.
  isMade?: (refusal: unknown) => boolean;
}

// What is stored, or undefined when somebody has deleted it.
export const unlessDeleted = <Stored>(stored: Promise<Stored>): Promise<Stored | undefined> =>
  stored.catch((error) => {
    if (isMissing(error)) return undefined;
    throw error;
  });

// Asks whether something that somebody else has deleted becomes a new one.
export const mayCreateAnew = () =>
  asked({ title: t("form.deleted_title"), text: t("form.deleted_text"), action: t("form.save_anew"), harmless: true });

// Keeps what a form says on the server: as a new thing, once, and then by changing that. If somebody else has deleted it
// meanwhile, it may become a new one.
export function storingOf<Id, Content extends object, Stored extends object>(
  things: Things<Id, Content, Stored>,
  options?: SaveOptions,
) {
  let id: Id | undefined;
  let stored: (Stored & Versioned) | undefined;
  let change: CheckedSave<Content> | undefined;
  // These may be there although no answer came.
  const unconfirmed: Content[] = [];

  function begin(its?: Id, content?: Stored & Versioned) {
    id = its;
    stored = content;
    change =
      content &&
      checkedSave<Content>(content, () => things.fetch(its!), replace, { together: things.together, ...options });
  }

  async function replace(wanted: Content & { version: string }): Promise<Versioned> {
    const answer = await things.change(id!, wanted);
    stored = { ...stored!, ...wanted, currentVersion: answer.currentVersion };
    return answer;
  }

  async function findUnconfirmed() {
    for (const sent of unconfirmed) {
      const marks = things.marks ? Object.fromEntries(things.marks.map((name) => [name, sent[name]])) : sent;
      for (const each of (await things.search?.(sent)) ?? []) {
        const found = await things.fetch(each);
        if (holds(found, marks)) return begin(each, found);
      }
    }
  }

  async function create(content: Content) {
    try {
      const made = await things.create!(content);
      unconfirmed.length = 0;
      // It is there, even if it can't be read now.
      const unread = { ...content, currentVersion: "" } as unknown as Stored & Versioned;
      begin(made, await things.fetch(made).catch(() => unread));
    } catch (error) {
      const isMade = things.isMade?.(error);
      if (isMade || isRefusal(error, "unreachable")) unconfirmed.push(content);
      if (isMade) await findUnconfirmed();
      throw error;
    }
  }

  // False when it is left for later.
  async function save(content: Content): Promise<boolean> {
    if (!change) await findUnconfirmed();
    try {
      if (change) return await change(content);
    } catch (error) {
      if (!things.create || !isMissing(error)) throw error;
      if (!(await mayCreateAnew())) return false;
    }
    await create(content);
    return true;
  }

  return { begin, save, id: () => id, stored: () => stored };
}

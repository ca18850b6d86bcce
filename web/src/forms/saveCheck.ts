import { isRefusal } from "../api/call";
import { t } from "../state/language";
import { asked } from "./confirm";

// Asks before a save replaces what somebody else has saved since this person opened it.
export const mayReplace = () =>
  asked({ title: t("form.replace_title"), text: t("form.replace_text"), action: t("form.replace") });

// Whether a save may go on that would store "wanted".
export type SaveCheck<Content> = (wanted: Content) => Promise<boolean>;

// For what is edited and saved as a whole. Each check reads what is stored by now, and asks if that is no longer what was
// opened. Only the members named in "keys" count, or all.
export function saveCheck<Content>(
  opened: Content,
  read: () => Promise<Content>,
  keys?: (keyof Content)[],
): SaveCheck<Content> {
  const textOf = (content: Content) => JSON.stringify(keys ? keys.map((key) => content[key]) : content);
  // What was sent may be stored even if the answer was lost, or was a refusal.
  let own = [textOf(opened)];

  return async (wanted) => {
    const stored = await read().then(textOf, (error) => {
      if (!isRefusal(error, "requestError.notExist", "requestError.invalidParams")) throw error;
      // It was deleted meanwhile, and the save itself says what becomes of that.
      return own[0];
    });
    const sent = textOf(wanted);
    if (![...own, sent].includes(stored) && !(await mayReplace())) return false;
    own = [stored, sent];
    return true;
  };
}

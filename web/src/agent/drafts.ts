import { session } from "../session/session";
import { forget, recall, remember } from "../state/stored";

// What a person has begun to write outlives the page: one draft for each conversation, and one for the next new one.
const keyOf = (uid: string) => `message.${session.me?.user}.${uid || session.project}`;

export const keptDraft = (uid: string) => recall(keyOf(uid)) ?? "";

export function keepDraft(uid: string, text: string) {
  if (text) remember(keyOf(uid), text);
  else forget(keyOf(uid));
}

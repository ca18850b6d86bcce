import { effectScope, watch } from "vue";
import { session } from "../session/session";
import { forgetUnsaved, recallUnsaved, rememberUnsaved } from "../state/unsaved";

export interface Message {
  text: string;
  images: string[];
}

// An earlier message as the person is changing it.
export interface Change extends Message {
  id: number;
}

// What a person has begun to write outlives the page: in each window one draft for each conversation, and one for the next
// new one. A change of an earlier message leaves the draft as it is. Pictures aren't kept, since browsers have no room for
// them.
export interface Writing {
  uid: string; // of the conversation, "" for a new one
  user: string; // stays when the sign-in expires
  project: string;
  draft: Message;
  sending: string; // what the server hasn't taken yet
  change?: Change;
}

const draftKey = ({ user, uid, project }: Writing) => `message.${user}.${uid || project}`;
const changeKey = ({ user, uid }: Writing) => `change.${user}.${uid}`;

export function recallWriting(uid: string): Writing {
  const user = session.me?.user ?? "";
  const writing: Writing = { uid, user, project: session.project, draft: { text: "", images: [] }, sending: "" };
  writing.draft.text = recallUnsaved(draftKey(writing)) ?? "";
  const change = recallUnsaved(changeKey(writing));
  if (change) writing.change = { ...JSON.parse(change), images: [] };
  return writing;
}

const keep = (key: string, text: string) => (text ? rememberUnsaved(key, text) : forgetUnsaved(key));

// Also keeps what is given back after the person has left the page with the conversation.
export function keepWriting(writing: Writing) {
  effectScope(true).run(() => {
    watch(
      () => [draftKey(writing), joined(writing.sending, writing.draft.text)],
      ([key, text], [former]) => {
        if (key !== former) forgetUnsaved(former);
        keep(key, text);
      },
    );
    watch(
      () => (writing.change ? JSON.stringify({ id: writing.change.id, text: writing.change.text }) : ""),
      (change) => keep(changeKey(writing), change),
    );
  });
}

// What couldn't be sent stands before what the person has written since.
const joined = (...texts: string[]) => texts.filter(Boolean).join("\n\n");

export function giveBack({ draft }: Writing, text: string, images: string[]) {
  draft.text = joined(text, draft.text);
  draft.images.unshift(...images);
}

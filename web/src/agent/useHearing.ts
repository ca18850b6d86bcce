import { computed, watch } from "vue";
import { announce } from "../forms/announce";
import { t } from "../state/language";
import type { Chat } from "./chats";
import type { Entry } from "./conversation";
import { readAnswer } from "./markdown";

const plain = (text: string): string => readAnswer(text).textContent!.trim();

function inWords(entry: Entry): string {
  switch (entry.kind) {
    case "answer": {
      const { text, question } = entry;
      const asked = question && !text.includes(question.question) ? question.question : "";
      return [plain(text), plain(asked), ...(question?.options ?? [])].filter(Boolean).join("\n");
    }
    case "tool":
      return entry.hasFailed ? `${entry.label}: ${t("agent.tool_failed")}` : "";
    case "ending":
      return t(`agent.${entry.how}`);
    default:
      return ""; // a person's own words, or an alert
  }
}

// Has screen readers say what an agent does. While an answer is being written they would read it in pieces, so each is
// said once it is whole.
export function useHearing(chat: Chat, waiting: () => string) {
  // What has come to its end since somebody has said something last.
  const ended = computed(() => {
    const since = chat.entries.slice(chat.entries.map(({ kind }) => kind).lastIndexOf("user") + 1);
    const isAtWork = (entry: Entry) => (entry.kind === "tool" ? entry.isRunning : entry === chat.entries.at(-1));
    return since.filter((entry) => !chat.isRunning || !isAtWork(entry));
  });
  // Whoever has stopped an answer doesn't want to hear what there is of it.
  const isStopped = (entry: Entry) => {
    const next = chat.entries[chat.entries.indexOf(entry) + 1];
    return next?.kind === "ending" && next.how === "stopped";
  };
  watch(
    () => ({ list: ended.value, isFollowed: chat.isLoaded && chat.isRunning }),
    ({ list }, before) => {
      if (!before.isFollowed) return;
      const fresh = list.slice(before.list.length).filter((entry) => entry.kind !== "answer" || !isStopped(entry));
      const text = fresh.map(inWords).filter(Boolean).join("\n");
      if (text) announce(text);
    },
  );
  watch(waiting, (text) => text && announce(text));
}

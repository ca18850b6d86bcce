import { computed, onScopeDispose, shallowRef, watch } from "vue";
import { fetchGoal, type Goal } from "../../api/agents/goals";
import type { Chat } from "../chats";

const interval = 2000;

// The task folder in which the agent has worked last. "" without one.
const folderIn = ({ entries }: Chat): string =>
  entries.reduce((goal, entry) => (entry.kind === "tool" && entry.goal) || goal, "");

// The goal of a conversation, read again and again while its agent works.
export function useGoal(chat: () => Chat) {
  const goal = shallowRef<Goal>();
  const dir = computed(() => folderIn(chat()));

  async function look() {
    const asked = dir.value;
    if (!asked) return;
    // Fails silently: a task that has just been begun isn't complete yet, and an old one may have been deleted.
    const found = await fetchGoal(asked).catch(() => undefined);
    if (found && asked === dir.value) goal.value = found;
  }

  watch(dir, () => (goal.value = undefined));
  watch([dir, () => chat().isRunning], look, { immediate: true });
  const timer = setInterval(() => chat().isRunning && !document.hidden && void look(), interval);
  onScopeDispose(() => clearInterval(timer));
  return goal;
}

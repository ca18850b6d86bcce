import { onScopeDispose } from "vue";
import { isComposing } from "../forms/isComposing";

// Whether a key press belongs to a text field, or to an open dialog that isn't fading out.
export const isTaken = (target: Element): boolean =>
  target.closest("input, textarea, [contenteditable='true']") !== null ||
  document.querySelector(".el-overlay:not([style*='display: none'], [class*='leave'])") !== null;

// "Ctrl+S", "N", "Delete". A letter of another alphabet counts as the Latin one on the same key.
function nameOf({ key, code, ctrlKey, metaKey, altKey }: KeyboardEvent): string {
  const isLetter = /^\p{L}$/u.test(key);
  const name = isLetter ? (/[a-z]/i.test(key) ? key : code.replace("Key", "")).toUpperCase() : key;
  return `${ctrlKey || metaKey ? "Ctrl+" : ""}${altKey ? "Alt+" : ""}${name}`;
}

// Listens for keys by their names while the component is mounted, wherever `hold` allows. Single characters count only on
// the canvas: elsewhere a word spoken to a dictation program would set off one action for each of its letters.
export function onKeys(
  actions: Record<string, (event: KeyboardEvent) => unknown>,
  hold = (target: Element) => !isTaken(target),
) {
  function press(event: KeyboardEvent) {
    const action = actions[nameOf(event)];
    const target = event.target as Element;
    if (!action || isComposing(event) || !hold(target)) return;
    if (event.key.length === 1 && !(event.ctrlKey || event.metaKey) && !target.closest(".canvas")) return;
    event.preventDefault();
    action(event);
  }
  addEventListener("keydown", press);
  onScopeDispose(() => removeEventListener("keydown", press));
}

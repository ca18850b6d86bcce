import { nextTick, onMounted, onUpdated } from "vue";

// Adds a text to those that screen readers read with a control, or takes it away.
export function describeBy(control: Element, id: string, isSaid: boolean) {
  const others = (control.getAttribute("aria-describedby") ?? "").split(" ").filter((other) => other && other !== id);
  const all = isSaid ? [...others, id] : others;
  if (all.length > 0) control.setAttribute("aria-describedby", all.join(" "));
  else control.removeAttribute("aria-describedby");
}

// Ties what is said below a control to it, so that screen readers read both together, and marks it while it is refused.
// Gives the id for that text. Element hands such attributes to the control itself only from some of its fields.
export function useNote(id: string, state: () => { hasNote: boolean; isRefused?: boolean }): string {
  const note = `${id}-note`;

  function tie() {
    const control = document.getElementById(id);
    if (!control) return;
    const { hasNote, isRefused } = state();
    if (isRefused !== undefined) control.setAttribute("aria-invalid", String(isRefused));
    describeBy(control, note, hasNote);
  }
  // The control takes its id only once it is there.
  onMounted(() => nextTick(tie));
  onUpdated(tie);
  return note;
}

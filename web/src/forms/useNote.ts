import { nextTick, onMounted, onUpdated } from "vue";

// Ties what is said below a control to it, so that screen readers read both together, and marks it while it is refused.
// Gives the id for that text. Element hands such attributes to the control itself only from some of its fields. A control
// that refers to another text keeps that.
export function useNote(id: string, state: () => { hasNote: boolean; isRefused?: boolean }): string {
  const note = `${id}-note`;

  function tie() {
    const control = document.getElementById(id);
    if (!control) return;
    const { hasNote, isRefused } = state();
    if (isRefused !== undefined) control.setAttribute("aria-invalid", String(isRefused));
    if ((control.getAttribute("aria-describedby") ?? note) !== note) return;
    if (hasNote) control.setAttribute("aria-describedby", note);
    else control.removeAttribute("aria-describedby");
  }
  // The control takes its id only once it is there.
  onMounted(() => nextTick(tie));
  onUpdated(tie);
  return note;
}

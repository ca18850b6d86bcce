import type { ComponentOptions, ComponentPublicInstance } from "vue";
import { t } from "../state/language";
import { passOn } from "./keepFocus";
import { describeBy } from "./useNote";

type ChoiceField = ComponentPublicInstance<{ clearable?: boolean; multiple?: boolean }> & { hasModelValue: boolean };

// The entries that fit what was typed.
const offeredBy = (input: Element) =>
  [...document.querySelectorAll(`#${CSS.escape(input.getAttribute("aria-controls")!)} [role=option]`)].filter(
    (entry): entry is HTMLElement => !entry.matches("[aria-disabled=true], .is-disabled") && entry.checkVisibility(),
  );

// Element shows what is chosen beside an input that is empty. For all its choice fields, screen readers read the two
// together, and keys do what the cross does, which only a pointer reaches.
export const choiceFields: ComponentOptions = {
  mounted(this: ChoiceField) {
    if (!["ElSelect", "ElSelectV2"].includes(this.$options.name ?? "")) return;
    const field: HTMLElement = this.$el;
    const input = field.querySelector<HTMLInputElement>("[role=combobox]")!;
    const shown = field.querySelector(".el-select__selection")!;
    const isEmptied = this.clearable && !this.multiple;

    const note = document.createElement("span");
    note.id = `${input.getAttribute("aria-controls")}-chosen`;
    note.hidden = true;
    field.append(note);
    const write = () => {
      const chosen = [...shown.querySelectorAll(".el-select__selected-item:not(.el-select__input-wrapper)")];
      const texts = chosen.map(({ textContent }) => textContent!.trim());
      if (isEmptied && this.hasModelValue) texts.push(t("form.empties"));
      note.textContent = texts.join(", ");
    };
    write();
    new MutationObserver(write).observe(shown, { subtree: true, childList: true, characterData: true });
    describeBy(input, note.id, true);

    field.addEventListener(
      "keydown",
      (event) => {
        const isOpen = input.getAttribute("aria-expanded") === "true";
        // Element keeps this key to itself, also where it means the dialog or panel around.
        if (event.key === "Escape" && !isOpen) return passOn(event, field.parentElement!);
        // Whoever types a few letters means the first entry that is left, without an arrow in between.
        if (event.key !== "Enter" || !isOpen || !input.value) return;
        const offered = offeredBy(input);
        if (offered.length === 0 || offered.some((entry) => entry.matches(".is-hovering"))) return;
        event.preventDefault();
        event.stopPropagation();
        offered[0].click();
      },
      true,
    );

    if (!isEmptied) return;
    input.addEventListener("keydown", ({ key, repeat }) => {
      // Whoever holds the key down deletes what was typed there, and no more.
      if (["Delete", "Backspace"].includes(key) && !repeat && !input.value)
        field.querySelector<HTMLElement>(".el-select__clear")?.click();
    });
  },
};

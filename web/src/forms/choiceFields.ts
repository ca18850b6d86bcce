import type { ComponentOptions, ComponentPublicInstance } from "vue";
import { t } from "../state/language";
import { describeBy } from "./useNote";

type ChoiceField = ComponentPublicInstance<{ clearable?: boolean; multiple?: boolean }> & { hasModelValue: boolean };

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

    if (!isEmptied) return;
    input.addEventListener("keydown", ({ key, repeat }) => {
      // Whoever holds the key down deletes what was typed there, and no more.
      if (["Delete", "Backspace"].includes(key) && !repeat && !input.value)
        field.querySelector<HTMLElement>(".el-select__clear")?.click();
    });
  },
};

import type { ComponentOptions, ComponentPublicInstance } from "vue";

// Element names all that stands in a dialog as its description. Screen readers would read a whole form aloud, with each
// hint and value, before its first field, and again after each list that was open over it.
export const briefDialogs: ComponentOptions = {
  mounted(this: ComponentPublicInstance) {
    if (this.$options.name === "ElDialogContent")
      (this.$el as Element).closest("[role=dialog]")?.removeAttribute("aria-describedby");
  },
};

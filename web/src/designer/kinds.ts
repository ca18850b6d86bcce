import { Calendar, CircleCheck, EditPen, Finished, Memo, Open } from "@element-plus/icons-vue";
import { h, type Component } from "vue";
import { t } from "../state/language";
import { newField, type FormField, type Kind } from "../workflow/forms/formData";

// Element's set has no sign for numbers.
const Digits: Component = () =>
  h(
    "svg",
    { viewBox: "0 0 24 24", fill: "none", stroke: "currentColor", "stroke-width": 1.6, "stroke-linecap": "round" },
    [h("path", { d: "M9.5 4 7.5 20M16.5 4l-2 16M4.5 9h16M3.5 15h16" })],
  );

export const kindIcons: Record<Kind, Component> = {
  text: EditPen,
  long_text: Memo,
  number: Digits,
  choice: CircleCheck,
  choices: Finished,
  switch: Open,
  date: Calendar,
};

export const kindName = (kind: Kind): string => t(`designer.kind_${kind}`);

// A field as it comes from the palette.
export const freshField = (kind: Kind): FormField =>
  newField(
    kind,
    kindName(kind),
    [1, 2, 3].map((number) => t("designer.choice_number", { number })),
  );

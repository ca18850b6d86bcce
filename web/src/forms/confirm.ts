import { ElCheckbox, ElMessageBox, type ElMessageBoxOptions } from "element-plus";
import { h, ref, type Ref } from "vue";
import { t } from "../state/language";
import { attempt } from "./attempt";

interface Choice {
  label: string;
  isChosen: Ref<boolean>;
}

export interface Question {
  title: string;
  text: string;
  // Stands below the text, and opens beside the question.
  link?: { label: string; path: string };
  action: string;
  // Lines that warn, listed below the text.
  warnings?: string[];
  // The text that counts those that don't fit.
  more?: string;
  // Something that may be done as well.
  choice?: Choice;
  // It can be undone.
  harmless?: boolean;
}

const maxWarnings = 5;

function messageOf({ text, link, warnings = [], more = "test.more_faults", choice }: Question) {
  if (warnings.length === 0 && !choice && !link) return text;
  const items = warnings.slice(0, maxWarnings).map((line) => h("li", line));
  if (warnings.length > maxWarnings) items.push(h("li", t(more, { count: warnings.length - maxWarnings })));
  return () =>
    h("div", { class: "warnings" }, [
      text && h("p", text),
      link && h("p", h("a", { href: `#${link.path}`, target: "_blank" }, link.label)),
      items.length > 0 && h("ul", items),
      choice && offer(choice),
    ]);
}

const offer = ({ label, isChosen }: Choice) =>
  h(
    ElCheckbox,
    { modelValue: isChosen.value, "onUpdate:modelValue": (chosen) => (isChosen.value = Boolean(chosen)) },
    () => label,
  );

let dismiss = () => {};
// Answers an open question with "Cancel", because its page has gone.
export const dismissQuestion = () => dismiss();

const ask = (message: ElMessageBoxOptions["message"], title: string, options: ElMessageBoxOptions): Promise<boolean> =>
  new Promise((resolve) => {
    dismiss = () => {
      ElMessageBox.close(); // which alone answers nothing
      resolve(false);
    };
    const asking = ElMessageBox.confirm(message, title, {
      confirmButtonType: "danger",
      // The browser's own "back" changes the address before anybody is asked.
      closeOnHashChange: false,
      // Else the Enter that opened the question could answer it as well.
      autofocus: false,
      ...options,
    });
    asking.then(
      () => resolve(true),
      () => resolve(false),
    );
  });

// A form that asks before it saves is busy, but has saved nothing yet.
export const isAsking = ref(false);

// Asks for confirmation of a destructive or risky action.
export async function asked(question: Question): Promise<boolean> {
  isAsking.value = true;
  const options = { confirmButtonText: question.action, cancelButtonText: t("form.cancel") };
  const isAgreed = await ask(
    messageOf(question),
    question.title,
    question.harmless ? { ...options, confirmButtonType: "primary" } : options,
  );
  isAsking.value = false;
  return isAgreed;
}

// Asks for confirmation, and then does it. True when it was done.
export const confirmed = async (question: Question, work: () => Promise<unknown>): Promise<boolean> =>
  (await asked(question)) && attempt(work);

// The open question, which is also the answer to whoever asks again meanwhile.
let leaving: Promise<boolean> | undefined;

// Asks before unsaved work is given up.
export const mayLeave = (): Promise<boolean> => (leaving ??= askToLeave().finally(() => (leaving = undefined)));

const askToLeave = () =>
  ask(t("workflows.leave_text"), t("workflows.leave_title"), {
    confirmButtonText: t("workflows.leave"),
    cancelButtonText: t("workflows.stay"),
  });

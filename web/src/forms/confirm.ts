import { ElMessageBox } from "element-plus";
import { t } from "../state/language";
import { attempt } from "./attempt";

interface Question {
  title: string;
  text: string;
  action: string;
}

// Asks for confirmation of a destructive action, then does it. True when it was done.
export async function confirmed({ title, text, action }: Question, work: () => Promise<unknown>): Promise<boolean> {
  try {
    await ElMessageBox.confirm(text, title, {
      confirmButtonText: action,
      confirmButtonType: "danger",
      cancelButtonText: t("form.cancel"),
      // Else the Enter that opened the question could answer it as well.
      autofocus: false,
    });
  } catch {
    return false;
  }
  return attempt(work);
}

// Asks before unsaved work is given up.
export async function mayLeave(): Promise<boolean> {
  try {
    await ElMessageBox.confirm(t("workflows.leave_text"), t("workflows.leave_title"), {
      confirmButtonText: t("workflows.leave"),
      confirmButtonType: "danger",
      cancelButtonText: t("workflows.stay"),
      // The browser's own "back" changes the address before it is asked.
      closeOnHashChange: false,
      autofocus: false,
    });
    return true;
  } catch {
    return false;
  }
}

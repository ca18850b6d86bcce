import { ElMessage } from "element-plus";
import { t } from "../state/language";

// Browsers offer the clipboard only on https and on this machine; elsewhere the old way still works.
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    const area = document.createElement("textarea");
    area.value = text;
    area.style.position = "fixed";
    // Inside an open dialog, which keeps the focus to itself.
    const host = document.activeElement?.parentElement ?? document.body;
    host.append(area);
    area.select();
    const copied = document.execCommand("copy");
    area.remove();
    return copied;
  }
}

export async function copyAndTell(text: string) {
  if (await copyText(text)) ElMessage.success(t("invite.copied"));
  else ElMessage.error(t("error.not_copied"));
}

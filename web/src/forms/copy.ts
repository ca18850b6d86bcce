import { ElMessage } from "element-plus";
import { t } from "../state/language";
import { asked } from "./confirm";

// Browsers offer the clipboard only on https and on this machine; elsewhere the old way still works. Programs that know
// HTML take `html` instead of the text, if there is any.
export async function copyText(text: string, html = ""): Promise<boolean> {
  try {
    if (html) await write({ "text/plain": text, "text/html": html });
    else await navigator.clipboard.writeText(text);
    return true;
  } catch {
    const area = document.createElement("textarea");
    area.value = text;
    area.style.position = "fixed";
    // Inside an open dialog, which keeps the focus to itself.
    const host = document.activeElement?.parentElement ?? document.body;
    host.append(area);
    area.select();
    const fill = (event: ClipboardEvent) => {
      if (!html || !event.clipboardData) return;
      event.preventDefault();
      event.clipboardData.setData("text/plain", text);
      event.clipboardData.setData("text/html", html);
    };
    area.addEventListener("copy", fill);
    const copied = document.execCommand("copy");
    area.remove();
    return copied;
  }
}

export async function copyAndTell(text: string, html = "") {
  if (await copyText(text, html)) ElMessage.success(t("invite.copied"));
  else ElMessage.error(t("error.not_copied"));
}

// For a text that is still on its way, and perhaps turns out empty: then nothing is copied. Safari only copies what was
// begun within the click, so where the text came too late, it is shown with a button. "title" is what was clicked.
export async function copyOnArrival(title: string, coming: Promise<string>) {
  const content = coming.then((text) => (text ? new Blob([text], { type: "text/plain" }) : Promise.reject()));
  // Not every browser looks at it.
  content.catch(() => {});
  const copied = await write({ "text/plain": content }).catch(() => false);
  const text = await coming;
  if (!text) return;
  if (copied || (await copyText(text))) ElMessage.success(t("invite.copied"));
  else if (await asked({ title, text, action: t("invite.copy"), harmless: true })) await copyAndTell(text);
}

async function write(content: Record<string, string | Promise<Blob>>) {
  await navigator.clipboard.write([new ClipboardItem(content)]);
  return true;
}

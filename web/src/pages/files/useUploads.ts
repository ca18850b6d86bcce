import { ElMessage } from "element-plus";
import { ref } from "vue";
import { InputError } from "../../api/explain";
import { maxUpload, uploadFile } from "../../api/workspace/files";
import { attempt } from "../../forms/attempt";
import { confirmed } from "../../forms/confirm";
import { t } from "../../state/language";

// Sends files into a folder, one after the other. "progress" says which one is on its way.
export function useUploads(dir: () => string, done: () => Promise<unknown>) {
  const progress = ref("");

  async function send(file: File, into: string): Promise<boolean> {
    if (file.size > maxUpload) throw new InputError(t("files.too_large", { name: file.name }));
    if (await uploadFile(into, file, true)) return true;
    const question = {
      title: t("files.replace_title", { name: file.name }),
      text: t("files.replace_text"),
      action: t("files.replace"),
    };
    return confirmed(question, () => uploadFile(into, file, false));
  }

  async function upload(files: File[]) {
    const into = dir();
    let sent = 0;
    for (const [index, file] of files.entries()) {
      progress.value = t("files.uploading", { name: file.name, number: index + 1, total: files.length });
      await attempt(async () => {
        if (await send(file, into)) ++sent;
      });
    }
    progress.value = "";
    if (sent > 0) ElMessage.success(t("files.uploaded", { count: sent }));
    await done();
  }

  return { progress, upload };
}

import { ElMessage } from "element-plus";
import { listSkills, uploadSkill, type Skill } from "../../api/agents/skills";
import { InputError } from "../../api/explain";
import { maxUpload } from "../../api/workspace/files";
import { confirmed } from "../../forms/confirm";
import { t } from "../../state/language";
import { titleIn } from "./skillText";

// An upload would replace a skill of the same name without a word.
async function namesake(file: File, agent: string): Promise<Skill | undefined> {
  const stem = file.name.replace(/\.[^.]*$/, "");
  const title = /\.zip$/i.test(file.name) ? "" : titleIn(await file.text());
  const replaced = agent ? "agent" : "project";
  return (await listSkills(agent)).find(
    ({ dir, name, scope }) => scope === replaced && (dir === stem || name === title),
  );
}

// Uploads a skill of the project or of an agent, and asks before it replaces one. Gives its folder, or nothing when it
// wasn't uploaded.
export async function uploadAsking(file: File, agent = ""): Promise<string> {
  if (file.size > maxUpload) throw new InputError(t("files.too_large", { name: file.name }));
  const old = await namesake(file, agent);
  const question = {
    title: t("files.replace_title", { name: old?.name ?? "" }),
    text: t("skills.replace_text"),
    action: t("files.replace"),
  };
  let dir = "";
  const upload = async () => (dir = await uploadSkill(file, agent));
  if (old) await confirmed(question, upload);
  else await upload();
  if (dir) ElMessage.success(t("skills.uploaded", { name: file.name }));
  return dir;
}

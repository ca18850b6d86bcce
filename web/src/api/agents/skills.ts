import { language } from "../../state/language";
import { call } from "../call";

// Instructions that agents read when a task calls for them.
export interface Skill {
  dir: string; // its folder, by which agents and cards know it
  name: string;
  description: string;
  builtin: boolean;
  scope: "system" | "project" | "agent"; // whose it is
  locales?: Record<string, { name: string; description: string }>;
}

// With a card, its own skills are among them.
export const listSkills = async (agentUid = "") =>
  (await read<{ list: Skill[] }>(`system/skills?${new URLSearchParams({ agentUid })}`, { method: "GET" })).list;

// Name and description in this person's language.
export function skillWords({ name, description, locales }: Skill) {
  const own = locales?.[language.value];
  return { name: own?.name || name, description: own?.description || description };
}

// All below are about the project's skills or, with a card, about its own.

// The whole text of its "SKILL.md".
export const fetchSkill = async (dir: string, agentUid = "") =>
  (await call<{ content: string }>(`system/skill_md?${new URLSearchParams({ dir, agentUid })}`, { method: "GET" }))
    .content;
// Gives its folder. Without one, it is a new skill, and the server names its folder.
export const saveSkill = async (dir: string, content: string, agentUid = "") =>
  (await call<{ dir: string }>("system/save_skill_md", { body: { dir, content, agentUid } })).dir;
export const deleteSkill = (dir: string, agentUid = "") => call("system/delete_skill", { body: { dir, agentUid } });

// A ZIP archive, or a Markdown file alone. Gives its folder.
export async function uploadSkill(file: File, agentUid = ""): Promise<string> {
  const form = new FormData();
  form.append("file", file);
  form.append("agentUid", agentUid);
  return (await call<{ skillName: string }>("system/upload_skill", { body: form })).skillName;
}

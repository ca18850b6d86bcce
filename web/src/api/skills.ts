import { language } from "../state/language";
import { call } from "./call";

// Instructions that agents read when a task calls for them.
export interface Skill {
  dir: string; // its folder, by which agents and cards know it
  name: string;
  description: string;
  builtin: boolean;
  locales?: Record<string, { name: string; description: string }>;
}

// With a card, its own skills are among them.
export const listSkills = async (agentUid = "") =>
  (await call<{ list: Skill[] }>(`system/skills?${new URLSearchParams({ agentUid })}`, { method: "GET" })).list;

// Name and description in this person's language.
export function skillWords({ name, description, locales }: Skill) {
  const own = locales?.[language.value];
  return { name: own?.name || name, description: own?.description || description };
}

// The whole text of its "SKILL.md".
export const fetchSkill = async (dir: string) =>
  (await call<{ content: string }>(`system/skill_md?${new URLSearchParams({ dir })}`, { method: "GET" })).content;
// Without a folder, it is a new skill, and the server names its folder.
export const saveSkill = (dir: string, content: string) => call("system/save_skill_md", { body: { dir, content } });
export const deleteSkill = (dir: string) => call("system/delete_skill", { body: { dir } });

// A ZIP archive, or a Markdown file alone.
export function uploadSkill(file: File) {
  const form = new FormData();
  form.append("file", file);
  return call("system/upload_skill", { body: form });
}

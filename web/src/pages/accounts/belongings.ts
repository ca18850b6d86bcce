import { fetchBelongings, type Account, type Belongings } from "../../api/accounts/accounts";
import type { Question } from "../../forms/confirm";
import { projectName } from "../../session/session";
import { formatNumber } from "../../state/formats";
import { t } from "../../state/language";

const kinds: [string, keyof Belongings["counts"]][] = [
  ["accounts.has_workflows", "workflows"],
  ["accounts.has_runs", "runs"],
  ["accounts.has_data_tables", "dataTables"],
  ["accounts.has_knowledge", "knowledge"],
  ["accounts.has_forms", "forms"],
  ["accounts.has_credentials", "credentials"],
  ["accounts.has_files", "files"],
];

// The same question with a list of what goes with the account, and what others lose or get by that.
export async function withBelongings(question: Question, account: Account): Promise<Question> {
  const { counts, shared, heirs } = await fetchBelongings(account.id);
  const things = kinds
    .filter(([, kind]) => counts[kind] > 0)
    .map(([text, kind]) => t(text, { count: formatNumber(counts[kind]) }));
  const projects = shared.map((project) => `${projectName(project)} (${project.members.join(", ")})`);
  const warnings = [
    things.join(" · "),
    projects.length > 0 ? t("accounts.delete_shared", { projects: projects.join(", ") }) : "",
    heirs.length > 0 ? t("accounts.delete_heirs", { names: heirs.join(", ") }) : "",
  ];
  return { ...question, warnings: warnings.filter(Boolean) };
}

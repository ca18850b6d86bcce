import { t } from "../state/language";
import { ApiError } from "./call";

// A validation error whose message is already translated. It is shown at the field with this name, if any.
export class InputError extends Error {
  constructor(
    message: string,
    readonly field = "",
  ) {
    super(message);
  }
}

// Answers whose message is a code or an English sentence, whatever language was asked for. Named groups fill the text.
const messages: [RegExp, string][] = [
  [/^invalid user or password/i, "error.sign_in"],
  [/after an hour$/, "error.locked_hour"],
  [/after 30 days$/, "error.locked_month"],
  [/^create role failed/, "error.role_create"],
  [/^role is in use/, "error.role_in_use"],
  [/^repeated filename/, "snippets.taken"],
  [/^form has been used by /, "forms.in_use"],
  [/^form is required$/, "forms.no_form"],
  [/ is using snippet:/, "snippets.in_use"],
  [/^the file name is too long$/, "snippets.too_long"],
  [/^the code needs pymysql or requests, but the server has no (?<name>.+)$/, "mend.no_packages"],
  [/^Webhook:.*Error:(Unauthorized|Not Found)$/, "credentials.bot_unknown"],
  [/^Webhook:.*?Error:(?<cause>.+)/s, "credentials.bot_refused"],
  [/^invalid smtp credential sender mail format:(?<value>.+)$/s, "credentials.no_mail"],
  [/^duplicated \S+ credential\((?<name>.+)\)$/s, "credentials.twice"],
  [/^current credential is used by chatbots:\[(?<names>.+)\]$/s, "credentials.in_use"],
  [/ is existed, use another$/, "error.address_taken"],
  [/ duplicated mcp tool$/, "error.tool_twice"],
  [/^Expected 5\/6 fields|^\w+ field\(.*\) invalid$|^Beginning of range /, "error.schedule"],
  // The editor marks the setting.
  [/^((topic|group_id|key) should be set|invalid crontab expr|\w+ is required, only \[.*)$/s, "mend.incomplete"],
  [/^(no default \S+ credential found!|invalid credential id:.+)$/s, "mend.incomplete"],
  [/^can't listen to (?<address>.+): Address already in use$/, "error.port_taken"],
  [/^can't listen to (?<address>.+?): (?<cause>.+)$/, "error.port_refused"],
  [/^kafka: there is no topic "(?<topic>.+)"$/, "error.topic_missing"],
  [/^(?:kafka|redis): (?<cause>.+)/s, "error.source_refused"],
  [/^pattern_filter: (?<cause>.+)/s, "error.pattern"],
  [/^process_count: .+ at most (?<max>\d+) can run$/, "error.processes"],
  [/^text too long for the database$/, "error.too_long"],
  [/^no permission/, "error.not_allowed"],
  [/^column '(?<column>.+)' is unique, and /, "data_tables.taken"],
  [/^unsupported file format$/, "data_import.wrong_kind"],
  [/^(no sheets found|empty file)$/, "data_import.empty"],
  [/^no valid columns found in file$/, "data_import.no_columns"],
  [/ line (?<line>\d+): it has (?<cells>\d+) cells, the first row has (?<columns>\d+)$/, "data_import.ragged"],
  [/^the CSV file can't be read: line (?<line>\d+)/, "data_import.quotes"],
  [/^the CSV file can't be read: it isn't in UTF-8$/, "data_import.encoding"],
  [/^the workbook can't be read/, "data_import.damaged"],
  [/^the (document|PDF) can't be read/, "knowledge.damaged"],
  [/^the document holds no text/, "knowledge.no_text"],
  [/^file appears to be binary/, "knowledge.wrong_kind"],
  [/^the document makes more than (?<max>\d+) passages/, "knowledge.too_many"],
  [/^builtin skill cannot be /, "skills.is_built_in"],
  [/^Skill directory already exists/, "skills.taken"],
  [/^Invalid skill name/, "skills.no_folder"],
  [/^(SKILL\.md missing valid|skill file must start with|invalid markdown format)/, "skills.no_front_matter"],
  [/^the front matter (?<cause>.+)/, "skills.wrong_front_matter"],
  [/^SKILL\.md file not found in zip/, "skills.no_file"],
  [/^it is no ZIP file/, "skills.damaged"],
  [/^external mcp config invalid/, "external_servers.damaged"],
  [/^external mcp url exists: (?<one>.+) and (?<other>.+)/, "external_servers.same_url"],
  [/^invalid external mcp config: (?<cause>.+)/s, "external_servers.wrong_file"],
  [/^initialize failed: http 40[13]\b/, "external_servers.refused"],
  [/^(?<program>\S+) is not installed$/, "external_servers.missing"],
  [/^(?:initialize|tools\/list) failed: (?<cause>.+)/s, "external_servers.failed"],
  [/^POST ".*\/embeddings": 40[13] /, "mend.model_key"],
  [/^UpgradeManifestUrl isn't set$/, "system.no_address"],
  [/^LLM credential not found\./, "models.empty"],
  [/模型连续 \d+ 次返回空响应/, "agent.empty_answers"],
  [/^尚未配置 API Key：/, "web_search.no_key"],
  [/^搜索失败：POST ".*": 40[13] /, "web_search.key_refused"],
  [/^搜索失败：(?<cause>.+)/s, "web_search.failed"],
];

const codes: Record<string, string> = {
  unreachable: "error.unreachable",
  loginVerificationError: "error.signed_out",
  permissionDenied: "error.not_allowed",
  internalError: "error.internal",
  "requestError.notExist": "error.not_exist",
  "requestError.tooManyRequest": "error.too_many",
};

// Codes whose message is meant for the log or for programs.
const neverShown = ["unreachable", "loginVerificationError", "requestError.tooManyRequest"];

export function explain(error: unknown): string {
  if (error instanceof InputError) return error.message;
  if (!(error instanceof ApiError)) {
    console.error(error);
    return t("error.internal");
  }
  const known = messages.find(([pattern]) => pattern.test(error.message));
  if (known) return t(known[1], known[0].exec(error.message)?.groups);
  const isCode = error.message === "" || error.message === error.code || neverShown.includes(error.code);
  return isCode ? t(codes[error.code] ?? "error.internal") : error.message;
}

import { t } from "../state/language";

// How a question names a field that it can't point at.
export interface FieldName {
  name: string;
  // Whether its values can be read by people, and aren't secret.
  isReadable: boolean;
}

// The labels of the fields, by the members in which the server keeps them.
const readable: Record<string, string> = {
  name: "agent.name",
  description: "agent_cards.description",
  desc: "credentials.note",
  default: "credentials.default",
  filename: "snippets.name",
  language: "snippets.language",
  lang: "snippets.language",
  code: "snippets.code",
  content: "files.content",
  value: "variables.value",
  systemPrompt: "agent_cards.prompt",
  workDir: "agent_cards.folder",
  avatar: "agent_cards.picture",
  agentUid: "agent.agent",
  taskPrompt: "scheduled_tasks.prompt",
  defaultModel: "models.default_model",
  fastModel: "models.fast_model",
  visionModel: "models.vision_model",
  maxOutputTokens: "models.max_tokens",
  chosen: "models.chosen",
  "yuanbao.site": "web_search.site",
  "yuanbao.freshness": "web_search.freshness",
  telegram_chat_id: "alerts.chat",
  parameters_default: "custom_nodes.initial",
  command: "external_servers.command",
};
const others: Record<string, string> = {
  parameters_schema: "custom_nodes.settings",
  jsonStr: "form_menu",
  scheduleType: "scheduled_tasks.when",
  runAt: "scheduled_tasks.when",
  intervalSeconds: "scheduled_tasks.when",
  dayTime: "scheduled_tasks.when",
  weekdays: "scheduled_tasks.when",
  monthDays: "scheduled_tasks.when",
  startAt: "scheduled_tasks.when",
  endAt: "scheduled_tasks.when",
  apiKey: "web_search.key",
  secretId: "voice.id",
  secretKey: "voice.secret",
  wecom_webhook: "alerts.webhook",
  dingtalk_webhook: "alerts.webhook",
  feishu_webhook: "alerts.webhook",
  dingtalk_secret: "alerts.secret",
  telegram_bot_token: "alerts.token",
  url: "external_servers.url",
  variables: "external_servers.variables",
  token: "external_servers.token",
};

export function nameOfField(field: string): FieldName {
  const key = readable[field] ?? others[field] ?? "form.other_settings";
  return { name: t(key), isReadable: field in readable };
}

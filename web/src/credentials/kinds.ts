import { t } from "../state/language";
import { findProvider, providerName, providers } from "./providers";

export interface CredentialField {
  key: string;
  // "text" without one.
  kind?: "secret" | "lines" | "secret-lines" | "number" | "switch" | "choice" | "workflow";
  initial?: string | number | boolean;
  choices?: string[];
  // How a choice is shown, where the catalogues don't name it.
  choiceName?: (choice: string) => string;
  // Of a number: whole ones from 1 to 65535 without it.
  range?: { max: number; step: number };
  optional?: boolean | ((values: Record<string, unknown>) => boolean);
  // How the service itself calls it, in every language.
  name?: string;
  // Of a workflow: how it starts.
  trigger?: string;
  // The key of a text that explains it.
  hint?: string;
  // This field applies only while another field has this value.
  when?: [key: string, value: unknown];
}

interface CredentialKind<Key extends string = string> {
  key: Key;
  group: "services" | "chat" | "ai";
  fields: CredentialField[];
}

const text = (key: string, name?: string): CredentialField => ({ key, name });
const secret = (key: string, name?: string): CredentialField => ({ key, name, kind: "secret" });
const optional = (field: CredentialField): CredentialField => ({ ...field, optional: true });
const server = (port: number): CredentialField[] => [text("host"), { key: "port", kind: "number", initial: port }];
const database: CredentialField[] = [
  ...server(3306),
  text("user"),
  optional(secret("password")),
  text("database"),
  optional(text("charset")),
];
const webhook = secret("webhook_url");
const appSecret = secret("app_secret", "App Secret");
const secretPair = [text("secret_id", "SecretId"), secret("secret_key", "SecretKey")];
const callback = [secret("token", "Token"), secret("encoding_aes_key", "EncodingAESKey")];
const apiKey = secret("api_key");

const reply = (type: string, ...keys: string[]): CredentialField[] =>
  keys.map((key) => ({ key, optional: true, when: ["msg_type", type] }));

// How a bot answers the commands that all bots know.
const botHelp: CredentialField[] = [
  { key: "enable_builtin_cmd", kind: "switch", initial: true },
  ...["help_cmd_tip", "man_cmd_underline_tip", "list_cmd_underline_tip"].map((key): CredentialField => ({
    key,
    kind: "lines",
    optional: true,
    when: ["enable_builtin_cmd", true],
  })),
];

const withKeys = <Key extends string>(kinds: CredentialKind<Key>[]) => kinds;

// What the server wants to know for each kind of credential. What newcomers need comes first.
export const credentialKinds = withKeys([
  {
    key: "llm-apikey",
    group: "ai",
    fields: [
      { key: "product", kind: "choice", choices: providers.map(({ key }) => key), choiceName: providerName },
      { ...apiKey, optional: ({ product }) => findProvider(String(product))?.needsKey === false },
      { key: "temperature", kind: "number", initial: 0, range: { max: 2, step: 0.1 } },
    ],
  },
  { key: "openai-apikey", group: "ai", fields: [apiKey] },
  { key: "qwen-apikey", group: "ai", fields: [apiKey] },
  { key: "kimi-apikey", group: "ai", fields: [apiKey] },
  { key: "doubao-apikey", group: "ai", fields: [apiKey] },
  { key: "deepseek-apikey", group: "ai", fields: [apiKey] },
  { key: "yuanbao-apikey", group: "ai", fields: [apiKey] },
  { key: "ollama-server", group: "ai", fields: [text("server_url")] },
  { key: "qdrant", group: "ai", fields: [text("server_url")] },
  { key: "database-config", group: "services", fields: database },
  { key: "mysql-config", group: "services", fields: database },
  {
    key: "smtp",
    group: "services",
    fields: [
      ...server(465),
      { ...optional(text("username")), hint: "credentials.mail_user_hint" },
      optional(secret("password")),
      optional(text("from")),
      { key: "https", kind: "switch", initial: true },
    ],
  },
  {
    key: "ssh",
    group: "services",
    fields: [
      ...server(22),
      text("user"),
      optional(secret("password")),
      optional({ key: "private_key", kind: "secret-lines" }),
    ],
  },
  { key: "redis-auth", group: "services", fields: [...server(6379), optional(secret("auth"))] },
  {
    key: "kafka-auth",
    group: "services",
    fields: [
      text("brokers"),
      text("topic"),
      text("group_id"),
      optional(text("username")),
      optional(secret("password")),
    ],
  },
  { key: "dropbox-access-token", group: "services", fields: [secret("access_token")] },
  { key: "tencent-cloud-api-key", group: "services", fields: secretPair },
  { key: "voice-secret", group: "services", fields: [optional(text("platform")), ...secretPair] },
  {
    key: "telegram",
    group: "chat",
    fields: [
      secret("access_token"),
      { key: "receive_message", kind: "choice", initial: "pull", choices: ["pull", "callback"] },
      ...botHelp,
    ],
  },
  {
    key: "dingtalk-app",
    group: "chat",
    fields: [
      text("client_id", "Client ID"),
      secret("client_secret", "Client Secret"),
      optional(text("robot_code", "RobotCode")),
      ...botHelp,
    ],
  },
  { key: "dingtalk-bot", group: "chat", fields: [webhook, optional(secret("secret"))] },
  { key: "feishu-app", group: "chat", fields: [text("app_id", "App ID"), appSecret, ...botHelp] },
  { key: "feishu-bot", group: "chat", fields: [webhook, optional(secret("secret"))] },
  {
    key: "weixin-work",
    group: "chat",
    fields: [text("corp_id", "CorpID"), secret("corp_secret", "Secret"), text("agent_id", "AgentId"), ...callback],
  },
  { key: "wechat-work-bot", group: "chat", fields: [webhook] },
  { key: "wecom-aibot", group: "chat", fields: [text("bot_id", "Bot ID"), secret("secret"), ...botHelp] },
  {
    key: "weixin-official-account",
    group: "chat",
    fields: [
      text("appid", "AppID"),
      appSecret,
      ...callback,
      { key: "enable_reply_msg", kind: "switch", initial: false },
      {
        key: "msg_type",
        kind: "choice",
        initial: "text",
        choices: ["text", "image", "text+image", "workflow"],
        when: ["enable_reply_msg", true],
      },
      ...reply("text", "text"),
      ...reply("image", "image"),
      ...reply("text+image", "article_title", "article_description", "article_picurl", "article_url"),
      {
        key: "workflow_id",
        kind: "workflow",
        initial: 0,
        trigger: "weixin-official-account-trigger",
        when: ["msg_type", "workflow"],
      },
    ],
  },
]);

export type KindKey = (typeof credentialKinds)[number]["key"];

// Keys of single providers, which agents and the other nodes for language models don't read.
export const servesOwnNode = (key: string): boolean =>
  ["openai-apikey", "qwen-apikey", "kimi-apikey", "doubao-apikey"].includes(key);

export const inCatalogue = (key: string) => key.replace(/\W/g, "_");

export const findKind = (key: string) => credentialKinds.find((kind) => kind.key === key);
export const kindName = (key: string): string => (findKind(key) ? t(`credentials.kind_${inCatalogue(key)}`) : key);
export const fieldName = ({ key, name }: CredentialField): string => name ?? t(`credentials.field_${key}`);
export const fieldChoice = ({ choiceName }: CredentialField, choice: string): string =>
  choiceName?.(choice) ?? t(`credentials.choice_${inCatalogue(choice)}`);
const isOptional = ({ optional = false }: CredentialField, values: Record<string, unknown>): boolean =>
  typeof optional === "function" ? optional(values) : optional;

export function isShown(field: CredentialField, all: CredentialField[], values: Record<string, unknown>): boolean {
  if (!field.when) return true;
  const [key, value] = field.when;
  const other = all.find((each) => each.key === key)!;
  return values[key] === value && isShown(other, all, values);
}

export const isMissing = (field: CredentialField, values: Record<string, unknown>): boolean =>
  !isOptional(field, values) && (values[field.key] === "" || (field.kind === "workflow" && !values[field.key]));

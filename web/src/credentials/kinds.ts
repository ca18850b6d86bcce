// The server reads the same file.
import description from "../../../src/accounts/credentials/kinds.json";
import { t } from "../state/language";
import { findProvider, providerName, providers } from "./providers";

export interface CredentialField {
  key: string;
  // "text" without one. "provider": of language models.
  kind?: "secret" | "lines" | "secret-lines" | "number" | "switch" | "choice" | "provider" | "workflow";
  initial?: string | number | boolean;
  choices?: string[];
  // Of a number: whole ones from 1 to 65535 without it.
  range?: { max: number; step: number };
  optional?: boolean;
  // Only callers of the API set it.
  hidden?: boolean;
  // How the service itself calls it, in every language.
  name?: string;
  // Of a workflow: how it starts.
  trigger?: string;
  // The key of a text that explains it.
  hint?: string;
  // This field applies only while others have these values.
  when?: Record<string, unknown>;
}

// Of a kind that describes a bot to which people write.
export interface BotDescription {
  // By which the server lists the platform's commands. An official account knows none.
  platform?: string;
  // How many things there are to do at the platform first: the texts "bot_setup".
  steps: number;
  // The platform itself keeps a list of accounts in place of commands, and only shows it to who has an app there.
  hasAccounts?: boolean;
  // Where the platform calls this server, if it doesn't learn that from it. What follows names the account.
  callback?: { path: string; account: string[] };
}

interface CredentialKind {
  key: string;
  group: "services" | "chat" | "ai";
  fields: CredentialField[];
  bot?: BotDescription;
}

// A name stands for fields that several kinds share.
type Described = (CredentialField | string)[];
const { shared, kinds } = description as unknown as {
  shared: Record<string, Described>;
  kinds: (Omit<CredentialKind, "fields"> & { fields: Described })[];
};
const resolve = (fields: Described): CredentialField[] =>
  fields.flatMap((field) => (typeof field === "string" ? resolve(shared[field]) : field));

// What the server wants to know for each kind of credential. What newcomers need comes first.
export const credentialKinds: CredentialKind[] = kinds.map((kind) => ({
  ...kind,
  fields: resolve(kind.fields).filter(({ hidden }) => !hidden),
}));

// Keys of single providers, which agents and the other nodes for language models don't read.
export const servesOwnNode = (key: string): boolean =>
  ["openai-apikey", "qwen-apikey", "kimi-apikey", "doubao-apikey"].includes(key);

export const inCatalogue = (key: string) => key.replace(/\W/g, "_");

export const findKind = (key: string) => credentialKinds.find((kind) => kind.key === key);
export const kindName = (key: string): string => (findKind(key) ? t(`credentials.kind_${inCatalogue(key)}`) : key);
export const fieldName = ({ key, name }: CredentialField): string => name ?? t(`credentials.field_${key}`);
export const fieldChoices = ({ kind, choices = [] }: CredentialField): [choice: string, name: string][] =>
  kind === "provider"
    ? providers.map(({ key }) => [key, providerName(key)])
    : choices.map((choice) => [choice, t(`credentials.choice_${inCatalogue(choice)}`)]);

// Some providers of language models want no key.
const isOptional = ({ key, optional }: CredentialField, { product }: Record<string, unknown>): boolean =>
  optional || (key === "api_key" && findProvider(String(product))?.needsKey === false);

export const isShown = (field: CredentialField, all: CredentialField[], values: Record<string, unknown>): boolean =>
  Object.entries(field.when ?? {}).every(
    ([key, value]) =>
      values[key] === value &&
      isShown(
        all.find((other) => other.key === key)!,
        all,
        values,
      ),
  );

export const isMissing = (field: CredentialField, values: Record<string, unknown>): boolean =>
  !isOptional(field, values) && (values[field.key] === "" || (field.kind === "workflow" && !values[field.key]));

import { isRecord, parseJson } from "../api/json";
import type { CustomTemplate } from "../api/workflows/customNodes";
import { t } from "../state/language";
import { customBase, iconNames, type NodeType, type Setting } from "./nodeTypes";

// The form of a custom node is stored as a JSON schema, so that other programs can write it, too. The editor makes the
// same settings of it as the built-in kinds have.

// A member of the schema. What this editor doesn't know of it stays as it is.
export interface Property {
  type?: string;
  format?: string;
  title?: string;
  description?: string;
  enum?: unknown[];
  default?: unknown;
  items?: Property;
}

// A setting on the way between its schema and its form.
export interface Field {
  key: string;
  required: boolean;
  property: Property;
}

// The kinds of settings that a custom node can have, with how the schema says so and what they begin with.
const kinds: Record<string, { schema: Property; initial: unknown }> = {
  text: { schema: { type: "string" }, initial: "" },
  "long-text": { schema: { type: "string", format: "textarea" }, initial: "" },
  number: { schema: { type: "number" }, initial: 0 },
  switch: { schema: { type: "boolean" }, initial: false },
  choice: { schema: { type: "string", enum: [] }, initial: "" },
  list: { schema: { type: "array", items: { type: "string" } }, initial: [] },
  data: { schema: { type: "string", format: "json" }, initial: "" },
};
export const fieldKinds = Object.keys(kinds);

export function kindOf({ type, format, enum: choices }: Property): string {
  if (choices) return "choice";
  if (type === "integer") return "number";
  if (type === "object") return "data";
  const same = ({ schema }: { schema: Property }) => schema.type === type && !schema.enum;
  const all = Object.entries(kinds).filter(([, kind]) => same(kind));
  return (all.find(([, { schema }]) => schema.format === format) ?? all[0] ?? ["text"])[0];
}

export function withKind({ title, description, enum: choices }: Property, kind: string): Property {
  const { schema } = kinds[kind];
  return { ...schema, title, description, ...(schema.enum && { enum: choices ?? [] }) };
}

// Anybody may have written the schema, so what makes no sense in it is left out.
function propertyIn(read: unknown): Property {
  if (!isRecord(read)) return {};
  const { title, description, enum: choices, ...others } = read;
  return {
    ...others,
    ...(typeof title === "string" && { title }),
    ...(typeof description === "string" && { description }),
    ...(Array.isArray(choices) && { enum: choices }),
  };
}

export function readFields(schema: string): Field[] {
  const read = parseJson(schema);
  if (!isRecord(read) || !isRecord(read.properties)) return [];
  const required = Array.isArray(read.required) ? read.required : [];
  return Object.entries(read.properties).map(([key, property]) => ({
    key,
    required: required.includes(key),
    property: propertyIn(property),
  }));
}

export const writeFields = (fields: Field[]): string =>
  JSON.stringify({
    type: "object",
    properties: Object.fromEntries(fields.map(({ key, property }) => [key, property])),
    required: fields.filter(({ required }) => required).map(({ key }) => key),
  });

function settingOf({ key, required, property }: Field, given: unknown): Setting {
  const kind = kindOf(property);
  const choices = property.enum?.map(String);
  const initial = given ?? property.default ?? choices?.[0] ?? kinds[kind].initial;
  return {
    key,
    // A built-in "number" is never negative.
    kind: kind === "number" ? "integer" : kind,
    required,
    choices,
    initial: kind === "data" && typeof initial !== "string" ? JSON.stringify(initial) : initial,
    ownWords: true,
    title: { en: property.title || key },
    help: property.description ? { en: property.description } : undefined,
  };
}

// Every object has members such as "constructor", so a form without a value would seem to have one.
const isFree = (key: string) => !(key in {});

// What keeps the code from reading the settings, in words.
export function fieldProblem(fields: Field[]): string {
  const keys = fields.map(({ key }) => key);
  const taken = keys.find((key) => !isFree(key));
  if (taken) return t("custom_nodes.key_taken", { key: taken });
  if (!keys.every((key) => /^[A-Za-z][\w-]*$/.test(key))) return t("designer.key_signs");
  return new Set(keys).size < keys.length ? t("designer.key_twice") : "";
}

// The values of a form whose fields have changed. One goes along with its new key, and not with another kind of field.
export function followFields(values: Record<string, unknown>, before: Field[], now: Field[]): Record<string, unknown> {
  const kept = before.flatMap(({ key, property }, at) => {
    const same = now.find((field) => field.key === key) ?? (now.length === before.length ? now[at] : undefined);
    return same && kindOf(same.property) === kindOf(property) && Object.hasOwn(values, key)
      ? [[same.key, values[key]]]
      : [];
  });
  const common = (customBase.settings ?? []).flatMap(({ key }) => (key in values ? [[key, values[key]]] : []));
  return Object.fromEntries([...common, ...kept]);
}

// The settings of a form, and those that every custom node has.
export function settingsFrom(fields: Field[], defaults: Record<string, unknown>): Setting[] {
  const own = fields.filter(({ key }) => isFree(key)).map((field) => settingOf(field, defaults[field.key]));
  const common = (customBase.settings ?? []).filter(({ key }) => !own.some((setting) => setting.key === key));
  return [...own, ...common.map((setting) => ({ ...setting, initial: defaults[setting.key] ?? setting.initial }))];
}

export function readDefaults(text: string): Record<string, unknown> {
  const read = parseJson(text);
  return isRecord(read) ? read : {};
}

export function typeOf(node: CustomTemplate): NodeType {
  const { uid, name, description, icon, category } = node;
  return {
    ...customBase,
    key: uid,
    ico: iconNames.includes(icon) ? icon : customBase.ico,
    // Only what starts a workflow belongs there.
    group: category === "triggers" ? customBase.group : category,
    title: { en: name || uid },
    help: { en: description },
    foreignMaker: node.is_foreign ? node.maker : undefined,
    withdrawn: node.is_withdrawn,
    off: node.is_off,
    settings: settingsFrom(readFields(node.parameters_schema), readDefaults(node.parameters_default)),
  };
}

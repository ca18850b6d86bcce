import { isRecord } from "../../api/json";
import { t } from "../../state/language";
import { asText } from "./expression";

// What people may give behind a bot's command: "/order -n 2".
export interface CommandParameter {
  type: string;
  short: string; // the name, without its dash
  description: string;
  default_value: string;
}

export const parameterTypes = ["String", "Integer", "Float", "Boolean"];

export const blankParameter: CommandParameter = { type: "String", short: "", description: "", default_value: "" };

const parametersIn = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);
const nameOf = ({ short }: Record<string, unknown>) => asText(short);

export const decimal = /^[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?$/i;

// How the server reads the values of each type; any text is a "String".
const forms: Record<string, RegExp> = {
  Integer: /^[+-]?\d+$/,
  Float: decimal,
  Boolean: /^(true|false|t|f|1|0)$/i,
};

const exampleValues: Record<string, unknown> = { Integer: 2, Float: 1.5, Boolean: true };

// What a workflow gets of a command with these parameters.
export const exampleParameters = (value: unknown): Record<string, unknown> =>
  Object.fromEntries(
    parametersIn(value)
      .filter(nameOf)
      .map((parameter) => [nameOf(parameter), exampleValues[asText(parameter.type)] ?? "hello"]),
  );

// In words: a parameter isn't filled in yet.
export function namelessParameter(value: unknown): string {
  const at = parametersIn(value).findIndex((parameter) => !nameOf(parameter));
  return at < 0 ? "" : t("command_parameter.no_name", { number: at + 1 });
}

// In words: the server couldn't read a parameter from a message.
export function parameterProblem(value: unknown): string {
  const all = parametersIn(value);
  const names = all.map(nameOf);
  const wrong = names.find((name) => /^-|[=\s]/.test(name));
  if (wrong) return t("command_parameter.wrong_name", { name: wrong });
  const twice = names.find((name, at) => names.indexOf(name) < at);
  if (twice) return t("command_parameter.twice", { name: twice });
  const misfit = all.find(({ type, default_value: text }) => text && forms[asText(type)]?.test(asText(text)) === false);
  if (!misfit) return "";
  return t("command_parameter.wrong_default", { value: asText(misfit.default_value), name: nameOf(misfit) });
}

import { t } from "../state/language";
import { MissingPart } from "../state/parts";
import { ApiError } from "./call";

// A validation error whose message is already translated. It is shown at the field with this name, if any; `others` are
// the messages of further fields.
export class InputError extends Error {
  constructor(
    message: string,
    readonly field = "",
    readonly others: Record<string, string> = {},
  ) {
    super(message);
  }

  about(field: string): string {
    return field === this.field ? this.message : (this.others[field] ?? "");
  }
}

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

// The server names a field as it stores it.
function withFieldName(values: Record<string, string>): Record<string, string> {
  const label = t(`column.${values.field}`);
  return label.startsWith("column.") ? values : { ...values, field: label };
}

export function explain(error: unknown): string {
  if (error instanceof InputError) return error.message;
  if (error instanceof MissingPart) return t(error.text);
  if (!(error instanceof ApiError)) {
    console.error(error);
    return t("error.internal");
  }
  if (error.text) return t(error.text.key, withFieldName(error.text.values));
  const isCode = error.message === "" || error.message === error.code || neverShown.includes(error.code);
  return isCode ? t(codes[error.code] ?? "error.internal") : error.message;
}

import { InputError } from "../api/explain";
import { enteredNumber, numbersMeant } from "../state/entered";
import { t } from "../state/language";

// So much of a refused text is repeated: it may be a whole sheet.
export const mostRepeated = 100;

// In words: what somebody has entered is no number, or could be two.
export function numberProblem(entered: string): string {
  const value = entered.trim().slice(0, mostRepeated);
  const [meant, other] = numbersMeant(entered);
  if (meant === undefined) return t("data_tables.no_number", { value });
  if (other === undefined) return "";
  const [one, two] = [meant, other].map(enteredNumber);
  return t("data_tables.two_meanings", { value, one, two });
}

// As programs write it.
export function readNumber(entered: string): string {
  const problem = numberProblem(entered);
  if (problem) throw new InputError(problem);
  return numbersMeant(entered)[0];
}

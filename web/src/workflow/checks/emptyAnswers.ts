import { t } from "../../state/language";
import type { Condition, Node } from "../document";
import { kindOf, type FormField } from "../forms/formData";
import type { Setting } from "../nodeTypes";
import { conditionsOf } from "../settings";
import { asText, expressionsIn } from "../values/expression";

// Whoever leaves a question of a form out sends no number and no date, and a comparison with one then fails.

// Whether a comparison of texts holds for an empty one.
const holdsForNone = ({ operation, value2 }: Condition) => operation.startsWith("not_") !== (asText(value2) === "");

// Whether the node asks whether there is this answer at all. Those behind it are hardly reached without one.
export const asksWhetherGiven = (node: Node, expression: string): boolean =>
  conditionsOf(node).some(
    ({ type, value1, value2 }) =>
      type === "String" && expressionsIn(asText(value1))[0] === expression && asText(value2) === "",
  );

// In words: a condition needs an answer that may be missing, and none before it has decided for that case.
export function emptyAnswerProblem(
  { parameters }: Node,
  { kind }: Setting,
  value: unknown,
  questionOf: (expression: string) => FormField | undefined,
): string {
  const conditions: Condition[] = kind === "conditions" && Array.isArray(value) ? value : [];
  const isAny = parameters.relation === "or";
  const mayLack = (expression: string) => {
    const question = questionOf(expression);
    return question && !question.__config__.required && kindOf(question) !== "switch";
  };
  const isDecided = (expression: string, at: number) =>
    conditions
      .slice(0, at)
      .some(
        (earlier) =>
          earlier.type === "String" &&
          expressionsIn(asText(earlier.value1))[0] === expression &&
          holdsForNone(earlier) === isAny,
      );
  for (const [at, { type, value1, value2 }] of conditions.entries()) {
    if (type !== "Number" && type !== "Date&Time") continue;
    const lacking = expressionsIn(`${asText(value1)} ${asText(value2)}`).find(
      (expression) => mayLack(expression) && !isDecided(expression, at),
    );
    if (lacking)
      return t("field.may_lack_answer", {
        number: at + 1,
        question: questionOf(lacking)!.__config__.label,
        comparison: `${t("condition.type_string")}: ${t(isAny ? "condition.equal" : "condition.not_equal")}`,
      });
  }
  return "";
}

import { allTypes, inWords, type NodeType } from "./nodeTypes";

const lower = (texts: (string | undefined)[]) => texts.map((text) => (text ?? "").trim().toLocaleLowerCase());

// The lower, the better it fits; -1 when it doesn't. English words count in every language.
function rank(type: NodeType, word: string): number {
  const [title, ...others] = lower([inWords(type.title), inWords(type.help), type.title.en, type.key]);
  const keywords = lower(`${inWords(type.keywords)},${type.keywords?.en ?? ""}`.split(","));
  return [
    title === word,
    keywords.includes(word),
    title.startsWith(word),
    title.includes(word),
    keywords.some((keyword) => keyword.startsWith(word)),
    others.some((text) => text.includes(word)),
  ].indexOf(true);
}

// The kinds of nodes that a word finds, the best first. Those that fit equally well stand in the given order.
export function searchTypes(typed: string, order: (one: NodeType, other: NodeType) => number): NodeType[] {
  const [word] = lower([typed]);
  const types = allTypes().filter(({ withdrawn }) => !withdrawn);
  const ranks = new Map(types.map((type) => [type, word ? rank(type, word) : 0]));
  return types
    .filter((type) => ranks.get(type)! >= 0)
    .sort((one, other) => ranks.get(one)! - ranks.get(other)! || order(one, other));
}

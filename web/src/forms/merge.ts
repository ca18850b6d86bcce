import { isRecord } from "../api/json";

type Members = Record<string, unknown>;

// A field that two people have changed. "before" is what it was, as far as that is known, "theirs" what is stored by now,
// and "mine" what would replace it.
export interface Clash {
  // Its name, behind those of the members that it is a part of: "parameters.host".
  field: string;
  before: unknown;
  theirs: unknown;
  mine: unknown;
}

// The same for equal values, whatever the order of their members. Nothing at all is like an empty text or "off".
export function textOf(value: unknown): string {
  if (!value || (Array.isArray(value) && value.length === 0)) return "";
  return JSON.stringify(value, (_, part) =>
    isRecord(part) ? Object.fromEntries(Object.entries(part).sort(([one], [other]) => (one < other ? -1 : 1))) : part,
  );
}
const isSame = (one: unknown, other: unknown) => textOf(one) === textOf(other);

// Whoever chooses among things adds some and takes others away.
function mergeChoices(before: unknown[], theirs: unknown[], mine: unknown[]): unknown[] {
  const has = (list: unknown[], item: unknown) => list.some((each) => isSame(each, item));
  const chosen = [
    ...theirs.filter((item) => has(mine, item) || !has(before, item)),
    ...mine.filter((item) => !has(before, item) && !has(theirs, item)),
  ];
  return chosen.every((item) => typeof item === "number") ? chosen.sort((one, other) => one - other) : chosen;
}

// Puts the changes that somebody has made to "before" into what others have made of it meanwhile. Of a field that both have
// changed, the merged content has "mine". The members "together" are one field: what two people have made of them isn't mixed.
export function merge(
  before: Members,
  theirs: Members,
  mine: Members,
  { together = [], within = "" }: { together?: string[]; within?: string } = {},
): [merged: Members, Clash[]] {
  const clashes: Clash[] = [];
  const differ = (one: Members, other: Members) => together.some((key) => !isSame(one[key], other[key]));
  const haveBothChanged = differ(before, theirs) && differ(before, mine);
  const merged = Object.entries(mine).map(([key, wanted]) => {
    const [old, stored, field] = [before[key], theirs[key], within + key];
    if (!(key in theirs) || isSame(stored, wanted)) return [key, wanted];
    if (haveBothChanged && together.includes(key)) {
      clashes.push({ field, before: old, theirs: stored, mine: wanted });
      return [key, wanted];
    }
    if (isSame(old, wanted)) return [key, stored];
    if (isSame(old, stored)) return [key, wanted];
    if (isRecord(stored) && isRecord(wanted)) {
      const [part, inner] = merge(isRecord(old) ? old : {}, stored, wanted, { within: `${field}.` });
      clashes.push(...inner);
      return [key, part];
    }
    if ([old, stored, wanted].every(Array.isArray))
      return [key, mergeChoices(old as unknown[], stored as unknown[], wanted as unknown[])];
    clashes.push({ field, before: old, theirs: stored, mine: wanted });
    return [key, wanted];
  });
  return [Object.fromEntries(merged), clashes];
}

export interface Line {
  kind: "same" | "old" | "new";
  text: string;
}

// Comparing takes the product of both lengths.
const maxLines = 600;

// The lines that a replacement takes away and adds, in the order in which people read them.
export function difference(before: string, after: string): Line[] {
  const old = before.split("\n");
  const now = after.split("\n");
  if (old.length > maxLines || now.length > maxLines)
    return [...old.map((text): Line => ({ kind: "old", text })), ...now.map((text): Line => ({ kind: "new", text }))];

  // How many lines the two have in common from here on.
  const common = Array.from({ length: old.length + 1 }, () => new Uint16Array(now.length + 1));
  for (let i = old.length - 1; i >= 0; i--)
    for (let j = now.length - 1; j >= 0; j--)
      common[i]![j] = old[i] === now[j] ? common[i + 1]![j + 1]! + 1 : Math.max(common[i + 1]![j]!, common[i]![j + 1]!);

  const lines: Line[] = [];
  for (let i = 0, j = 0; i < old.length || j < now.length;) {
    if (i < old.length && j < now.length && old[i] === now[j]) {
      lines.push({ kind: "same", text: old[i]! });
      i++;
      j++;
    } else if (j === now.length || (i < old.length && common[i + 1]![j]! >= common[i]![j + 1]!)) {
      lines.push({ kind: "old", text: old[i++]! });
    } else {
      lines.push({ kind: "new", text: now[j++]! });
    }
  }
  return lines;
}

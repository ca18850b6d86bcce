// The key under which code and expressions find what people have labelled so: "How many days?" becomes "how_many_days". A
// label in another alphabet says nothing here, so its key is the `otherwise`.
export function keyFor(label: string, taken: Set<string>, otherwise: string): string {
  const letters = label
    .replaceAll("ß", "ss")
    .normalize("NFKD")
    .replace(/\p{M}/gu, "")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "_")
    .replace(/^_|_$/g, "")
    .slice(0, 40);
  const stem = !letters ? otherwise : /^\d/.test(letters) ? `${otherwise}_${letters}` : letters;
  let key = stem;
  // Every object has a member "constructor".
  for (let number = 2; taken.has(key) || key in {}; ++number) key = `${stem}_${number}`;
  return key;
}

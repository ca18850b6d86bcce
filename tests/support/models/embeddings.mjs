const size = 256;

// Texts that share words have similar vectors, so that a search by them can be tested. Chinese characters count in
// pairs, as there are no blanks between its words.
export function embed(text) {
  const vector = new Array(size).fill(0);
  const lower = text.toLowerCase();
  const words = lower.match(/[^\P{L}\p{Script=Han}]+|\d+/gu) ?? [];
  const runs = lower.match(/\p{Script=Han}+/gu) ?? [];
  const pairs = runs.flatMap((run) => [...run].map((_, at, all) => all.slice(at, at + 2).join("")));
  for (const word of [...words, ...pairs]) {
    let hash = 5381;
    for (const letter of word) hash = (hash * 33 + letter.codePointAt(0)) % 4294967291;
    vector[hash % size] += 1;
  }
  return vector;
}

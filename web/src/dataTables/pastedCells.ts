// What was copied, row by row. A text of several lines is one cell, unless a spreadsheet has copied them: tabs stand between
// its cells, and quotes around those with lines of their own.
export function pastedCells(data: DataTransfer | null): string[][] {
  const text = (data?.getData("text/plain") ?? "").replace(/\r?\n$/, "");
  if (!data?.getData("text/html").includes("<table")) return [[text]];
  const rows: string[][] = [];
  const cells = `\n${text}`.matchAll(/(\t|\r?\n)(?:"((?:[^"]|"")*)"(?=\t|\r?\n|$)|([^\t\r\n]*))/g);
  for (const [, separator, quoted, plain] of cells) {
    if (separator !== "\t") rows.push([]);
    rows.at(-1)!.push(quoted?.replaceAll('""', '"') ?? plain);
  }
  return rows;
}

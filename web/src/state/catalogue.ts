export type Catalogue = Record<string, string>;

// Lines "key = text". A heading "[section]" makes the keys below it "section.key".
export function parseCatalogue(text: string): Catalogue {
  const catalogue: Catalogue = {};
  let section = "";
  for (const raw of text.split("\n")) {
    const line = raw.trim();
    if (line === "" || line.startsWith(";") || line.startsWith("#")) continue;
    if (line.startsWith("[")) {
      section = line.slice(1, -1) + ".";
      continue;
    }
    const equals = line.indexOf("=");
    catalogue[section + line.slice(0, equals).trim()] = line.slice(equals + 1).trim();
  }
  return catalogue;
}

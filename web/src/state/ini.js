// Plain JavaScript, so that Node runs it too (scripts/check-texts.mjs). The server reads the same files with
// src/config/ini.h.

/**
 * The lines "key = text" of a catalogue. A heading "[section]" makes the keys below it "section.key", and one pair of
 * double quotes around a text is removed. A line that is no entry, heading or comment comes with an empty key.
 * @param {string} file
 */
export function readIni(file) {
  let section = "";
  return file.split("\n").flatMap((raw, index) => {
    const line = raw.trim();
    if (line === "" || /^[;#]/.test(line)) return [];
    const heading = /^\[(\w+)\]$/.exec(line);
    if (heading) {
      section = `${heading[1]}.`;
      return [];
    }
    const [, key, text = ""] = /^(\w+)\s*=\s*(\S.*)$/.exec(line) ?? [];
    return [{ key: key ? section + key : "", text: text.replace(/^"(.*)"$/, "$1"), lineNumber: index + 1 }];
  });
}

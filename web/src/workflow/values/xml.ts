// How values enter XML: see src/engine/parameters/xml_values.cpp.

const cdataEnd = "]]>";
const markup = [
  ["<![CDATA[", cdataEnd],
  ["<!--", "-->"],
  ["<", ">"],
];

// What ends the tag, comment or CDATA section in which a value behind `written` stands; "" when it stands in none.
function openMarkup(written: string): string {
  let end = "";
  for (let at = written.indexOf("<"); at >= 0; at = written.indexOf(end || "<", at)) {
    const begun = end ? undefined : markup.find(([beginning]) => written.startsWith(beginning, at))!;
    at += (begun?.[0] ?? end).length;
    end = begun?.[1] ?? "";
  }
  return end;
}

// Comments and CDATA sections, with what ends them.
const verbatim = /<!--[^]*?(-->|$)|<!\[CDATA\[[^]*?(\]\]>|$)/g;
const tag = /<(\/?)([\p{L}_][\p{L}\d_:.-]*)(?:\s+[\p{L}_][\p{L}\d_:.-]*\s*=\s*(?:"[^"<]*"|'[^'<]*'))*\s*(\/?)>/gu;
const bareAmpersand = /&(?!#\d+;|#x[\da-fA-F]+;|(amp|lt|gt|quot|apos);)/;

// Whether it is well-formed within an element, and has elements or CDATA sections of its own.
function holdsMarkup(value: string): boolean {
  let holds = false;
  const written = value.replace(verbatim, (_, ofComment, ofCdata) => {
    holds ||= Boolean(ofCdata);
    return ofComment || ofCdata ? "" : "<";
  });
  const open: string[] = [];
  const text = written.replace(tag, (_, end, name, empty) => {
    holds = true;
    if (end) return open.pop() === name ? "" : "<";
    if (!empty) open.push(name);
    return "";
  });
  return holds && open.length === 0 && !text.includes("<") && !bareAmpersand.test(written);
}

// As an earlier step has written it.
const hasEntities = (value: string) => value.includes("&") && !/[<>"']/.test(value) && !bareAmpersand.test(value);

const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&apos;" };

// `before` is the author's text in front of the value.
export function writeXml(value: string, before: string): string {
  const end = openMarkup(before);
  const fitting = value.replace(/[\0-\x08\v\f\x0e-\x1f]/g, "");
  if (end === cdataEnd) return fitting.replaceAll(cdataEnd, "]]]]><![CDATA[>");
  if (!before || (!end && holdsMarkup(value))) return value;
  if (hasEntities(fitting)) return fitting;
  return fitting.replace(/[&<>"']/g, (sign) => entities[sign]);
}

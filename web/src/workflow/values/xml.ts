// How values enter XML: see src/engine/parameters/xml_values.cpp.

const verbatim = /<!--[^]*?-->|<!\[CDATA\[[^]*?\]\]>/g;
const markup = /<(?!!--|!\[CDATA\[)[^>]*>/g;
const tag = /<(\/?)([\p{L}_][\p{L}\d_:.-]*)(?:\s+[\p{L}_][\p{L}\d_:.-]*\s*=\s*(?:"[^"<]*"|'[^'<]*'))*\s*(\/?)>/gu;
const bareAmpersand = /&(?!#\d+;|#x[\da-fA-F]+;|(amp|lt|gt|quot|apos);)/;

// Whether it is well-formed within an element, and has elements or CDATA sections of its own.
function holdsMarkup(value: string): boolean {
  const written = value.replace(verbatim, "");
  const open: string[] = [];
  const text = written.replace(tag, (_, end, name, empty) => {
    if (end) return open.pop() === name ? "" : "<";
    if (!empty) open.push(name);
    return "";
  });
  return (
    (text !== written || /<!\[CDATA\[[^]*?\]\]>/.test(value)) &&
    open.length === 0 &&
    !text.includes("<") &&
    !bareAmpersand.test(written)
  );
}

// As an earlier step has written it.
const hasEntities = (value: string) => value.includes("&") && !/[<>"']/.test(value) && !bareAmpersand.test(value);

const entities: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&apos;" };

// `before` is the author's text in front of the value.
export function writeXml(value: string, before: string): string {
  const open = before.replace(verbatim, "").replace(markup, "");
  const fitting = value.replace(/[\0-\x08\v\f\x0e-\x1f]/g, "");
  if (open.includes("<![CDATA[")) return fitting.replaceAll("]]>", "]]]]><![CDATA[>");
  if (!before || (!open.includes("<") && holdsMarkup(value))) return value;
  if (hasEntities(fitting)) return fitting;
  return fitting.replace(/[&<>"']/g, (sign) => entities[sign]);
}

import createDOMPurify from "dompurify";
import MarkdownIt from "markdown-it";
import { downloadAddress } from "../api/workspace/files";
import { breakable } from "../layout/longWords";
import { session } from "../session/session";
import { t } from "../state/language";
import { colourCode, escapeHtml } from "./highlight";

// What a model writes is a stranger's text: it becomes no markup of its own, and loads nothing from elsewhere.
const markdown = new MarkdownIt({ html: false, linkify: true });
// "report.md" is a file, and no address in Moldova.
markdown.linkify.set({ fuzzyLink: false });
// Each address is read up to the next blank. Where there is none for so long, that would be done again and again.
const maxAddress = 4000;
const findAddress = markdown.linkify.testSchemaAt.bind(markdown.linkify);
markdown.linkify.testSchemaAt = (text: string, schema: string, start: number) => {
  const near = text.slice(start, start + maxAddress);
  return near.length < maxAddress || /\s/.test(near) ? findAddress(text, schema, start) : 0;
};

type Token = ReturnType<typeof markdown.parse>[number];

const maxFileLink = 500;
const fileLink = /^\[([^[\]\n]+)\]\(((?:[^()<>"\n]|\([^()<>"\n]*\))+\.\w+)\)/;
// Colours take far longer than the text.
const maxColoured = 10_000;

markdown.renderer.rules.fence = markdown.renderer.rules.code_block = (tokens, at) => {
  const { content, info } = tokens[at]!;
  const language = info.trim().split(/\s+/)[0] ?? "";
  const text = content.replace(/\n$/, "");
  const code = text.length > maxColoured ? escapeHtml(text) : colourCode(text, language);
  const bar = `<span>${escapeHtml(language)}</span><button type="button">${escapeHtml(t("agent.copy"))}</button>`;
  return `<div class="code"><div class="code-bar">${bar}</div><pre><code>${code}</code></pre></div>`;
};

markdown.renderer.rules.text = (tokens, at) => breakable(tokens[at]!.content).map(escapeHtml).join("<wbr>");

// Pictures of the project show below the text if a browser can draw them, and can be downloaded here. One from elsewhere
// would tell its server who reads this.
markdown.renderer.rules.image = (tokens, at, _options, env: Context) => {
  const { content, attrGet } = tokens[at]!;
  const source = attrGet.call(tokens[at], "src") ?? "";
  const words = escapeHtml(content || source);
  const path = env.isAnswer ? pathIn(source) : "";
  const address = path ? downloadAddress(path, session.project) : source;
  return path || /^https?:/.test(source) ? `<a href="${escapeHtml(address)}">${words}</a>` : words;
};

// In an answer, lines end where the model has ended them, as in a letter. Those of skills are only wrapped.
markdown.renderer.rules.softbreak = (_tokens, _at, _options, env: Context) => (env.isAnswer ? "<br>\n" : "\n");

// The path that a link to a file of the project names; "" for one to anything else. Some models write "sandbox:" before
// the paths of all files that they have made.
function pathIn(link: string): string {
  const path = link.replace(/^(file:\/\/|sandbox:)/, "").replace(/^\.\//, "");
  if (/^([a-z][a-z\d+.-]*:|\/\/|#)/i.test(path)) return "";
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

const mayLink = markdown.validateLink;
markdown.validateLink = (link) => link.startsWith("file:///") || mayLink(link);

// Links to files that an agent has made download them.
markdown.renderer.rules.link_open = (tokens, at, options, env: Context, self) => {
  const path = env.isAnswer ? pathIn(tokens[at]!.attrGet("href") ?? "") : "";
  if (path) tokens[at]!.attrSet("href", downloadAddress(path, session.project));
  return self.renderToken(tokens, at, options);
};

// Markdown takes "[Report](my report (1).pdf)" for no link.
markdown.inline.ruler.before("link", "file_link", (state, silent) => {
  if (!(state.env as Context).isAnswer || state.src[state.pos] !== "[") return false;
  const near = state.src.slice(state.pos, state.pos + maxFileLink);
  const [whole, words, path] = fileLink.exec(near) ?? [];
  if (!whole || !words || !path?.trim().includes(" ")) return false;
  if (!silent) {
    state.pending = state.pending.replace(/!$/, ""); // of a picture
    state.push("link_open", "a", 1).attrs = [["href", path.trim()]];
    state.push("text", "", 0).content = words;
    state.push("link_close", "a", -1);
  }
  state.pos += whole.length;
  return true;
});

// Models break lines in cells of tables so, where Markdown has no way of its own.
markdown.inline.ruler.before("autolink", "line_break", (state, silent) => {
  const tag = /^<br\s*\/?>/i.exec(state.src.slice(state.pos, state.pos + 8))?.[0];
  if (!tag) return false;
  if (!silent) state.push("hardbreak", "br", 0);
  state.pos += tag.length;
  return true;
});

// What would take too long to read or to draw is shown as it was written: a table of very many cells, or a paragraph
// that goes on for a whole book.
const maxTokens = 30_000;
const maxParagraph = 50_000;
markdown.core.ruler.before("inline", "written", (state) => {
  if (state.tokens.length > maxTokens) {
    const whole = new state.Token("code_block", "", 0);
    whole.content = state.src;
    state.tokens = [whole];
  }
  for (const token of state.tokens)
    if (token.type === "inline" && token.content.length > maxParagraph) token.type = "text";
});

// "- [x] done"
markdown.core.ruler.after("inline", "task_list", ({ tokens }) => {
  for (const [at, { type, children }] of tokens.entries()) {
    const item = tokens[at - 2];
    const first = children?.[0];
    if (type !== "inline" || item?.type !== "list_item_open" || first?.type !== "text") continue;
    const [mark, state] = /^\[([ xX])\] /.exec(first.content) ?? [];
    if (!mark) continue;
    first.content = (state === " " ? "☐ " : "☑ ") + first.content.slice(mark.length);
    item.attrSet("class", "task");
  }
});

const purify = createDOMPurify(window);
purify.addHook("afterSanitizeAttributes", (node) => {
  if (node.tagName !== "A") return;
  node.setAttribute("target", "_blank");
  node.setAttribute("rel", "noopener noreferrer");
});

const allowed = {
  ALLOWED_TAGS:
    "p br wbr hr h1 h2 h3 h4 h5 h6 strong em s a ul ol li blockquote code pre table thead tbody tr th td div span button".split(
      " ",
    ),
  ALLOWED_ATTR: ["href", "class", "start", "type", "style"],
  ALLOWED_URI_REGEXP: /^(https?:|mailto:|#|v1\/file\/download\?)/i,
};

export interface Context {
  isAnswer?: boolean; // of an agent, to somebody of this project
  references?: Record<string, unknown>; // addresses that a text defines in one place and uses in others
}

export const renderMarkdown = (text: string, context: Context = {}): string =>
  purify.sanitize(markdown.render(text, context), allowed);

// An answer for other programs and for screen readers: without the bars above pieces of code.
export function readAnswer(text: string): HTMLElement {
  const { body } = new DOMParser().parseFromString(renderMarkdown(text, { isAnswer: true }), "text/html");
  for (const bar of body.querySelectorAll(".code-bar")) bar.remove();
  return body;
}

const maxItems = 40;

// The lines at which a block begins, and every so many items of a long list. Each part of that is a list, which has to
// count on from the one before.
function startsOf(tokens: Token[]): number[] {
  const starts: number[] = [];
  let items = 0;
  let first = 0;
  for (const { type, level, nesting, map, info } of tokens) {
    if (!map || nesting < 0) continue;
    if (level === 0) {
      starts.push(map[0]);
      items = 0;
    } else if (level === 1 && type === "list_item_open") {
      if (items === 0) first = Number(info);
      if (items > 0 && items % maxItems === 0 && Number(info) === first + (info ? items : 0)) starts.push(map[0]);
      ++items;
    }
  }
  return starts;
}

// Cuts a text into paragraphs, lists, tables and the like. Only the last of them can still change when the text goes on.
export function blocksOf(text: string, shared: Context): string[] {
  const tokens: Token[] = [];
  markdown.block.parse(text, markdown, shared, tokens);
  const starts = startsOf(tokens);
  if (starts.length === 0) return [text];
  starts[0] = 0;
  const lines = text.split("\n");
  return starts.map(
    (start, at) => lines.slice(start, starts[at + 1]).join("\n") + (at + 1 < starts.length ? "\n" : ""),
  );
}

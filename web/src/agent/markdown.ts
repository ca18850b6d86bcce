import createDOMPurify from "dompurify";
import MarkdownIt from "markdown-it";
import { t } from "../state/language";
import { colourCode, escapeHtml } from "./highlight";

// What a model writes is a stranger's text: it becomes no markup of its own, and loads nothing from elsewhere.
const markdown = new MarkdownIt({ html: false, linkify: true });

markdown.renderer.rules.fence = markdown.renderer.rules.code_block = (tokens, at) => {
  const { content, info } = tokens[at]!;
  const language = info.trim().split(/\s+/)[0] ?? "";
  const code = colourCode(content.replace(/\n$/, ""), language);
  const bar = `<span>${escapeHtml(language)}</span><button type="button">${escapeHtml(t("agent.copy"))}</button>`;
  return `<div class="code"><div class="code-bar">${bar}</div><pre><code>${code}</code></pre></div>`;
};

// Pictures of the project show below the text; one from elsewhere would tell its server who reads this.
markdown.renderer.rules.image = (tokens, at) => {
  const { content, attrGet } = tokens[at]!;
  const source = attrGet.call(tokens[at], "src") ?? "";
  const words = escapeHtml(content || source);
  return /^https?:/.test(source) ? `<a href="${escapeHtml(source)}">${words}</a>` : words;
};

const purify = createDOMPurify(window);
purify.addHook("afterSanitizeAttributes", (node) => {
  if (node.tagName !== "A") return;
  node.setAttribute("target", "_blank");
  node.setAttribute("rel", "noopener noreferrer");
});

const allowed = {
  ALLOWED_TAGS:
    "p br hr h1 h2 h3 h4 h5 h6 strong em s a ul ol li blockquote code pre table thead tbody tr th td div span button".split(
      " ",
    ),
  ALLOWED_ATTR: ["href", "class", "start", "type", "style"],
  ALLOWED_URI_REGEXP: /^(https?:|mailto:|#)/i,
};

export const renderMarkdown = (text: string): string => purify.sanitize(markdown.render(text), allowed);

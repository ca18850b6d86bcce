import { onBeforeUnmount, shallowRef, watch } from "vue";
import { t } from "../state/language";
import { arrivals } from "./highlight";
import { blocksOf, renderMarkdown, type Context } from "./markdown";

export interface Block {
  source: string;
  html: string;
}

// Drawing takes the browser about as long as this.
const pause = 100;
// So long may one part of the work take. The page answers between the parts.
const slice = 20;

// A text as HTML, block by block. While it grows, only its last block is made anew, and that not for every word.
export function useBlocks(text: () => string, isAnswer: boolean) {
  const blocks = shallowRef<Block[]>([]);
  let shared: Context = { isAnswer };
  let settled = ""; // the text of all blocks but the last
  let timer = 0;

  function render() {
    timer = 0;
    const began = performance.now();
    const whole = text().replace(/\r\n?/g, "\n");
    let done = blocks.value.slice(0, -1);
    if (!whole.startsWith(settled)) {
      done = [];
      settled = "";
      shared = { isAnswer };
    }
    const known = Object.keys(shared.references ?? {}).length;
    const pieces = blocksOf(whole.slice(settled.length), shared);
    // Addresses may follow the texts that use them.
    if (Object.keys(shared.references ?? {}).length > known)
      done = done.map((block) => (block.source.includes("[") ? blockOf(block.source) : block));
    for (const [at, source] of pieces.entries()) {
      const isLast = at === pieces.length - 1;
      done.push(blockOf(source));
      if (isLast) break;
      settled += source;
      if (performance.now() - began < slice) continue;
      // The next part begins behind this block.
      done.push({ source: "", html: "" });
      timer = window.setTimeout(render);
      break;
    }
    blocks.value = done;
  }

  const blockOf = (source: string): Block => ({ source, html: renderMarkdown(source, shared) });

  watch(text, () => {
    if (!timer) timer = window.setTimeout(render, pause);
  });
  // Another language can be coloured now, or the reader has chosen another one for the page.
  watch([arrivals, () => t("agent.copy")], () => {
    blocks.value = blocks.value.map((block) => (/```|~~~/.test(block.source) ? blockOf(block.source) : block));
  });
  onBeforeUnmount(() => clearTimeout(timer));
  render();
  return blocks;
}

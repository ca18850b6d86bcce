import type { Router } from "vue-router";
import { t } from "../state/language";

// A piece of a text: words alone, or with the address of a page elsewhere (`href`) or of this editor (`to`).
export interface Piece {
  words: string;
  href?: string;
  to?: string;
}

// Only what may stand in an address, so it ends before blanks and before the punctuation of other scripts. That of its
// sentence doesn't belong to it either.
const address = /(?:https?:\/\/|\/#\/)[\w\-.~:/?#[\]@!$&'()*+,;=%]*[\w\-~/#@$&*+=%]/g;

function linkTo(found: string, router: Router): Piece | null {
  // The server writes its own name into its notices, but people may reach it by another one.
  const place = found.indexOf("/#/");
  const page = place < 0 ? null : router.resolve(found.slice(place + 2));
  if (page && page.name !== "unknown") return { words: t(page.meta.title ?? found), to: page.fullPath };
  return found.startsWith("http") ? { words: found, href: found } : null;
}

// Finds the addresses in a text that anybody may have written. All else stays text.
export function findAddresses(text: string, router: Router): Piece[] {
  const pieces: Piece[] = [];
  let end = 0;
  for (const { 0: found, index } of text.matchAll(address)) {
    const link = linkTo(found, router);
    if (!link) continue;
    if (index > end) pieces.push({ words: text.slice(end, index) });
    pieces.push(link);
    end = index + found.length;
  }
  if (end < text.length) pieces.push({ words: text.slice(end) });
  return pieces;
}

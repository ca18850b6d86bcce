import { composed } from "../state/composed";

// How the server pages its lists.
export interface Query {
  keyword: string;
  limit: number;
  offset: number;
}

export interface Page<Item> {
  total: number;
  list: Item[] | null;
}

export const idsOf = <Id>({ list }: Page<{ id: Id }>): Id[] => (list ?? []).map(({ id }) => id);

// The server gives at most 100 entries at once.
export async function fetchAll<Item>(load: (query: Query) => Promise<Page<Item>>): Promise<Item[]> {
  const all: Item[] = [];
  for (;;) {
    const { list, total } = await load({ keyword: "", limit: 100, offset: all.length });
    all.push(...(list ?? []));
    if (!list?.length || all.length >= total) return all;
  }
}

// Neither the case of letters nor the way in which their accents are written tells texts apart.
export const forSearch = (text: string): string => composed(text).toLocaleLowerCase();

// For lists that the server gives whole: search and paging happen here.
export function pageOf<Item>(all: Item[], { keyword, limit, offset }: Query, text: (item: Item) => string): Page<Item> {
  const word = forSearch(keyword);
  const found = all.filter((item) => forSearch(text(item)).includes(word));
  return { total: found.length, list: found.slice(offset, offset + limit) };
}

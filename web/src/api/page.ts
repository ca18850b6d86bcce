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

// For lists that the server gives whole: search and paging happen here.
export function pageOf<Item>(all: Item[], { keyword, limit, offset }: Query, text: (item: Item) => string): Page<Item> {
  const word = keyword.toLocaleLowerCase();
  const found = all.filter((item) => text(item).toLocaleLowerCase().includes(word));
  return { total: found.length, list: found.slice(offset, offset + limit) };
}

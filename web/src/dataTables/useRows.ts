import { reactive } from "vue";
import { ApiError } from "../api/call";
import { explain } from "../api/explain";
import type { Page } from "../api/page";
import { isOutdated } from "../api/versions";
import {
  addRow,
  changeCell,
  deleteRows,
  fetchRow,
  listRows,
  type Cell,
  type Column,
  type Condition,
  type Row,
} from "../api/workspace/dataTables";
import { asked } from "../forms/confirm";
import { useList } from "../lists/useList";
import { t } from "../state/language";
import { beginningOf, readCell } from "./cells";
import { conditionsToSend } from "./filters";

const rowsOnPage = 50;

// A value that the server or its column has refused: it stays in its cell, with the reason, until it is mended.
export interface Refusal {
  typed: string;
  reason: string;
}

// A page of rows. Where their texts are too long for so many, the same page of fewer rows.
async function loadPage(
  uid: string,
  conditions: Condition[],
  { limit, offset }: { limit: number; offset: number },
): Promise<Page<Row> & { size: number }> {
  try {
    return { ...(await listRows(uid, conditions, { limit, offset })), size: limit };
  } catch (error) {
    const isTooLong = error instanceof ApiError && error.text?.key === "data_tables.too_long";
    if (!isTooLong || limit === 1) throw error;
    const fewer = Math.ceil(limit / 2);
    return loadPage(uid, conditions, { limit: fewer, offset: (offset / limit) * fewer });
  }
}

// The rows of a data table, one page at a time, and what people do to them.
export function useRows(uid: string, columns: () => Column[]) {
  const list = useList(
    (query, { where }) => loadPage(uid, conditionsToSend(columns(), where), query),
    ["where"],
    rowsOnPage,
  );
  const refusals = reactive(new Map<string, Refusal>());
  const keyOf = (id: number, column: string) => `${id} ${column}`;
  const refusalOf = (row: Row, column: string) => refusals.get(keyOf(row.id, column));

  const find = (id: number) => list.items.value.find((row) => row.id === id);
  const put = (id: number, cells: Record<string, Cell>) => {
    const row = find(id);
    if (row) list.change(row, { id, cells: { ...row.cells, ...cells } });
  };
  const now = () => new Date().toISOString();

  // One after the other, so that of two changes to a cell the later one stays.
  let saving: Promise<unknown> = Promise.resolve();

  // Somebody else may have changed the cell since it was read: then this asks, and without a "yes" the newer value stays.
  async function store(id: number, column: Column, cell: Cell, before: Cell): Promise<void> {
    const { name, type } = column;
    try {
      const { [name]: stored, updatedAt } = await changeCell(uid, id, name, cell, before);
      // Something else may have been typed there since.
      put(id, find(id)?.cells[name] === cell ? { [name]: stored, updatedAt } : { updatedAt });
    } catch (error) {
      if (!isOutdated(error)) throw error;
      const newer = (await fetchRow(uid, id))?.cells[name] ?? null;
      const [theirs, mine] = [newer, cell].map((value) => beginningOf(type, value));
      const change = !theirs ? "emptied" : !mine ? "clear" : "replace";
      const text = t(`data_tables.${change}_text`, { column: name, theirs, mine });
      if (newer === cell || !(await asked({ title: t("data_tables.replace_title"), text, action: t("form.replace") })))
        return put(id, { [name]: newer });
      await store(id, column, cell, newer);
    }
  }

  // The cell shows what was typed at once. Resolves to the reason when it was refused.
  async function write({ id, cells }: Row, column: Column, typed: string): Promise<string> {
    const { name, type } = column;
    const before = cells[name] ?? null;
    let cell = before;
    refusals.delete(keyOf(id, name));
    try {
      cell = readCell(type, typed, before);
      if (cell === before) return "";
      put(id, { [name]: cell });
      const saved = saving.then(() => store(id, column, cell, before));
      saving = saved.catch(() => {});
      await saved;
      return "";
    } catch (error) {
      if (find(id)?.cells[name] === cell) put(id, { [name]: before });
      const reason = explain(error);
      refusals.set(keyOf(id, name), { typed, reason });
      return reason;
    }
  }

  const forget = ({ id }: Row, column: string) => refusals.delete(keyOf(id, column));

  // At the top, where the newest rows are, also while a filter would hide it.
  async function add() {
    const id = await addRow(uid);
    if (list.page.value > 1) return list.turnTo(1);
    list.items.value = [{ id, cells: { createdAt: now(), updatedAt: now() } }, ...list.items.value];
    ++list.total.value;
  }

  // What is still being saved would else seem to be undone.
  async function refresh() {
    await saving;
    await list.refresh();
  }

  async function remove(ids: number[]) {
    await saving;
    await deleteRows(uid, ids);
    await refresh();
  }

  return { list, refusalOf, write, forget, add, remove, refresh };
}

export type Rows = ReturnType<typeof useRows>;

import { ElMessage } from "element-plus";
import { onScopeDispose, ref, watch, type Ref } from "vue";
import type { Column, Row } from "../api/workspace/dataTables";
import { announce } from "../forms/announce";
import { withoutCurrency } from "../state/entered";
import { t } from "../state/language";
import { isOn, showCell, switchKey, today, typedCell } from "./cells";
import { pastedCells } from "./pastedCells";
import { useCursor, type Step } from "./useCursor";
import type { Rows } from "./useRows";

interface Options {
  columns: Column[];
  rows: Rows;
  readOnly: boolean;
}

const steps: Record<string, Step> = {
  ArrowUp: { rows: -1 },
  ArrowDown: { rows: 1 },
  ArrowLeft: { columns: -1 },
  ArrowRight: { columns: 1 },
  PageUp: { rows: -10 },
  PageDown: { rows: 10 },
  Home: { columns: -Infinity },
  End: { columns: Infinity },
};

// The kind of data by which a copied time keeps its zone on the way to another cell.
const storedTime = "application/x-stored-time";

// What keys, pointer and clipboard do to the cells of a grid, as in a spreadsheet.
export function useEditing(options: Options, body: Ref<HTMLElement | null>, pick: (row: number) => void) {
  const { items } = options.rows.list;
  const cursor = useCursor(body, () => ({ rows: items.value.length, columns: options.columns.length }));
  const { at, typed } = cursor;

  // The cursor stays in its row, wherever that stands once the rows are read again.
  watch(
    items,
    (now, before) => {
      const row = now.findIndex(({ id }) => id === before[at.row]?.id);
      if (row >= 0) at.row = row;
    },
    { flush: "sync" },
  );

  const here = (): [Row, Column] => [items.value[at.row], options.columns[at.column]];

  // Without a text, the field begins with what the cell holds.
  function edit(text?: string) {
    const [row, { name, type }] = here();
    if (type === "boolean") return;
    const cell = row.cells[name];
    const begin = type === "datetime" && !cell && !options.readOnly ? today() : typedCell(type, cell);
    typed.value = text ?? options.rows.refusalOf(row, name)?.typed ?? begin;
  }

  // Somebody types into the field that waits over the cell.
  const begin = () => edit("");

  async function write(text: string) {
    const [row, column] = here();
    const reason = await options.rows.write(row, column, text);
    if (!reason) return;
    // Back to what was refused, unless somebody is typing elsewhere by now.
    const index = items.value.findIndex(({ id }) => id === row.id);
    if (typed.value === undefined && index >= 0) void cursor.goTo(index, options.columns.indexOf(column));
    else ElMessage.error(reason);
  }

  // To the right and below, as in a spreadsheet. What is refused stays marked, and the cursor goes to the first of it.
  async function writeAll(cells: string[][]) {
    const width = Math.max(...cells.map((row) => row.length));
    const columns = options.columns.slice(at.column, at.column + width);
    const rows = items.value.slice(at.row, at.row + cells.length);
    if (columns.length < width || rows.length < cells.length)
      return void ElMessage.error(t("data_tables.no_room", { rows: cells.length, columns: width }));
    const targets = rows.flatMap((row, line) =>
      cells[line].map((text, place) => ({ row, column: columns[place], text })),
    );
    const reasons = await Promise.all(targets.map(({ row, column, text }) => options.rows.write(row, column, text)));
    const refused = targets[reasons.findIndex(Boolean)];
    const index = items.value.findIndex(({ id }) => id === refused?.row.id);
    if (index >= 0 && typed.value === undefined) void cursor.goTo(index, options.columns.indexOf(refused.column));
  }

  function toggle() {
    const [row, { name }] = here();
    const on = !isOn(row.cells[name]);
    announce(t(switchKey(on)));
    void write(on ? "1" : "0");
  }

  function finish(text: string, { rows = 0, columns = 0 }: Step = {}) {
    const [row, { name, type }] = here();
    typed.value = undefined;
    const changed = text !== typedCell(type, row.cells[name]) || options.rows.refusalOf(row, name);
    if (changed && !options.readOnly) void write(text);
    if (rows) void cursor.move({ rows });
    else if (columns && !cursor.advance(columns)) void cursor.show();
  }

  function cancel() {
    options.rows.forget(here()[0], here()[1].name);
    typed.value = undefined;
    if (body.value?.contains(document.activeElement)) void cursor.show();
  }

  // Tab goes through the cells. After Escape it leaves the table, so nobody is caught in it.
  let leaving = false;

  // Whether the key means something here.
  function take({ key, shiftKey, altKey }: KeyboardEvent, command: boolean): boolean {
    const { type } = options.columns[at.column];
    const mayWrite = !options.readOnly;
    const far = (by?: number) => by && by * (command ? Infinity : 1);
    if (key === "Tab") return !leaving && cursor.advance(shiftKey ? -1 : 1);
    leaving = key === "Escape";
    if (leaving) cancel();
    else if (command && key === "Home") void cursor.goTo(0, 0);
    else if (command && key === "End") void cursor.goTo(Infinity, Infinity);
    else if (key in steps) void cursor.move({ rows: far(steps[key].rows), columns: far(steps[key].columns) });
    else if (key === " " && shiftKey && mayWrite) pick(at.row);
    else if (type === "boolean" && mayWrite && [" ", "Enter"].includes(key)) toggle();
    else if (key === "Enter" || key === "F2") edit();
    else if (["Delete", "Backspace"].includes(key) && mayWrite) void write("");
    else {
      // The letter itself goes into the field, which has the focus by then. A date is changed part by part.
      if (key.length === 1 && !command && !altKey && mayWrite) edit(type === "datetime" ? undefined : "");
      return false;
    }
    return true;
  }

  function press(event: KeyboardEvent) {
    if (typed.value !== undefined || !cellOf(event)) return;
    if (take(event, event.ctrlKey || event.metaKey)) event.preventDefault();
  }

  const cellOf = ({ target }: Event) => (target as Element).closest<HTMLTableCellElement>("td:not(.fixed)");

  function enter(event: FocusEvent) {
    const cell = cellOf(event);
    if (!cell || typed.value !== undefined) return;
    leaving = false;
    at.row = (cell.parentElement as HTMLTableRowElement).sectionRowIndex;
    at.column = cell.cellIndex - 1;
    // The field over a text has the focus in the cell's place.
    if (cell === event.target) void cursor.show();
  }

  // A second click on a cell edits it, also by finger. A switch turns at the first.
  let again = false;
  const touch = (event: PointerEvent) => void (again = cellOf(event)?.contains(document.activeElement) ?? false);

  function click(event: MouseEvent) {
    if (!cellOf(event) || typed.value !== undefined) return;
    if (!(event.target as Element).closest(".switch")) return void (again && edit());
    if (!options.readOnly) toggle();
  }

  const holdsFocus = () => body.value?.contains(document.activeElement) && typed.value === undefined;

  function copy(event: ClipboardEvent) {
    if (!holdsFocus() || getSelection()?.isCollapsed === false) return;
    const [row, { name, type }] = here();
    // Neither spreadsheets nor cells read a date in words.
    const text =
      type === "datetime" ? typedCell(type, row.cells[name]).replace("T", " ") : showCell(type, row.cells[name]);
    event.clipboardData?.setData("text/plain", text);
    if (type === "datetime") event.clipboardData?.setData(storedTime, row.cells[name] ?? "");
    event.preventDefault();
  }

  function paste(event: ClipboardEvent) {
    if (!holdsFocus() || options.readOnly) return;
    const time = here()[1].type === "datetime" && event.clipboardData?.getData(storedTime);
    const cells = time ? [[time]] : pastedCells(event.clipboardData);
    for (const [place] of cells[0]?.entries() ?? []) {
      if (options.columns[at.column + place]?.type !== "number") continue;
      const numbers = withoutCurrency(cells.map((row) => row[place] ?? ""));
      for (const [line, row] of cells.entries()) if (place < row.length) row[place] = numbers[line];
    }
    if (cells.length === 1 && cells[0].length === 1) void write(cells[0][0]);
    else void writeAll(cells);
    event.preventDefault();
  }

  // What pointed last; "" once a key was pressed since. After a finger it stays: a field that waited for keys would bring up
  // the screen's keyboard at the first touch.
  const pointer = ref(matchMedia("(pointer: coarse)").matches ? "touch" : "");

  const listening = new AbortController();
  const early = { capture: true, signal: listening.signal };
  document.addEventListener("pointerdown", ({ pointerType }) => (pointer.value = pointerType), early);
  document.addEventListener("keydown", () => pointer.value === "touch" || (pointer.value = ""), early);
  document.addEventListener("copy", copy, { signal: listening.signal });
  document.addEventListener("paste", paste, { signal: listening.signal });
  onScopeDispose(() => listening.abort());

  return { at, typed, pointer, goTo: cursor.goTo, begin, finish, cancel, press, enter, touch, click };
}

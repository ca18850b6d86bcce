import { nextTick, reactive, ref, watch, type Ref } from "vue";

export interface Step {
  rows?: number;
  columns?: number;
}

// The cell of a table in which the keyboard is, and what is typed there. The browser's focus moves with it.
export function useCursor(body: Ref<HTMLElement | null>, size: () => { rows: number; columns: number }) {
  const at = reactive({ row: 0, column: 0 });
  const typed = ref<string>();

  // Only the latest step takes the focus: a refusal may lead back while one is under way.
  let step = 0;
  async function show() {
    const mine = ++step;
    await nextTick();
    if (mine === step) body.value?.querySelector<HTMLElement>("[tabindex='0']")?.focus();
  }

  const within = (place: number, count: number) => Math.max(0, Math.min(place, count - 1));

  // The next page may have fewer rows, and a column may have gone.
  watch(size, ({ rows, columns }) => {
    at.row = within(at.row, rows);
    at.column = within(at.column, columns);
  });

  function goTo(row: number, column: number) {
    const { rows, columns } = size();
    typed.value = undefined;
    at.row = within(row, rows);
    at.column = within(column, columns);
    return show();
  }

  const move = ({ rows = 0, columns = 0 }: Step) => goTo(at.row + rows, at.column + columns);

  // To the next cell as one reads, so from the end of a row to the beginning of the next. False behind the last one.
  function advance(by: number): boolean {
    const { rows, columns } = size();
    const place = at.row * columns + at.column + by;
    if (place < 0 || place >= rows * columns) return false;
    void goTo(Math.floor(place / columns), place % columns);
    return true;
  }

  return { at, typed, show, goTo, move, advance };
}

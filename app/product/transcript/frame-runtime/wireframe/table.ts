/*
 * Holds a table's rows, query, sorting and page, and works out what to show in a chain: filtered,
 * then sorted, then cut to one page. The results are computed on reading, and the given rows keep
 * their order because sorting makes a copy.
 */
import { component, emit, wholeNumber } from "./component.ts";

type Row = Record<string, unknown>;
type Options = { sortKey?: unknown; sortDirection?: unknown; pageSize?: unknown };

const textOf = (value: unknown): string => String(value ?? "");

export function twTable(rows?: unknown, options?: Options | null) {
  return component({
    rows: (Array.isArray(rows) ? rows : []) as Row[],
    query: "",
    sortKey: (options?.sortKey ?? null) as string | null,
    sortDirection: options?.sortDirection === "desc" ? "desc" : "asc",
    pageSize: wholeNumber(options?.pageSize, 10),
    page: 1,
    init(): void {
      // A field may be bound to the query itself.
      (this as unknown as { $watch(name: string, changed: () => void): void }).$watch("query", () => {
        this.page = 1;
      });
    },
    get filteredRows(): Row[] {
      const wanted = textOf(this.query).trim().toLowerCase();
      if (!wanted) return this.rows;
      // A row that is null has no values and so matches no query.
      return this.rows.filter((row) =>
        Object.values(row ?? {}).some((value) => textOf(value).toLowerCase().includes(wanted)),
      );
    },
    get sortedRows(): Row[] {
      const key = this.sortKey;
      if (key === null) return this.filteredRows;
      const sign = this.sortDirection === "desc" ? -1 : 1;
      // Numeric order puts item 2 before item 10.
      const order = new Intl.Collator(undefined, { numeric: true });
      return this.filteredRows.toSorted((a, b) => sign * order.compare(textOf(a?.[key]), textOf(b?.[key])));
    },
    get pageCount(): number {
      // With no rows there is still one page, so page 1 stays valid.
      return Math.max(1, Math.ceil(this.sortedRows.length / this.pageSize));
    },
    get visibleRows(): Row[] {
      // The stored page may lie past the end once fewer rows match. With 25 rows by 10 there are 3
      // pages, so page 5 is read as 3 and starts at row index 20.
      const start = (Math.min(this.page, this.pageCount) - 1) * this.pageSize;
      return this.sortedRows.slice(start, start + this.pageSize);
    },
    get isEmpty(): boolean {
      return this.filteredRows.length === 0;
    },
    setQuery(value: unknown): void {
      this.query = textOf(value);
    },
    sortBy(key: string): void {
      // Compares with the old key, so it must come before the key is replaced.
      this.sortDirection = key === this.sortKey && this.sortDirection === "asc" ? "desc" : "asc";
      this.sortKey = key;
      emit(this.$root, "tw:table-sort", { key, direction: this.sortDirection });
    },
    nextPage(): void {
      this.page = Math.min(this.pageCount, this.page + 1);
    },
    previousPage(): void {
      this.page = Math.max(1, Math.min(this.page, this.pageCount) - 1);
    },
  });
}

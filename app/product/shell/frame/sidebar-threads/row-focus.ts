import { computed, nextTick, type Ref, ref, watch } from "vue";

const steps: Record<string, (index: number, last: number) => number> = {
  ArrowUp: (index) => Math.max(0, index - 1),
  ArrowDown: (index, last) => Math.min(last, index + 1),
  Home: () => 0,
  End: (_index, last) => last,
};

type RowFocusOptions = {
  list: Readonly<Ref<HTMLElement | null>>;
  /** The ids of the rows as they stand there; each row carries its own as `data-thread-id`. */
  ids: Readonly<Ref<readonly string[]>>;
  isCurrent: (id: string) => boolean;
};

/** Makes one stop of a list for the Tab key, from which arrows lead on. A row that leaves passes the focus on. */
export function useRowFocus({ list, ids, isCurrent }: RowFocusOptions) {
  const visited = ref("");
  const links = () => [...(list.value?.querySelectorAll<HTMLElement>("[data-thread-id] > a") ?? [])];

  watch(ids, async () => {
    const row = document.activeElement?.closest<HTMLElement>("[data-thread-id]");
    if (!row || !list.value?.contains(row)) return;
    const index = links().findIndex((link) => link.parentElement === row);
    await nextTick();
    if (row.isConnected) return;
    const left = links();
    const moved = left.find((link) => idOf(link) === idOf(row));
    (moved ?? left[Math.min(index, left.length - 1)])?.focus();
  });

  return {
    /** The row that the Tab key leads to. */
    reachable: computed(
      () => ids.value.find((id) => id === visited.value) ?? ids.value.find(isCurrent) ?? ids.value[0],
    ),
    onFocusin(event: FocusEvent): void {
      visited.value = idOf(event.target as Element);
    },
    onKeydown(event: KeyboardEvent): void {
      const step = steps[event.key];
      const rows = links();
      const index = rows.indexOf(event.target as HTMLElement);
      if (!step || index < 0 || event.metaKey || event.ctrlKey || event.altKey || event.shiftKey) return;
      event.preventDefault();
      rows[step(index, rows.length - 1)]?.focus();
    },
  };
}

/** The id of the row that an element stands in; empty outside of rows. */
export function idOf(element: Element): string {
  return element.closest<HTMLElement>("[data-thread-id]")?.dataset["threadId"] ?? "";
}

import { useElementSize, useEventListener } from "@vueuse/core";
import { computed, type Ref, ref, shallowRef, watch } from "vue";

/** A part of a long list. Its height in pixels is known, or a guess until it has been drawn. */
export type StackItem = { readonly key: string; readonly height: number };

type VirtualStackOptions<Item extends StackItem> = {
  scroller: Readonly<Ref<HTMLElement | null>>;
  items: () => readonly Item[];
  /** How far beyond what is seen the items are drawn, in pixels. */
  margin?: number;
  /** What covers the top of the scroller, in pixels: an item that is scrolled to stands below it. */
  inset?: number;
  /** Finds a place again after what the items hold has changed. */
  follow?: (place: StackPlace<Item>) => { key: string; offset: number } | null;
  /** The person scrolled; neither `scrollTo` nor a change of the items did. */
  onScrolled?: () => void;
};

/** A place in an item, in pixels below its top. */
export type StackPlace<Item extends StackItem> = { readonly item: Item; readonly offset: number };

/**
 * Draws of a long list only what is near the viewport. The items stand at `top` in an element of the height `total`.
 * Whatever changes above, what the person looks at stays where it is.
 */
export function useVirtualStack<Item extends StackItem>({
  scroller,
  items,
  margin = 600,
  inset = 0,
  follow = ({ item, offset }) => ({ key: item.key, offset }),
  onScrolled,
}: VirtualStackOptions<Item>) {
  const stack = computed(() => stackUp(items()));
  const scrollTop = ref(0);
  const { height: viewHeight } = useElementSize(scroller);

  /** What stands at the top of the view. */
  let anchor: StackPlace<Item> | null = null;
  function noteAnchor(): void {
    const { items, tops } = stack.value;
    const index = indexAt(tops, scrollTop.value + inset);
    const item = items[index];
    anchor = item ? { item, offset: scrollTop.value + inset - tops[index]! } : null;
  }
  function scrollToPixel(top: number): void {
    if (!scroller.value) return;
    scroller.value.scrollTop = top;
    scrollTop.value = scroller.value.scrollTop;
  }
  function returnToAnchor(): void {
    // What is hidden can't be scrolled.
    if (!anchor || viewHeight.value === 0) return;
    const { items, tops } = stack.value;
    const index = items.indexOf(anchor.item);
    if (index < 0) return;
    const top = Math.max(0, tops[index]! + anchor.offset - inset);
    if (Math.abs(top - scrollTop.value) >= 1) scrollToPixel(top);
  }

  useEventListener(
    scroller,
    "scroll",
    () => {
      if (viewHeight.value === 0) return;
      const before = scrollTop.value;
      const { scrollTop: now, scrollHeight, clientHeight } = scroller.value!;
      // It was scrolled from here, and is where it should be.
      if (now === before) return;
      scrollTop.value = now;
      noteAnchor();
      // What gets shorter than the view reaches is moved up by the browser.
      const isMovedUp = now < before && now + clientHeight >= scrollHeight - 1;
      if (!isMovedUp) onScrolled?.();
    },
    { passive: true },
  );
  watch(
    stack,
    (now, before) => {
      if (anchor) anchor = placeIn(now.items, follow(anchor)) ?? successorOf(anchor.item, now.items, before.items);
      returnToAnchor();
    },
    { flush: "post" },
  );
  let edges = { top: 0, bottom: 0 };
  watch(
    viewHeight,
    (height, before) => {
      if (before === 0) returnToAnchor();
      const { top, bottom } = scroller.value!.getBoundingClientRect();
      // Something above has grown into the view, or given it back: what is read does not move for it.
      const isPushed = height > 0 && before > 0 && Math.abs(bottom - edges.bottom) < 1;
      if (isPushed && scrollTop.value > 0) {
        scrollToPixel(scrollTop.value + top - edges.top);
        noteAnchor();
      }
      if (height > 0) edges = { top, bottom };
    },
    { flush: "post" },
  );

  /** The items between the ends of a selection stay, or its text would get lost. */
  const selected = shallowRef<readonly [from: string, to: string] | null>(null);
  useEventListener(document, "selectionchange", () => {
    const selection = getSelection();
    const keyOf = (node: Node | null | undefined) => {
      const element = node instanceof Element ? node : node?.parentElement;
      return scroller.value?.contains(element ?? null)
        ? element!.closest<HTMLElement>("[data-stack-key]")?.dataset["stackKey"]
        : undefined;
    };
    const ends = selection?.isCollapsed === false && [keyOf(selection.anchorNode), keyOf(selection.focusNode)];
    selected.value = ends && ends[0] !== undefined && ends[1] !== undefined ? [ends[0], ends[1]] : null;
  });

  const first = computed(() => indexAt(stack.value.tops, scrollTop.value - margin));
  const last = computed(() => indexAt(stack.value.tops, scrollTop.value + viewHeight.value + margin));
  const drawn = computed(() => {
    const { items, tops } = stack.value;
    const indexes = new Set<number>();
    for (let index = first.value; index <= last.value && index < items.length; index++) indexes.add(index);
    if (selected.value) {
      const [a, b] = selected.value.map((key) => items.findIndex((item) => item.key === key)) as [number, number];
      if (a >= 0 && b >= 0) for (let index = Math.min(a, b); index <= Math.max(a, b); index++) indexes.add(index);
    }
    return [...indexes].sort((a, b) => a - b).map((index) => ({ item: items[index]!, top: tops[index]! }));
  });

  return {
    drawn,
    total: computed(() => stack.value.total),
    /** The item at the top of the scroller, also when something covers it. */
    current: computed(() => stack.value.items[indexAt(stack.value.tops, scrollTop.value + 1)] ?? null),
    /** Brings a place of an item to the top of the view, or no further than into view when it should not move much. */
    scrollTo(key: string, { offset = 0, height = 0, nearest = false } = {}): void {
      const index = stack.value.items.findIndex((item) => item.key === key);
      if (index < 0) return;
      const top = stack.value.tops[index]! + offset;
      const low = scrollTop.value + inset;
      const high = scrollTop.value + viewHeight.value - height;
      if (nearest && top >= low && top <= high) return;
      scrollToPixel(Math.max(0, nearest && top > high ? top + height - viewHeight.value : top - inset));
      // The end of the stack may still keep it from the top, and give way once more is known of what stands there.
      if (nearest) noteAnchor();
      else anchor = { item: stack.value.items[index]!, offset };
    },
  };
}

type Stack<Item> = { items: readonly Item[]; tops: readonly number[]; total: number };

function stackUp<Item extends StackItem>(items: readonly Item[]): Stack<Item> {
  let total = 0;
  const tops = items.map(({ height }) => {
    const top = total;
    total += height;
    return top;
  });
  return { items, tops, total };
}

/** The last item that begins at or above a pixel; the first one when none does. */
export function indexAt(tops: readonly number[], pixel: number): number {
  let low = 0;
  let high = tops.length - 1;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (tops[middle]! <= pixel) low = middle;
    else high = middle - 1;
  }
  return low;
}

function placeIn<Item extends StackItem>(
  items: readonly Item[],
  place: { key: string; offset: number } | null,
): StackPlace<Item> | null {
  const item = place && items.find(({ key }) => key === place.key);
  return item ? { item, offset: place.offset } : null;
}

/** What followed an item that is gone. */
function successorOf<Item extends StackItem>(
  gone: Item,
  now: readonly Item[],
  before: readonly Item[],
): StackPlace<Item> | null {
  const items = new Map(now.map((item) => [item.key, item]));
  const next = before.slice(before.indexOf(gone)).find(({ key }) => items.has(key));
  const item = next ? items.get(next.key) : now.at(-1);
  return item ? { item, offset: 0 } : null;
}

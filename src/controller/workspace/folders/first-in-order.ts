/** Keeps the first items of an order out of any number of them, and never sorts many at once. */
export class FirstInOrder<Item> {
  /** How many were added. */
  count = 0;
  #items: Item[] = [];
  readonly #most: number;
  readonly #compare: (one: Item, other: Item) => number;

  constructor(most: number, compare: (one: Item, other: Item) => number) {
    this.#most = most;
    this.#compare = compare;
  }

  add(item: Item): void {
    this.count++;
    this.#items.push(item);
    if (this.#items.length === 2 * this.#most) this.#items = this.items;
  }

  get items(): Item[] {
    return this.#items.sort(this.#compare).slice(0, this.#most);
  }
}

import type { TranscriptPart, TranscriptState } from "./transcript-state.ts";

type FieldOf<Shape> = {
  [Field in keyof TranscriptState]-?: TranscriptState[Field] extends Shape ? Field : never;
}[keyof TranscriptState];
type ListField = FieldOf<readonly unknown[]>;
type MapField = FieldOf<ReadonlyMap<string, unknown>>;
type ItemOf<Field extends ListField> = TranscriptState[Field][number];
type ValueOf<Field extends MapField> = TranscriptState[Field] extends ReadonlyMap<string, infer Value> ? Value : never;

type Changes = { [Field in keyof TranscriptState]?: TranscriptState[Field] | undefined };

/**
 * A state while events are folded into it. What it holds is copied when it first changes and then changed in place,
 * so that thousands of streamed deltas cost one copy. Nobody sees the state before the fold is over.
 */
export class TranscriptFold {
  #state: TranscriptState;
  /** The copies that this fold made. */
  readonly #own = new Set<object>();
  /** The places of the parts in the list that they were looked up in last. */
  #places = new Map<string, number>();
  #placedIn: readonly TranscriptPart[] | undefined;
  /** The places of the items in the lists that change by `put`, by their keys. */
  readonly #keyed = new Map<readonly unknown[], Map<unknown, number>>();

  constructor(state: TranscriptState) {
    this.#state = state;
  }

  get state(): TranscriptState {
    return this.#state;
  }

  /** Sets the fields that have a value; an undefined one leaves its field as it is. */
  change(changes: Changes): void {
    for (const field in changes) this.#set(field as keyof TranscriptState, changes[field as keyof TranscriptState]);
  }

  /** A list of the state, to be changed in place. */
  list<Field extends ListField>(field: Field): ItemOf<Field>[] {
    const list = this.ownList<ItemOf<Field>>(this.#state[field]);
    this.#set(field, list);
    return list;
  }

  /** A map of the state, to be changed in place. */
  map<Field extends MapField>(field: Field): Map<string, ValueOf<Field>> {
    let map = this.#state[field] as Map<string, ValueOf<Field>>;
    if (!this.#own.has(map)) {
      map = new Map(map);
      this.#own.add(map);
      this.#set(field, map);
    }
    return map;
  }

  /** Puts an item in the place of the one with the same key, or at the end. Such a list changes in no other way. */
  put<Field extends ListField>(field: Field, key: keyof ItemOf<Field>, item: ItemOf<Field>): void {
    const list = this.list(field);
    let places = this.#keyed.get(list);
    if (!places) {
      // Backwards, so that of two items with one key the first counts.
      places = new Map(list.map((kept, place) => [kept[key], place] as const).reverse());
      this.#keyed.set(list, places);
    }
    const place = places.get(item[key]) ?? list.length;
    places.set(item[key], place);
    list[place] = item;
  }

  /** The list itself when this fold made it, else a copy that it may change in place. */
  ownList<Item>(list: readonly Item[]): Item[] {
    if (this.#own.has(list)) return list as Item[];
    const copy = [...list];
    this.#own.add(copy);
    return copy;
  }

  /** The place of the part with this id, or -1. */
  placeOfPart(id: string): number {
    const { parts } = this.#state;
    // Nearly every delta continues the newest part.
    if (parts.at(-1)?.id === id) return parts.length - 1;
    if (this.#placedIn !== parts) {
      this.#places = new Map(parts.map((part, place) => [part.id, place]));
      this.#placedIn = parts;
    }
    return this.#places.get(id) ?? -1;
  }

  /** Appends a part and shows it. */
  addPart(part: TranscriptPart): void {
    const parts = this.list("parts");
    if (this.#placedIn === parts) this.#places.set(part.id, parts.length);
    parts.push(part);
    this.list("timeline").push({ kind: "part", id: part.id });
  }

  #set(field: keyof TranscriptState, value: unknown): void {
    if (value === undefined || value === this.#state[field]) return;
    if (!this.#own.has(this.#state)) {
      this.#state = { ...this.#state };
      this.#own.add(this.#state);
    }
    (this.#state as Record<string, unknown>)[field] = value;
  }
}

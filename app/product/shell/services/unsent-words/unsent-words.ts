import { sleep } from "#shared/waiting.ts";
import { createPromptDatabase } from "../prompt-storage/prompt-database.ts";
import { createWordsJournal, type WordsJournal } from "./words-journal.ts";

/** Stands in a place for a moment before its words go, so that other windows know that they arrived. */
const ARRIVED = "\0arrived";
/** Behind a place: what a window writes there while the place has the words of another one. */
const BESIDE = "\0beside:";
/** Begins the keys under which a window finds its own words again after it was loaded anew. */
const MINE = "tarn-local:words-at:";
/** How long a window waits at its start for what a crash may have taken. */
const RECOVERY_MS = 2_000;

/** What this window has in a place. */
type Own = {
  at: string;
  /** What it wrote or took up there last. */
  words: string | null;
  /** What other windows have made of that since. */
  heir: string | null;
};

/** What has become of words that this window left as they were. */
export type WordsChange = {
  place: string;
  /** As this window has them. */
  before: string;
  now: string | null;
  /** They were sent or saved. */
  hasArrived: boolean;
};

type UnsentWordsOptions = {
  /** Shared by all windows, and read at once. */
  readonly storage: Storage;
  /** Lasts as long as the window. */
  readonly session: Pick<Storage, "getItem" | "setItem" | "removeItem">;
  readonly journal: WordsJournal;
};

/**
 * What the person has written and not sent or saved, by the place where they write it. It outlives the window, a crash
 * and a full disk. A window changes only what it wrote or took up itself: where another one writes in the same place,
 * both texts stay, and the second is there again when the place is next found empty.
 */
export class UnsentWords {
  readonly #options: UnsentWordsOptions;
  readonly #own = new Map<string, Own>();
  /** What the storage has no room for. */
  readonly #refused = new Map<string, string>();
  readonly #listeners = new Set<(change: WordsChange) => void>();

  constructor(options: UnsentWordsOptions) {
    this.#options = options;
  }

  /** Brings back what a crash took, before anything is read. A slow disk keeps no window from opening. */
  async recover(): Promise<void> {
    const replay = this.#options.journal.replay((key, words) => {
      if (!this.#own.has(key)) this.#store(key, words);
      else if (words !== null) this.#store(besideOf(key), words);
    });
    const replayed = replay.catch((error: unknown) => {
      console.warn("Words from before a crash could not be read", error);
    });
    await Promise.race([replayed, sleep(RECOVERY_MS)]);
  }

  /** What stands in a place. It may be another window's. */
  peek(place: string): string | null {
    const words = this.#refused.get(place) ?? this.#options.storage.getItem(place);
    return words === ARRIVED ? null : words;
  }

  /** Gives what stands in a place, for this window to go on with. */
  take(place: string): string | null {
    const before = this.#options.session.getItem(MINE + place) ?? place;
    const at = [before, place, ...this.keys(place + BESIDE)].find((key) => this.peek(key) !== null) ?? place;
    const words = this.peek(at);
    this.#remember(place, { at, words, heir: words });
    return words;
  }

  /** Null when nothing is left of the words. False when they may last only as long as the window. */
  write(place: string, words: string | null): boolean {
    const { at: before, words: known } = this.#own.get(place) ?? { at: place, words: null };
    const there = this.peek(before);
    const isMine = there === null || there === known;
    const at = isMine ? before : besideOf(place);
    const isAsBefore = words === null && (!isMine || there === null);
    const isStored = isAsBefore || this.#note(at, words);
    this.#remember(place, { at: words === null ? place : at, words, heir: words });
    return isStored;
  }

  /** Takes words away, whichever window wrote them. */
  remove(place: string): void {
    this.#note(place, null);
  }

  /** The words were sent or saved: they go, also from where else they are shown. What was written since stays. */
  arrive(place: string, words: string): void {
    const own = this.#own.get(place);
    if (own?.words !== words || this.peek(own.at) !== words) return;
    this.#store(own.at, ARRIVED);
    this.#note(own.at, null);
    this.#remember(place, { at: place, words: null, heir: null });
    this.#tell({ place, before: words, now: null, hasArrived: true });
  }

  /** Whether the words are this window's, also from before it was loaded anew. */
  isMine = (place: string): boolean => this.#options.session.getItem(MINE + place) !== null;

  /** Under which key this window's words for a place stand. */
  ownPlace = (place: string): string => this.#own.get(place)?.at ?? place;

  /** The keys with words that begin so. */
  keys(start: string): string[] {
    const { storage } = this.#options;
    const stored = Array.from({ length: storage.length }, (_, index) => storage.key(index)!);
    return [...new Set([...stored, ...this.#refused.keys()])].filter((key) => key.startsWith(start));
  }

  /** Tells of changes that another window makes, and of what was sent from another page of this one. */
  follow(listener: (change: WordsChange) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Another window has changed the storage. */
  changed({ key, oldValue, newValue }: Pick<StorageEvent, "key" | "oldValue" | "newValue">): void {
    for (const [place, own] of this.#own) {
      if (own.at !== key || own.words === null || own.heir !== oldValue) continue;
      own.heir = newValue;
      const { words: before } = own;
      const hasArrived = newValue === ARRIVED;
      if (hasArrived) own.words = null;
      this.#tell({ place, before, now: hasArrived ? null : newValue, hasArrived });
    }
  }

  #tell(change: WordsChange): void {
    for (const listener of this.#listeners) listener(change);
  }

  #remember(place: string, own: Own): void {
    this.#own.set(place, own);
    if (own.words === null) this.#options.session.removeItem(MINE + place);
    else this.#options.session.setItem(MINE + place, own.at);
  }

  #note(key: string, words: string | null): boolean {
    const isStored = this.#store(key, words);
    this.#options.journal.note(key, words, !isStored);
    return isStored;
  }

  #store(key: string, words: string | null): boolean {
    this.#refused.delete(key);
    try {
      if (words !== null) this.#options.storage.setItem(key, words);
      else this.#options.storage.removeItem(key);
    } catch (error) {
      console.warn("There is no room for what is being written", error);
      this.#refused.set(key, words!);
      return false;
    }
    // Now there may be room for others.
    if (words === null) for (const [other, refused] of [...this.#refused]) this.#note(other, refused);
    return true;
  }
}

/** The place for which words were written. */
export const placeOf = (key: string): string => key.split(BESIDE, 1)[0]!;

const besideOf = (place: string) => place + BESIDE + crypto.randomUUID();

const LAST_CHANGE = "tarn-local:drafts-changed";

/** The window's. */
export const unsentWords = new UnsentWords({
  get storage() {
    return localStorage;
  },
  get session() {
    return sessionStorage;
  },
  journal: createWordsJournal(createPromptDatabase({ name: "tarn-local-drafts", store: "drafts", isStrict: true }), {
    read: () => Number(localStorage.getItem(LAST_CHANGE)),
    write(at) {
      try {
        localStorage.setItem(LAST_CHANGE, String(at));
      } catch (error) {
        console.warn("Words that are gone may come back", error);
      }
    },
  }),
});

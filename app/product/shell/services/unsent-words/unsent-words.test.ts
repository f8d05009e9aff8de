import { expect, test, vi } from "vitest";
import { UnsentWords } from "./unsent-words.ts";
import type { WordsJournal } from "./words-journal.ts";

/** What all windows share: the storage, and the events by which they hear of each other's changes. */
function browser({ room = Number.POSITIVE_INFINITY } = {}) {
  const items = new Map<string, string>();
  const windows: UnsentWords[] = [];
  const noted = new Map<string, { words: string | null; isRefused: boolean }>();
  const journal: WordsJournal = {
    note: (key, words, isRefused) => void noted.set(key, { words, isRefused }),
    async replay(take) {
      // This storage loses nothing in a crash, so only refused words need to be given back.
      for (const [key, { words, isRefused }] of noted) if (isRefused) take(key, words);
    },
  };

  function open(session = new Map<string, string>()) {
    const tell = (key: string, oldValue: string | null, newValue: string | null) => {
      // As in a browser, the window that made the change does not hear of it. `words` is set
      // further down, but nothing is told before the first write.
      for (const other of windows) if (other !== words) other.changed({ key, oldValue, newValue });
    };
    const storage: Storage = {
      getItem: (key) => items.get(key) ?? null,
      setItem(key, value) {
        const before = items.get(key) ?? null;
        // Counts the characters of the values, without the keys, and only by how much the value
        // grows. With room for 12 and 12 stored, "Text" would need 4 more and is refused.
        if (value.length - (before ?? "").length > room - [...items.values()].join("").length)
          throw new DOMException("Full", "QuotaExceededError");
        items.set(key, value);
        tell(key, before, value);
      },
      removeItem(key) {
        const before = items.get(key) ?? null;
        items.delete(key);
        tell(key, before, null);
      },
      key: (index) => [...items.keys()][index] ?? null,
      clear: () => items.clear(),
      get length() {
        return items.size;
      },
    };
    const words = new UnsentWords({
      storage,
      session: {
        getItem: (key) => session.get(key) ?? null,
        setItem: (key, value) => void session.set(key, value),
        removeItem: (key) => void session.delete(key),
      },
      journal,
    });
    windows.push(words);
    // The new window gets the same session map, and so finds the key under which the old one
    // wrote.
    return { words, reload: () => open(session).words };
  }
  return { items, open };
}

test("two windows that write in one place keep both texts, each its own", () => {
  const { items, open } = browser();
  const [first, second] = [open(), open()];
  for (const { words } of [first, second]) expect(words.take("a")).toBeNull();
  first.words.write("a", "A long message");
  // The place now holds words that this window never took up, so "o" gets a key beside it. "other"
  // then replaces "o" under that key, which leaves two entries and not three.
  second.words.write("a", "o");
  second.words.write("a", "other");
  first.words.write("a", "A long message, and more");
  expect([...items.values()]).toEqual(["A long message, and more", "other"]);
  expect([first.reload().take("a"), second.reload().take("a")]).toEqual(["A long message, and more", "other"]);

  // Neither takes away what it did not write. The second is there again once the place is empty.
  const next = open().words;
  // This window has a session of its own, so it looks in the place first and beside it only when
  // the place is empty.
  expect(next.take("a")).toBe("A long message, and more");
  next.write("a", null);
  expect(next.take("a")).toBe("other");
  next.write("a", null);
  expect([...items]).toEqual([]);
});

test("what was sent goes from each window that still shows it, and from no other", () => {
  const { items, open } = browser();
  const [writer, reader, changer] = [open().words, open().words, open().words];
  writer.write("a", "Hello");
  for (const window of [reader, changer]) window.take("a");
  const told = vi.fn();
  for (const window of [writer, changer]) window.follow(told);
  // The place still holds the "Hello" that this window took up, so it is overwritten. The reader
  // below finds words it does not know, and its "Hello!" goes beside them.
  changer.write("a", "Hello, all");
  reader.write("a", "Hello!");
  told.mockClear();
  // The changer has gone on writing since "Hello", so that this was sent takes nothing away.
  changer.arrive("a", "Hello");
  expect(told).not.toHaveBeenCalled();
  changer.arrive("a", "Hello, all");
  const change = { place: "a", now: null, hasArrived: true };
  // The writer is told first, by the storage, while `arrive` is still at work; the changer tells
  // its own listener at the end. Each hears the words as it had them itself.
  expect(told.mock.calls).toEqual([[{ ...change, before: "Hello" }], [{ ...change, before: "Hello, all" }]]);
  expect([...items.values()]).toEqual(["Hello!"]);
});

test("what a full storage refuses is there for the window and for the next, and is stored once there is room", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { items, open } = browser({ room: 12 });
  const { words } = open();
  expect([words.write("a", "12 letters.."), words.write("b", "Text")]).toEqual([true, false]);
  expect([words.peek("b"), words.keys("b")]).toEqual(["Text", ["b"]]);
  const next = open().words;
  // There is still no room, so the words from the journal are again held in memory only.
  await next.recover();
  expect(next.take("b")).toBe("Text");
  // A window removes only what it wrote or took up, so it has to take "a" before it can empty it.
  // That makes the room in which "b" is stored.
  next.take("a");
  next.write("a", null);
  expect([...items]).toEqual([["b", "Text"]]);
});

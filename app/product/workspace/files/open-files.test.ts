/*
 * Runs useOpenFiles against a workspace in memory, through edits, saves, conflicts, refreshes and
 * renames. Each test builds its workspace from an object that plays the disk, and many change that
 * object directly to stand for an agent. Calling open on the workspace again gives a view with new
 * state over the same disk and storage, as after a restart. Timers are fake, so the tests call
 * flush before they look at stored texts.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { watch } from "vue";
import { toast } from "#kit/toast.ts";
import { UnsentWords } from "../../shell/services/unsent-words/unsent-words.ts";
import type { FileReadReply } from "./file-state.ts";
import type { FilesService } from "./files-service.ts";
import { useOpenFiles } from "./open-files.ts";
import { UnsavedTexts } from "./unsaved-texts.ts";

// Vitest lifts this call above the imports, so the modules under test get these functions in place
// of the real toast.
vi.mock("#kit/toast.ts", () => ({ toast: { success: vi.fn(), error: vi.fn() } }));
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  // Forgets the recorded calls, so that lastCall can't come from an earlier test.
  vi.clearAllMocks();
});

function memoryStorage(): Storage {
  const items = new Map<string, string>();
  return {
    getItem: (key) => items.get(key) ?? null,
    setItem: (key, value) => void items.set(key, value),
    removeItem: (key) => void items.delete(key),
    key: (index) => [...items.keys()][index] ?? null,
    clear: () => items.clear(),
    get length() {
      return items.size;
    },
  };
}

/** A workspace that checks versions as the controller does. A file's version is its text. */
function workspace(disk: Record<string, string>) {
  const read = (path: string): FileReadReply => {
    const content = disk[path];
    if (content === undefined) return { kind: "not-found" };
    return { kind: "text", content, size: content.length, ext: "", version: content };
  };
  // The mocks answer from the disk by default; a test can replace a single reply or count the
  // calls.
  const service = {
    readFile: vi.fn<FilesService["readFile"]>(async (_, path) => read(path)),
    writeFile: vi.fn<FilesService["writeFile"]>(async (_, { filePath, content, expectedVersion }) => {
      const current = disk[filePath];
      if (current === undefined) return { kind: "not-found" };
      // As the version is the text, any change on the disk since the last read makes the write a
      // conflict and leaves the disk alone.
      if (current !== expectedVersion) {
        return { kind: "conflict", content: current, size: current.length, version: current };
      }
      disk[filePath] = content;
      return { kind: "ok", size: content.length, version: content };
    }),
    entryOperation: vi.fn<FilesService["entryOperation"]>(async (_, { path }) => {
      disk[path] = "";
      return { kind: "ok" };
    }),
  } satisfies FilesService;
  // Made once and shared by every view of this workspace, while each view gets a new session
  // storage. That is how text passes from one view to the next.
  const storage = memoryStorage();
  const journal = { note() {}, replay: async () => {} };
  const open = () => {
    const unsaved = new UnsavedTexts(new UnsentWords({ storage, session: memoryStorage(), journal }));
    const files = useOpenFiles({ threadId: "t", service, unsaved, isActive: () => true, onSaved: vi.fn() });
    return { ...files, unsaved, buffers: () => files.files.map(({ path, buffer }) => `${path}: ${buffer}`) };
  };
  return { disk, service, open };
}

test("an edit does not overwrite what an agent wrote meanwhile, and both texts stay", async () => {
  const { disk, open } = workspace({ a: "one" });
  const files = open();
  await files.open("a");
  files.edit("a", "mine");
  // The open file still has the version "one", so the save that follows can't match.
  disk["a"] = "agent";
  await files.save("a");
  expect(disk["a"]).toBe("agent");
  expect(files.conflict.value).toMatchObject({ localContent: "mine", remoteContent: "agent" });
  expect(files.buffers()).toEqual(["a: mine"]);

  // Passing the version that the conflict shows is the consent to overwrite: it equals the "agent"
  // on the disk, and the write goes through.
  await files.save("a", files.conflict.value!.remoteVersion);
  expect([disk["a"], files.conflict.value]).toEqual(["mine", null]);
});

test("while a file that cannot be read is shown, no other one is saved, and its tab leads back", async () => {
  const { disk, service, open } = workspace({ a: "one", b: "two" });
  const files = open();
  await files.open("a");
  files.edit("a", "mine");
  // Fails one read only, the one for b; a keeps its tab and its edit.
  service.readFile.mockRejectedValueOnce(new Error("It is locked."));
  await files.open("b");
  expect([files.activePath.value, files.state.value.kind, disk["a"]]).toEqual([null, "error", "one"]);
  await files.open("a");
  expect([files.activePath.value, files.active.value?.buffer]).toEqual(["a", "mine"]);
});

test("what is typed during a save stays unsaved", async () => {
  const { disk, service, open } = workspace({ a: "one" });
  const files = open();
  await files.open("a");
  files.edit("a", "two");
  // Not awaited, so the write is under way with "two" when the next edit comes.
  const saving = files.save("a");
  files.edit("a", "three");
  // Dropped, as the first save still runs; hence the single write below.
  void files.save("a");
  await saving;
  expect(service.writeFile).toHaveBeenCalledOnce();
  expect([disk["a"], files.active.value!.savedContent, files.active.value!.buffer]).toEqual(["two", "two", "three"]);
});

test("unsaved text outlives the window, the file's next version and the file itself", async () => {
  const { disk, open } = workspace({ a: "one", b: "two" });
  const before = open();
  for (const path of ["a", "b"]) {
    await before.open(path);
    before.edit(path, `my ${path}`);
  }
  before.unsaved.flush();
  // The two ways in which a kept text loses its ground: a has a newer version, and b is gone.
  disk["a"] = "agent";
  delete disk["b"];

  const files = open();
  expect(files.unsaved.paths("t")).toEqual(["a", "b"]);
  await files.open("a");
  await files.open("b");
  expect(files.buffers()).toEqual(["a: my a", "b: my b"]);
  await files.save("a");
  // Opening a put the kept version "one" back into its record, so saving asks and doesn't replace
  // "agent".
  expect(files.conflict.value?.remoteContent).toBe("agent");
  await files.save("b");
  const [message, options] = vi.mocked(toast.error).mock.lastCall!;
  expect(message).toBe("File not found: b");
  // Creates b, reads its version and saves the kept text. The handler doesn't return the promise,
  // so the test polls the disk.
  options!.action!.onClick({} as MouseEvent);
  await vi.waitFor(() => expect(disk["b"]).toBe("my b"));

  // Closing a drops its stored text, and the save has cleared that of b, so a third view finds
  // none.
  files.close("a");
  files.unsaved.flush();
  expect(open().unsaved.paths("t")).toEqual([]);
});

test("a file is read again when an agent changed it, but never under the person's text", async () => {
  const { disk, open } = workspace({ a: "one" });
  const files = open();
  await files.open("a");
  disk["a"] = "two";
  await files.refresh();
  expect(files.buffers()).toEqual(["a: two"]);
  files.edit("a", "mine");
  disk["a"] = "three";
  await files.refresh();
  expect(files.buffers()).toEqual(["a: mine"]);
});

test("a picture is read again, too, and gives way to a text", async () => {
  const { service, disk, open } = workspace({});
  const files = open();
  const picture = (version: string) => ({ kind: "binary", size: 1, ext: "png", version }) as const;
  // One reply for the opening and one for the first refresh; later reads come from the disk again.
  service.readFile.mockResolvedValueOnce(picture("1")).mockResolvedValueOnce(picture("2"));
  await files.open("a.png");
  await files.refresh();
  expect(files.state.value).toMatchObject({ kind: "binary", version: "2" });
  disk["a.png"] = "text";
  await files.refresh();
  expect(files.buffers()).toEqual(["a.png: text"]);
});

test("a file that is opened again is read before its place is shown, also while others read it", async () => {
  const { disk, open } = workspace({ a: "one", b: "two" });
  const files = open();
  for (const path of ["a", "b"]) await files.open(path);
  disk["a"] = "agent";
  const shown: string[] = [];
  // A sync watcher runs at the moment the place is set, and so records the text that the editor
  // has just then.
  watch(files.pendingReveal, () => shown.push(files.active.value!.buffer), { flush: "sync" });
  // The second refresh outdates the reading that open began, so open has to read again before it
  // sets the place.
  await Promise.all([files.open("a", { line: 1 }), files.refresh()]);
  expect(shown).toEqual(["agent"]);
});

test("of two files opened quickly the second is shown", async () => {
  const { service, open } = workspace({ a: "one", b: "two" });
  const files = open();
  // Holds back the reply for a until b is shown. By then the generation has moved on, and the late
  // reply changes nothing.
  const late = Promise.withResolvers<FileReadReply>();
  service.readFile.mockReturnValueOnce(late.promise);
  const first = files.open("a");
  await files.open("b", { line: 12, endLine: 3, column: 0 });
  late.resolve({ kind: "binary", size: 1, ext: "", version: "1" });
  await first;
  expect([files.activePath.value, files.state.value.kind]).toEqual(["b", "text"]);
  expect(files.pendingReveal.value).toEqual({ path: "b", line: 12, endLine: 12, column: 1 });
});

test("tabs follow what was renamed, with their unsaved text, and what was deleted", async () => {
  const { open } = workspace({ "src/a": "one", "src/b": "two", c: "three" });
  const files = open();
  for (const path of ["src/a", "src/b", "c"]) await files.open(path);
  files.edit("src/a", "mine");
  files.rename("src", "lib");
  expect(files.buffers()).toEqual(["lib/a: mine", "lib/b: two", "c: three"]);
  files.unsaved.flush();
  // The stored text has moved as well: nothing is left under src/a.
  expect(files.unsaved.paths("t")).toEqual(["lib/a"]);
  // lib/b is unchanged and closes, while lib/a has unsaved text and stays, though its folder is
  // gone.
  files.deleted("lib");
  expect(files.buffers()).toEqual(["lib/a: mine", "c: three"]);
});

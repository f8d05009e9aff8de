import { randomUUID } from "node:crypto";
import sharp from "sharp";
import { expect, test } from "vitest";
import { todos as operations } from "#ipc/todos.ts";
import { base64DataUrl } from "#lib/attachments/base64-data-url.ts";
import { temporaryThreads } from "#test/threads.ts";
import { LocalTodos } from "./todos.ts";

async function projectTodos() {
  const stores = await temporaryThreads();
  const todos = new LocalTodos(stores.database, () => {});
  const projectId = stores.project.id;
  return {
    ...stores,
    todos,
    projectId,
    add: (text: string, attachments?: unknown) => todos.add({ projectId, threadId: null, text, attachments }),
  };
}

/**
 * The content defaults to the name as it was given, so "docs/a.txt" is a file of 10 bytes.
 */
const file = (filename: string, content: string | Buffer = filename, mediaType = "text/plain") => ({
  filename,
  mediaType,
  url: base64DataUrl(mediaType, Buffer.from(content)),
});

test("a todo is done, opened again and removed with its files", async () => {
  const { add, projectId, sqlite, todos } = await projectTodos();
  const first = await add("  Check the export ");
  const second = await add(" ", [file("docs/a.txt"), file("empty.txt", "")]);
  expect(first).toMatchObject({ text: "Check the export", doneAt: null, attachments: [] });
  expect(second).toMatchObject({ text: "a.txt, empty.txt", attachments: [{ filename: "a.txt" }, { byteSize: 0 }] });
  expect(todos.list(projectId)).toEqual([first, second]);

  expect(todos.setDone(first.id, true).doneAt).not.toBe(null);
  expect(todos.setDone(first.id, false)).toEqual(first);

  const [a] = second.attachments;
  expect(todos.attachment(second.id, a!.id)).toEqual({ ...file("a.txt", "docs/a.txt"), byteSize: 10 });
  expect(() => todos.attachment(first.id, a!.id)).toThrow("That attachment no longer exists.");
  expect([todos.remove(second.id), todos.remove(second.id)]).toEqual([true, false]);
  expect(sqlite.prepare("SELECT * FROM project_todo_attachments").all()).toEqual([]);
  expect(() => todos.setDone(second.id, true)).toThrow("That todo no longer exists.");
});

test.each<[string, string, unknown, string]>([
  ["nothing", " ", [], "Add the todo’s text after /todo."],
  ["a long text", "t".repeat(4_001), [], "A todo can be up to 4000 characters."],
  ["six files", "Look", Array(6).fill(file("a.txt")), "A todo can keep at most 5 attachments."],
  [
    "a program",
    "Look",
    [file("a.txt"), file("a.exe", "", "application/x-msdownload")],
    "a.exe has unsupported media type application/x-msdownload.",
  ],
])("%s makes no todo", async (_name, text, attachments, message) => {
  const { add, projectId, todos } = await projectTodos();
  await expect(add(text, attachments)).rejects.toMatchObject({ name: "TodoRefused", message });
  expect(todos.list(projectId)).toEqual([]);
});

test("a project that is removed while a todo's files are prepared gets none", async () => {
  const { add, projectId, sqlite, todos } = await projectTodos();
  const adding = add("Look", [file("a.txt")]);
  sqlite.prepare("UPDATE projects SET removed_at = '2026'").run();
  await expect(adding).rejects.toThrow("Project not found on this device.");
  expect(todos.list(projectId)).toEqual([]);
});

test("pictures are stored as models take them, and always so that a window gets them back", async () => {
  const { add, todos } = await projectTodos();
  const photo = await sharp({ create: { width: 3_000, height: 10, channels: 3, background: "red" } })
    .jpeg()
    .toBuffer();
  // As a PNG it is larger than any file may be.
  const noise = { type: "gaussian", mean: 128, sigma: 80 } as const;
  const grain = await sharp({ create: { width: 1_600, height: 1_600, channels: 3, background: "red", noise } })
    .webp()
    .toBuffer();
  const todo = await add("Look", [file("a.jpg", photo, "image/jpeg"), file("b.webp", grain, "image/webp")]);
  // Each answer goes through the reply schema of the operation, so a stored picture that the
  // schema does not accept would fail here.
  const [a, b] = todo.attachments.map(({ id }) =>
    operations["todos.attachment"].reply.parse(todos.attachment(todo.id, id)),
  );
  const stored = Buffer.from(a!.url.split(",")[1]!, "base64");
  // The photo comes back 1536 pixels wide instead of 3000 and is still a JPEG. The size reported
  // for it is that of the stored bytes, not of the upload, while the WebP keeps the size it came
  // with.
  expect(await sharp(stored).metadata()).toMatchObject({ width: 1_536, format: "jpeg" });
  expect(todo.attachments[0]).toMatchObject({ mediaType: "image/jpeg", byteSize: stored.length });
  expect(b).toMatchObject({ mediaType: "image/webp", byteSize: grain.length });
});

test("a project keeps 500 todos, however many are added at once", async () => {
  const { add, projectId, sqlite, todos } = await projectTodos();
  const insert = sqlite.prepare(
    "INSERT INTO project_todos (id, project_id, text, created_at, updated_at) VALUES (?, ?, '', '', '')",
  );
  for (let count = 0; count < 499; count++) insert.run(randomUUID(), projectId);
  const added = await Promise.allSettled([add("One"), add("Two")]);
  // Sorted because it does not matter which of the two gets the last place.
  expect(added.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
  await expect(add("More")).rejects.toThrow("A project can keep up to 500 todos. Remove some first.");
  expect(todos.list(projectId)).toHaveLength(500);
});

test("a todo belongs to the project named, else to that of the thread", async () => {
  const { projectId, projects, start, todos } = await projectTodos();
  const other = projects.upsert({ root: "/code/b", source: "folder", remoteHost: null }, { dev: 1n, ino: 2n });
  const threadId = start({ projectId: other.id }).thread.id;
  // The named project wins although the thread belongs to another one; the thread decides only
  // when no project is named.
  expect(todos.projectFor({ projectId, threadId })).toBe(projectId);
  expect(todos.projectFor({ threadId })).toBe(other.id);
  projects.remove(other.id);
  // A removed project is refused whether it is named or reached through its thread. In the last
  // scope the thread is a good one, but a named project that does not exist must not fall back to
  // it.
  for (const scope of [
    {},
    { threadId },
    { projectId: other.id },
    { projectId: randomUUID(), threadId: start().thread.id },
  ])
    expect(() => todos.projectFor(scope)).toThrow("Project not found on this device.");
});

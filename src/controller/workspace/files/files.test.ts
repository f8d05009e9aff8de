/*
 * Exercises WorkspaceFileService against real files on disk and compares its replies with literal
 * values. Apart from the first test, each builds its service with copyOf or inFolder, changes the
 * disk behind the service through put, symlink, chmod or mkfifo, and then asks the service what it
 * sees. Those replies pass through checked, so a wrong shape fails a test even where its own
 * expectation is loose. No test leans on the disk state of another, but the steps inside one build
 * on each other, so their order matters.
 */
import { execFileSync } from "node:child_process";
import { hash } from "node:crypto";
import { chmod, mkdir, readdir, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { workspace } from "#ipc/workspace.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { CopiedFile } from "#test/thread-copy.ts";
import { putFile, threadCopy } from "#test/thread-copy.ts";
import { DIRECTORY_THREAD, DirectoryThreadRefused } from "../folders/directory.ts";
import { WorkspaceFileService } from "./files.ts";

/**
 * Also the largest text that the service reads or writes: MIB bytes pass below and MIB + 1 are too
 * large. Uploads may have ten times as much.
 */
const MIB = 1_048_576;
/**
 * The callbacks given to the service take no argument, so the id selects nothing and one value
 * serves throughout.
 */
const THREAD = "thread";

/** The service, each reply of which is held against what a window accepts. */
function checked(service: WorkspaceFileService): WorkspaceFileService {
  // The trap types the name as one method only to keep the signature simple. At run time it
  // answers for whichever method a test calls, and that method needs an entry named
  // workspace.<method> with a reply schema. The wrapper is async, so an error thrown at once also
  // arrives as a rejection.
  return new Proxy(service, {
    get:
      (_, name: "changes") =>
      async (...input: Parameters<WorkspaceFileService["changes"]>) =>
        workspace[`workspace.${name}`].reply.parse(await service[name](...input)),
  });
}

/** The service for a thread that works in a copy which started with these files. */
async function copyOf(files: Record<string, CopiedFile>, changes?: Parameters<typeof threadCopy>[1]) {
  // Here changes is the second argument of threadCopy; tests use it to declare that a folder such
  // as lib is a repository.
  const copy = await threadCopy(files, changes);
  const root = copy.hostPath;
  const service = new WorkspaceFileService(
    () => copy,
    () => ({ place: "sandbox", workspace: copy }),
  );
  // put writes straight to the disk as an agent would, without the service's checks, so it can
  // also create paths that the service refuses.
  return { service: checked(service), root, put: (path: string, file: CopiedFile) => putFile(root, path, file) };
}

/** The service for a thread that works in a folder itself. */
function inFolder(path: string) {
  // The first callback gives null because there is no copy; the place alone tells the service
  // where to look.
  const place = { place: "directory", path, cwd: path, shellAccess: "workspace" } as const;
  return checked(
    new WorkspaceFileService(
      () => null,
      () => place,
    ),
  );
}

test("a thread without a copy has no files yet", async () => {
  const service = new WorkspaceFileService(
    () => null,
    () => null,
  );
  const write = { filePath: "a", content: "", expectedVersion: "" };
  // The awaits run one after another, so each reply stands at the index of its expected value
  // below. A missing copy has no single answer: some calls say not-materialized, previews and
  // writes say not-found, and the last two are unavailable with a message.
  expect([
    await service.listDir(THREAD, ""),
    await service.readFile(THREAD, "a"),
    await service.previewFile(THREAD, "a.png"),
    await service.search(THREAD, "a", { filesOnly: false }),
    await service.searchText(THREAD, "a"),
    await service.changes(THREAD),
    await service.diffFile(THREAD, "a"),
    await service.writeFile(THREAD, write),
    await service.entryOperation(THREAD, { action: "create-file", path: "a" }),
    await service.uploadFile(THREAD, { filePath: "a", base64: "" }),
  ]).toEqual([
    { status: "not-materialized" },
    { kind: "not-materialized" },
    { kind: "not-found" },
    { status: "not-materialized" },
    { status: "not-materialized" },
    { status: "not-materialized" },
    { kind: "not-materialized" },
    { kind: "not-found" },
    { kind: "unavailable", message: "The workspace copy is not prepared yet." },
    { kind: "unavailable", message: "The workspace copy is not prepared yet." },
  ]);
});

test("a folder lists what a person may see, folders first", async () => {
  const { service, root, put } = await copyOf({ "src/b.ts": "12", "Über.md": "", "a.md": "", link: { link: "src" } });
  // put creates the parent folders too, so .tarn exists from here on with nothing but logs in it.
  // It must stay out of the root listing until it holds something that a person may see.
  for (const path of [".git/config", ".artifacts/page.html", ".tarn/logs/app", ".tarn-old", "node_modules/x/y"])
    await put(path, "");
  execFileSync("mkfifo", [join(root, "pipe")]);
  const list = async (path: string) => {
    const listing = await service.listDir(THREAD, path);
    return listing.status === "ok" ? listing.entries.map((entry) => entry.path) : listing.status;
  };
  expect(await service.listDir(THREAD, "src")).toEqual({
    status: "ok",
    entries: [{ path: "src/b.ts", name: "b.ts", kind: "file", size: 2 }],
    truncated: false,
  });
  // The link leads to a folder but is sorted among the files. The pipe, .git, .artifacts and
  // .tarn-old are missing without any notice.
  expect(await list("")).toEqual(["node_modules", "src", "a.md", "link", "Über.md"]);
  await put(".tarn/apps.yml", "");
  expect(await list("")).toContain(".tarn");
  // The logs folder written earlier is still there, yet only apps.yml is shown.
  expect(await list(".tarn")).toEqual([".tarn/apps.yml"]);
  // Absent from the root listing, .artifacts can still be listed when it is asked for by its path.
  expect(await list(".artifacts")).toEqual([".artifacts/page.html"]);
  // A link to a folder is not followed, and a path must be spelled exactly: a trailing or doubled
  // slash finds nothing, though src exists.
  for (const path of [".git", ".artifacts/.git", "link", "a.md", "gone", "src/", "src//b.ts", "a.md/x"])
    expect(await list(path), path).toBe("not-found");
});

test("a link is listed with the file of the workspace to which it leads", async () => {
  const { service, root, put } = await copyOf({ "docs/agents.md": "", outside: "" });
  await put("direct.md", { link: "docs/agents.md" });
  await put("docs/over.md", { link: "../direct.md" });
  // None of these four may get a target: one leads to a folder, one to nothing, one to itself and
  // one out of the workspace.
  for (const [name, target] of Object.entries({ folder: "docs", gone: "gone.md", self: "self", system: "/etc/hosts" }))
    await symlink(target, join(root, name));
  const targets = async (folder: string) => {
    const listing = await service.listDir(THREAD, folder);
    const entries = listing.status === "ok" ? listing.entries : [];
    // Entries without a target are dropped, so ordinary files and links that lead nowhere useful
    // vanish alike.
    return entries.flatMap(({ name, target }) => (target ? [[name, target]] : []));
  };
  expect(await targets("")).toEqual([["direct.md", "docs/agents.md"]]);
  // The chain runs from docs/over.md over direct.md to docs/agents.md. The target is the end of
  // the chain, written from the root and not from the folder of the link.
  expect(await targets("docs")).toEqual([["over.md", "docs/agents.md"]]);
});

test("a file is read as what it is, up to the size that its kind may have", async () => {
  // Ten bytes in UTF-8: three for the byte order mark, two each for ü and ß, one each for g, r and
  // the line break. The mark must survive reading, or an edit would silently drop it.
  const text = "\uFEFFgrüß\n";
  const { service, root } = await copyOf({ "a.TS": text, "src/.env": "", "full.txt": "x".repeat(MIB) });
  await writeFile(join(root, "more.txt"), Buffer.alloc(MIB + 1));
  await writeFile(join(root, "more.png"), Buffer.alloc(2 * MIB));
  // The byte 0xfc cannot occur in UTF-8, so this file counts as binary although it has no null
  // byte.
  await writeFile(join(root, "latin"), Buffer.from([0x67, 0xfc]));
  await symlink("/etc", join(root, "etc"));
  await symlink("a.TS", join(root, "link"));
  // A plain open of a pipe for reading waits until somebody writes to it, so a service that did
  // that would hang here instead of answering not-found.
  execFileSync("mkfifo", [join(root, "pipe")]);
  const read = (path: string) => service.readFile(THREAD, path);
  const version = hash("sha256", text);
  expect(await read("a.TS")).toEqual({ kind: "text", content: text, size: 10, ext: "ts", version });
  expect(await read("src/.env")).toMatchObject({ kind: "text", ext: "" });
  expect(await read("full.txt")).toMatchObject({ kind: "text", size: MIB });
  expect(await read("more.txt")).toEqual({ kind: "too-large", size: MIB + 1, limit: MIB, ext: "txt" });
  // Both large files hold nothing but zero bytes. The name decides which limit applies: the .png
  // may exceed the one at which the .txt is refused.
  expect(await read("more.png")).toMatchObject({ kind: "binary", size: 2 * MIB, ext: "png" });
  expect(await read("latin")).toMatchObject({ kind: "binary", size: 2, ext: "" });
  for (const path of ["gone", "src", "link", "etc/passwd", "pipe", ".git/config", "a.TS/x", "src//.env", "a.TS/"])
    expect(await read(path), path).toEqual({ kind: "not-found" });
});

test("only media are served as a preview", async () => {
  const { service, put } = await copyOf({ "a.PNG": "picture", "a.md": "", "a.bin": "" });
  await put(".artifacts/a.png", "");
  const preview = (path: string) => service.previewFile(THREAD, path);
  // The type follows from the extension in any case, not from the content, which is no real
  // picture.
  expect(await preview("a.PNG")).toEqual({ kind: "ok", base64: btoa("picture"), mime: "image/png" });
  for (const path of ["a.md", "a.bin", "gone.png", ".artifacts/a.png", "a//b.png"])
    expect(await preview(path), path).toEqual({ kind: "not-found" });
});

test("the changes of a copy are what differs from its start and is not ignored", async () => {
  // The names constructor and toString are members that every plain object inherits. A lookup by
  // path in such an object would find them where no file is recorded, so one is kept unchanged and
  // the other added later.
  const { service, root, put } = await copyOf(
    {
      ".gitignore": "*.tmp\n/build\n!.env.kept\n",
      "same.ts": "1",
      "edited.ts": "1",
      "gone.ts": "1",
      "run.sh": "1",
      "now a folder": "1",
      "now a link": "1",
      link: { link: "same.ts" },
      "moved link": { link: "same.ts" },
      "dist/kept.js": "1",
      "node_modules/kept/a.js": "1",
      "lib/inside.ts": "1",
      ".artifacts/page.html": "1",
      constructor: "1",
    },
    { head: "0", untracked: [], repos: [{ dir: "lib", head: "0", indexHash: null }] },
  );
  await put("edited.ts", "2");
  await rm(join(root, "gone.ts"));
  await chmod(join(root, "run.sh"), 0o755);
  // Only the group's write permission is added, which is no change here; the executable bit on
  // run.sh is one.
  await chmod(join(root, "same.ts"), 0o664);
  for (const path of ["now a folder", "now a link", "moved link"]) await rm(join(root, path));
  // A file that became a folder yields two changes: the old path is deleted and the file inside is
  // added.
  await put("now a folder/new.ts", "1");
  await symlink("same.ts", join(root, "now a link"));
  await symlink("edited.ts", join(root, "moved link"));
  await put("dist/kept.js", "2");
  // The text "1\n" in lib/.gitignore is also a pattern: it makes Git ignore lib/1 below.
  // dist/new.js counts as work because the copy began with a file in dist.
  for (const path of ["toString", ".env.kept", "lib/.gitignore", "dist/new.js"]) await put(path, "1\n");
  execFileSync("mkfifo", [join(root, "pipe")]);
  // None of these is the thread's work.
  const ignored = [
    "a.tmp",
    ".env",
    ":!a.pyc",
    "build/new.js",
    "node_modules/new/a.js",
    "lib/1",
    "lib/venv/a",
    "local.json",
  ];
  // These are passed over for different reasons: a.tmp and build by the root .gitignore, lib/1 by
  // the one in lib, local.json by the list written next. What the project does not ignore itself
  // is told in leftOut, at the topmost new folder: lib/venv/a becomes lib/venv.
  for (const path of [...ignored, ".artifacts/new.html", ".git/config", "lib/.git/HEAD"]) await put(path, "new");
  // This list lies beside the root, not in it, so it is not a file of the workspace itself.
  await writeFile(join(root, "../env-sync.json"), '{"version":1,"fingerprint":"","files":{"local.json":""}}');

  const changes = await service.changes(THREAD);
  // Links and the pipe have no size. The counts follow from the list: 6 added, 5 modified and 2
  // deleted make 13.
  expect(changes).toEqual({
    status: "ok",
    files: [
      { path: ".env.kept", status: "added", size: 2 },
      { path: "dist/kept.js", status: "modified", size: 1 },
      { path: "dist/new.js", status: "added", size: 2 },
      { path: "edited.ts", status: "modified", size: 1 },
      { path: "gone.ts", status: "deleted" },
      { path: "lib/.gitignore", status: "added", size: 2 },
      { path: "moved link", status: "modified" },
      { path: "now a folder", status: "deleted" },
      { path: "now a folder/new.ts", status: "added", size: 1 },
      { path: "now a link", status: "modified" },
      { path: "pipe", status: "added" },
      { path: "run.sh", status: "modified", size: 1 },
      { path: "toString", status: "added", size: 2 },
    ],
    counts: { added: 6, modified: 5, deleted: 2, total: 13 },
    truncated: false,
    unverified: 0,
    leftOut: [".env", ":!a.pyc", "lib/venv", "node_modules/new"],
  });
});

test("what the sandbox writes with the person's secrets is no work, though the project takes such files in", async () => {
  const generated = "# Generated by the Tarn sandbox — app env.\n# tarn-secret-names: API_KEY\nAPI_KEY='secret'\n";
  // The second pattern takes .env files in again, so the project's rules alone would report
  // site/.env as added.
  const { service, put } = await copyOf({ ".gitignore": ".env.*\n!.env\n", "old/.env": generated });
  for (const path of ["site/.env", ".env.test.local", "old/.env"]) await put(path, `${generated}NEW=1`);
  // The generated part starts after the person's own lines, and the file is still passed over: the
  // marker need not be at the top.
  await put("api/.env", `# Mine\nPORT=3000\nHOST=shop\n\n${generated}`);
  await put(".env", "PUBLIC_URL=/\n");
  const changes = await service.changes(THREAD);
  // toMatchObject compares arrays by length too, so these two are the complete list.
  expect(changes).toMatchObject({
    files: [
      { path: ".env", status: "added" },
      // The copy began with it.
      { path: "old/.env", status: "modified" },
    ],
  });
  // Such files are not even mentioned as left out, unlike the .env in the test above.
  expect(changes).not.toHaveProperty("leftOut");
  expect(await service.diffFile(THREAD, "site/.env")).toEqual({ kind: "not-found" });
});

test("what an agent makes in a plain folder under the names of build output is told as left out", async () => {
  const { service, put } = await copyOf({ "a.ts": "1" });
  for (const path of ["dist/report.pdf", "notes.log", "src/.DS_Store"]) await put(path, "1");
  // src/.DS_Store is neither a change nor worth a mention, while dist is told once as a folder.
  expect(await service.changes(THREAD)).toMatchObject({ files: [], leftOut: ["dist", "notes.log"] });
  // A rule of the project outranks the built-in names: dist now counts, and notes.log stays left
  // out.
  await put(".gitignore", "!dist\n");
  expect(await service.changes(THREAD)).toMatchObject({
    files: [{ path: ".gitignore" }, { path: "dist/report.pdf" }],
    leftOut: ["notes.log"],
  });
});

test("Git data that an agent makes in its copy has no say here", async () => {
  const { service, root, put } = await copyOf({ "a.ts": "1", "lib/b.ts": "1" });
  const mark = join(root, "../mark");
  for (const folder of [root, join(root, "lib")]) {
    await createRepository(folder, { ".gitattributes": "* filter=x" });
    // Git runs this command when it looks for changed files, and the clean filter below when it
    // reads content. Either would create the mark. They are set only after createRepository has
    // returned, so nothing that it does can trigger them.
    runGit(folder, "config", "core.fsmonitor", `touch ${mark}`);
    runGit(folder, "config", "filter.x.clean", `touch ${mark}; cat`);
    runGit(folder, "config", "core.excludesFile", join(root, "a.ts"));
  }
  // a.ts doubles as the excludes file set above, so its new text would hide new.ts if that setting
  // were obeyed.
  await put("a.ts", "new.ts\n");
  await put("new.ts", "");
  // The three added files are new.ts and the two .gitattributes; the modified one is a.ts.
  expect(await service.changes(THREAD)).toMatchObject({ counts: { added: 3, modified: 1, total: 4 } });
  expect(await service.diffFile(THREAD, "new.ts")).toMatchObject({ status: "added" });
  await expect(stat(mark)).rejects.toThrow("ENOENT");
});

test("a change shows the file as it was and as it is", async () => {
  const { service, root, put } = await copyOf({
    "edited.ts": "1\n",
    "gone.ts": "1\n",
    "run.sh": "1\n",
    "now a link": "same.ts",
    "now binary": "1",
    "large.txt": "x",
    "same.ts": "",
    "sub/a": "inside",
  });
  await put("edited.ts", "2\n");
  await put("new.ts", "new");
  await put("new.log", "ignored");
  await rm(join(root, "gone.ts"));
  await chmod(join(root, "run.sh"), 0o700);
  await rm(join(root, "now a link"));
  // The old file held the very text that is now the target of the link, so both sides read
  // "same.ts" and only the type differs.
  await symlink("same.ts", join(root, "now a link"));
  await put("now binary", "\0");
  await put("large.txt", "x".repeat(MIB + 1));
  await mkdir(join(root, "folder"));
  // What lies behind a link is not the copy's.
  const outside = await temporaryFolder();
  await writeFile(join(outside, "a"), "secret");
  await rm(join(root, "sub"), { recursive: true });
  // The folder outside has a file of the same name. sub/a must read as deleted, with the old text
  // on the left and nothing of the outside file.
  await symlink(outside, join(root, "sub"));

  const diff = (path: string) => service.diffFile(THREAD, path);
  const text = (
    path: string,
    status: string,
    oldContent: string | null,
    newContent: string | null,
    change?: string,
  ) => ({
    kind: "text",
    status,
    path,
    oldContent,
    newContent,
    ...(change && { change }),
  });
  expect(await diff("edited.ts")).toEqual(text("edited.ts", "modified", "1\n", "2\n"));
  expect(await diff("new.ts")).toEqual(text("new.ts", "added", null, "new"));
  expect(await diff("gone.ts")).toEqual(text("gone.ts", "deleted", "1\n", null));
  expect(await diff("run.sh")).toEqual(text("run.sh", "modified", "1\n", "1\n", "mode"));
  expect(await diff("now a link")).toEqual(text("now a link", "modified", "same.ts", "same.ts", "type"));
  expect(await diff("sub/a")).toEqual(text("sub/a", "deleted", "inside", null));
  expect(await diff("now binary")).toEqual({ kind: "binary", status: "modified", path: "now binary" });
  expect(await diff("large.txt")).toEqual({ kind: "too-large", status: "modified", path: "large.txt" });
  // new.log is left out by its name alone, as this copy has no .gitignore, and an empty folder is
  // no change.
  for (const path of ["same.ts", "new.log", "none", "folder", ".git/config", "a//b"])
    expect(await diff(path), path).toEqual({ kind: "not-found" });
});

test("files are found by name before they are found by folder", async () => {
  const { service, put } = await copyOf({
    "app/login-form.ts": "",
    "login/index.ts": "",
    "src/日本.md": "",
    "lg.ts": "",
  });
  await put("login/index.log", "ignored");
  const search = async (query: string, filesOnly = false) => {
    const reply = await service.search(THREAD, query, { filesOnly });
    return reply.status === "ok" ? reply.entries.map(({ path }) => path) : reply.status;
  };
  // The folder and login-form.ts match by their own names; index.ts matches only through its
  // folder and comes last.
  expect(await search("login")).toEqual(["login", "app/login-form.ts", "login/index.ts"]);
  expect(await search("login", true)).toEqual(["app/login-form.ts", "login/index.ts"]);
  // The letters match the starts of the words login and form. lg.ts has no f and is not found.
  expect(await search("lf")).toEqual(["app/login-form.ts"]);
  expect(await search("日本")).toEqual(["src/日本.md"]);
  expect(await search("nothing like it")).toEqual([]);
  await put("login/login_form.rb", "");
  await put("login/login/form.rb.md", "");
  await put("x/login_login_form.rb", "");
  // The other new files contain the same words in other places, so the exact path must win over
  // looser matches.
  expect((await search("login/login_form.rb"))[0]).toBe("login/login_form.rb");
  expect((await search("_form"))[0]).toBe("login/login_form.rb");
});

test("a text is found where it stands", async () => {
  const long = `${"a".repeat(500)}Needle.*${"b".repeat(500)}`;
  const { service, root, put } = await copyOf({
    "b.txt": "one\r\n two needle.* Needle.*\r\nthree",
    "a.txt": `\n${long}`,
    binary: "needle.*\0",
    "sub/.env": "needle.*",
  });
  await put("new.log", "needle.*");
  await put("large.txt", `needle.*${" ".repeat(MIB)}`);
  await symlink("b.txt", join(root, "link"));
  const search = async (query: string) => {
    const reply = await service.searchText(THREAD, query);
    return reply.status === "ok" ? reply.matches : reply.status;
  };
  // The match begins after 500 characters, hence column 501, counted from 1. The excerpt starts
  // 120 characters before it, is 360 long, and has an ellipsis at each cut end.
  const inLong = { path: "a.txt", line: 2, column: 501, excerpt: `…${long.slice(380, 740)}…` };
  const inShort = { path: "b.txt", line: 2, column: 6, excerpt: " two needle.* Needle.*" };
  // The query is trimmed, or b.txt would match at the space in column 5 and not at 6. Without
  // capitals it ignores case, and a line is reported once, at its first match.
  expect(await search(" needle.* ")).toEqual([
    inLong,
    inShort,
    { path: "sub/.env", line: 1, column: 1, excerpt: "needle.*" },
  ]);
  // A capital in the query makes case count, so b.txt now matches at its second word, in column
  // 15.
  expect(await search("Needle.*")).toEqual([inLong, { ...inShort, column: 15 }]);
  // The blank query is empty once trimmed, and the other is one character over the limit.
  for (const query of ["  ", "x".repeat(501)])
    await expect(search(query)).rejects.toThrow("Search must contain between 1 and 500 characters.");

  await put("many.txt", "hit\n".repeat(201));
  const many = await service.searchText(THREAD, "hit");
  expect(many).toMatchObject({ truncated: true, matches: { length: 200, 199: { line: 200 } } });
});

/**
 * Gives the same version as replaceText, which hashes the bytes of the file: a string is hashed as
 * its UTF-8 bytes.
 */
const versionOf = (text: string) => hash("sha256", text);

test("an edit replaces the text that the editor loaded, and no other", async () => {
  const { service, root, put } = await copyOf({ "a.sh": { text: "1", mode: 0o750 }, binary: "\0" });
  await put("large", "x".repeat(MIB + 1));
  await symlink("a.sh", join(root, "link"));
  const write = (filePath: string, content: string, loaded: string) =>
    service.writeFile(THREAD, { filePath, content, expectedVersion: versionOf(loaded) });

  // Of two editors the first one wins.
  const results = await Promise.all([write("a.sh", "zwei", "1"), write("a.sh", "three", "1")]);
  // If the loser reaches the swap and finds another inode or change time, replaceText starts over.
  // There the hash of "1" no longer fits "zwei", so it ends as a conflict that carries the current
  // text.
  expect(results).toEqual([
    { kind: "ok", size: 4, version: versionOf("zwei") },
    { kind: "conflict", content: "zwei", size: 4, version: versionOf("zwei") },
  ]);
  // The rename puts a new file in place of the old one, so the mode survives only because the
  // draft is created with it.
  expect([await readFile(join(root, "a.sh"), "utf8"), (await stat(join(root, "a.sh"))).mode & 0o777]).toEqual([
    "zwei",
    0o750,
  ]);
  const tooLarge = { kind: "too-large", size: MIB + 1, limit: MIB };
  // Here the new content is refused before the file is opened; in the next line the content is
  // empty and the file on disk is too large.
  expect(await write("a.sh", "x".repeat(MIB + 1), "zwei")).toEqual(tooLarge);
  expect(await write("large", "", "")).toEqual(tooLarge);
  for (const path of ["gone", "binary", "link", "a.sh/x"])
    expect(await write(path, "", ""), path).toEqual({ kind: "not-found" });
  // Reserved paths throw, whether or not they exist, whereas a file that cannot be edited gives a
  // reply.
  for (const path of [".git/config", ".artifacts/a", ".tarn", ".tarn/bin/x", "sub/.tarn-edit-1"])
    await expect(write(path, "", "")).rejects.toThrow(`${path} is reserved or hidden and cannot be changed here.`);
  await expect(write("a\nb", "", "")).rejects.toThrow("Unsupported file path: a\nb");
  expect((await readdir(root)).sort()).toEqual(["a.sh", "binary", "large", "link"]);
});

test("entries are made, moved and removed, and nothing is replaced", async () => {
  const { service, root, put } = await copyOf(
    { a: "a", b: "b", "sub/c": "c", "lib/x": "" },
    { repos: [{ dir: "lib", head: "0", indexHash: null }] },
  );
  const change = async (action: "create-file" | "create-folder" | "delete", path: string) =>
    (await service.entryOperation(THREAD, { action, path })).kind;
  const move = async (path: string, destination: string) =>
    (await service.entryOperation(THREAD, { action: "rename", path, destination })).kind;
  const files = async () => (await readdir(root, { recursive: true })).sort();

  await mkdir(join(root, "empty"));
  // A file, a full folder and an empty one. The empty one matters because a plain rename of a
  // folder would silently replace it; move calls mkdir on the destination first, which fails with
  // EEXIST.
  for (const path of ["a", "sub", "empty"]) {
    expect([path, await change("create-file", path), await change("create-folder", path)]).toEqual([
      path,
      "exists",
      "exists",
    ]);
    for (const from of ["b", "lib/x", "sub"]) if (from !== path) expect(await move(from, path)).toBe("exists");
  }
  // Each fails with ENOENT, which outcome turns into not-found: once for the source, twice for a
  // missing parent folder.
  expect([await move("gone", "d"), await move("a", "gone/d"), await change("create-file", "gone/d")]).toEqual(
    Array(3).fill("not-found"),
  );
  expect(await change("delete", "gone")).toBe("not-found");
  // The refused moves must leave every source where it was, and no helper link or folder behind.
  expect(await files()).toEqual(["a", "b", "empty", "lib", "lib/x", "sub", "sub/c"]);

  expect([await change("create-folder", "new"), await change("create-file", "new/d")]).toEqual(["ok", "ok"]);
  expect((await stat(join(root, "new/d"))).mode & 0o777).toBe(0o644);
  expect([await move("a", "new/a"), await move("sub", "new/sub"), await change("delete", "b")]).toEqual([
    "ok",
    "ok",
    "ok",
  ]);
  expect(await files()).toEqual(["empty", "lib", "lib/x", "new", "new/a", "new/d", "new/sub", "new/sub/c"]);
  expect(await readFile(join(root, "new/a"), "utf8")).toBe("a");

  await expect(move("new", "new/sub/new")).rejects.toThrow("A folder cannot be moved into itself.");
  for (const act of [() => change("delete", "lib"), () => move("lib", "other")])
    await expect(act()).rejects.toThrow("Repository roots cannot be renamed or deleted.");
  await expect(move("new/a", ".tarn")).rejects.toThrow(".tarn is reserved or hidden");
  await put("new/sub/link", { link: "../a" });
  // assertMovable uses lstat, so it sees the link itself and not the regular file to which it
  // leads.
  await expect(move("new/sub/link", "moved")).rejects.toThrow("Only regular files and folders can be renamed");
  // With deep itself these are 42 nested folders, too many for walk to complete, so the move is
  // refused before anything is renamed.
  await mkdir(join(root, "deep", ...Array(41).fill("x")), { recursive: true });
  await expect(move("deep", "deeper")).rejects.toThrow("This folder is too large to change from Files.");
  // The folder still contains the link. Inside a folder only special entries such as pipes prevent
  // a move.
  expect(await move("new/sub", "new/links")).toBe("ok");
  // What they lead to stays.
  for (const path of ["new/links/link", "new/links", "deep"]) expect(await change("delete", path)).toBe("ok");
  // new/a survives the removal of the link to it. deep could be deleted though not moved, since
  // remove does not walk the folder first.
  expect(await files()).toEqual(["empty", "lib", "lib/x", "new", "new/a", "new/d"]);
});

test("an upload adds a file and replaces none", async () => {
  const { service, root } = await copyOf({ a: "a" });
  const upload = (filePath: string, base64: string) => service.uploadFile(THREAD, { filePath, base64 });
  const tooLarge = { kind: "too-large", limit: 10 * MIB };
  // 10 MiB leave one byte over when divided by three, so the base64 has 13,981,016 characters,
  // exactly the most that addFile accepts.
  const largest = Buffer.alloc(10 * MIB, "x").toString("base64");
  expect(await upload("large", largest)).toEqual({ kind: "ok" });
  expect((await stat(join(root, "large"))).size).toBe(10 * MIB);
  // One more byte only replaces padding and the string stays the same length, so the check on the
  // decoded bytes has to catch it. The next upload is one character longer and is refused before
  // decoding.
  expect(await upload("more", Buffer.alloc(10 * MIB + 1).toString("base64"))).toEqual(tooLarge);
  expect(await upload("more", `${largest}x`)).toEqual(tooLarge);
  expect([await upload("a", btoa("b")), await upload("gone/b", btoa("b"))]).toEqual([
    { kind: "exists" },
    { kind: "not-found" },
  ]);
  // Node decodes all three to "a" without complaint: one lacks padding, one has a space, one has
  // stray bits at the end. Encoding "a" again gives "YQ==", which equals none of them.
  for (const base64 of ["YQ", "Y Q==", "YR=="])
    await expect(upload("b", base64)).rejects.toThrow("Upload payload is not valid base64.");
  await expect(upload(".artifacts/a", "")).rejects.toThrow("is reserved or hidden");
  expect([await readFile(join(root, "a"), "utf8"), await readdir(root)]).toEqual(["a", ["a", "large"]]);
});

test("a thread in the person's folder reads and compares it, and changes nothing", async () => {
  const root = await createRepository(await temporaryFolder(), {
    ".gitignore": "*.tmp\n/lib\n",
    "src/a.ts": "needle 1",
    "src/same.ts": "",
    "dist/kept.js": "needle",
    latin: "",
    run: "",
  });
  // In Latin-1 the ü is a single byte that is not valid UTF-8. This version is committed, so the
  // later diff is binary although the new content is plain text.
  await writeFile(join(root, "latin"), Buffer.from("gr\u00fcn", "latin1"));
  runGit(root, "commit", "--quiet", "--all", "--message=Latin");
  for (const [path, text] of Object.entries({ "src/a.ts": "needle 2", new: "needle", "a.tmp": "needle", latin: "x" }))
    await writeFile(join(root, path), text);
  await chmod(join(root, "run"), 0o755);
  // A repository within the repository, ignored by the outer one. Its files are no changes, but
  // the text search still finds lib/a and obeys the .gitignore inside lib.
  await createRepository(join(root, "lib"), { ".gitignore": "*.skip", a: "needle", "a.skip": "needle" });
  for (const path of ["dist/new.js", "dist/mine.js", "dist/out/built.js"]) await putFile(root, path, "needle");
  // Git's private exclude file counts as well, so dist/mine.js appears neither as a change nor in
  // the search.
  await writeFile(join(root, ".git/info/exclude"), "mine.js");
  const service = inFolder(root);

  expect(await service.readFile(THREAD, "new")).toMatchObject({ content: "needle" });
  expect(await service.changes(THREAD)).toEqual({
    status: "ok",
    files: [
      { path: "dist/new.js", status: "added", size: 6 },
      { path: "dist/out/built.js", status: "added", size: 6 },
      { path: "latin", status: "modified", size: 1 },
      { path: "new", status: "added", size: 6 },
      { path: "run", status: "modified", size: 0 },
      { path: "src/a.ts", status: "modified", size: 8 },
    ],
    counts: { added: 3, modified: 3, deleted: 0, total: 6 },
    truncated: false,
    unverified: 0,
  });
  const found = await service.searchText(THREAD, "needle");
  expect(found.status === "ok" && found.matches.map(({ path }) => path)).toEqual([
    "dist/kept.js",
    "dist/new.js",
    "dist/out/built.js",
    "lib/a",
    "new",
    "src/a.ts",
  ]);
  const diff = (path: string) => service.diffFile(THREAD, path);
  expect(await diff("src/a.ts")).toMatchObject({ status: "modified", oldContent: "needle 1", newContent: "needle 2" });
  expect(await diff("new")).toMatchObject({ status: "added", oldContent: null });
  expect(await diff("run")).toMatchObject({ change: "mode" });
  expect(await diff("latin")).toMatchObject({ kind: "binary" });
  for (const path of ["src/same.ts", "a.tmp", "src"]) expect(await diff(path), path).toEqual({ kind: "not-found" });

  // Two of these inputs are also bad in themselves, a hidden path and invalid base64. The refusal
  // must come first, so that all three fail with the same message.
  const refused = new DirectoryThreadRefused(DIRECTORY_THREAD.fileWrites);
  for (const act of [
    () => service.writeFile(THREAD, { filePath: ".git/x", content: "", expectedVersion: "" }),
    () => service.entryOperation(THREAD, { action: "delete", path: "new" }),
    () => service.uploadFile(THREAD, { filePath: "b", base64: "?" }),
  ])
    await expect(act()).rejects.toThrow(refused);

  const plain = await temporaryFolder();
  await mkdir(join(plain, "node_modules"));
  await writeFile(join(plain, "node_modules/a"), "needle");
  await writeFile(join(plain, "b"), "needle");
  // Without a repository there is nothing to compare with, but searching still works and passes
  // over node_modules.
  expect(await inFolder(plain).changes(THREAD)).toEqual({ status: "not-materialized" });
  expect(await inFolder(plain).searchText(THREAD, "needle")).toMatchObject({ matches: [{ path: "b" }] });
});

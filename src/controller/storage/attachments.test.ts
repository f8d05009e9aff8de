/*
 * Runs `RunAttachments` against a temporary database and real folders, so the tests can compare
 * what the rows say with what lies on disk. Most tests get their starting state from `fixture`,
 * whose `submit` stages files, inserts a run and then adds the attachment rows, in that order.
 * Tests that need files without rows call `stage` or `copy` directly and leave the inserts out.
 * Both share the `attachments` folder under the database's data directory, which does not exist
 * until a first file is written.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, stat, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { AttachmentRefused } from "#lib/attachments/attachment-input.ts";
import { base64DataUrl } from "#lib/attachments/base64-data-url.ts";
import { DOCX_MEDIA_TYPE } from "#lib/attachments/docx-text.ts";
import { temporaryDatabase } from "#test/database.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { zipOf } from "#test/zip.ts";
import { insertAttachmentRows, RunAttachments } from "./attachments.ts";

/**
 * The limit is spelled out, so a change of `MAX_RUN_ATTACHMENTS` has to be made here too. A wrong
 * count and a wrong shape are refused with this same text.
 */
const COUNT = "At most 5 attachments, each with a file name, a media type and a data URL.";

/**
 * Without content a file holds its own name, so `input("a.txt")` has 5 bytes.
 */
const input = (filename: string, content: string | Buffer = filename, mediaType = "text/plain") => ({
  filename,
  mediaType,
  url: base64DataUrl(mediaType, Buffer.from(content)),
});

/**
 * `submit` plays the part of the caller: the bytes are written first and the rows follow, as
 * `RunAttachments` expects.
 */
async function fixture() {
  const database = await temporaryDatabase();
  const attachments = new RunAttachments(database, () => {});
  const root = join(database.dataDir, "attachments");
  database.sqlite.exec(`
    INSERT INTO projects (id, name, slug, created_at) VALUES ('p', '', '', '');
    INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES ('t', 'p', '', '', '');
  `);
  const submit = async (...files: object[]) => {
    const runId = randomUUID();
    const staged = await attachments.stage(runId, files);
    // All runs get the same empty `submitted_at`, so the newest-first order of a thread is decided
    // by the row id, that is, by the order of the calls.
    database.sqlite
      .prepare(
        `INSERT INTO runs (id, thread_id, request_hash, intent_json, status, prompt, submitted_at)
         VALUES (?, 't', '', '{}', 'done', '', '')`,
      )
      .run(runId);
    insertAttachmentRows(database, runId, staged);
    return { runId, staged, ids: staged.map(({ id }) => id) };
  };
  return { database, attachments, root, submit };
}

test("a prompt's files are stored for its run and read back in their order", async () => {
  const { attachments, root, submit } = await fixture();
  const word = zipOf("word/document.xml", "<w:t>Hello</w:t>");
  const { runId, ids, staged } = await submit(input("a.txt"), input("Plan.docx", word, DOCX_MEDIA_TYPE));
  const [a, plan] = [
    { id: ids[0], filename: "a.txt", mediaType: "text/plain", byteSize: 5 },
    { id: ids[1], filename: "Plan.docx", mediaType: DOCX_MEDIA_TYPE, byteSize: word.length },
  ];
  expect(await readFile(join(root, runId, ids[0]!), "utf8")).toBe("a.txt");
  // The mask drops the file type bits from the mode and leaves the permissions: folder and file
  // are open to their owner alone.
  expect([(await stat(join(root, runId))).mode & 0o777, (await stat(join(root, runId, ids[0]!))).mode & 0o777]).toEqual(
    [0o700, 0o600],
  );

  // A run that is asked for twice gives one entry, and an unknown run is absent instead of having
  // an empty list.
  expect(attachments.summaries([runId, runId, randomUUID()])).toEqual(new Map([[runId, [a, plan]]]));
  expect(attachments.threadSummaries("t")).toEqual([
    { ...a, runId },
    { ...plan, runId },
  ]);
  expect(attachments.content(runId, ids[0]!)).toEqual({ ...a, url: "data:text/plain;base64,YS50eHQ=" });
  // The id exists, but under another run: a file is found when both ids match.
  expect(attachments.content(randomUUID(), ids[0]!)).toBeNull();
  expect(attachments.runContents(runId)[1]).toEqual({ ...plan, url: base64DataUrl(DOCX_MEDIA_TYPE, word) });
  // For a model the Word file becomes its text, "Hello", so type and size change to `text/plain`
  // and 5 while the name stays. `runContents` above still gives the stored bytes.
  expect(await attachments.forRun(runId)).toEqual([
    { filename: "a.txt", mediaType: "text/plain", byteSize: 5, url: "data:text/plain;base64,YS50eHQ=" },
    { filename: "Plan.docx", mediaType: "text/plain", byteSize: 5, url: "data:text/plain;base64,SGVsbG8=" },
  ]);

  // The new content is 5 bytes long as well, so the size can't give the change away; the hash
  // does.
  await writeFile(join(root, runId, ids[0]!), "b.txt");
  await expect(attachments.forRun(runId)).rejects.toThrow("The stored copy of a.txt is damaged.");
  expect(staged[0]!.digest).toEqual({ filename: "a.txt", mediaType: "text/plain", sha256: staged[0]!.sha256 });
});

test("a picture is stored as models take it, and known by what was sent", async () => {
  const { attachments, submit } = await fixture();
  const picture = await sharp({ create: { width: 2_000, height: 9, channels: 3, background: "#b33" } })
    .webp()
    .toBuffer();
  // Stored bytes and sent bytes differ here, so there are two hashes: `sha256` covers the
  // converted PNG, and `digest` the WebP as it was sent. The same picture sent twice therefore has
  // equal digests.
  const [first, second] = [
    await submit(input("a.webp", picture, "image/webp")),
    await submit(input("a.webp", picture, "image/webp")),
  ];
  const [file] = first.staged;
  expect(file).toMatchObject({ filename: "a.webp", mediaType: "image/png", digest: { mediaType: "image/webp" } });
  expect(file!.digest.sha256).not.toBe(file!.sha256);
  expect(second.staged[0]!.digest).toEqual(file!.digest);
  expect(attachments.content(first.runId, file!.id)?.url).toMatch(/^data:image\/png;base64,iVBOR/);
});

test("nothing is written when a file is refused or cannot be written", async () => {
  const { attachments, root } = await fixture();
  const files = ["1", "2", "3", "4", "5"].map((name) => input(name));
  // The fourth case has four good files before the bad one, five in all and so within the limit:
  // it shows that a late refusal leaves no earlier file behind. In the last one the media type is
  // 5 + 251 = 256 characters long.
  for (const [raw, message] of [
    [[...files, input("6")], COUNT],
    [[{ filename: "a" }], COUNT],
    ["a", COUNT],
    [
      [...files.slice(1), { ...input("b/zip"), url: "data:application/zip;base64," }],
      "b/zip has unsupported media type application/zip.",
    ],
    [[{ ...input("b/long"), url: `data:text/${"x".repeat(251)};base64,` }], "b/long has an invalid media type."],
  ] as const)
    await expect(attachments.stage(randomUUID(), raw)).rejects.toThrow(new AttachmentRefused(message));
  expect(await attachments.stage(randomUUID(), undefined)).toEqual([]);
  // The run id becomes part of a path, so it is checked before a folder is made; this one would
  // lead out of `attachments`.
  await expect(attachments.stage("../run", files)).rejects.toThrow("Invalid attachment reference.");
  // Even the root is missing, so none of the calls above got as far as making a folder.
  await expect(readdir(root)).rejects.toThrow("ENOENT");

  await symlink(await temporaryFolder(), root);
  await expect(attachments.stage(randomUUID(), files)).rejects.toThrow("Symbolic links are not supported");
});

test("a repeated submission takes back its own files only", async () => {
  const { attachments, root, submit } = await fixture();
  const { runId, ids } = await submit(input("a"));
  // The same run now has 1 + 2 = 3 files, and the repeated "a" gets a new id instead of replacing
  // the first.
  const repeated = await attachments.stage(runId, [input("a"), input("b")]);
  expect(await readdir(join(root, runId))).toHaveLength(3);
  await attachments.discard(runId, repeated);
  expect(await readdir(join(root, runId))).toEqual(ids);
  // `discard` goes by the ids it is given and does not look at rows. An id without a file is
  // passed over, and the folder goes with its last file.
  await attachments.discard(runId, [{ id: ids[0]! }, { id: randomUUID() }]);
  expect(await readdir(root)).toEqual([]);
});

test("a submission that is given up leaves its folder to another one of the same run", async () => {
  const { attachments, root } = await fixture();
  const runId = randomUUID();
  const picture = await sharp({ create: { width: 3_000, height: 3_000, channels: 3, background: "#b33" } })
    .png()
    .toBuffer();
  // Not awaited: while the large picture is being converted, the second submission writes its file
  // and discards it together with the empty folder. The first must make the folder after the
  // conversion, or its write would find none.
  const staging = attachments.stage(runId, [input("a.png", picture, "image/png")]);
  await attachments.discard(runId, await attachments.stage(runId, [input("b")]));
  const [file] = await staging;
  expect(await readdir(join(root, runId))).toEqual([file!.id]);
});

test("files are copied to other runs, all or none", async () => {
  const { attachments, root, submit } = await fixture();
  const { runId, ids } = await submit(input("a"));
  const copy = { fromRunId: runId, fromId: ids[0]!, toRunId: randomUUID(), toId: randomUUID() };
  await attachments.copy([copy]);
  expect(await readFile(join(root, copy.toRunId, copy.toId), "utf8")).toBe("a");
  await attachments.uncopy([copy]);
  expect(await readdir(root)).toEqual([runId]);
  // The first copy succeeds before the second finds no source, so it has to be taken back, along
  // with the folder of the target run.
  await expect(attachments.copy([copy, { ...copy, fromId: randomUUID(), toId: randomUUID() }])).rejects.toThrow(
    "ENOENT",
  );
  expect(await readdir(root)).toEqual([runId]);
});

test("a start removes what an interrupted submission left", async () => {
  const { attachments, root, submit } = await fixture();
  expect(await attachments.reconcile()).toBe(0);
  const { runId, ids } = await submit(input("a"));
  await attachments.stage(runId, [input("b")]);
  await attachments.stage(randomUUID(), [input("c"), input("d")]);
  const elsewhere = await temporaryFolder();
  await writeFile(join(elsewhere, "precious"), "");
  // Both names are valid ids, so what spares these two is that neither entry is a directory.
  // Following the link would delete files outside the store.
  const [link, file] = [randomUUID(), randomUUID()];
  await mkdir(join(root, "notes"));
  await symlink(elsewhere, join(root, link));
  await writeFile(join(root, file), "");

  // One file beside the stored one and two of a run without rows make 3. The folder of that run is
  // gone as well, which the next check shows.
  expect(await attachments.reconcile()).toBe(3);
  expect((await readdir(root)).sort()).toEqual([runId, "notes", link, file].sort());
  expect(await readdir(join(root, runId))).toEqual(ids);
  expect(await readdir(elsewhere)).toEqual(["precious"]);
});

test("a file is found by its name in any letter case, the newest first", async () => {
  const { attachments, submit } = await fixture();
  await submit(input("ÜBERSICHT.txt", "old"));
  const newer = await submit(input("first"), input("Übersicht.TXT", "new"));
  expect(attachments.threadSummaries("t").map(({ filename }) => filename)).toEqual([
    "first",
    "Übersicht.TXT",
    "ÜBERSICHT.txt",
  ]);
  // Both names match once case is folded, and the later run comes first. Accents still count, so a
  // plain "u" finds nothing.
  expect(attachments.threadFileByName("t", "übersicht.txt")?.id).toBe(newer.ids[1]);
  expect(attachments.threadFileByName("t", "ubersicht.txt")).toBeNull();
});

/*
 * Plays an agent that publishes, revises and reads artifacts through the tools, with a real
 * database, stored files and a workspace on disk. The helper parses publish calls with the tool's
 * own schema, so defaults and limits there take part. The tests cover the full round of revisions,
 * long texts, limits, media and refusals, and end with a folder that changes while it is being
 * read. Refusals are compared as answers, since the tools return them instead of throwing.
 */
import { mkdir, rename, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { publishWebArtifactBodySchema } from "#lib/mcp/tools/artifacts.ts";
import { temporaryRuns } from "#test/runs.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ArtifactFiles } from "../storage/media/artifact-files.ts";
import { RunMedia } from "../storage/media/run-media.ts";
import { WebArtifactTools } from "./artifact-tools.ts";
import { WebArtifacts } from "./web-artifacts.ts";

type Answer = Record<string, unknown>;
/**
 * Well formed as an id but given to nothing here, so it can stand for a thread, an artifact or a
 * revision that doesn't exist.
 */
const ELSEWHERE = "11111111-1111-4111-8111-111111111111";

/** An agent with its workspace. */
async function agent() {
  const stores = await temporaryRuns();
  const { database, submit, threadId } = stores;
  const files = new ArtifactFiles(database.dataDir);
  const root = await temporaryFolder();
  const webArtifacts = new WebArtifacts(database, files);
  const runMedia = new RunMedia(database, files);
  const tools = new WebArtifactTools({
    webArtifacts,
    runMedia,
    // The agent knows its folder as `/workspace` while the files lie in `root`, so paths of both
    // kinds are tried.
    workplace: (id) => (id === threadId ? { root, cwd: "/workspace" } : null),
  });
  // One run serves for all calls unless a test passes another context.
  const context = { runId: submit().id, threadId };
  return {
    ...stores,
    root,
    runMedia,
    tools,
    context,
    // Without content a file holds its own path, which keeps files apart.
    async write(path: string, content: string | Uint8Array = path) {
      await mkdir(dirname(join(root, path)), { recursive: true });
      await writeFile(join(root, path), content);
    },
    // Takes the raw body, with the field names that an agent uses.
    publish: async (body: object, as = context) =>
      (await tools.publish(as, publishWebArtifactBodySchema.parse(body))) as Answer,
    get: async (slug: unknown, more = {}) => (await tools.get({ slug: slug as string, ...more })) as Answer,
  };
}

const inline = (path: string, content = path) => ({ path, content });

test("an agent publishes a folder, revises one file of it, and reads back every revision", async () => {
  const { get, publish, root, write } = await agent();
  await write(".artifacts/plan/index.html", "1");
  // Bytes that are no valid UTF-8 show that a picture comes back unchanged.
  await write(".artifacts/plan/img/logo.png", Buffer.from([0x89, 0xff]));
  // A lone `é` in Latin-1: a text by its name, but not valid UTF-8, so it has to come back as
  // base64.
  await write(".artifacts/plan/latin.txt", Buffer.from([0xe9]));
  // Three kinds of files to leave out. The message names `notes.md` but passes over the two whose
  // names start with a dot.
  for (const path of ["notes.md", ".DS_Store.txt", ".git/a.html"]) await write(`.artifacts/plan/${path}`);
  await symlink("/etc", join(root, ".artifacts/plan/etc"));
  // The absolute path with its closing slash must come down to `.artifacts/plan`. `other.html` is
  // ignored, because the folder has files of its own.
  const created = await publish({ dir: "/workspace/.artifacts/plan/", title: "Plan", files: [inline("other.html")] });
  expect(created).toMatchObject({
    status: "created",
    publishedFiles: ["img/logo.png", "index.html", "latin.txt"],
    message: expect.stringMatching(
      /Left out, since artifacts hold no links and no files of these kinds: etc, notes\.md\.$/,
    ),
  });

  const { slug, revision } = created;
  const change = { slug, preserve_files: true, files: [inline("index.html", "2")], change_summary: "Shorter" };
  // One file is sent and three are counted, so the other two were kept from the base revision.
  expect(await publish({ ...change, base_revision: revision })).toMatchObject({ status: "updated", fileCount: 3 });
  // The very same call again: its base is no longer the current revision, so it must not overwrite
  // the first change.
  expect(await publish({ ...change, base_revision: revision })).toEqual({
    status: "error",
    message: "The artifact changed. Read the latest version before publishing.",
  });
  // A full address with the slug in capitals is understood. `1` is a version and not a revision's
  // id, and the answer is the current revision with content `2`. The history runs from newest to
  // oldest.
  const read = await get(`tarn-local://app/a/${String(slug).toUpperCase()}?revision=1`, { includeFiles: true });
  expect(read).toMatchObject({
    title: "Plan",
    history: [{ summary: "Shorter" }, { summary: "Initial version" }],
    files: [
      { path: "img/logo.png", content: Buffer.from([0x89, 0xff]).toString("base64") },
      { content: "2" },
      { path: "latin.txt", delivery: "base64", content: Buffer.from([0xe9]).toString("base64") },
    ],
  });
  // The first revision keeps its content `1` after the update.
  const earlier = await get(slug, { revision, includeFiles: true, path: "index.html" });
  expect(earlier).toMatchObject({ revision, files: [{ content: "1" }] });
  // The revision can also come from the link itself.
  expect(await get(`/a/${slug}?revision=${revision}`)).toMatchObject({ revision });
});

test("a long text is read to its end, with no letter cut in two", async () => {
  const { get, publish } = await agent();
  // The dot moves each two-byte `é` to an odd place in UTF-8, so a cut after an even number of
  // bytes would fall inside a letter.
  const content = `.${"é".repeat(200_000)}`;
  const { slug } = await publish({ title: "Long", files: [inline("index.html", content)] });
  let read = "";
  // Each answer's note names the next offset; the answer without a note is the last piece and ends
  // the loop.
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    const { files } = await get(slug, { includeFiles: true, path: "index.html", offset });
    const [file] = files as { content: string; note?: string }[];
    read += file!.content;
    offset = file!.note ? Number(/`offset` (\d+)/.exec(file!.note)![1]) : undefined;
  }
  // Compares outside of `expect`, so a failure doesn't print two texts of 200,000 letters.
  expect(read === content).toBe(true);
});

test("a folder that an artifact can't hold as a whole is not published, and files that came along are when there is none", async () => {
  const { publish, write } = await agent();
  const files = [inline("index.html")];
  // Makes `10.txt` to `60.txt`, one more than the limit. With two digits throughout, the order by
  // name is also the order by number.
  for (let file = 0; file < 51; file++) await write(`.artifacts/many/${file + 10}.txt`);
  const many = "An artifact holds at most 50 files, and .artifacts/many has 51: 10.txt, 11.txt, ";
  // Twenty names are listed and the other 31 only counted. The inline file doesn't step in, since
  // the folder does have files.
  expect(await publish({ dir: "many", files, title: "Many" })).toEqual({
    status: "invalid",
    message: expect.stringMatching(new RegExp(`^${many}.* and 31 more\\.`)),
  });
  await write(".artifacts/large/index.html");
  // One byte above 5 MB, which is 5,242,880 bytes.
  await write(".artifacts/large/film.mp4", Buffer.alloc(5_242_881));
  expect(await publish({ dir: "large", title: "Large" })).toEqual({
    status: "invalid",
    message: expect.stringContaining("Too large: film.mp4."),
  });
  // Here the inline file steps in, because the folder doesn't exist.
  const without = await publish({ dir: "gone", files, title: "Page" });
  expect(without).toMatchObject({ status: "created", publishedFiles: ["index.html"] });
});

test("pictures of the thread go into an artifact, those of other threads do not", async () => {
  const { context, get, newThread, publish, runMedia, submit } = await agent();
  const shot = { kind: "screenshot", filename: "shot.png", bytes: () => Buffer.from("shot") } as const;
  const { url } = await runMedia.storeRunMedia({ ...context, ...shot });
  // The same bytes under the same name, but stored for another thread.
  const other = await runMedia.storeRunMedia({ threadId: newThread(), runId: submit().id, ...shot });
  const withMedia = (artifact: string, path: string, files = [inline("index.html")]) =>
    publish({ title: "Plan", files, media: [{ artifact, path }] });
  // The address has a scheme in front and a query behind, and the id must still be found in it.
  const { slug } = await withMedia(`tarn-local://app${url}?metadata=1`, "img/a.png");
  const { files } = await get(slug, { includeFiles: true, path: "img/a.png" });
  expect(files).toMatchObject([{ contentType: "image/png", content: Buffer.from("shot").toString("base64") }]);
  // Fifty files are allowed by themselves, so the one picture makes them too many.
  const fifty = Array.from({ length: 50 }, (_, number) => inline(`${number}.html`));
  // The calls start while this list is built and are awaited in turn; none rejects, as a refusal
  // is an ordinary answer.
  for (const [answer, message] of [
    [withMedia(other.url, "a.png"), "Media attachment not found in this thread."],
    [withMedia("none", "a.png"), "Media attachment not found in this thread."],
    [withMedia(url, "a.jpg"), "Media type does not match path: a.jpg"],
    [withMedia(url, "a.svg"), "Media paths must end in .png, .jpg, .jpeg, .webp, .gif, .mp4 or .webm."],
    [withMedia(url, "index.html"), "Duplicate media path: index.html"],
    [withMedia(url, "a.png", fifty), "At most 50 files can be published."],
  ] as const)
    expect(await answer).toEqual({ status: "invalid", message });
});

test("a call that comes to nothing says what to change", async () => {
  const { context, get, publish, root, write } = await agent();
  const files = [inline("index.html")];
  const slug = ELSEWHERE;
  await write(".artifacts/notes/a.md");
  // A link to a folder inside the workspace is refused as well, with `error` and not as an empty
  // folder.
  await symlink("notes", join(root, ".artifacts/linked"));
  // Each row holds a call, the status and a part of the message. `invalid` asks for another call,
  // `not_found` means the reference leads nowhere, and `error` that the workspace couldn't be
  // read.
  const refusals: [Promise<Answer>, string, string][] = [
    [publish({ preserve_files: true, files, slug }), "invalid", "preserve_files requires slug, base_revision"],
    [publish({ dir: "../plan" }), "invalid", "(got ../plan)"],
    [publish({ dir: "plan" }), "invalid", "Artifact directory not found in the sandbox workspace: .artifacts/plan."],
    [publish({ dir: "notes" }), "invalid", "No publishable files found in .artifacts/notes"],
    [publish({ dir: "linked" }), "error", "Could not read artifact files from the sandbox: Symbolic links"],
    [publish({ dir: "plan" }, { ...context, threadId: ELSEWHERE }), "error", "No live sandbox holds this thread's"],
    [publish({ title: "Plan" }), "invalid", "No files to publish"],
    [publish({ files, entry_path: "a.html" }), "invalid", 'Entry path "a.html" not found'],
    [publish({ files }), "invalid", "title is required"],
    [publish({ files, slug }), "invalid", "Read get_web_artifact and pass its revision as base_revision"],
    [publish({ files, slug, base_revision: slug }), "not_found", `Artifact not found (or not active): ${slug}`],
    [get("no such"), "not_found", "Not an artifact reference: no such"],
    [get(slug), "not_found", `Artifact not found: ${slug}`],
  ];
  for (const [answer, status, message] of refusals)
    expect(await answer).toEqual({ status, message: expect.stringContaining(message) });
});

test("a folder whose files an agent replaces meanwhile is published with all of them or not at all", async () => {
  const { publish, root, write } = await agent();
  const paths = Array.from({ length: 40 }, (_, number) => `${number}.html`);
  for (const path of paths) await write(`.artifacts/plan/${path}`);
  const work = { isDone: false };
  const replacing = (async () => {
    // Goes round the 40 pages until the flag is set, so that some are replaced at nearly any
    // moment of a read.
    for (let number = 0; !work.isDone; number = (number + 1) % paths.length) {
      // The page is written elsewhere and then renamed over the old one, so a reader meets an old
      // or a new file but never half of one.
      await write("draft", `${number}`);
      await rename(join(root, "draft"), join(root, ".artifacts/plan", paths[number]!));
    }
  })();
  // Sorted as text, `10.html` comes before `2.html`, as in the answer.
  const whole = { status: "created", publishedFiles: paths.toSorted() };
  const refused = { status: "error", message: expect.stringContaining("changed while it was being read") };
  const answers: Answer[] = [];
  // One attempt after the other while the replacing goes on. The entry is named because the folder
  // has no `index.html`.
  while (answers.length < 10) answers.push(await publish({ dir: "plan", title: "Plan", entry_path: "0.html" }));
  // The writer has to stop before the test ends; awaiting it also brings up an error from its own
  // writes.
  work.isDone = true;
  await replacing;
  // Either outcome will do for each attempt, as timing decides. A list with a page missing would
  // fail.
  for (const answer of answers) expect(answer).toMatchObject(answer["status"] === "created" ? whole : refused);
});

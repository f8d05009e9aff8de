/*
 * Runs LocalWiki against real Git repositories and a temporary database, and checks both what
 * callers get back and what is stored. The openWiki function opens the wiki first, so that its
 * shared space exists, and returns helpers bound to that space. A change names the revision it
 * builds on, and the save helper takes the current head for that unless told otherwise. Tests
 * about conflicts therefore note a head, make other changes, and then pass the old head on. Tests
 * of damage reach past the wiki and alter its repository, its database or the PATH directly.
 */
import { execFileSync } from "node:child_process";
import { readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { WikiConflictError } from "#lib/wiki/engine/refusals.ts";
import type { WikiActor } from "#lib/wiki/engine/types.ts";
import { temporaryDatabase } from "#test/database.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { temporaryThreads } from "#test/threads.ts";
import { LocalWiki } from "./local-wiki.ts";

const person: WikiActor = { userId: null, name: "Ada", email: "ada@example.com", source: "human" };
/**
 * The thread and run ids end up in the body of the commit, as "Source: agent thread=t run=r".
 */
const agent: WikiActor = { ...person, name: "Writer", source: "agent", threadId: "t", runId: "r" };

/**
 * Pass a database when the test needs rows in it beforehand, such as a project; without one a
 * fresh one is made.
 */
async function openWiki(given?: Awaited<ReturnType<typeof temporaryDatabase>>) {
  const database = given ?? (await temporaryDatabase());
  const log = vi.fn();
  const wiki = new LocalWiki(database, log);
  const { space } = await wiki.open();
  // A function and not a value, because each stored change moves the head and a noted one would
  // soon be old.
  const head = () => wiki.head(space!.id);
  const repository = join(database.dataDir, "wiki", `${space!.id}.git`);
  return {
    database,
    wiki,
    log,
    head,
    repository,
    git: (...argv: string[]) => execFileSync("git", argv, { cwd: repository, encoding: "utf8" }).trim(),
    // The fields of `more` are spread last, so a test can replace the base revision or the actor
    // as well as add an operation or a parent.
    save: (path: string, markdown: string, more: object = {}) =>
      wiki.save({ path, markdown, baseRevision: head(), actor: person, ...more }),
    text: async (path: string) => (await wiki.read({ path }))?.markdown,
    links: async (path: string) => {
      const { page, backlinks } = (await wiki.read({ path }))!;
      return {
        to: page.outgoing_links.map(({ path }) => path),
        broken: page.broken_links.map(({ target }) => target),
        from: backlinks.map(({ path }) => path).sort(),
      };
    },
  };
}

test("pages are created, linked, moved, archived and restored", async () => {
  const { wiki, save, text, links, head, git } = await openWiki();
  // A space that was just made already has a commit on main with its settings file, but no page.
  expect(git("ls-tree", "-r", "--name-only", "main")).toBe(".tarn-wiki.yml");
  expect(await wiki.open()).toMatchObject({ space: { head: head() }, spaces: [{ slug: "organization" }], pages: [] });

  // The page is saved as "Home" and read as "home". None of its three targets exists yet, so all
  // of them are broken, in the order of the text.
  await save("Home", "# Welcome\n\n[[Docs/Setup Guide#Go|go]] [[guides]] [[Steps]]\n");
  expect(await links("home")).toEqual({ to: [], broken: ["Docs/Setup Guide", "guides", "Steps"], from: [] });
  // Links that were broken lead to the new page and to the one that was made above it.
  await save(
    "docs/setup-guide",
    "---\naliases: [steps]\n---\n# Setup\n\n[[#Go]] [x](/app/wiki?path=home&scope=org)\n",
    {
      operation: "create",
    },
  );
  // Two links now lead to the same page, one by its path and one by its alias "steps", so it is
  // listed twice. The app address in the new page counts as a link back to home.
  expect(await links("home")).toMatchObject({
    to: ["docs/setup-guide", "docs/setup-guide"],
    broken: ["guides"],
    from: ["docs/setup-guide"],
  });
  expect(await text("docs")).toBe("# Docs\n");

  const from = { from: "docs", to: "Guides/Docs", baseRevision: head(), actor: agent };
  // Moving docs to guides/docs also makes the page guides above it, which mends the broken
  // [[guides]]. Links to the moved subpage are rewritten, and the one that used the alias keeps
  // "Steps" as its label.
  await wiki.rename(from);
  expect(await text("home")).toBe(
    "# Welcome\n\n[[guides/docs/setup-guide#Go|go]] [[guides]] [[guides/docs/setup-guide|Steps]]\n",
  );
  expect(await links("home")).toMatchObject({ broken: [], from: ["guides/docs/setup-guide"] });
  expect(await wiki.read({ path: "guides/docs" })).toMatchObject({
    page: { parentPath: "guides", childCount: 1 },
    ancestors: [{ path: "guides", title: "Guides", childCount: 1 }],
    children: [{ path: "guides/docs/setup-guide", title: "Setup", childCount: 0 }],
  });

  const archive = { path: "guides", baseRevision: head(), actor: person };
  // Home links into the section, so archiving it needs a page that takes over those links. Saving
  // "start" moves the head, which is why the second attempt reads it again.
  await expect(wiki.remove(archive)).rejects.toThrow("have inbound links");
  await save("start", "Start");
  await wiki.remove({ ...archive, replacementPath: "start", baseRevision: head() });
  // Links to the section and to its subpage all lead to the replacement, while the anchor and the
  // labels stay.
  expect(await text("home")).toBe("# Welcome\n\n[[start#Go|go]] [[start]] [[start|Steps]]\n");
  expect((await wiki.listPages()).map(({ path }) => path).sort()).toEqual(["home", "start"]);

  const path = "guides/docs/setup-guide";
  // History still answers for an archived path, newest first, and reaches back past the move to
  // the path the page had before.
  const [archived, moved, created] = await wiki.history({ path });
  expect([archived, moved, created]).toMatchObject([
    { message: "Archive guides and subpages", authorName: "Ada" },
    { message: "Move docs and subpages to guides/docs", authorName: "Writer" },
    { message: "Update docs/setup-guide" },
  ]);
  expect(git("show", "-s", "--format=%b", moved!.sha)).toBe("Source: agent thread=t run=r");
  // The section's pages were archived together, so restoring the lowest one must also bring back
  // the page above it.
  await wiki.restore({ path, revision: moved!.sha, baseRevision: head(), actor: person });
  expect(await text(path)).toContain("aliases: [steps]\n---\n# Setup");
  expect(await text("guides/docs")).toBe("# Docs\n");
});

test("of two changes on one head the second is refused with its text, and nothing of it is stored", async () => {
  const { wiki, save, text, head, git } = await openWiki();
  await save("notes", "One");
  const base = head();
  // Both saves start before either is awaited, and both name the same base. The first one called
  // wins, and the other must fail although the base was current when it began.
  const [first, second] = await Promise.allSettled([
    save("notes", "Two", { baseRevision: base }),
    save("notes", "Three", { baseRevision: base, actor: agent }),
  ]);
  expect(first).toMatchObject({ status: "fulfilled" });
  const { reason } = second as PromiseRejectedResult;
  expect(reason).toBeInstanceOf(WikiConflictError);
  expect(reason.conflict).toEqual({
    expectedRevision: base,
    currentRevision: head(),
    currentMarkdown: null,
    proposedMarkdown: "Three",
  });
  expect(await text("notes")).toBe("Two");
  expect(await wiki.history({ path: "notes" })).toHaveLength(2);

  // Saving the text that is already there makes no commit: the answer carries the old revision and
  // main stays where it was.
  const unchanged = head();
  expect(await save("notes", "Two")).toMatchObject({ revision: unchanged });
  expect(git("rev-parse", "main")).toBe(unchanged);
});

test("a change is in the way of those that build on the same pages, not of others", async () => {
  const { wiki, save, text, head } = await openWiki();
  await save("docs/notes", "One");
  await save("plans", "[[docs/notes]]");
  // This base is noted before "other" is saved, so the two changes that follow build on an old
  // head. They pass because nothing they depend on has changed since.
  const change = { baseRevision: head(), actor: agent };
  await save("other", "[[docs/notes]]");
  await wiki.rename({ from: "plans", to: "ideas", ...change });
  await save("plans/new", "Two", change);
  expect(await text("ideas")).toBe("[[docs/notes]]");

  // From here on the noted base is too old for docs, since a page inside that section has changed.
  // Moving or archiving the whole section is refused, not just a change to that page.
  await save("docs/notes", "Changed");
  for (const refused of [
    wiki.rename({ from: "docs", to: "guides", ...change }),
    wiki.remove({ path: "docs", replacementPath: "other", ...change }),
    wiki.remove({ path: "other", ...change, baseRevision: "0".repeat(40) }),
  ])
    await expect(refused).rejects.toThrow(WikiConflictError);
  // The same move passes with the current head, and it rewrites the link in "other" too.
  await wiki.rename({ from: "docs", to: "guides", ...change, baseRevision: head() });
  expect(await text("other")).toBe("[[guides/notes]]");
});

test("a page's history follows it when it moves, and leads to no page that only looks alike", async () => {
  const { wiki, save, text, head } = await openWiki();
  // The template has the same text as the first version of docs/deploy, so a history that followed
  // equal content could stray to it. The page saved later at the old path must stay out as well.
  await save("template", "# Runbook\n");
  await save("docs/deploy", "# Runbook\n");
  await save("docs/deploy", "# Deploying\n");
  const change = { baseRevision: head(), actor: person };
  await wiki.rename({ from: "docs", to: "guides", ...change });
  await save("docs/deploy", "Another page");

  const path = "guides/deploy";
  const history = await wiki.history({ path });
  expect(history.map(({ message }) => message)).toEqual([
    "Move docs and subpages to guides",
    "Update docs/deploy",
    "Update docs/deploy",
  ]);
  // The last entry is the oldest one, from when the page was still at docs/deploy. Its text is
  // restored to the path the page has now.
  await wiki.restore({ path, revision: history.at(-1)!.sha, ...change, baseRevision: head() });
  expect(await text(path)).toBe("# Runbook");

  await wiki.remove({ path, ...change, baseRevision: head() });
  // The newest entry is the commit that took the page away, so restoring it has to give the text
  // from just before.
  const [archived] = await wiki.history({ path });
  await wiki.restore({ path, revision: archived!.sha, ...change, baseRevision: head() });
  expect(await text(path)).toBe("# Runbook");
});

test("refused changes leave everything as it was", async () => {
  const { wiki, save, head } = await openWiki();
  // Saving a/b also makes the page "a" above it, which the refusals below count on: "a" cannot be
  // created again, nor can "c" be moved onto it.
  await save("a/b", "[[c]]");
  await save("c", "# C");
  const before = head();
  const change = { baseRevision: before, actor: person };
  // Some inputs sit just past a limit. The text has 256,001 characters of two bytes each, which
  // makes 512,002 bytes against 500 × 1,024 = 512,000, so bytes count and not characters. The long
  // destination has 200 + 1 + 98 = 299 characters and would fit, but its subpage a/b would get
  // "/b" added and reach 301. The image has one byte more than 10 × 1,024 × 1,024.
  const refused: [Promise<unknown>, string][] = [
    [save("a", "x", { operation: "create" }), "A page already exists here."],
    [save("d", "x", { operation: "update" }), "This page does not exist."],
    [save("d", "x", { parentPath: "e" }), "The parent page does not exist."],
    [save("d/e", "x", { parentPath: "a" }), "With parentPath, supply only the new page name in path."],
    [save("d", "ü".repeat(256_001)), "Wiki pages are limited to 500 KB"],
    [save("d", "---\na: [\n---\n"), "The page's front matter cannot be read"],
    [wiki.rename({ from: "a", to: "a/d", ...change }), "A page cannot be moved beneath itself"],
    [wiki.rename({ from: "d", to: "e", ...change }), "The page to move does not exist."],
    [wiki.rename({ from: "c", to: "a", ...change }), "A page already exists at that destination."],
    [
      wiki.rename({ from: "a", to: `${"d".repeat(200)}/${"d".repeat(98)}`, ...change }),
      "300-character page path limit",
    ],
    [wiki.remove({ path: "d", ...change }), "The page to archive does not exist."],
    [wiki.remove({ path: "a", replacementPath: "a/b", ...change }), "outside the archived section"],
    [wiki.restore({ path: "d", revision: before!, ...change }), "Version not found"],
    [wiki.uploadAsset({ name: "a", mimeType: "image/svg+xml", bytes: Buffer.of(1), ...change }), "Only PNG, JPEG"],
    [wiki.uploadAsset({ name: "a", mimeType: "image/png", bytes: Buffer.alloc(10_485_761), ...change }), "10 MB"],
    [wiki.read({ path: "a", scope: { kind: "project", projectId: crypto.randomUUID() } }), "not on this device"],
  ];
  // A string given to toThrow needs to be only a part of the message, so some entries hold just a
  // fragment.
  await Promise.all(refused.map(([answer, sentence]) => expect(answer).rejects.toThrow(sentence)));
  expect(head()).toBe(before);
});

test("a page shows its images", async () => {
  const { wiki, save, head } = await openWiki();
  const image = { name: "Screen Shot 2.PNG", mimeType: "image/png", bytes: Buffer.from("image") };
  const { asset, markdown } = await wiki.uploadAsset({ ...image, baseRevision: head(), actor: person });
  // The file name is lowercased, its blanks become hyphens and digits go in front; the alternative
  // text keeps the blanks but loses the extension.
  expect(markdown).toMatch(/^!\[screen shot 2\]\(\.\.\/assets\/\d+-screen-shot-2\.png\)$/);
  // The image stands inside a link and must still be found there. The second image was never
  // uploaded, so it is missing from the list instead of failing the page.
  await save("a", `[${markdown}](b) ![x](../assets/none.png)`);
  const { assets } = (await wiki.read({ path: "a" }))!;
  expect(assets).toEqual([
    { id: asset.id, path: asset.path, mime_type: "image/png", url: `data:image/png;base64,${btoa("image")}` },
  ]);
});

test("a search goes through every space", async () => {
  const { database, project } = await temporaryThreads();
  // The wiki shares the database that holds the project, so the project can have a space of its
  // own beside the shared one.
  const { wiki, save } = await openWiki(database);
  const scope = { kind: "project" as const, projectId: project.id };
  await save("setup", "# Preparing\n\n[[none]]");
  await save(
    "guides/later",
    "---\ntags: [research, notes]\n---\nA guide that helps to set up. Setup!\n\n[[setup]] [[guides]]\n\n二重の注文は冪等キーで防ぐ。",
  );
  const { space } = await wiki.open(scope);
  await wiki.save({ scope, path: "a", markdown: "Researching", baseRevision: space!.head, actor: person });

  const found = async (search: Parameters<typeof wiki.search>[0]) =>
    (await wiki.search(search)).map(({ path }) => path);
  // "Researching" matches because the whole query may be any part of a title, excerpt, path or
  // alias. The tag "research" of the other page is no match for a query.
  expect(await wiki.search({ query: "RESEARCH" })).toMatchObject([
    { path: "a", space_name: `${project.name} Wiki`, owner_kind: "project", project_id: project.id },
  ]);
  // Saving guides/later also made guides, with the same time of change, so their paths decide the
  // order between these two.
  expect(await found({})).toEqual(["a", "guides", "guides/later", "setup"]);
  // No title, excerpt, path or alias holds "setup guide" as a whole, but the text has both as
  // words of their own.
  expect(await found({ query: "setup guide" })).toEqual(["guides/later"]);
  expect(await found({ query: "elp" })).toEqual(["guides/later"]);
  // In the text "gui" is only the beginning of "guide", and words there must stand alone. "elp"
  // above was found because it is part of the excerpt.
  expect(await found({ query: "setup gui" })).toEqual([]);
  // Japanese has no blanks between words, so these words may stand anywhere in the text and in
  // another order.
  expect(await found({ query: "冪等キー 注文" })).toEqual(["guides/later"]);
  expect(await found({ tags: ["notes", "research"] })).toEqual(["guides/later"]);
  expect(await found({ parentPath: null, scope: { kind: "org" } })).toEqual(["guides", "setup"]);
  expect(await found({ pathPrefix: "Guides" })).toEqual(["guides", "guides/later"]);
  expect(await found({ brokenOnly: true })).toEqual(["setup"]);
  // The pages setup and guides are linked from guides/later, which leaves two that nothing links
  // to.
  expect(await found({ orphanedOnly: true, limit: 2 })).toEqual(["a", "guides/later"]);
  await expect(wiki.search({ parentPath: "a..b" })).rejects.toThrow("Invalid wiki page path");
});

test("the latest changed pages come first, whatever happens to others", async () => {
  const { wiki, save, head } = await openWiki();
  // Only Date is faked, so real timers go on running and the asynchronous work in the wiki does
  // not stall.
  vi.useFakeTimers({ toFake: ["Date"], now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  for (const path of ["c", "a", "b"]) {
    vi.advanceTimersByTime(1_000);
    await save(path, "Text");
  }
  vi.advanceTimersByTime(1_000);
  // At second 4, "c" gets the text it already has and keeps its time of second 1. The move gives
  // "d" the time of second 4, and "b" has second 3, hence d, b, c.
  await save("c", "Text");
  await wiki.rename({ from: "a", to: "d", baseRevision: head(), actor: person });
  expect((await wiki.search({})).map(({ path }) => path)).toEqual(["d", "b", "c"]);
});

test("a page that can't be read is not told as one that does not exist", async () => {
  const { git, repository, save, wiki } = await openWiki();
  await save("docs/notes", "One");
  const { page } = (await wiki.read({ path: "docs/notes" }))!;
  const base = page.source_commit;
  expect(await wiki.readVersion({ scope: { kind: "org" }, path: "none", revision: base })).toBeNull();
  await save("docs/notes", "Two");
  // Git keeps a loose object in a folder named by the first two digits of its hash, in a file
  // named by the rest. Deleting this one breaks the current docs folder, while the page's row is
  // still in the index.
  const folder = git("rev-parse", "main:pages/docs");
  rmSync(join(repository, "objects", folder.slice(0, 2), folder.slice(2)));
  await expect(wiki.read({ path: "docs/notes" })).rejects.toThrow("Wiki storage failed");
  // The older revision has a docs folder object of its own, so it can still be read.
  expect(await wiki.readVersion({ scope: { kind: "org" }, path: "docs/notes", revision: base })).toBe("One");
});

test("without git nothing is lost, and the wiki begins once it is there", async () => {
  const database = await temporaryDatabase();
  // Built by hand because openWiki would open the wiki while Git is still on the PATH.
  const wiki = new LocalWiki(database, () => {});
  const programs = await temporaryFolder();
  vi.stubEnv("PATH", programs);
  await expect(wiki.open()).rejects.toThrow("Install Git to use the wiki.");
  // After an update a Mac may lack its developer tools again.
  const script = "#!/bin/sh\necho 'xcrun: error: invalid active developer path' >&2\nexit 1\n";
  // This git is found and starts, but fails, and it must lead to the same advice as a missing one.
  writeFileSync(join(programs, "git"), script, { mode: 0o755 });
  await expect(wiki.open()).rejects.toThrow("Install Git to use the wiki.");
  vi.unstubAllEnvs();
  // The same instance recovers, so a failed open must not be remembered.
  expect(await wiki.open()).toMatchObject({ space: { head: expect.any(String) }, pages: [] });
});

test("what a killed git left in a space's repository stops no change", async () => {
  const { repository, database, save, text } = await openWiki();
  const lock = (...names: string[]) => names.map((name) => writeFileSync(join(repository, `${name}.lock`), ""));
  // Git refuses to update a reference while its lock file exists, so the save has to get past both
  // of these.
  lock("HEAD", "refs/heads/main");
  await save("a", "b");
  expect(await text("a")).toBe("b");

  // Killed while the repository was made.
  database.sqlite.exec("UPDATE wiki_spaces SET head = NULL");
  // Without a head the space looks as if its making had been cut short, and Git cannot write its
  // settings while this lock is there. A new instance knows nothing of the earlier one.
  lock("config");
  expect(await new LocalWiki(database, () => {}).open()).toMatchObject({ space: { head: expect.any(String) } });
});

test("a link in place of a space's repository is not followed", async () => {
  const { repository, save } = await openWiki();
  rmSync(repository, { recursive: true });
  symlinkSync("/tmp", repository);
  await expect(save("a", "b")).rejects.toThrow("Wiki storage must be an ordinary directory.");
  // The join works on the text of the path, so this lists the wiki's own folder and not the one
  // above the link's target. The link is all that is in it.
  expect(readdirSync(join(repository, ".."))).toHaveLength(1);
});

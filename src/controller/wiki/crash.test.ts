/*
 * Kills a process that writes to the wiki after each step of a change in turn, then opens the same
 * data folder and checks that the database, the git repository and the answers given agree. A
 * wrapper around git does the killing for git steps. The folder is carried through all steps, so
 * each writer starts from what the last one left behind.
 */
import { execFileSync, fork } from "node:child_process";
import { once } from "node:events";
import { chmodSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { wikiPageIndexRows } from "#lib/wiki/index-rows.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Database } from "../storage/database.ts";
import { LocalWiki } from "./local-wiki.ts";

const writer = join(import.meta.dirname, "../../../test/support/wiki-writer.ts");

/** Every git command of a change, then the two writes to the database. */
const STEPS = ["clone", "checkout", "add", "status", "commit", "rev-parse", "push", "wiki_spaces", "wiki_pages"];

/** Does what it is asked, and ends whoever asked after the command that the file names. */
const GIT = `#!/bin/sh
PATH=\${PATH#*:}
git "$@"
code=$?
step=$(cat "$(dirname "$0")/../killed-after" 2>/dev/null) || exit $code
case " $* " in *" $step "*) kill -KILL $PPID ;; esac
exit $code
`;

test.each(["save", "move"])("a %s that is killed between any two steps happened or did not", async (change) => {
  const folder = await temporaryFolder();
  const programs = join(folder, "programs");
  mkdirSync(programs);
  writeFileSync(join(programs, "git"), GIT);
  chmodSync(join(programs, "git"), 0o755);
  const dataDir = join(folder, "controller");
  const answered: number[] = [];

  for (const step of STEPS) {
    // A name left from the last round could kill the next writer too early.
    rmSync(join(folder, "killed-after"), { force: true });
    // The wrapper has to come first in PATH. It drops that first entry itself, or its own call of
    // git would start it again without end.
    const child = fork(writer, [dataDir, step, change], {
      execArgv: [],
      env: { ...process.env, PATH: `${programs}:${process.env["PATH"]}` },
    });
    onTestFinished(() => void child.kill("SIGKILL"));
    child.on("message", (page: number) => answered.push(page));
    // A code of null with a signal means killed; an ordinary exit would mean that the step was
    // never reached.
    expect(await once(child, "exit"), step).toEqual([null, "SIGKILL"]);
    await expectKept(dataDir, answered);
  }
  expect(answered).toHaveLength(STEPS.length);
});

async function expectKept(dataDir: string, answered: readonly number[]): Promise<void> {
  const database = await Database.open(dataDir);
  try {
    const wiki = new LocalWiki(database, (message) => expect.fail(message));
    const { space, pages } = await wiki.open();
    const paths = pages.map(({ path }) => path).sort();
    const root = paths[0]!;
    // Only answered pages must be there; the change that was cut off may be there or not.
    expect(paths).toEqual(expect.arrayContaining(answered.map((page) => `${root}/${page}`)));

    const repository = join(dataDir, "wiki", `${space!.id}.git`);
    const git = (...argv: string[]) => execFileSync("git", argv, { cwd: repository, encoding: "utf8" });
    const files = git("ls-tree", "-r", "-z", "--name-only", space!.head!, "pages/").split("\0").filter(Boolean);
    // Here nothing may differ: a page in just one of the two places is half a change.
    expect(files).toEqual(paths.map((path) => `pages/${path}.md`).sort());
    const markdown = (path: string) => git("cat-file", "blob", `${space!.head}:pages/${path}.md`);
    for (const page of answered)
      expect(markdown(`${root}/${page}`)).toBe(
        `Page ${page} of [[${root}]], after [[${root}/${Math.max(1, page - 1)}]]`,
      );

    // The index is computed again from the markdown in git, so stale titles or links in the
    // database show up.
    const written = paths.map((path) => ({ pagePath: path, markdown: markdown(path) }));
    const rows = await wikiPageIndexRows(written, { space: { orgSlug: "", projectId: null } });
    for (const { path, title, outgoing_links, broken_links } of rows)
      expect(pages).toContainEqual(expect.objectContaining({ path, title, outgoing_links, broken_links }));
  } finally {
    database.close();
  }
}

/*
 * Drives the built page in Chromium through the list of changed files, its diffs, the commit
 * button and the apply dialog, with scripted answers in place of a real backend. openChanges opens
 * a thread and then the tool; a test's own answers are spread after the defaults and so replace
 * them by name. The answers are functions over arrays of the test, so changing an array changes
 * what a later request gets. The tests then look at what the page shows, at the requests that the
 * bridge recorded, or at both.
 */
import { expect, test } from "vitest";
import type { RepoDeliveryState } from "#ipc/delivery.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import type { ScriptedAnswers } from "#test/scripted-bridge.ts";
import { openCommentedThread, THREAD } from "../../transcript/comments/fixtures/commented-thread.ts";

const sha = "1".repeat(40);
/**
 * There is work to commit but no commit, merge, remote or pull request, so committing is the step
 * that this state leaves open.
 */
const uncommittedRepo: RepoDeliveryState = {
  dir: "",
  name: "shop",
  branch: null,
  baseSha: sha,
  tipSha: null,
  identity: { name: "Ada", email: "ada@example.com", source: "settings" },
  uncommitted: true,
  isCommitting: false,
  leftOut: [],
  refusal: null,
  commits: [],
  merge: { state: "none" },
  remote: null,
  pullRequests: [],
};

describeWith("Chromium", "the changes of a thread", () => {
  const app = builtPage("index.html");

  /** The tool with a list that was cut off after these files. */
  async function openChanges(paths: string[], answers: ScriptedAnswers = {}) {
    // The list is built from paths when the request comes, not when the tool opens. A test can
    // push to its array later, and the next read has the new file with counts that match.
    const { bridge, page } = await openCommentedThread(app, {
      stored: [],
      answer: "Done.",
      answers: {
        "workspace.changes": () => ({
          status: "ok",
          files: paths.map((path) => ({ path, status: "added" })),
          counts: { added: paths.length, modified: 0, deleted: 0, total: paths.length },
          truncated: true,
          unverified: 0,
          leftOut: ["api/.env.staging", "venv"],
        }),
        "workspace.diffFile": ({ path }) => ({
          kind: "text",
          status: "added",
          path,
          oldContent: null,
          newContent: "line\n".repeat(100),
        }),
        ...answers,
      },
    });
    // The pattern has no end, so a name with more text after the word matches too. Several buttons
    // may match, and a click on more than one would throw without first().
    await page
      .getByRole("button", { name: /^Changes/ })
      .first()
      .click();
    return { bridge, page };
  }

  test("keys go through the files, fold them and open them, also in capitals", async () => {
    const { bridge, page } = await openChanges(["a.ts", "b.ts", "c.ts"], {
      "workspace.listDir": () => ({ status: "ok", entries: [], truncated: false }),
      "workspace.readFile": () => ({ kind: "binary", size: 1, ext: "ts", version: "1" }),
    });
    // The "maybe more" comes from truncated, which openChanges sets for all tests here.
    await page.getByText("3 files changed, maybe more").waitFor();
    await page
      .getByText("Left out: api/.env.staging, venv. To take one in, add a line such as !.env.staging to .gitignore.")
      .waitFor();
    const list = page.getByRole("navigation", { name: "Changed files" });
    // Each new file has 100 lines and no old content, which makes +100. It is polled because the
    // line counts come from one diffFile request for each file, after the list.
    await expect.poll(() => list.getByText("+100").count()).toBe(3);
    // The line below the composer says the same.
    const totals = page.getByRole("region", { name: "Thread changes" });
    // Three files of 100 added lines make +300.
    await expect.poll(() => totals.textContent()).toMatch(/3 files\s+·\s+\+300/);
    const diffs = page.getByRole("region", { name: "Diffs" });
    const current = () => list.locator("[aria-current=true]").textContent();
    const isOpen = () => diffs.getByRole("button", { name: "b.ts" }).first().getAttribute("aria-expanded");

    // One step down from a.ts, where the tool begins, is b.ts. press puts the focus on the region
    // first, so the key arrives there wherever the focus was.
    await diffs.press("J");
    await expect.poll(current).toContain("b.ts");
    await diffs.press("x");
    await expect.poll(isOpen).toBe("false");
    // The capital does the same as the small letter: x folded the file, X unfolds it again.
    await diffs.press("X");
    await expect.poll(isOpen).toBe("true");
    await diffs.press("v");
    const request = { threadId: THREAD, filePath: "b.ts" };
    await expect.poll(() => bridge.requests("workspace.readFile")).toContainEqual(request);
  });

  test("in a low pane the changed lines can still be read", async () => {
    const { page } = await openChanges(["a.ts", "b.ts"]);
    await page.setViewportSize({ width: 1280, height: 320 });
    const diffs = page.getByRole("region", { name: "Diffs" });
    // The wheel turns whatever lies under the pointer, so the pointer has to be over the diffs
    // first.
    await diffs.hover();
    await page.mouse.wheel(0, 1_000);
    // The wheel call does not wait for the scrolling to end, hence the poll. More than 120 of the
    // window's 320 pixels must be left for the diffs.
    await expect.poll(async () => (await diffs.boundingBox())!.height).toBeGreaterThan(120);
  });

  test("a file that is gone to is the current one, also where the view can't begin with it", async () => {
    // The names run from 10.ts to 49.ts. Starting at 10 keeps them all at two digits, so that no
    // name is part of another and a search by text finds one file.
    const paths = Array.from({ length: 40 }, (_, index) => `${index + 10}.ts`);
    // With one line in each diff the last files are too short to fill the view, so scrolling
    // cannot bring them to its top. That is the case this test is for.
    const { bridge, page } = await openChanges(paths, {
      "workspace.diffFile": ({ path }) => ({
        kind: "text",
        status: "added",
        path,
        oldContent: null,
        newContent: "line\n",
      }),
      "workspace.listDir": () => ({ status: "ok", entries: [], truncated: false }),
      "workspace.readFile": () => ({ kind: "binary", size: 1, ext: "ts", version: "1" }),
    });
    const list = page.getByRole("navigation", { name: "Changed files" });
    const diffs = page.getByRole("region", { name: "Diffs" });
    const current = () => list.locator("[aria-current=true]").textContent();
    const isOpen = (name: string) => diffs.getByRole("button", { name }).getAttribute("aria-expanded");
    const goToLast = async () => {
      await list.hover();
      await page.mouse.wheel(0, 10_000);
      await list.getByText("49.ts").click();
      await expect.poll(current).toContain("49.ts");
    };

    // One count is enough to go on; a diff far from the view may not have been read yet.
    await expect.poll(() => list.getByText("+1").count()).toBeGreaterThan(0);
    await goToLast();
    await diffs.press("k");
    await expect.poll(current).toContain("48.ts");
    // The diffs get shorter, so the browser moves them.
    await diffs.press("x");
    // The second x must reach 48.ts again. If the shift of the view made another file current,
    // that one would fold and 48.ts would stay closed.
    await expect.poll(() => isOpen("48.ts")).toBe("false");
    await diffs.press("x");
    await expect.poll(() => isOpen("48.ts")).toBe("true");
    // The last menu belongs to 49.ts while 48.ts is current, so this folds a file that the keys
    // would not act on.
    await diffs.getByRole("button", { name: "More" }).last().click();
    await page.getByRole("menuitem", { name: "Fold" }).click();
    await expect.poll(() => isOpen("49.ts")).toBe("false");

    await diffs.hover();
    await page.mouse.wheel(0, -10_000);
    await list.hover();
    await page.mouse.wheel(0, -10_000);
    // No key or click chose 10.ts: scrolling back to the top made it current.
    await expect.poll(current).toContain("10.ts");

    await goToLast();
    await diffs.press("v");
    // The whole record is compared, so v opened the file that was gone to, once, and nothing
    // before it had read a file.
    await expect.poll(() => bridge.requests("workspace.readFile")).toEqual([{ threadId: THREAD, filePath: "49.ts" }]);
  });

  test("a commit takes in no file that came since the list was read, unless the person presses again", async () => {
    const paths = ["one.txt"];
    const { bridge, page } = await openChanges(paths, {
      "delivery.state": () => ({ kind: "git", repos: [uncommittedRepo] }),
      "delivery.commit": () => ({ results: [{ status: "no-changes", dir: "", skipped: [] }] }),
    });
    const list = page.getByRole("navigation", { name: "Changed files" });
    await list.getByText("one.txt").waitFor();
    const commit = page.locator("[data-place=thread]").getByRole("button", { name: "Commit" });
    // The page has read its list with one.txt alone. The commit reads it again, finds this file
    // new and stops.
    paths.push("secret.txt");
    await commit.click();
    await page.getByText("secret.txt came since you looked.").waitFor();
    await list.getByText("secret.txt").waitFor();
    // No poll is needed: the warning is on the page, and the commit returns right after giving it,
    // before the service is called.
    expect(bridge.requests("delivery.commit")).toEqual([]);
    // After a warning the next press skips the comparison, so even a third file does not hold the
    // commit up again.
    paths.push("more.txt");
    await commit.click();
    await expect.poll(() => bridge.requests("delivery.commit").length).toBe(1);
  });

  test("a folder without Git gets what is confirmed, and nothing applied never reads as applied", async () => {
    const clean = (path: string) =>
      ({ category: "clean", path, change: "added", action: "create", copyHash: "a".repeat(64) }) as const;
    // Each apply takes the next result: a.ts refused, a.ts applied, and one in which nothing was
    // applied or skipped, for the conflict that is kept.
    const results = [
      { applied: [], skipped: [{ path: "a.ts", reason: "changed" as const, message: "It changed again." }] },
      { applied: [{ path: "a.ts", action: "create" as const }], skipped: [] },
      { applied: [], skipped: [] },
    ];
    // The dialog's numbers come from here: 3 unchecked did not fit into the list, 1 conflict and 1
    // excluded make the 2 others, and 1 clean is what the button offers.
    const counts = {
      clean: 1,
      alreadyApplied: 0,
      conflict: 1,
      excluded: 1,
      folderMissing: 0,
      unverified: 0,
      total: 5,
      unchecked: 3,
      notCompared: 0,
    };
    // No base but a file on both sides means that both added b.ts. With the reason "content" it is
    // a conflict that the person may keep.
    const [base, file] = [{ state: "absent" as const }, { state: "file" as const, size: 1, mode: 0o644 }];
    const { bridge, page } = await openChanges(["a.ts"], {
      "delivery.state": () => ({ kind: "folder", unapplied: counts }),
      "workspace.applyPlan": () => ({
        status: "ok",
        folder: { state: "available" },
        headChanged: false,
        entries: [
          clean("a.ts"),
          { category: "excluded", path: "link", change: "added", reason: "symlink" },
          {
            category: "conflict",
            path: "b.ts",
            change: "added",
            reason: "content",
            hint: { base, copy: file, folder: file },
          },
        ],
        counts,
        truncated: true,
      }),
      "delivery.apply": () => ({ ...results.shift()!, notApplied: [] }),
    });
    await page.getByTestId("delivery-apply").click();
    const dialog = page.getByRole("dialog", { name: "Apply to your folder?" });
    await dialog.getByText("3 more changes did not fit into this list.").waitFor();
    await dialog.getByText("2 other changes are not applied").waitFor();
    await dialog.getByRole("button", { name: "Apply 1 file" }).click();
    // A refusal leaves the dialog open with its reason, so the same button can be pressed again.
    await dialog.getByText("1 not applied: a.ts (It changed again.)").waitFor();
    await dialog.getByRole("button", { name: "Apply 1 file" }).click();
    await page.getByText("Applied 1 file to your folder").waitFor();
    const entries = [{ path: "a.ts", action: "create", copyHash: "a".repeat(64) }];
    // Both presses send the clean file alone, with the hash that the plan gave for it. The link
    // and the conflict are not sent.
    expect(bridge.requests("delivery.apply")).toEqual(Array(2).fill({ threadId: THREAD, entries }));

    await page.getByTestId("delivery-apply").click();
    await dialog.getByRole("button", { name: "Keep mine" }).click();
    // Until the third request arrives the last one is still the second apply, so this has to poll.
    // Keeping sends the conflict without a hash.
    await expect
      .poll(() => bridge.requests("delivery.apply").at(-1))
      .toEqual({ threadId: THREAD, entries: [{ path: "b.ts", action: "keep" }] });
  });

  test("where not everything was compared, nobody reads that nothing has changed", async () => {
    // The list is empty but also cut off, so an empty list alone does not prove that there are no
    // changes.
    const { page } = await openChanges([]);
    await page.getByText("Not all files could be compared").waitFor();
  });
});

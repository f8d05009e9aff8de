import { expect, test } from "vitest";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import type { ScriptedAnswers } from "#test/scripted-bridge.ts";
import { openCommentedThread, THREAD } from "../../transcript/comments/fixtures/commented-thread.ts";

describeWith("Chromium", "the changes of a thread", () => {
  const app = builtPage("index.html");

  /** The tool with a list that was cut off after these files. */
  async function openChanges(paths: string[], answers: ScriptedAnswers = {}) {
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
    await page
      .getByRole("button", { name: /^Changes/ })
      .first()
      .click();
    return { bridge, page };
  }

  test("keys go through the files, fold them and open them, also in capitals", async () => {
    const { bridge, page } = await openChanges(["a.ts", "b.ts", "c.ts"], {
      "workspace.listDir": () => ({ status: "ok", entries: [], truncated: false }),
      "workspace.readFile": () => ({ kind: "binary", size: 1, ext: "ts" }),
    });
    await page.getByText("3 files changed, maybe more").waitFor();
    const list = page.getByRole("navigation", { name: "Changed files" });
    await expect.poll(() => list.getByText("+100").count()).toBe(3);
    const diffs = page.getByRole("region", { name: "Diffs" });
    const current = () => list.locator("[aria-current=true]").textContent();
    const isOpen = () => diffs.getByRole("button", { name: "b.ts" }).first().getAttribute("aria-expanded");

    await diffs.press("J");
    await expect.poll(current).toContain("b.ts");
    await diffs.press("x");
    await expect.poll(isOpen).toBe("false");
    await diffs.press("X");
    await expect.poll(isOpen).toBe("true");
    await diffs.press("v");
    const request = { threadId: THREAD, filePath: "b.ts" };
    await expect.poll(() => bridge.requests("workspace.readFile")).toContainEqual(request);
  });

  test("where not everything was compared, nobody reads that nothing has changed", async () => {
    const { page } = await openChanges([]);
    await page.getByText("Not all files could be compared").waitFor();
  });
});

/*
 * Opens a thread in a browser page, answers its workspace calls with fixed replies, and checks
 * which files are read after Enter in the search dialog. It goes through the search by name first
 * and the search by text after it, on the same page.
 */
import { expect, test } from "vitest";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { openCommentedThread } from "../../../transcript/comments/fixtures/commented-thread.ts";

describeWith("Chromium", "the search in files", () => {
  const app = builtPage("index.html");

  test("Enter opens the first match, however late it came", async () => {
    const { bridge, page } = await openCommentedThread(app, {
      stored: [],
      answer: "Done.",
      answers: {
        "workspace.listDir": () => ({ status: "ok", entries: [], truncated: false }),
        "workspace.readFile": () => ({ kind: "binary", size: 1, ext: "ts", version: "1" }),
        "workspace.search": ({ query }) => ({
          status: "ok",
          entries: query === "none" ? [] : [{ path: `${query}.ts`, name: `${query}.ts`, kind: "file" }],
          truncated: false,
          scanLimitHit: query === "none",
        }),
        "workspace.searchText": ({ query }) => ({
          status: "ok",
          matches: [{ path: "text.ts", line: 1, column: 1, excerpt: query }],
          engine: "fallback",
          truncated: false,
        }),
      },
    });
    await page
      .getByRole("button", { name: /^Files/ })
      .first()
      .click();
    // The requests add up over the whole test, so the later check expects the file of the first
    // search as well.
    const opened = () => bridge.requests("workspace.readFile").map(({ filePath }) => filePath);
    const search = async (field: string, query: string, match: string) => {
      await page.getByRole("combobox", { name: field }).fill(query);
      // The answer comes some time after the typing. Waiting until the highlighted option carries
      // the new match keeps Enter from being pressed on an empty or earlier list.
      await page.locator("[role=option][data-highlighted]", { hasText: match }).waitFor();
      await page.keyboard.press("Enter");
    };

    await page.getByRole("button", { name: "Go to file" }).click();
    await page.getByRole("combobox", { name: "Go to file" }).fill("none");
    // The reply to this query has no entries but a reached scan limit. The next search therefore
    // starts from an empty list, and its match is one that came late.
    await page.getByText("No matches in what was searched").waitFor();
    await search("Go to file", "hat", "hat.ts");
    await expect.poll(opened).toEqual(["hat.ts"]);
    await page.getByRole("button", { name: "Show the file tree" }).click();
    await page.getByRole("button", { name: "Go to file" }).click();
    await page.getByRole("dialog").getByText("Text", { exact: true }).click();
    await search("Search in all files", "cap", "text.ts:1");
    await expect.poll(opened).toEqual(["hat.ts", "text.ts"]);
  });
});

/*
 * Drives the built page in Chromium through one long test of code selected in a diff: asked about,
 * sent to the thread, commented on, and found again from the comment. The scripted bridge gives
 * the answers, and the test swaps some of them halfway, so the steps depend on their order. The
 * first half needs the file to be listed as a change, the last part needs it to be gone from that
 * list.
 */
import { expect, test } from "vitest";
import type { LocalThreadComment } from "#ipc/comments.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { fail } from "#test/scripted-bridge.ts";
import { openCommentedThread, RUN, THREAD } from "../../transcript/comments/fixtures/commented-thread.ts";

const LINES = Array.from({ length: 400 }, (_, n) => `const hat${n} = ${n};`);

describeWith("Chromium", "code that is selected in the diffs", () => {
  const app = builtPage("index.html");

  test("it goes with a question, or with a comment that leads back to it", async () => {
    const stored: LocalThreadComment[] = [];
    // The answer to "workspace.changes" reads this variable at each call, so emptying it later
    // changes what the page is told after a reload.
    let files = [{ path: "src/hats.ts", status: "added" as const }];
    const { bridge, page } = await openCommentedThread(app, {
      stored,
      answer: "Hats are counted now.",
      answers: {
        "workspace.changes": () => ({
          status: "ok",
          files,
          truncated: false,
          unverified: 0,
          counts: { added: files.length, modified: 0, deleted: 0, total: files.length },
        }),
        "workspace.diffFile": ({ path }) => ({
          kind: "text",
          status: "added",
          path,
          oldContent: null,
          newContent: `${LINES.join("\n")}\n`,
        }),
        "runs.contextualAsk": () => ({ runId: RUN, status: "streaming" }),
      },
    });
    await page
      .getByRole("button", { name: /^Changes/ })
      .first()
      .click();
    const diffs = page.getByRole("region", { name: "Diffs" });
    // The text is matched as a substring. With " =" after the number, hat5 doesn't find hat50 as
    // well.
    const code = (line: number) => diffs.locator("[data-diff-text]").filter({ hasText: `hat${line} =` });
    // Drags from the start of one line to 120 pixels into another, so the last line may be taken
    // only in part. Both lines must be drawn, as they are measured before the button goes down.
    const select = async (from: number, to: number) => {
      const [first, last] = [(await code(from).boundingBox())!, (await code(to).boundingBox())!];
      await page.mouse.move(first.x + 1, first.y + 8);
      await page.mouse.down();
      await page.mouse.move(last.x + 120, last.y + 8, { steps: 4 });
      await page.mouse.up();
    };
    const actions = page.getByRole("group", { name: "Selected code actions" });
    // Colours that come in the middle of a selection would move where it begins.
    await code(2).locator("span").first().waitFor();

    await select(2, 3);
    await actions.getByRole("button", { name: "Ask" }).click();
    // Typed keys go to whatever has the focus, so the field must have it first.
    await page.locator("textarea:focus").waitFor();
    await page.keyboard.type("Why so many?");
    await page.getByRole("button", { name: "Ask", exact: true }).click();
    await expect.poll(() => bridge.requests("runs.contextualAsk")).toHaveLength(1);
    const [question] = bridge.requests("runs.contextualAsk");
    expect(question!.prompt).toMatch(
      /^Why so many\?\n\nsrc\/hats\.ts, lines 3 to 4:\n\n```\nconst hat2 = 2;\nconst hat3/,
    );
    await page.keyboard.press("Escape");

    // The first try is refused, and the words must still be in the field. The second click sends
    // them without filling it again, and the field goes away only then.
    bridge.answers["runs.submit"] = () => fail("rejected", "This thread is archived.", "rejected");
    await select(2, 3);
    await actions.getByRole("button", { name: "Ask" }).click();
    const words = page.getByRole("textbox", { name: "Question" });
    await words.fill("Sell fewer");
    await page.getByRole("button", { name: "Send to the thread" }).click();
    await page.getByRole("alert").getByText("Could not submit contextual prompt").first().waitFor();
    expect(await words.inputValue()).toBe("Sell fewer");
    bridge.answers["runs.submit"] = ({ runId }) => ({ runId, status: "preparing" });
    await page.getByRole("button", { name: "Send to the thread" }).click();
    await words.waitFor({ state: "detached" });

    await select(5, 5);
    await actions.getByRole("button", { name: "Comment" }).click();
    await page.getByRole("textbox", { name: "Comment" }).fill("Too many.");
    await page.keyboard.press("ControlOrMeta+Enter");
    const comment = page.getByTestId(/^thread-message-/);
    await comment.getByText("Too many.").waitFor();
    expect(bridge.requests("threads.comment")[0]!.location).toMatchObject({
      kind: "code",
      repoId: THREAD,
      file: "src/hats.ts",
      group: "uncommitted",
    });

    // The line must first leave the document. Otherwise the wait after the link would succeed
    // without the link having led anywhere.
    await diffs.evaluate((element) => (element.scrollTop = 5_000));
    await expect.poll(() => code(5).count()).toBe(0);
    await comment.getByRole("link", { name: "Open code location" }).click();
    await code(5).waitFor();

    // Once it is merged it is no change any more, and the file has it.
    files = [];
    // The content is given for this one path only, so the link has to ask for the file by the path
    // in the comment.
    bridge.answers["workspace.readFile"] = ({ filePath }) =>
      filePath === "src/hats.ts"
        ? { kind: "text", content: `${LINES.join("\n")}\n`, size: 9_000, ext: "ts", version: "1".repeat(64) }
        : { kind: "not-found" };
    await page.reload();
    await comment.getByRole("link", { name: "Open code location" }).click();
    await page.getByText("const hat5 = 5;").last().waitFor();
  });
});

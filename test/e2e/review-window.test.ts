/*
 * Takes a review through the window, from its start by keyboard to the end of the repair. A
 * scripted model server answers each request by the words in it, so reviewers, the fix and the
 * ordinary run each get their own reply. The fix's reply is held back by a promise, which gives
 * the test time to decide against one finding while the repair still runs.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { describeWith } from "#test/machine.ts";
import { modelServer } from "#test/model-server.ts";
import { showNewThread } from "#test/new-thread.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const FIX = "Fix what the review found";
/**
 * One finding for each priority from P0 to P2, and just the first names a place. Their order gives
 * the numbers F1 to F3 in the fix prompt.
 */
const FINDINGS = [
  { title: "Wool itches", priority: "P0", body: "Felt does not.", file: "hats.txt", lineStart: 1 },
  { title: "No price is told", priority: "P1", body: "Name one." },
  { title: "A comma is missing", priority: "P2", body: "Add it." },
];

describeWith("Chromium", "a review", () => {
  test("is started by keyboard, tells what it found, and the agent repairs what the person chooses", async () => {
    const fix = Promise.withResolvers<void>();
    const server = await modelServer(({ body }) => {
      const asked = JSON.stringify(body);
      // Asked about first, so a request that holds these words gets this answer whatever else it
      // quotes. The answer waits for `fix`, which the test resolves near its end.
      if (asked.includes(FIX)) return { text: "Felt it is.", until: fix.promise };
      if (!asked.includes("Review pass 1 of 1.")) return { text: "There are hats now." };
      // Only the security reviewer's instructions have these words, so it finds nothing while the
      // other one reports all three.
      const found = asked.includes("Hunt for injection") ? [] : FINDINGS;
      return { text: `\`\`\`tarn-findings\n${JSON.stringify(found)}\n\`\`\`` };
    });
    const application = await startApplication({ env: { TARN_OLLAMA_BASE_URL: `${server.url}/v1` } });
    const folder = await createRepository(join(await temporaryFolder(), "shop"), { "hats.txt": "" });
    const page = await showNewThread(application, folder, {
      prompt: "Sell hats",
      engineId: "api:custom-openai/scripted",
      place: "directory",
    });
    await page.getByText("There are hats now.").waitFor();
    // The scripted run writes no file, so the test makes the change that is to be reviewed.
    await writeFile(join(folder, "hats.txt"), "wool\n");

    await page.getByTestId("workspace-rail-changes").click();
    await page.getByRole("button", { name: "Review", exact: true }).press("Enter");
    await page.getByText("Then you choose what this thread fixes.").waitFor();
    // Space unticks this reviewer and the next, which leaves Correctness and Security: the "2
    // reviewers" below.
    await page.getByRole("checkbox", { name: "Conventions" }).press("Space");
    await page.getByRole("checkbox", { name: "Tests & contracts" }).press("Space");
    await page.getByRole("button", { name: "Start review" }).press("Enter");

    await page.getByRole("button", { name: "Reviewing…" }).waitFor();
    await page.getByText("This thread works in your folder, so no fix started by itself.").waitFor();
    await page.getByRole("button", { name: "2 reviewers" }).click();
    const reviewers = page.getByRole("list", { name: "Reviewers" }).getByRole("button");
    // The name and the result stand in separate elements, and their texts run together without a
    // space.
    await expect
      .poll(() => reviewers.allTextContents())
      .toEqual([expect.stringMatching(/^Correctness3 findings/), expect.stringMatching(/^Securityclean/)]);
    // P0 and P1 start ticked and P2 does not. This unticks P1 and the next line ticks P2, so two
    // remain: F1 and F3.
    await page.getByRole("checkbox", { name: "Fix: No price is told" }).press("Space");
    await page.getByRole("checkbox", { name: "Fix: A comma is missing" }).press("Space");
    await page.getByRole("button", { name: "Fix 2 findings" }).press("Enter");
    await page.getByText("2 being fixed").waitFor();
    const isAsked = (words: string) => server.prompts.some(({ body }) => JSON.stringify(body).includes(words));
    // The others the agent only knows of.
    const fixPrompt = /Fix what the review found(?:(?!### F2).)*### F3: A comma is missing/;
    // The pattern reaches F3 only if no "### F2" stands before it. JSON writes line breaks as
    // escapes, so `.` can run through the whole prompt.
    await expect.poll(() => server.prompts.some(({ body }) => fixPrompt.test(JSON.stringify(body)))).toBe(true);

    // To decide against a finding is a sentence to the agent.
    await page.getByRole("button", { name: "Leave as it is…" }).click();
    // The keys go to whatever has the focus, so the button must have put it into the field for the
    // reason.
    await page.keyboard.type("They are sold out.");
    await page.keyboard.press("Enter");
    await page.getByText("1 being fixed").waitFor();
    await expect.poll(() => page.getByText("left as it is", { exact: true }).count()).toBe(2);
    // Released only now, since "1 being fixed" can be seen only while the fix runs.
    fix.resolve();
    await page.getByText("fix finished").waitFor();
    expect(isAsked("Leave “Wool itches” as it is. They are sold out.")).toBe(true);
  });
});

/*
 * Follows one change of a thread through the window: from the thread's copy to a commit, to a pull
 * request and into the person's folder. The test writes into the copy itself, where an agent
 * would, and reads the result from the page, the fake GitHub and the folder. The steps build on
 * each other: a commit must succeed before it can be sent or merged, and the second round needs
 * the first merge.
 */
import { globSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { FakeGithub, githubProgram } from "#test/github-cli.ts";
import { describeWith } from "#test/machine.ts";
import { showNewThread } from "#test/new-thread.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

describeWith("Chromium", "a thread's changes", () => {
  test("go from its copy to a branch, to GitHub and to the person's folder, and who refuses them says why", async () => {
    const github = new FakeGithub();
    // Put first, so that the fake GitHub program is found before an installed one.
    const PATH = `${await githubProgram(github)}:${process.env["PATH"]}`;
    const application = await startApplication({ env: { PATH, TARN_DOCKER_BIN: "/nowhere/docker" } });
    const folder = await createRepository(join(await temporaryFolder(), "shop"), { "hats.txt": "wool\n" });
    const remote = join(await temporaryFolder(), "remote.git");
    runGit(folder, "init", "--quiet", "--bare", remote);
    // Git swaps the GitHub address for the bare repository on disk, so pushes stay on this machine
    // while the remote still reads as ada/shop.
    runGit(folder, "config", `url.${remote}.insteadOf`, "https://github.com/ada/shop.git");
    runGit(folder, "remote", "add", "origin", "https://github.com/ada/shop.git");
    runGit(folder, "push", "--quiet", "origin", "main");
    const hook = join(folder, ".git/hooks/commit-msg");
    // Refuses any commit and prints its reason; the window has to show both the hook's name and
    // that reason.
    await writeFile(hook, "#!/bin/sh\necho 'subject must name a ticket, like SHOP-123'\nexit 1\n", { mode: 0o755 });

    const page = await showNewThread(application, folder, {
      prompt: "Sell felt hats",
      engineId: "api:custom-openai/scripted",
    });
    await page.getByTestId("workspace-rail-changes").click();
    await page.getByText("Nothing has changed yet").waitFor();

    const [copy] = globSync(join(application.dataDir, "controller/workspaces/*/files"));
    await writeFile(join(copy!, "hats.txt"), "felt\n");
    const place = (id: string) => page.locator(`[data-place=${id}]`);
    await place("thread").getByText("Changes not committed").waitFor();
    await page.getByRole("button", { name: "Commit changes" }).click();
    await place("thread").getByText("Refused by the commit-msg hook").waitFor();
    await place("thread").getByText("subject must name a ticket, like SHOP-123").waitFor();

    await page.getByRole("button", { name: "Ask the agent…" }).click();
    const prompt = page.getByRole("textbox", { name: "Message" });
    // The hook's words land in the message box, where the person can still change them.
    await expect.poll(() => prompt.textContent()).toContain("subject must name a ticket, like SHOP-123");

    // A script without commands ends with success, so the same commit now goes through.
    await writeFile(hook, "#!/bin/sh\n");
    await place("thread").getByRole("button", { name: "Commit again" }).click();
    await place("thread").getByText("Everything committed").waitFor();

    await page.getByRole("button", { name: "All ways out" }).click();
    // What can't be done now can be reached all the same, with its reason.
    const commit = page.getByRole("menuitem", { name: "Commit changes nothing to commit" });
    await page.keyboard.press("Home");
    // The entry can be highlighted although it is disabled. Enter on it must leave the menu open,
    // since the next step clicks another entry of it.
    await expect.poll(() => commit.getAttribute("data-highlighted")).not.toBeNull();
    expect(await commit.getAttribute("aria-disabled")).toBe("true");
    await page.keyboard.press("Enter");
    await page.getByRole("menuitem", { name: /^Open pull request/ }).click();
    await place("remote").getByText("is open").waitFor();
    expect(github.pulls).toMatchObject([{ repo: "ada/shop", baseRefName: "main" }]);

    await place("folder").getByRole("button", { name: "Merge…" }).click();
    const dialog = page.getByRole("dialog", { name: "Merge into main?" });
    await dialog.getByText("hats.txt").waitFor();
    // Opening the dialog must not touch the folder; the file changes after the button is pressed.
    expect(await readFile(join(folder, "hats.txt"), "utf8")).toBe("wool\n");
    await dialog.getByRole("button", { name: "Merge 1 commit" }).click();
    await place("folder").getByText("main has all of it").waitFor();
    expect(await readFile(join(folder, "hats.txt"), "utf8")).toBe("felt\n");

    await writeFile(join(copy!, "shoes.txt"), "canvas\n");
    await place("thread").getByRole("button", { name: "Commit" }).click();
    await place("folder").getByText("main lacks 1 commit").waitFor();
    // A commit of the person's own makes main and the thread's branch part ways, so the button
    // offers an update before the merge, and afterwards the folder needs the files of both sides.
    await writeFile(join(folder, "socks.txt"), "cotton\n");
    runGit(folder, "add", "--all");
    runGit(folder, "commit", "--quiet", "--message=Mine");
    await place("folder").getByRole("button", { name: "Update and merge…" }).click();
    await dialog.getByRole("button", { name: "Update and merge 1 commit" }).click();
    await place("folder").getByText("main has all of it").waitFor();
    expect(runGit(folder, "ls-files")).toBe("hats.txt\nshoes.txt\nsocks.txt\n");

    // The transcript leads to what a commit changed.
    await page
      .getByTestId(/^run-commit-[\da-f]+$/)
      .first()
      .click();
    await page.getByRole("region", { name: "Diffs" }).getByText("felt").waitFor();
  });
});

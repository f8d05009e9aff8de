/*
 * Takes published pages through feedback, revision and building, in the thread's page and in the
 * artifact's own window. The scripted model picks its answer mainly from the last message it is
 * sent, so retries and restarts do not put it out of step. In between, the tests kill the
 * controller, drop a save, reload the window and archive the thread, and check that what the
 * person wrote is kept or reaches the agent.
 */
import { expect, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { artifactWindow } from "#test/artifact-window.ts";
import { describeWith } from "#test/machine.ts";
import { modelServer } from "#test/model-server.ts";
import { showNewThread } from "#test/new-thread.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const fieldsWith = (hour: string) => [
  { id: "line", label: "The line", kind: "text", proposed: "With you on Thursday" },
  { id: "hour", label: "The last hour", kind: "text", proposed: hour },
];
/**
 * The h2 matters: a comment on the paragraph is reported under it, as "Comment on Weekends".
 */
const pageWith = (text: string) => [
  { path: "index.html", content: `<!doctype html><h1>Delivery</h1><h2>Weekends</h2><p>${text}</p>` },
];

describeWith("Chromium", "an artifact", () => {
  test("is published, answered by the person, revised by the agent, and then built", async () => {
    const publish = (input: object) => ({ tools: [{ tool: "publish_web_artifact", input }] });
    const server = await modelServer(({ body }) => {
      const asked = JSON.stringify(body.messages.at(-1));
      // Reads the 36-character id after a label, and throws when the label is missing.
      const told = (name: string) => new RegExp(`${name}([0-9a-f-]{36})`).exec(asked)![1];
      if (asked.includes("Build it")) return { text: "Built." };
      if (asked.includes("Updated web artifact")) return { text: "The plan is revised." };
      if (asked.includes("Published web artifact")) return { text: `See [this page](/a/${told("/a/")}).` };
      // A revision names the artifact and the revision that the person reviewed, and both ids come
      // from the feedback message itself.
      if (asked.includes("Revise the existing artifact"))
        return publish({
          slug: told("Artifact: /a/"),
          base_revision: told("Reviewed revision: "),
          preserve_files: true,
          files: pageWith("Friday’s orders arrive on Tuesday"),
          feedback: { fields: fieldsWith("13:30") },
        });
      return publish({
        title: "The plan",
        files: pageWith("Friday’s orders arrive on Wednesday"),
        feedback: { fields: fieldsWith("14:00") },
      });
    });
    const application = await startApplication({ env: { TARN_OLLAMA_BASE_URL: `${server.url}/v1` } });
    const folder = await createRepository(`${await temporaryFolder()}/shop`, { "hats.txt": "" });
    const page = await showNewThread(application, folder, {
      prompt: "Plan the delivery day",
      engineId: "api:custom-openai/scripted",
      mode: "planning",
      place: "directory",
    });
    await page.getByRole("link", { name: "this page" }).click();

    const viewer = await artifactWindow(application);
    const artifact = viewer.frameLocator("iframe");
    // Also finds the entries of the history further down, since those are list items too.
    const question = (name: string) => viewer.getByRole("listitem").filter({ hasText: name });
    await question("The line").getByRole("button", { name: "Confirm" }).click();
    await artifact.getByText("Friday’s orders").selectText();
    await viewer.getByRole("button", { name: "Comment", exact: true }).click();
    await viewer.keyboard.type("Can’t it be Tuesday?");
    await viewer.getByRole("button", { name: "Add comment" }).click();
    // The reload drops what only the window holds, so the draft must be saved first.
    await viewer.getByText("Draft saved").waitFor();
    await viewer.reload();
    // The line is confirmed and the hour still open; the comment does not count as an answer.
    await viewer.getByText("1 of 2 answered").waitFor();
    const before = application.controllerPid()!;
    process.kill(before, "SIGKILL");
    // Passes only with a new process: the old pid, and null while none runs, both count as not
    // yet.
    await expect.poll(() => [before, null].includes(application.controllerPid())).toBe(false);
    // Nobody answers the first save.
    await viewer.route("**/draft", (route) => route.abort(), { times: 1 });
    // The abort is good for one request, so a second try gets through.
    await viewer.getByLabel("Additional feedback").fill("Thanks");
    await viewer.getByText("Draft saved").waitFor();
    // What was written counts without being saved first.
    await question("The last hour").getByRole("button", { name: "Change" }).click();
    // Selecting all first makes 13:30 replace the proposed 14:00 instead of joining it.
    await viewer.keyboard.press("ControlOrMeta+A");
    await viewer.keyboard.type("13:30");
    await viewer.getByRole("button", { name: "Review and send" }).click();
    await viewer.getByRole("button", { name: "Send feedback" }).click();

    await viewer.getByRole("button", { name: "Open new version" }).click();
    await artifact.getByText("Friday’s orders arrive on Tuesday").waitFor();
    await question("The last hour").getByText("13:30").waitFor();
    // All prompts are searched, because the feedback need not be in the last one.
    const asked = JSON.stringify(server.prompts.map(({ body }) => body));
    for (const line of [
      "- The line: With you on Thursday (confirmed).",
      "- The last hour: 13:30 (changed; previously 14:00).",
      "- Comment on Weekends: Can’t it be Tuesday?",
      "> Friday’s orders arrive on Wednesday",
    ])
      expect(asked).toContain(line);
    await viewer.getByRole("button", { name: "History" }).click();
    // The first version must still show Wednesday, although the revision changed the same file.
    await question("v1").getByRole("link", { name: "Open" }).first().click();
    await viewer.getByText("You are reviewing an earlier version.").waitFor();
    await artifact.getByText("Friday’s orders arrive on Wednesday").waitFor();

    await viewer.getByRole("link", { name: "Back to thread" }).click();
    await page.getByText("The plan is revised.").waitFor();
    await page.getByRole("link", { name: "The plan · v1" }).waitFor();
    const prompt = page.getByRole("textbox", { name: "Message" });
    await prompt.fill("Build it");
    await prompt.press("Enter");
    await page.getByText("Built.").waitFor();
  });

  test("brings what the person says to an agent, whatever the thread does meanwhile", async () => {
    // While this is true, a request to revise fails. It has to change before Retry is pressed.
    let isDown = true;
    // Keeps the answer to "Build it" open, and so the thread at work, until the test resolves it.
    const building = Promise.withResolvers<void>();
    const server = await modelServer(({ body }) => {
      const asked = JSON.stringify(body.messages.at(-1));
      const told = (name: string) => new RegExp(`${name}([0-9a-f-]{36})`).exec(asked)![1];
      if (asked.includes("Build it")) return { text: "Built.", until: building.promise };
      // Matches the result of both publishings, so the thread ends up with the same sentence
      // twice.
      if (asked.includes("web artifact")) return { text: `See [this page](/a/${told("/a/")}).` };
      if (!asked.includes("Revise the existing artifact"))
        return {
          tools: [
            {
              tool: "publish_web_artifact",
              input: { title: "The plan", files: pageWith("One"), feedback: { fields: fieldsWith("14:00") } },
            },
          ],
        };
      if (isDown) return { error: { status: 400, message: "Too long" } };
      const input = {
        slug: told("Artifact: /a/"),
        base_revision: told("Reviewed revision: "),
        files: pageWith("Two"),
        feedback: { fields: fieldsWith("12:45") },
      };
      return { tools: [{ tool: "publish_web_artifact", input }] };
    });
    const application = await startApplication({ env: { TARN_OLLAMA_BASE_URL: `${server.url}/v1` } });
    const folder = await createRepository(`${await temporaryFolder()}/shop`, { "hats.txt": "" });
    const page = await showNewThread(application, folder, {
      prompt: "Plan the delivery day",
      engineId: "api:custom-openai/scripted",
      mode: "planning",
      place: "directory",
    });
    await page.getByRole("link", { name: "this page" }).click();
    const viewer = await artifactWindow(application);
    // The box is set either way, so the outcome does not hang on its earlier state.
    const send = async (revise: boolean) => {
      await viewer.getByRole("button", { name: "Review and send" }).click();
      await viewer.getByLabel("Ask the agent to revise this artifact").setChecked(revise);
      await viewer.getByRole("button", { name: "Send feedback" }).click();
    };

    await viewer
      .getByRole("listitem")
      .filter({ hasText: "The last hour" })
      .getByRole("button", { name: "Change" })
      .click();
    await viewer.keyboard.press("ControlOrMeta+A");
    await viewer.keyboard.type("12:45");
    await send(false);
    await viewer.getByRole("status").getByText("Your comments are in the thread.").waitFor();
    await viewer.getByText("1 of 2 answered").waitFor();
    const prompt = page.getByRole("textbox", { name: "Message" });
    await prompt.fill("Build it");
    await prompt.press("Enter");
    // Without a revision the remarks only go into the thread, and must reach the agent ahead of
    // the next prompt. JSON escapes the line breaks, so the dots in the pattern can span the whole
    // body.
    await expect
      .poll(() => JSON.stringify(server.prompts.at(-1)!.body))
      .toMatch(/12:45 \(changed; previously 14:00\).*Build it/);

    // The thread works, the controller ends meanwhile, and the revision fails at first.
    await viewer.getByLabel("Additional feedback").fill("Wider");
    await send(true);
    await viewer.getByRole("status").getByText("once its current work is done").waitFor();
    // The kill comes while the build is held and the revision waits behind it, so the new
    // controller has to take up the waiting revision by itself.
    const before = application.controllerPid()!;
    process.kill(before, "SIGKILL");
    await expect.poll(() => [before, null].includes(application.controllerPid())).toBe(false);
    building.resolve();
    await viewer.getByRole("status").getByText("The revision ended early.").waitFor();
    isDown = false;
    await page.getByRole("button", { name: "Retry" }).click();
    await viewer.getByRole("button", { name: "Open new version" }).click();
    await viewer.frameLocator("iframe").getByText("Two").waitFor();

    // The second such sentence follows the revision, so the revising run has given its last answer
    // before the thread is archived.
    await page.getByText("See this page.").nth(1).waitFor();
    // The id is the third part of the hash: "#/x/id" splits into "#", "x" and "id".
    const archived = { threadId: new URL(page.url()).hash.split("/")[2], value: true };
    await page.evaluate(`tarnLocal.invoke("threads.setArchived", ${JSON.stringify(archived)})`);
    await viewer.getByLabel("Additional feedback").fill("Narrower");
    await send(true);
    await viewer.getByText("This thread is archived. Restore it to continue.").waitFor();
    await viewer.getByText("Draft saved").waitFor();
    await viewer.reload();
    // The refused text comes back from the saved draft; polling allows for it being filled in
    // after the page loads.
    await expect.poll(() => viewer.getByLabel("Additional feedback").inputValue()).toBe("Narrower");
  });
});

/*
 * Follows skills from where they are stored to what a run and a person get to see of them. The
 * first test brings in one skill from an archive and another through a link in the home folder,
 * then starts three threads in a row and reads the tools' answers from their events. Between the
 * threads it turns one skill off and rewrites the other, so the order of the steps is part of the
 * test. The second test imports an archive through the window and opens the skill there.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { LocalSkillImport } from "#ipc/skills.ts";
import { startApplication } from "#test/application.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { zipOfEntries } from "#test/zip.ts";

const ENGINES = {
  Codex: "codex:gpt-5.5",
  "Claude Code": "claude-code:sonnet",
  Ollama: "api:custom-openai/scripted",
};

/**
 * The description is what a run is offered at first, while the instructions come with the skill
 * tool's answer. The tests tell the two apart by these texts.
 */
const skillText = (name: string, instructions: string) =>
  `---\nname: ${name}\ndescription: How we sell ${name}.\n---\n\n${instructions}`;

describeWith("Codex and Claude Code", "a run", () => {
  test.each(Object.entries(ENGINES))("of %s uses the skills that are on, as they are now", async (_, engineId) => {
    const load = (name: string) => ({ tools: [{ tool: "skill", input: { name } }] });
    // The steps are used up in order, one for each request: four for the first thread, three for
    // the second, two for the third. Adding a step moves the request numbers that offered() is
    // given further down.
    const { controller, dataDir, home, projectId, server } = await controllerWithAgents([
      load("hats"),
      { tools: [{ tool: "skill_read", input: { skillName: "hats", path: "sizes.md" } }] },
      load("shoes"),
      { text: "Done." },
      load("hats"),
      load("shoes"),
      { text: "Done." },
      load("hats"),
      { text: "Done." },
    ]);

    const archive = join(dataDir, "../hats.zip");
    const files = { "SKILL.md": skillText("hats", "Brush them."), "sizes.md": "From 52 to 62." };
    const entries = Object.entries(files).map(([name, content]) => ({ name: `hats/${name}`, content }));
    await writeFile(archive, zipOfEntries(entries));
    const { skill } = await controller.request<LocalSkillImport>("importSkill", { path: archive });

    const shoes = join(dataDir, "../shoes");
    await mkdir(shoes);
    await writeFile(join(shoes, "SKILL.md"), skillText("shoes", "Polish them."));
    await mkdir(join(home, ".agents/skills"), { recursive: true });
    // The skill is linked and not imported, so the folder outside stays its source and can be
    // rewritten later.
    await symlink(shoes, join(home, ".agents/skills/shoes"));

    /** Asks in a new thread, and gives what the tools answered. */
    const answersTo = async (prompt: string) => {
      const conversation = new Conversation(controller);
      const { threadId } = conversation;
      const intent = { prompt, engineId, mode: "implementing" };
      const start = { threadId, projectId, place: "directory", intent };
      const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
      conversation.follow(firstRun.id);
      await conversation.ended(firstRun.id);
      expect(await conversation.endOf(firstRun.id)).toEqual(["done", null, "Done."]);
      return conversation
        .events(firstRun.id)
        .flatMap(({ kind, data }) => (kind === "tool.result" ? [JSON.stringify(data)] : []));
    };
    // With the g flag the match gives whole matches and no groups, or null when there are none. A
    // skill described twice in a request would show up twice.
    const offered = (request: number) =>
      /How we sell (hats|shoes)/g[Symbol.match](JSON.stringify(server.prompts[request]));

    // JSON.stringify writes line breaks as \n in two characters, so the dot in the first pattern
    // can run from the instructions to the list of the skill's files.
    expect(await answersTo("Sell something")).toEqual([
      expect.stringMatching(/Brush them\..*- sizes\.md/),
      expect.stringContaining("From 52 to 62."),
      expect.stringContaining("Polish them."),
    ]);
    expect(offered(0)).toEqual(["How we sell hats", "How we sell shoes"]);

    await controller.request("setSkillEnabled", { ref: skill.ref, enabled: false });
    await writeFile(join(shoes, "SKILL.md"), skillText("shoes", "Lace them."));
    // The script asks for both skills again. The one turned off is not found, and the other comes
    // with the text written a moment ago, without a new import.
    expect(await answersTo("Sell something")).toEqual([
      expect.stringContaining("not found."),
      expect.stringContaining("Lace them."),
    ]);
    // The first thread made requests 0 to 3, so 4 is the first of the second thread.
    expect(offered(4)).toEqual(["How we sell shoes"]);

    // The hats skill is still off here. A prompt that asks for it by name in these words gets it
    // all the same.
    expect(await answersTo("Activate the `hats` skill using the skill tool before proceeding.")).toEqual([
      expect.stringContaining("Brush them."),
    ]);
  });
});

describeWith("Chromium", "the person", () => {
  test("imports a skill from an archive, and reads it", async () => {
    const archive = join(await temporaryFolder(), "hats.zip");
    await writeFile(archive, zipOfEntries([{ name: "hats/SKILL.md", content: skillText("hats", "Brush them.") }]));
    const application = await startApplication();
    onTestFinished(() => application.end());
    const page = await application.firstPage();
    await page.getByRole("button", { name: "Set up later" }).click();
    await page.evaluate("location.hash = '/skills'");
    // This begins before the click and is awaited after it, since the click is what opens the
    // dialog to be answered.
    const choosing = application.desktop({ do: "answer", with: archive });
    await page.getByRole("button", { name: "Import folder" }).click();
    await choosing;
    await page.getByRole("button", { name: "Read hats skill" }).click();
    await page.getByRole("dialog").getByText("Brush them.").waitFor();
  });
});

/*
 * Takes one organization page through its life in the real window: written, merged, restored,
 * moved, linked and archived. The person's part goes through the interface, the agent's through
 * the page's own bridge, and the stored Markdown is read back over that bridge too. The steps
 * share one application and build on each other: the page starts at `prices`, lives at
 * `what-it-costs` after the move, and later steps look for sentences that earlier ones left.
 */
import { expect, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { describeWith } from "#test/machine.ts";

const shared = { scope: { kind: "org" } };

describeWith("Chromium", "the wiki", () => {
  test("keeps what a person and an agent write, and its links lead on after a move and an archive", async () => {
    const page = await (await startApplication()).firstPage();
    // Runs the operation inside the page and hands back only the value of an answer that is ok;
    // any other fails the test here. The request is spread after the shared scope, so it could
    // name a scope of its own.
    const call = async (operation: string, request: object) => {
      // biome-ignore lint/suspicious/noExplicitAny: the page's own bridge answers
      const answer = await page.evaluate<any>(
        `tarnLocal.invoke("wiki.${operation}", ${JSON.stringify({ ...shared, ...request })})`,
      );
      expect(answer).toMatchObject({ ok: true });
      return answer.value;
    };
    const textOf = async (path: string): Promise<string> => (await call("read", { path })).markdown;
    // Reads right before it saves, so the change builds on the newest revision whatever an open
    // editor began with. Only the first occurrence of the text is replaced, and a `$&` or the like
    // in the new text would be read as a pattern.
    const agentReplaces = async (path: string, text: string, by: string) => {
      const { markdown, revision } = await call("read", { path });
      const change = { path, markdown: markdown.replace(text, by), baseRevision: revision, operation: "update" };
      expect(await call("save", change)).toMatchObject({ status: "saved" });
    };
    // Without the exact match, "Archive" would also find a button such as "Archive page".
    const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
    const dialog = page.getByRole("dialog");

    await page.getByRole("button", { name: "Set up later" }).click();
    await button("Tools").click();
    await page.getByRole("menuitem", { name: "Knowledge" }).click();

    // A page, and from its text a link to another that is made on the way.
    await button("New page").click();
    await dialog.getByLabel("Title").fill("Prices");
    await button("Create page").click();
    const editor = page.locator(".ProseMirror");
    // Typed keys go to whatever has the focus, so the editor must have it first.
    await page.locator(".ProseMirror:focus").waitFor();
    await page.keyboard.type("Rates stand here.\nLimits stand there.\n/subpage");
    await page.getByText("New page (subpage)").waitFor();
    await page.keyboard.press("Enter");
    await dialog.getByLabel("Title").fill("Heavy / large");
    await button("Create page").click();
    await dialog.waitFor({ state: "detached" });
    await editor.press("Control+s");
    await button("Edit").waitFor();
    // The slash in the title makes no further level: "Heavy / large" becomes `heavy-large` below
    // `prices`, and only the slash between the two is in the path, as `%2F`.
    const link = "[Heavy / large](/app/wiki?path=prices%2Fheavy-large&scope=org)";
    expect(await textOf("prices")).toBe(`# Prices\n\nRates stand here.\n\nLimits stand there.\n\n${link}\n`);

    // Changes apart from each other come together, those of the same words are the person's to choose.
    await button("Edit").click();
    await editor.getByText("Rates stand").click();
    await page.keyboard.press("End");
    await page.keyboard.type(" Mine.");
    // The editor is open with unsaved words in the first paragraph while the agent saves the
    // third, so the person's save meets a newer revision.
    await agentReplaces("prices", "Limits stand there.", "Limits are gone.");
    await button("Save").click();
    // The button is there again once the save is through, so this click also waits for it, and
    // opens the merged text for the next round.
    await button("Edit").click();
    expect(await textOf("prices")).toContain("Rates stand here. Mine.\n\nLimits are gone.");
    await editor.getByText("Rates stand").click();
    await page.keyboard.press("End");
    await page.keyboard.type(" Mine again.");
    // This time both sides changed the same paragraph: the person's ends in "Mine again.", the
    // agent's begins with "Rates changed."
    await agentReplaces("prices", "Rates stand here.", "Rates changed.");
    await button("Save").click();
    await button("Take theirs").click();
    await button("Edit").waitFor();
    // The line break right after "Mine." shows that "Mine again." was left out.
    expect(await textOf("prices")).toContain("Rates changed. Mine.\n");
    await button("History").click();
    // The text that was passed over for the agent's is kept as a version: restoring the first one
    // listed brings "Mine again." back.
    await button("Restore version").first().click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Restore version" }).click();
    await page.getByText("Version restored").waitFor();
    expect(await textOf("prices")).toContain("Rates stand here. Mine. Mine again.\n\nLimits are gone.");

    await page.getByRole("button", { name: "More page actions" }).click();
    await page.getByRole("menuitem", { name: "Move page…" }).click();
    await dialog.getByLabel("Page address").fill("What it costs");
    await button("Move page").click();
    await expect.poll(() => page.url()).toContain("path=what-it-costs");
    // The page below moved along, and the link to it was rewritten: `prices%2Fheavy-large` is now
    // `what-it-costs%2Fheavy-large`.
    expect(await textOf("what-it-costs")).toContain(link.replace("prices", "what-it-costs"));

    await page.getByRole("link", { name: "Heavy / large" }).click();
    await page.getByRole("heading", { name: "Heavy / large" }).waitFor();
    await page.getByRole("button", { name: "More page actions" }).click();
    await page.getByRole("menuitem", { name: "Archive page" }).click();
    // The first try is refused, as the page above still links here. The dialog stays open for a
    // replacement to be chosen.
    await button("Archive").click();
    await dialog.getByRole("alert").getByText("Choose a replacement page").waitFor();
    await button("Redirect existing wiki links: No replacement").click();
    await page.getByRole("option", { name: "what-it-costs" }).click();
    await button("Archive").click();
    // The `&` right after the path rules out the archived page, whose address goes on with
    // `%2Fheavy-large`.
    await expect.poll(() => page.url()).toMatch(/path=what-it-costs&/);
    expect(await textOf("what-it-costs")).toContain("(/app/wiki?path=what-it-costs&scope=org)");

    // What was archived comes back, from before the move too.
    await button("Show versions").click();
    await button("Restore version").last().click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Restore version" }).click();
    await button("Edit").waitFor();
    // The page comes back below the new address, though the restored version may date from the old
    // one.
    expect(await textOf("what-it-costs/heavy-large")).toBe("# Heavy / large");
    // The move changed the address alone, so the title is still "Prices".
    await page.getByLabel("Above this page").getByRole("button", { name: "Prices" }).click();
    await page.getByRole("heading", { name: "Prices" }).waitFor();

    // Who clicks into a cell wants to write there, not to replace it, nor to move those of other rows.
    const table = "| To | Price | Days |\n| -- | --: | - |\n| Norway | 69 |\n| Chad |";
    await agentReplaces("what-it-costs", "Limits are gone.", `\`\`\`\n/rates gives all.\n\`\`\`\n\n${table}`);
    await button("Edit").click();
    await editor.getByRole("cell", { name: "Norway" }).click();
    await page.keyboard.press("End");
    await page.keyboard.type(" and Sweden");
    // Three columns: from Norway, two tabs reach the end of its row, the third Chad, the fifth the
    // end of that row, and the sixth begins a new row for Peru.
    for (let cell = 0; cell < 6; cell++) await page.keyboard.press("Tab");
    await page.keyboard.type("Peru");
    await button("Save").click();
    await button("Edit").waitFor();
    // Rows with fewer cells than the head are written back as short as they were, and the new row
    // is just as short.
    expect(await textOf("what-it-costs")).toContain(`${table.replace("Norway", "Norway and Sweden")}\n| Peru |`);

    // A new image builds on the page as it is now, the text still on what it was begun with.
    await button("Edit").click();
    await editor.getByText("/rates gives all.").click();
    await page.keyboard.press("End");
    await agentReplaces("what-it-costs", "Rates stand here.", "Rates are new.");
    // The wait begins before the click, or the event could pass unheard.
    const choosing = page.waitForEvent("filechooser");
    await button("Image").click();
    const image = { name: "map.png", mimeType: "image/png", buffer: Buffer.from("image") };
    await (await choosing).setFiles(image);
    await page.getByText("Image uploaded").waitFor();
    await button("Save").click();
    await button("Edit").waitFor();
    // The agent's sentence and the image are both there, and the image stands behind the code
    // block in which the cursor was, not inside it.
    expect(await textOf("what-it-costs")).toMatch(
      /Rates are new\..*\/rates gives all\.\n```\n\n!\[map\]\(\.\.\/assets\/\d+-map\.png\)/s,
    );

    // Old links lead to where a page is now, and those to none begin it where they look for it.
    const links = "[Old](/app/wiki?path=prices&scope=org) and [[zones/north|the map]]";
    // One link names the address from before the move, the other a page that doesn't exist.
    await agentReplaces("what-it-costs", "Rates are new.", links);
    await page.getByRole("link", { name: "Old" }).click();
    await button("Go to the page").click();
    await button("the map").click();
    await button("Create page").click();
    await editor.press("Control+s");
    await button("Edit").waitFor();
    // The title comes from the last part of the path, not from the link's label "the map".
    expect(await textOf("zones/north")).toBe("# North\n");
  });
});

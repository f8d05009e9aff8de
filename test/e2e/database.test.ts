/*
 * Goes through a thread's database panel as a person does: start the Postgres service from
 * apps.yml, create a table in the console, add a row, edit it and save both changes. Each step
 * needs the one before it, as the table made in the console is the one edited afterwards.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { showNewThread } from "#test/new-thread.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const APPS = `services:
  db:
    image: test/postgres:15
    environment: {POSTGRES_USER: app, POSTGRES_PASSWORD: secret, POSTGRES_DB: shop}
    ports: [5432]
`;

describeWith(["Chromium", "a Docker engine"], "the databases of a thread", () => {
  test("are started, asked and edited beside the talk", async () => {
    const folder = await temporaryFolder();
    await writeFile(join(folder, "apps.yml"), APPS);
    const application = await startApplication();
    onTestFinished(async () => {
      await application.end();
      await removeContainersOf(application.dataDir);
    });
    const page = await showNewThread(application, folder);
    // The run ends in failure here, and the database is worked with all the same.
    await page.getByRole("heading", { name: "Run failed" }).waitFor();

    const button = (name: string) => page.getByRole("button", { name, exact: true });
    await button("Database").click();
    await button("Start services").click();
    await page.getByText("This connection has no tables.").waitFor();
    await button("Console").click();
    await page.getByRole("textbox", { name: "Statement" }).focus();
    await page.keyboard.insertText("CREATE TABLE hats (id int PRIMARY KEY, name text DEFAULT 'felt')");
    await page.keyboard.press("ControlOrMeta+Enter");
    // The key press is followed by this second step, and the table has to exist before the console
    // is closed.
    await button("Run for real").click();
    await button("Close the console").click();

    await page.getByRole("button", { name: "hats" }).click();
    await button("Row").click();
    // The name is left out, so the row gets the column's default, felt, which the next edit looks
    // for.
    await page.getByLabel("id value").fill("1");
    await page.keyboard.press("Enter");
    await button("Save changes").click();
    await page.getByText("felt", { exact: true }).dblclick();
    await page.getByLabel("name value").fill("wool");
    await page.keyboard.press("Enter");
    // The statement is shown before it is saved. It names the row by id, the table's primary key.
    await page.getByText(`UPDATE "public"."hats" SET "name" = 'wool' WHERE "id" = '1'`).waitFor();
    await button("Save changes").click();
    await page.getByText("Updated 1 in public.hats").waitFor();
    await expect.poll(() => page.getByLabel("Changes not saved").count()).toBe(0);
  });
});

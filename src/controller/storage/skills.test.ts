/*
 * Runs the skill library with real folders on disk: the life of an imported skill, the choice of
 * skills for a run, and the limits on what is reported and kept. One built-in skill is always in
 * the list, so the expected results include it.
 */
import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { skills as contract } from "#ipc/skills.ts";
import type { Skill } from "#lib/skills-library/skill.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/**
 * Makes a folder named after the slug, in a temporary one, with a SKILL.md that carries the same
 * name. Further files are given by path.
 */
async function skillFolder(slug: string, files: Record<string, string> = {}): Promise<string> {
  const folder = join(await temporaryFolder(), slug);
  await mkdir(folder);
  const all = { "SKILL.md": `---\nname: ${slug}\ndescription: About ${slug}.\n---\nGo`, ...files };
  for (const [path, text] of Object.entries(all)) await writeFile(join(folder, path), text);
  return folder;
}

const BUILT_IN = "first-party:unique-design";

test("skills are imported, read, switched off and removed", async () => {
  const { skills, database } = await temporaryController();
  // An object would put the integer-like key "10" before "SKILL.md". The order expected below
  // shows that the files do not pass through one on their way out of the database.
  const hats = await skillFolder("hats", { "10": "ten" });
  const { skill } = await skills.importFolder(hats);
  expect(skill).toMatchObject({ slug: "hats", enabled: true, fileCount: 2, sourcePath: hats });
  const shoes = (await skills.importFolder(await skillFolder("shoes"))).skill;
  expect(skills.list().map(({ ref }) => ref)).toEqual([skill.ref, shoes.ref, BUILT_IN]);
  expect(contract["skills.list"].reply.parse(skills.list())).toHaveLength(3);
  expect(skills.read(skill.ref)).toMatchObject({
    content: expect.stringContaining("About hats."),
    files: ["SKILL.md", "10"],
  });
  expect(skills.read(BUILT_IN)).toMatchObject({ name: "Unique design", files: ["SKILL.md"] });

  await expect(skills.importFolder(hats)).rejects.toThrow('A skill named "hats" is already in your library.');
  const builtIn = await skillFolder("unique-design");
  await expect(skills.importFolder(builtIn)).rejects.toThrow('"unique-design" is the name of a built-in skill.');

  // The first round adds a preference row for each skill and the later ones update it. Both skills
  // end switched off.
  for (const enabled of [false, true, false])
    for (const ref of [skill.ref, BUILT_IN]) expect(skills.setEnabled(ref, enabled).enabled).toBe(enabled);
  expect(() => skills.remove(BUILT_IN)).toThrow("Built-in skills can be turned off, not removed.");
  expect([skills.remove(skill.ref), skills.remove(skill.ref)]).toEqual([true, false]);
  expect(() => skills.setEnabled(skill.ref, true)).toThrow("That skill is no longer in your library.");
  // Removing the skill took its preference along, so only the built-in one's row is left.
  expect(database.sqlite.prepare("SELECT skill_ref FROM skill_preferences").all()).toEqual([{ skill_ref: BUILT_IN }]);
  // The slug is free again, and the new import has a new id without a preference, so it is on.
  expect((await skills.importFolder(hats)).skill).toMatchObject({ slug: "hats", enabled: true });
});

test("a run gets what is on, what its prompt names, and what only the home folder has", async () => {
  const { skills } = await temporaryController();
  const { skill } = await skills.importFolder(await skillFolder("hats", { "10": "ten" }));
  await skills.importFolder(await skillFolder("shoes"));
  skills.setEnabled(skill.ref, false);
  // The first shares its slug with a library skill, the second does not.
  const home = ["hats", "gloves"].map((slug): Skill => ({ slug, name: slug, description: "", files: new Map() }));
  const slugs = (invoked: string[]) => skills.forRun(invoked, home).map(({ slug }) => slug);
  // The skill that is switched off in the library also keeps out its namesake from the home
  // folder.
  expect(slugs([])).toEqual(["shoes", "unique-design", "gloves"]);
  expect(slugs(["hats"])).toEqual(["hats", "shoes", "unique-design", "gloves"]);
  // The home folder's namesake has no files, so these prove that the library's own was chosen.
  expect([...skills.forRun(["hats"], home)[0]!.files.keys()]).toEqual(["SKILL.md", "10"]);
});

test("a folder with more left out than the window takes is imported once, and a full library takes no more", async () => {
  const { database, skills } = await temporaryController();
  // The import leaves out these 501 files, one more than a reply may name.
  const hidden = Object.fromEntries(Array.from({ length: 501 }, (_, index) => [`.${index}`, ""]));
  const imported = await skills.importFolder(await skillFolder("hats", hidden));
  expect(contract["skills.import"].reply.parse(imported)?.skipped).toHaveLength(500);

  // Copies the one imported row under new ids and slugs. With the 199 copies the library holds 200
  // skills, without as many folders to import.
  const copy = database.sqlite.prepare(
    "INSERT INTO skills SELECT ?, ?, name, '', '[]', 1, 0, '', '', '' FROM skills LIMIT 1",
  );
  for (let index = 1; index < 200; index++) copy.run(randomUUID(), `skill-${index}`);
  await expect(skills.importFolder(await skillFolder("shoes"))).rejects.toThrow("You can keep up to 200 skills.");
});

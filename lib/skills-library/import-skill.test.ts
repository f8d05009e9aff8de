/*
 * Imports real folders and zip archives from temporary places, and compares the skill, the list of
 * what was left out, or the refusal. Helpers write the same content as a folder or as an archive,
 * so that both ways in can be held to one result. The tables try the limits from both sides: the
 * largest skill that passes and the smallest that doesn't.
 */
import { mkdir, readdir, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { type ZipEntry, zipOfEntries } from "#test/zip.ts";
import { importSkill } from "./import-skill.ts";

const MAIN = "---\nname: My Hats\ndescription: About hats.\n---\n\nGo";
const KB = 1_024;
type Files = Record<string, string | Buffer>;

async function folderWith(files: Files, name = "hats"): Promise<string> {
  const folder = join(await temporaryFolder(), name);
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
  return folder;
}

async function archiveWith(entries: readonly ZipEntry[]): Promise<string> {
  const file = join(await temporaryFolder(), "hats.zip");
  await writeFile(file, zipOfEntries(entries));
  return file;
}

/**
 * The main file's name differs in case on purpose, and is expected back as SKILL.md. The bytes of
 * the logo are no valid UTF-8 and include a zero.
 */
const repository: Files = {
  "Skill.md": MAIN,
  "10": "ten",
  "references/a/guide.md": "Guide",
  "logo.png": Buffer.from([0x89, 0, 1]),
  ".git/HEAD": "ref",
  "references/.env": "KEY=1",
};

test("a skill is read from a folder, from a repository, and from the archive of either", async () => {
  // Every entry lies below one outer folder, which must not show in the paths of the skill.
  const entries = Object.entries(repository).map(([path, content]) => ({ name: `hats-main/${path}`, content }));
  // This entry lies outside that folder. It must neither hide the main file nor appear among what
  // was skipped.
  const ofMac = { name: "__MACOSX/hats-main/._Skill.md", content: "x" };
  for (const path of [await folderWith(repository), await archiveWith([...entries, ofMac])]) {
    const { skill, skipped } = await importSkill(path);
    expect(skill).toMatchObject({ slug: "my-hats", name: "My Hats", description: "About hats." });
    // The main file is expected first, although Object.entries lists the key "10" before it, as it
    // does with integer keys. Its name line now holds the slug.
    expect([...skill.files]).toEqual([
      ["SKILL.md", "---\nname: my-hats\ndescription: About hats.\n---\n\nGo"],
      ["10", "ten"],
      ["references/a/guide.md", "Guide"],
    ]);
    // A hidden folder is reported once, with a slash, and not file by file.
    expect(skipped.toSorted()).toEqual([".git/", "logo.png", "references/.env"]);
  }
});

test.each([
  ["Pdf Tools.old", "", "pdf-tools"],
  ["Node.js tests", "", "node-js-tests"],
  ["hats", "name: 帽子\n", "hats"],
])("a skill without a name that prompts can hold is called after its folder %s", async (folder, name, slug) => {
  const path = await folderWith({ "SKILL.md": `---\n${name}description: d\n---\n` }, folder);
  expect((await importSkill(path)).skill).toMatchObject({ slug, name: name ? "帽子" : slug });
});

test("what holds no text is left out however large it is", async () => {
  // Every byte here is valid UTF-8, so only the zeros, which lie within the first 4,096 bytes,
  // show that it is no text.
  const font = Buffer.alloc(600 * KB, 7).fill(0, 100, 200);
  // The first font is over the limit for one file and is judged by its beginning. The second, at
  // 500 KB, is under it, so it is read whole and then left out. Four texts remain: the main file,
  // two small ones and "é.txt".
  const files = {
    "SKILL.md": MAIN,
    "a.ttf": font,
    ...many(2),
    "b.ttf": font.subarray(0, 500 * KB),
    "é.txt": "é".repeat(9),
  };
  const entries = Object.entries(files).map(([name, content]) => ({ name, content }));
  for (const path of [await folderWith(files), await archiveWith(entries)]) {
    const { skill, skipped } = await importSkill(path);
    expect(skipped).toEqual(["a.ttf", "b.ttf"]);
    expect(skill.files.size).toBe(4);
  }
});

const many = (count: number): Files =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`${index}.txt`, "x"]));
/**
 * Declares no name, so the slug has to come from the folder.
 */
const described = (length: number) => `---\ndescription: ${"d".repeat(length)}\n---\nGo`;

// Null stands for a folder that is accepted. The main file counts too: with 99 others it makes
// 100. Four files of 512 KB are exactly 2 MB, so the few bytes of the main file are what goes
// over. Depth counts folders and not the file in them.
test.each<[string, Files, string | null]>([
  ["100 files", { "SKILL.md": MAIN, ...many(99) }, null],
  ["101 files", { "SKILL.md": MAIN, ...many(100) }, "That folder has more than 100 files"],
  ["a file of 512 KB", { "SKILL.md": MAIN, a: "x".repeat(512 * KB) }, null],
  ["a file of more", { "SKILL.md": MAIN, a: "x".repeat(512 * KB + 1) }, "a is larger than 512 KB"],
  [
    "more than 2 MB",
    { "SKILL.md": MAIN, ...Object.fromEntries(["a", "b", "c", "d"].map((name) => [name, "x".repeat(512 * KB)])) },
    "That folder holds more than 2 MB",
  ],
  ["six folders deep", { "SKILL.md": MAIN, "1/2/3/4/5/6/a": "" }, null],
  ["seven folders deep", { "SKILL.md": MAIN, "1/2/3/4/5/6/7/a": "" }, "1/2/3/4/5/6/7 is nested more than 6 folders"],
  ["no main file", { "inner/SKILL.md": MAIN }, "That folder has no SKILL.md at its top level."],
  ["a main file that is no text", { "SKILL.md": Buffer.from([0xff, 0xfe]) }, "SKILL.md is not a UTF-8 text file."],
  ["an empty main file", { "SKILL.md": " \n" }, "SKILL.md is empty."],
  ["no frontmatter", { "SKILL.md": "# Hats" }, "SKILL.md has no frontmatter."],
  ["no description", { "SKILL.md": "---\nname: hats\n---\n" }, "SKILL.md's frontmatter has no description."],
  ["1,024 characters of description", { "SKILL.md": described(1_024) }, null],
  ["more", { "SKILL.md": described(1_025) }, "SKILL.md's description is longer than 1024 characters."],
])("a folder with %s", async (_, files, refusal) => {
  const reading = importSkill(await folderWith(files));
  if (refusal === null) expect((await reading).skill.files.has("SKILL.md")).toBe(true);
  else await expect(reading).rejects.toThrow(refusal);
});

// The folder itself is tried as a link first, then a link inside a real folder, which would
// otherwise bring in a file from elsewhere on the machine.
test("no link is followed, neither to a folder nor in one", async () => {
  const folder = await folderWith({ "SKILL.md": MAIN });
  const link = `${folder}-link`;
  await symlink(folder, link);
  await expect(importSkill(link)).rejects.toThrow("That folder is a symbolic link.");
  await symlink("/etc/hosts", join(folder, "hosts"));
  await expect(importSkill(folder)).rejects.toThrow("hosts is a symbolic link.");
  await expect(importSkill(join(folder, "none"))).rejects.toThrow("That folder no longer exists.");
});

const main: ZipEntry = { name: "SKILL.md", content: MAIN };

// The last column is a part of the expected message. The mode 0o120777 marks an entry as a
// symbolic link, whose content is its target. With claimedSize the archive states another size
// than the content has: 9 bytes for 10 KB, or 2 GB for a single byte. In the case of several
// skills, the entries share only "a/", so no main file is at the top.
test.each<[string, ZipEntry[], string]>([
  ["leads out of itself", [main, { name: "../../evil.txt", content: "x" }], "invalid relative path"],
  ["names a place on the disk", [main, { name: "/tmp/evil.txt", content: "x" }], "absolute path"],
  ["holds a link", [main, { name: "hosts", content: "/etc/hosts", mode: 0o120777 }], "hosts is a symbolic link."],
  ["unpacks to more than it says", [main, { name: "a", content: "x".repeat(10 * KB), claimedSize: 9 }], "could not be"],
  ["says it unpacks to gigabytes", [main, { name: "a", content: "x", claimedSize: 2 ** 31 }], "could not be read"],
  ["holds one name twice", [main, { name: "skill.MD", content: "Other" }], "SKILL.md and skill.MD are one file"],
  [
    "holds several skills",
    ["a/b/", "a/c/"].map((dir) => ({ ...main, name: `${dir}SKILL.md` })),
    "Unpack it and choose",
  ],
  ["holds nothing", [], "That archive has no SKILL.md"],
])("an archive that %s is refused, and nothing is written", async (_, entries, refusal) => {
  const path = await archiveWith(entries);
  await expect(importSkill(path)).rejects.toThrow(refusal);
  // The archive has a temporary folder to itself, so anything unpacked beside it would show.
  expect(await readdir(dirname(path))).toEqual(["hats.zip"]);
});

// Setting this key on a plain object would reach for its prototype and store no entry. The files
// therefore have to stay in a Map all the way through.
test("a file may be called like a part of the language", async () => {
  const { skill } = await importSkill(await archiveWith([main, { name: "__proto__", content: "x" }]));
  expect(skill.files.get("__proto__")).toBe("x");
});

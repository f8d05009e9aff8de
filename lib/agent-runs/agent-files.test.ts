/*
 * Checks how Markdown agent files become definitions, first from single texts and then from real
 * folders. The table compares what the parser returns, either a definition or the reason for
 * refusing. The second test writes files below a temporary home and loads them twice into one log
 * list, so messages of the first load are still there at the second.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { agentFileDirs, loadLocalAgentFiles, parseAgentFile } from "./agent-files.ts";

const parse = (text: string, path = "/agents/reviewer.md") => parseAgentFile(path, text, "home");
const agent = (fields: string, instructions = "") => `---\n${fields}\n---\n${instructions}`;

// In the first row the second line of dashes closes the block, so the third one stays in the
// instructions. The byte order mark, the spaces after the dashes and the Windows line ends must
// not get in the way.
test.for<[string, object]>([
  [
    "\uFEFF---  \r\ndescription: Reads\r\n---\r\nRead. \n---\nAll.\n",
    { name: "reviewer", description: "Reads", instructions: "Read. \n---\nAll.", source: "home" },
  ],
  [
    agent("name: a\ndescription: |\n  Reads\n  all\ntools: Read, Grep Read"),
    { description: "Reads all", tools: ["Read", "Grep"] },
  ],
  [
    agent("description: d\ntools: [Read, 7, ' ']\nmodel: Inherit\neffort: XHigh"),
    { tools: ["Read"], reasoningLevel: "maximum" },
  ],
  [agent("description: d\nmodel: ' haiku '\nreasoningLevel: 3"), { model: "haiku" }],
  ["description: d", { error: "it has no --- frontmatter block" }],
  ["---\n---\nHi", { error: "its frontmatter is not a mapping" }],
  [agent("a: [1"), { error: expect.stringMatching(/^its frontmatter is not valid YAML \([^\n]+\)$/) }],
  [agent("name: my agent"), { error: '"my agent" is not a usable name (letters, digits, . _ -, up to 64)' }],
  [agent("description: ' '"), { error: expect.stringContaining("has no description") }],
  [agent("description: d\neffort: huge"), { error: 'effort "huge" is not one of low, medium, high, maximum, auto' }],
])("%j", ([text, expected]) => {
  const parsed = parse(text);
  expect(parsed).toMatchObject(expected);
  // toMatchObject ignores extra properties, so a model left over from Inherit would go unnoticed
  // without this.
  if ("name" in parsed && /inherit/i.test(text)) expect(parsed).not.toHaveProperty("model");
});

test("agent files are read from all folders, up to 32, and the first of a name holds", async () => {
  const home = await temporaryFolder();
  const dirs = agentFileDirs(home);
  const write = async (dir: string, name: string, text: string) => {
    await mkdir(dir, { recursive: true });
    await writeFile(join(dir, name), text);
  };
  // Its name comes from the file name and differs from the next one only in case. The next one
  // wins because dirs[0] is read first.
  await write(dirs[2]!, "Reviewer.md", agent("description: second"));
  await write(dirs[0]!, "reviewer.md", agent("description: first"));
  await write(dirs[0]!, ".hidden.md", agent("description: hidden"));
  await write(dirs[0]!, "big.md", "x".repeat(32_001));
  // This file, the hidden one and the folder are passed over without a message.
  await write(dirs[0]!, "empty.md", "");
  await mkdir(join(dirs[0]!, "folder.md"));
  const logged: string[] = [];
  const load = () => loadLocalAgentFiles(dirs, "home", (message) => logged.push(message));
  expect(await load()).toMatchObject([{ name: "reviewer", description: "first" }]);
  expect(logged).toEqual([`The agent file ${dirs[0]}/big.md was skipped: it is larger than 32000 bytes.`]);

  // The reviewer from dirs[0] has the first place, so 31 of these 40 fill the rest.
  for (let number = 0; number < 40; number++) await write(dirs[1]!, `agent-${number}.md`, agent("description: d"));
  expect(await load()).toHaveLength(32);
  expect(logged.at(-1)).toMatch(/^Agent files past the first 32 were not read \(.*\.md and later\)\.$/);
});

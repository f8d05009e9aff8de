/*
 * Tests the memory section of an agent's instructions from reading to rendered text. `sectionOf`
 * runs both steps over a stubbed wiki and returns the text, the errors reported and the lines that
 * list pages.
 */
import { expect, test } from "vitest";
import { type AgentMemorySource, readAgentMemory, renderAgentMemory } from "./agent-memory.ts";

const pagesOf = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    path: `agents/writer/memory/${index}`,
    title: `Note ${index}`,
    updatedAt: "2027-01-01T10:00:00.000Z",
  }));

/**
 * Without overrides the wiki is empty: no README and no pages. A test replaces only the functions
 * it is about.
 */
async function sectionOf(source: Partial<AgentMemorySource>) {
  const errors: unknown[] = [];
  const memory = await readAgentMemory("writer", {
    readPage: async () => null,
    searchPages: async () => [],
    onError: (error) => errors.push(error),
    ...source,
  });
  const section = renderAgentMemory(memory);
  return { section, errors, listed: section.split("\n").filter((line) => line.startsWith("- `agents/")) };
}

const MORE = "More pages exist. Search your home to find them.";

test("an agent without memory is told how to begin one", async () => {
  const { section, listed } = await sectionOf({});
  expect(section).toMatch(/^## Your persistent agent home\n\nYour organization wiki home is `agents\/writer`\. /);
  expect(section).toContain("You have no README yet.");
  expect([listed, section.includes("Memory pages")]).toEqual([[], false]);
});

test("a README is quoted as far as it fits, and the latest pages are named", async () => {
  // The path and blank line put this README 22 characters over the limit, so its end must be cut.
  const readPage = async (path: string) => ({ markdown: `${path}\n\n${"x".repeat(6_000)}`, revision: "abc" });
  // The stub returns as many pages as it is asked for. The reader asks for 21, lists 20 and takes
  // the extra one as proof of more.
  const { section, listed } = await sectionOf({ readPage, searchPages: async (_, limit) => pagesOf(limit) });
  const quoted = section.split("\n").flatMap((line) => (line.startsWith("> ") ? [line.slice(2)] : []));
  expect(quoted.join("\n")).toBe(`agents/writer/readme\n\n${"x".repeat(6_000)}`.slice(0, 6_000));
  expect(section).toContain("README revision: `abc` (baseRevision for an update).\n\nThe following is editable");
  expect(section).toContain("\nREADME TRUNCATED at 6000 characters.");
  expect(listed).toHaveLength(20);
  expect(listed[0]).toBe("- `agents/writer/memory/0` — Note 0 (updated 2027-01-01T10:00:00.000Z)");
  expect(section).toContain(MORE);
  // Exactly 20 pages fill the list without a hint that others exist.
  expect((await sectionOf({ searchPages: async () => pagesOf(20) })).section).not.toContain(MORE);
});

test("a memory that can't be read is not taken for an empty one", async () => {
  const failure = new Error("locked");
  // Only the search fails here, yet the README must not be reported as missing either.
  const { section, errors } = await sectionOf({ searchPages: () => Promise.reject(failure) });
  expect(errors).toEqual([failure]);
  expect(section).toContain("do not create or overwrite memory on the assumption it is empty");
  expect(section).not.toContain("You have no README yet.");
});

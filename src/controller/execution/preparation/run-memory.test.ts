/*
 * Checks the three answers that runMemory can give, against a real wiki in a temporary controller:
 * a specialist's own pages, the general guide, or nothing. The pages are written between two
 * reads, since the memory is fixed at the time it is read.
 */
import { expect, test } from "vitest";
import { wikiTools } from "#lib/mcp/tools/wiki.ts";
import type { WikiActor } from "#lib/wiki/engine/types.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { runMemory } from "./run-memory.ts";

const actor: WikiActor = { userId: null, name: "Writer", email: "agent@tarnwick.invalid", source: "agent" };

test("a specialist gets what it wrote down, any other run how to use the wiki, and none without the tools", async () => {
  const { wiki } = await temporaryController();
  const tools = Object.keys(wikiTools);
  const memoryOf = async (slug?: string) => (await runMemory(slug, { wiki, log: () => {} }))!;
  expect((await memoryOf("writer"))(tools)).toContain("You have no README yet.");

  const write = async (path: string, markdown: string) => {
    const space = await wiki.getSpace({ create: true });
    // The save builds on the space's current head, so the second page does not clash with the
    // first.
    return (await wiki.save({ path, markdown, baseRevision: wiki.head(space!.id), actor })).revision;
  };
  await write("agents/writer/memory/tone", "# Tone\n\nPlain words.");
  const revision = await write("agents/writer/readme", "I write.");
  const memory = await memoryOf("writer");
  expect(memory(tools)).toContain(`README revision: \`${revision}\``);
  expect(memory(tools)).toMatch(/\n> I write\.\n[\s\S]*\n- `agents\/writer\/memory\/tone` — Tone \(updated 20/);
  expect((await memoryOf("designer"))(tools)).not.toContain("I write.");

  for (const slug of [undefined, "contextual-ask"]) expect((await memoryOf(slug))(tools)).toMatch(/^Project wiki:\n/);
  // One wiki tool out of the set is not enough, even for a specialist with pages of its own.
  expect([memory(["wiki_search"]), (await memoryOf())([])]).toEqual(["", ""]);
});

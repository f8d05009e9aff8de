/*
 * Checks findThreadPassages against a temporary database, with entries written straight into the
 * history by writeHistoryEntry, so no transcript has to be indexed first. Later entries get higher
 * rowids, and the search walks these downwards, so the order of the calls to say decides which
 * thread comes first and which of its passages is shown.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { temporaryRuns } from "#test/runs.ts";
import { CONTEXTUAL_ASK_BOT_SLUG } from "../runs/run-kinds.ts";
import { writeHistoryEntry } from "./thread-history.ts";
import { findThreadPassages } from "./thread-passages.ts";

async function threadsThatTalk() {
  const { database, sqlite, runs, newThread } = await temporaryRuns();
  // Without a threadId each call opens a thread of its own; with one, a further run joins that
  // thread.
  const say = (key: string, text: string, threadId: string = newThread()) => {
    const { run } = database.transaction(() => runs.insert(randomUUID(), threadId, { prompt: "Go" }, []));
    writeHistoryEntry(database, { runId: run.id, threadId }, { key, role: "assistant", text }, run.submittedAt);
    return run;
  };
  const find = async (search: string, narrowed = {}) =>
    (await findThreadPassages(database, { search, ...narrowed })).map(({ threadId, passage }) => [
      threadId,
      passage.map(({ text, isFound }) => (isFound ? `[${text}]` : text)).join(""),
    ]);
  return { database, sqlite, say, find };
}

test("finds each thread once, by all the words or their beginnings, the latest passage first", async () => {
  const { database, say, find } = await threadsThatTalk();
  const ghent = say("text:p:0", "We ship **invoices** to Ghent.");
  const lodz = say("prompt:0", `${"Before that. ".repeat(40)}Invoices for Łódź ${"and so on ".repeat(40)}`);
  // Written after the other two, it puts its thread ahead of the Łódź one and hides the earlier
  // "invoices" passage there.
  say("final:0", "No invoice for Ghent.", ghent.threadId);
  // Holds both words, but the "tool" key is not among those that count as said, so its thread
  // never shows up.
  say("tool:t:0", "invoice ghent");
  expect(await find('INVOICE" OR (')).toEqual([]); // "OR" is a word like others
  expect(await find("invoice")).toEqual([
    [ghent.threadId, "No [invoice] for Ghent."],
    [lodz.threadId, expect.stringMatching(/^….*that\. \[Invoices\] for Łódź and .*…$/)],
  ]);
  // The newer "final:0" lacks "ship", so the same thread is now found by its older entry.
  expect(await find("ghent, ship")).toEqual([[ghent.threadId, "We [ship] invoices to [Ghent]."]]);
  expect(await find("--")).toEqual([]);
  expect(await findThreadPassages(database, { search: "łódź" })).toMatchObject([{ runId: lodz.id, isPrompt: true }]);
});

test("leaves out side questions, bots' turns, archived threads unless they are asked for, and other projects", async () => {
  const { sqlite, say, find } = await threadsThatTalk();
  const [aside, archived] = [say("text:p:0", "A sparrow"), say("text:p:0", "The sparrow")];
  sqlite.prepare("UPDATE runs SET bot_slug = ? WHERE id = ?").run(CONTEXTUAL_ASK_BOT_SLUG, aside.id);
  sqlite.prepare("UPDATE threads SET archived_at = 'now' WHERE id = ?").run(archived.threadId);
  sqlite.prepare("UPDATE threads SET agent_slug = 'writer' WHERE id = ?").run(say("final:0", "One sparrow").threadId);
  const { projectId } = sqlite.prepare("SELECT project_id AS projectId FROM threads").get()!;
  expect(await find("sparrow", { projectId })).toEqual([]);
  expect(await find("sparrow", { projectId, showArchived: true })).toEqual([[archived.threadId, "The [sparrow]"]]);
  // A run's id stands in for a project that no thread belongs to.
  expect(await find("sparrow", { projectId: archived.id, showArchived: true })).toEqual([]);
});

test("a word that many calls hold is found beyond them, in as many threads as there is room for", async () => {
  const { database, say, find } = await threadsThatTalk();
  const threads = Array.from({ length: 21 }, () => say("text:p:0", "An import").threadId);
  const { id: runId, threadId } = say("text:p:0", "Done");
  database.transaction(() => {
    // The 1,500 calls fill the first slice of 1,000 entries. The second holds the other 500 and
    // the 21 imports, of which the oldest finds no room.
    for (let call = 0; call < 1_500; call++)
      writeHistoryEntry(database, { runId, threadId }, { key: `tool:${call}:0`, role: "tool", text: "import" }, "now");
  });
  expect((await find("import")).map(([id]) => id)).toEqual(threads.slice(1).reverse());
});

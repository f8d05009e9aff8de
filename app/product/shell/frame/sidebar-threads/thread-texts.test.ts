/*
 * Checks the words a sidebar row gives about its thread: the status sentence, and the label and
 * initials of the people on it. The status cases call a plain function with a summary built from a
 * listed thread and a few fields laid over it. The people cases render the component to an HTML
 * string, so they need no DOM.
 */
import { describe, expect, test } from "vitest";
import { createSSRApp } from "vue";
import { renderToString } from "vue/server-renderer";
import { listedRun, listedThread } from "#test/listed-threads.ts";
import type { ThreadPerson, ThreadSummary } from "../../base/thread-summary.ts";
import { toThreadSummary } from "../../services/threads/to-thread-summary.ts";
import SidebarThreadPeople from "./sidebar-thread-people.vue";
import { sidebarThreadStatusText } from "./thread-status-text.ts";

const person = (userId: string, fields: Partial<ThreadPerson> = {}): ThreadPerson => ({
  userId,
  name: userId,
  email: null,
  avatarUrl: null,
  ...fields,
});
const [ada, ben, cleo, dan] = ["Ada", "Ben", "Cleo", "Dan"].map((name) => person(name)) as [
  ThreadPerson,
  ThreadPerson,
  ThreadPerson,
  ThreadPerson,
];

describe("where a row's thread stands", () => {
  // The pending question is what makes the unchanged summary read as waiting on the viewer. Cases
  // that leave the board state alone and set attention to null reach the branch that names the
  // owner: by name, then by email, then by a general phrase.
  const asking = listedRun("running", { pendingAsk: "question" });
  test.each<[string, Partial<ThreadSummary>]>([
    ["Archived", { archivedAt: new Date() }],
    ["Waiting on you · an answer", {}],
    ["Waiting on Ada", { attention: null, owner: ada }],
    ["Waiting on a@example.com", { attention: null, owner: person("a", { name: "", email: "a@example.com" }) }],
    ["Waiting on its owner", { attention: null }],
    ["Done · started from Slack", { attention: null, boardState: "done", source: "slack" }],
    ["Stuck · started from the web app", { attention: null, boardState: "problematic", source: "web" }],
  ])("%s", (text, fields) => {
    expect(sidebarThreadStatusText({ ...toThreadSummary(listedThread(1, { latestRun: asking })), ...fields })).toBe(
      text,
    );
  });

  test("of the open thread that is too old for the list", () => {
    // Leaving boardState out matters: the function tells such a row by the missing key, not by a
    // value.
    const { id, title, projectName, updatedAt } = toThreadSummary(listedThread(1));
    expect(sidebarThreadStatusText({ id, title, projectName, updatedAt, archivedAt: null })).toMatch(/^Currently open/);
    expect(sidebarThreadStatusText({ id, title, projectName, updatedAt, archivedAt: updatedAt })).toBe("Archived");
  });
});

describe("who is on a thread", () => {
  type People = { owner: ThreadPerson | null; participants: ThreadPerson[]; overflow?: number };
  test.each<[string, string, People]>([
    ["Created by Ada, with Ben, Cleo and Dan", "A B C +1", { owner: ada, participants: [ada, ben, cleo, dan] }],
    ["Created by you, with 2 more", "M +2", { owner: person("me"), participants: [], overflow: 2 }],
    ["On this thread: Ben and Unknown", "B ?", { owner: null, participants: [ben, person("x", { name: null })] }],
    ["", "", { owner: person("me"), participants: [] }],
  ])("%s", async (sentence, drawn, people) => {
    // The viewer is "me", which is why an owner with that id becomes "you", and why one who is
    // alone on the thread yields no label.
    const html = await renderToString(createSSRApp(SidebarThreadPeople, { overflow: 0, viewerId: "me", ...people }));
    expect(/aria-label="([^"]*)"/.exec(html)?.[1] ?? "").toBe(sentence);
    // A tag turns into a space, not into nothing, so that initials from neighbouring elements stay
    // apart: "A B", not "AB".
    expect(
      html
        .replace(/<[^>]*>/g, " ")
        .trim()
        .replace(/\s+/g, " "),
    ).toBe(drawn);
  });
});

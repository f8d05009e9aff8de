/*
 * Follows summonses from the post that names a specialist to the turn that answers it. The tests
 * cover how turns pass between specialists, which limits stop them, how a person's post gets them
 * going again, and how claims keep one turn from being started twice. `begin` takes a waiting turn
 * to the point where it can reply, and each reply returns the summonses that it caused in turn.
 */
import { expect, test, vi } from "vitest";
import { CLAIM_LEASE_MS } from "#lib/forum-agents/schema.ts";
import { temporaryForum } from "#test/forum.ts";
import { isHeldForPerson } from "./mentions.ts";

test("a specialist's question comes back to it once", async () => {
  const { begin, mentions, open } = await temporaryForum();
  const { topicId, summons } = open("@Designer: a button or a link?");
  // Written with a capital, the name still finds the bot "designer".
  const [asked] = begin(summons.pending[0]!).reply("@researcher, what do people expect?").summons.pending;
  const [returned] = begin(asked!).reply("A button.").summons.pending;
  // The designer's second answer names nobody and doesn't go back to the researcher, so the
  // exchange ends after three turns.
  expect(begin(returned!).reply("Then a button.").summons.pending).toEqual([]);
  expect(mentions.forTopic(topicId)).toMatchObject([
    { targetBotSlug: "designer", depth: 0, triggerKind: "mention", mentionedByBotSlug: null },
    { targetBotSlug: "researcher", depth: 1, triggerKind: "mention", mentionedByBotSlug: "designer" },
    { targetBotSlug: "designer", depth: 2, triggerKind: "reply", mentionedByBotSlug: "researcher" },
  ]);
});

test("specialists that go on summoning each other come to an end, and say why", async () => {
  const { begin, mentions, open } = await temporaryForum();
  let { topicId, summons } = open("@researcher and @writer, begin");
  const everyone = "@researcher @designer @reviewer @writer";
  const notices: string[] = [];
  let turns = 0;
  // Asked anew after each turn, because each answer can add waiting turns or meet a limit.
  for (let waiting = mentions.startable(); waiting.length > 0; waiting = mentions.startable()) {
    ({ summons } = begin(waiting[0]!.id).reply(everyone));
    if (summons.notice) notices.push(summons.notice);
    // Also guards the loop: without a working limit it would fail at the 21st turn instead of
    // running on for ever.
    expect(++turns).toBeLessThan(21);
  }
  expect(notices[0]).toMatch(/^This topic has used its 20 agent replies for today\. /);
  // Nothing is left pending or running: each turn was either answered or skipped.
  expect(new Set(mentions.forTopic(topicId).map(({ status }) => status))).toEqual(new Set(["answered", "skipped"]));
});

test("the person's next post takes up what a limit had held, the latest for each specialist", async () => {
  const { begin, forum, mentions, open, person } = await temporaryForum();
  const { topicId, summons } = open("@writer, begin");
  let [next] = summons.pending;
  // Writer, designer and writer answer here, each calling the other, which leaves `next` as a turn
  // of the designer, the fourth in the chain. What that one asks for is held.
  for (const body of ["@designer", "@writer", "@designer"]) [next] = begin(next!).reply(body).summons.pending;
  const held = begin(next!).reply("@reviewer and @researcher, is that right?").summons;
  expect(held).toEqual({
    pending: [],
    notice: expect.stringMatching(/Someone reply here and I'll pick it back up\.$/),
  });

  const isHeld = () => mentions.forTopic(topicId).some(isHeldForPerson);
  expect(isHeld()).toBe(true);
  const { pending } = forum.reply({ topicId, body: "Go on, and @reviewer: shortly", author: person }).summons;
  const asked = pending.map((id) => mentions.get(id));
  // The person names the reviewer, so that summons is the person's own. The researcher and the
  // writer are taken up from what the designer's turn had caused, and their depth starts again at
  // 0.
  expect(asked).toMatchObject([
    { targetBotSlug: "reviewer", mentionedByBotSlug: null },
    { targetBotSlug: "researcher", mentionedByBotSlug: "designer", depth: 0, status: "pending", finishedAt: null },
    { targetBotSlug: "writer", mentionedByBotSlug: "designer", depth: 0, status: "pending", finishedAt: null },
  ]);
  expect(isHeld()).toBe(false);
  // What was held has been taken up, so a second post that names nobody summons nobody.
  expect(forum.reply({ topicId, body: "Thanks", author: person }).summons.pending).toEqual([]);
});

test("one thread can't have specialists answer in ever more topics, and the person still can", async () => {
  const { forum, open, person, projectId, start } = await temporaryForum();
  open("@writer");
  const sourceThreadId = start().thread.id;
  const body = "@researcher @designer @reviewer @writer";
  // Seven topics with four specialists each ask for 28 turns. Five topics use up the 20, and the
  // last two get none.
  const opened = Array.from({ length: 7 }, () =>
    forum.createTopic({
      projectId,
      title: "T",
      topicType: "finding",
      body,
      author: { botSlug: "tarnwick" },
      sourceThreadId,
    }),
  );
  expect(opened.map(({ summons }) => summons.pending.length)).toEqual([4, 4, 4, 4, 4, 0, 0]);
  const { topicId, summons } = opened.at(-1)!;
  expect(summons.notice).toMatch(/^The topics of the thread .+ have used their 20 agent replies for today\./);
  // The same topic whose opening summoned nobody: the thread's limit doesn't bind a person's post.
  expect(forum.reply({ topicId, body: "@writer", author: person }).summons.pending).toHaveLength(1);
});

test("a topic has 20 summonses in 24 hours, and those that were skipped count", async () => {
  const { clock, forum, mentions, open, person } = await temporaryForum();
  const { topicId } = open("@writer");
  const ask = (body: string) => forum.reply({ topicId, body, author: person }).summons;
  // With the opening post that makes 1 + 18 = 19 summonses, so only one of the next two fits.
  for (let post = 0; post < 18; post++) ask("@writer");
  expect(ask("@researcher @designer")).toEqual({
    pending: [expect.any(String)],
    notice: "This topic has used its 20 agent replies for today. It resets as the 24-hour window rolls off.",
  });
  expect(mentions.forTopic(topicId).at(-1)).toMatchObject({ status: "skipped", detail: "topic_daily_cap" });
  // One millisecond past 24 hours, so that all the earlier summonses have left the window.
  clock.now += 24 * 60 * 60_000 + 1;
  expect(ask("@designer")).toMatchObject({ pending: [expect.any(String)], notice: null });
});

test("a topic and specialist have one turn at a time, the oldest first, and none while the topic is closed", async () => {
  const { begin, forum, mentions, open, person } = await temporaryForum();
  const { topicId, summons } = open("@writer @reviewer");
  const [first, beside] = summons.pending;
  const [second] = forum.reply({ topicId, body: "@writer again", author: person }).summons.pending;
  const startable = () => mentions.startable().map(({ id }) => id);
  expect(startable()).toEqual([first, beside]);
  // Not only left out of the list: an outright claim fails too while an older turn of the same
  // specialist waits.
  expect(mentions.claim(second!)).toBeNull();
  const turn = begin(first!);
  expect(startable()).toEqual([beside]);
  forum.setState({ topicId, state: "closed" });
  // The answer ends the writer's first turn and would free the second, but the closed topic holds
  // back both that and the reviewer's.
  turn.reply("Done");
  expect(startable()).toEqual([]);
  forum.setState({ topicId, state: "open" });
  expect(startable()).toEqual([beside, second]);
});

test("only who holds the claim of a turn can start it or give it back", async () => {
  const { clock, mentions, open, start } = await temporaryForum();
  const [id] = open("@writer").summons.pending as [string];
  // The time of the claim serves as its token: `bind` and `release` take it to tell this claim
  // from a later one.
  const { claimedAt: old } = mentions.claim(id)!;
  clock.now += CLAIM_LEASE_MS - 1;
  expect(mentions.releaseExpiredClaims("Slow")).toBe(0);
  // The lease ends exactly at its full length: one millisecond earlier nothing was released.
  clock.now += 1;
  expect(mentions.releaseExpiredClaims("Slow")).toBe(1);
  const { claimedAt } = mentions.claim(id)!;
  const { thread, firstRun } = start();
  // The old token neither binds the turn nor, in the next call, releases it. Otherwise a slow
  // first holder could take the turn from the second.
  expect(mentions.bind(id, old!, thread.id, firstRun.id)).toBe(false);
  mentions.release(id, old!);
  expect(mentions.get(id)).toMatchObject({ status: "running", runId: null, detail: "Slow" });
  expect(mentions.bind(id, claimedAt!, thread.id, firstRun.id)).toBe(true);
  // With a run bound to it the turn is more than a claim, so even this call, made at once and with
  // `true`, gives nothing back.
  expect(mentions.releaseExpiredClaims("Restarted", true)).toBe(0);
});

test("finds the turns whose run is over", async () => {
  const { begin, mentions, open, runs, set } = await temporaryForum();
  const turn = begin(open("@writer").summons.pending[0]!);
  expect(mentions.runningWithEndedRuns()).toEqual([]);
  // Only the run ends here. The turn still says "running", and that mismatch is what the query
  // finds.
  set(runs.get(turn.runId), "error");
  expect(mentions.runningWithEndedRuns()).toMatchObject([{ id: turn.id, status: "running", runStatus: "error" }]);
});

test("summons nobody while that is switched off", async () => {
  const { mentions, open } = await temporaryForum();
  // Set after the forum was built, so the switch is read when a post comes in. It is put back
  // before the check, so a failure can't carry it into other tests.
  vi.stubEnv("TARN_FORUM_AGENTS", "0");
  const { topicId } = open("@writer");
  vi.unstubAllEnvs();
  expect(mentions.forTopic(topicId)).toEqual([]);
});

import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { temporaryThreads } from "#test/threads.ts";

test("a list row tells where the thread's work stands", async () => {
  const { threads, runs, sqlite, start, submit, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  set(firstRun, "running");
  sqlite.prepare("UPDATE runs SET pending_attention = 'question' WHERE id = ?").run(firstRun.id);
  const task = { threadId: thread.id, prompt: "Look", engineId: "codex:gpt", model: "gpt" };
  const stage = { ...task, parentRunId: firstRun.id, botSlug: "code_reviewer", status: "running" as const };
  const stageId = runs.insertStage({ ...stage, id: randomUUID() }).id;
  sqlite.prepare("UPDATE runs SET pending_attention = 'permission' WHERE id = ?").run(stageId);
  const latest = submit(thread.id, { prompt: "And then" });
  runs.insertAside({ ...task, id: randomUUID(), botSlug: "changes-walkthrough" });

  const row = {
    ...threads.get(thread.id),
    latestRun: {
      id: latest.id,
      status: "queued",
      submittedAt: latest.submittedAt,
      prompt: "And then",
      error: null,
      pendingAsk: "question",
      pendingAskRunId: firstRun.id,
      attention: null,
      attentionSummary: null,
    },
    hasRecap: false,
    liveRunCount: 4,
    isUncommitted: false,
    isUnapplied: false,
    delivered: [],
  };
  expect(threads.row(thread.id)).toEqual(row);
  expect(threads.list()).toEqual([row]);

  runs.transition(latest.id, "error", "No model.");
  sqlite.prepare("INSERT INTO run_artifacts VALUES (?, 'thread.recap', '{}', '')").run(firstRun.id);
  expect(threads.row(thread.id).hasRecap).toBe(false);
  set(firstRun, "done");
  expect(threads.row(thread.id)).toMatchObject({
    latestRun: { status: "error", error: "No model.", pendingAsk: "permission", pendingAskRunId: stageId },
    hasRecap: true,
    liveRunCount: 2,
  });
});

test("a prompt that is cancelled while another one works leaves the thread as it stands", async () => {
  const { threads, runs, sqlite, start, submit, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  set(firstRun, "running");
  const waiting = submit(thread.id, { prompt: "Not needed" });
  runs.transition(waiting.id, "cancelled", "Cancelled before it started.");
  sqlite.prepare("UPDATE runs SET ended_at = '2999-01-01' WHERE id = ?").run(waiting.id);
  expect(threads.row(thread.id).latestRun).toMatchObject({ id: firstRun.id, status: "running" });
  const next = submit(thread.id, { prompt: "Stopped later" });
  set(firstRun, "done");
  sqlite.prepare("UPDATE runs SET ended_at = '2999-01-02' WHERE id = ?").run(firstRun.id);
  expect(threads.row(thread.id).latestRun!.id).toBe(next.id);
  runs.transition(next.id, "cancelled", "Cancelled before it started.");
  sqlite.prepare("UPDATE runs SET ended_at = '2999-01-03' WHERE id = ?").run(next.id);
  expect(threads.row(thread.id).latestRun).toMatchObject({ id: next.id, status: "cancelled" });
});

test("a thread works as long as a run does, also when a prompt behind it is lost", async () => {
  const { threads, runs, start, submit, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  set(firstRun, "running");
  const waiting = submit(thread.id, { prompt: "Then this" });
  runs.transition(waiting.id, "error", "Tarnwick closed.");
  expect(threads.row(thread.id).latestRun).toMatchObject({ id: firstRun.id, status: "running" });
  set(firstRun, "done");
  expect(threads.row(thread.id).latestRun).toMatchObject({ id: waiting.id, status: "error" });
});

test("lists hold the threads of one project or of all, last changed first", async () => {
  const { threads, projects, project, sqlite, start } = await temporaryThreads();
  const other = projects.upsert({ root: "/code/b", source: "folder", remoteHost: null }, { dev: 1n, ino: 2n });
  const [first, second, third] = [start(), start({ projectId: other.id }), start()].map(({ thread }) => thread.id);
  sqlite.exec("UPDATE threads SET updated_at = '2026-01-01T00:00:00.000Z'");
  threads.rename(second!, "Newest");
  const listed = (projectId?: string) => threads.list(projectId).map(({ id }) => id);
  const tied = [first, third].sort();
  expect(listed()).toEqual([second, ...tied]);
  expect(listed(project.id)).toEqual(tied);
  expect(listed(other.id)).toEqual([second]);
});

test("a response asks for attention until the thread's work is merged", async () => {
  const { threads, runs, sqlite, start, set } = await temporaryThreads();
  const { thread, firstRun } = start();
  set(firstRun, "done");
  runs.recordResponseClassification(firstRun.id, { disposition: "awaiting_user", summary: "Pick one." });
  const attention = () => threads.row(thread.id).latestRun?.attention;
  expect(threads.row(thread.id).latestRun).toMatchObject({ attention: "reply", attentionSummary: "Pick one." });

  const merge = sqlite.prepare(
    `INSERT INTO thread_prs (thread_id, repo_full_name, head_repo_full_name, head_branch, base_branch, pr_number, pr_url,
       title, status, merged_at, decided_at_from_github, created_at, updated_at)
     VALUES (?, 'a/b', 'a/b', ?, 'main', 1, 'url', 'Fix', 'merged', ?, ?, '', '')`,
  );
  merge.run(thread.id, "noticed", "2999-01-01T00:00:00.000Z", 0);
  merge.run(thread.id, "before", "2000-01-01T00:00:00.000Z", 1);
  expect(attention()).toBe("reply");
  merge.run(thread.id, "since", firstRun.submittedAt, 1);
  expect(threads.row(thread.id).latestRun).toMatchObject({ attention: null, attentionSummary: null });
});

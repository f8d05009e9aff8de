/*
 * Tests the host through real requests, mainly over servedThread, which supplies a controller, a
 * run with its token, and functions that send as that run. The tests cover who is let in, what a
 * run's mode and state permit, and how the address survives a restart. Many change the run in the
 * controller or straight in the database between two requests, so the order of steps decides what
 * is expected. Refusals from send and call read as a pair of status and message, other answers as
 * the parsed body.
 */
import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ThreadMcpRun } from "#lib/mcp/thread-mcp-config.ts";
import { threadToolsOf } from "#lib/mcp/thread-mcp-config.ts";
import { LOCAL_APP_TOOLS } from "#lib/mcp/thread-tools.ts";
import { THREAD_TOOLS } from "#lib/mcp/tools/table.ts";
import { ArtifactResponse } from "#lib/web-artifacts/feedback-response.ts";
import type { RunMode } from "#shared/product/conversation.ts";
import { publishedArtifact } from "#test/published-artifact.ts";
import { servedThread } from "#test/served-thread.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { askAsRun } from "#test/thread-socket.ts";
import type { Run } from "../storage/runs/run.ts";
import { ThreadMcpHost } from "./host/host.ts";

test("only a run itself gets an answer, and only about its own thread", async () => {
  const { controller, service, run, startRun, token, send, call } = await servedThread();
  const info = "/api/thread-mcp/info";
  const asked = (headers: Record<string, string>, runId?: string) => send(info, { headers }, runId);
  const authorization = `Bearer ${token}`;
  // The scheme may be written in lower case and followed by more than one space. A different
  // scheme with the right token is refused further down.
  expect(await asked({ authorization: `bearer  ${token}` })).toMatchObject({ threadId: run.threadId });
  // An Origin header is enough for a refusal, even beside a valid token, since that is what
  // browsers send.
  expect(await asked({ authorization, origin: "http://127.0.0.1" })).toEqual([
    403,
    "browser requests are not accepted",
  ]);
  // An id that cannot be a run's gives 400, before the token counts. A well-formed id of another
  // run gives 401 on the next line, because a token is good for its own run alone.
  expect(await asked({ authorization }, "me")).toEqual([400, "invalid or missing queryId"]);
  expect(await asked({ authorization }, startRun().id)).toEqual([401, "invalid bearer token"]);
  expect(await asked({ authorization: `Token ${token}` })).toEqual([401, "invalid bearer token"]);
  expect(await send("/api/thread-mcp/commit", { headers: {} })).toEqual([404, "Not found"]);

  // An ended run is still recognised and hears 403 from its tools. Once revoked, its token is no
  // longer known and the answer turns into 401.
  controller.runs.transition(run.id, "done");
  expect(await call("load-guidance", { topic: "widgets" })).toEqual([
    403,
    "Run is inactive or current permission was revoked",
  ]);
  service.revoke(run.id);
  expect(await asked({ authorization })).toEqual([401, "invalid bearer token"]);
});

test("only a run that may change things acts outside or spends money, by its tools as by their routes", async () => {
  // The test looks for one refusal text and not for results, so empty objects, cast to pass the
  // types, do as these services.
  const given = { delivery: {}, github: {}, sandbox: {}, video: {} } as never;
  const { controller, run, agentOf, service } = await servedThread(given);
  const { artifactFeedback, database, runs } = controller;
  // Calls the route of each tool as the given run and returns the names of the tools held back
  // because of its mode. It also checks that none of those was offered to the run, so that the
  // tool list and the routes cannot drift apart.
  const heldFrom = async ({ id }: Pick<Run, "id">, mode: RunMode) => {
    const held: string[] = [];
    const { send } = await agentOf(runs.get(id));
    for (const [tool, { route }] of Object.entries(THREAD_TOOLS)) {
      // A route reads like "POST /api/thread-mcp/info", so the split gives method and path. A body
      // goes along with POST alone, as a GET may not have one.
      const [method = "", path = ""] = route.split(" ");
      const answer = await send(path, { method, ...(method === "POST" && { body: "{}" }) });
      // A refusal such as [403, "text"] turns into "403,text", in which the phrase is found. Other
      // errors, for instance about the empty body, do not count as held, and neither does an
      // object, which turns into "[object Object]".
      if (String(answer).includes("started to answer or to plan")) held.push(tool);
    }
    const { kind, tools: served } = (await service.grant(id))!;
    const offered = threadToolsOf({
      mode,
      served,
      kind,
      github: true,
      forum: "notes",
    } as unknown as ThreadMcpRun);
    // Makes sure that the offered list is filled. Were it empty, the next check would pass without
    // proving anything.
    expect(offered).toEqual(expect.arrayContaining(["wiki_update_page", "forum_create_topic"]));
    expect(held.filter((tool) => offered.includes(tool))).toEqual([]);
    return held;
  };
  const purchases = ["video_narrate", "video_music", "video_song"];
  // The two names filtered out are local app tools that an asking run may still use, so they must
  // not show up as held.
  const acts = [
    ...LOCAL_APP_TOOLS.filter((name) => !["sandbox_inspect", "environment_config_get"].includes(name)),
    "github_reply_review",
    "github_resolve_review_thread",
  ];
  // Writes the mode past the controller. The change is seen because heldFrom reads the run again
  // by its id.
  const setMode = database.sqlite.prepare("UPDATE runs SET mode = ? WHERE id = ?");
  setMode.run("implementing", run.id);
  expect(await heldFrom(run, "implementing")).toEqual([]);
  setMode.run("asking", run.id);
  // Compared as sets, since the held names come in the order of the tool table and the expected
  // ones do not.
  expect(new Set(await heldFrom(run, "asking"))).toEqual(new Set([...purchases, ...acts]));

  // A page's revision plans, and may buy a voice for it.
  const { revision: revisionId, slug } = await publishedArtifact(controller);
  // Submitting feedback yields a run that is planning by itself, unlike the one above whose mode
  // was set by hand. The expected set then lacks the purchases, which this run may make.
  const response = ArtifactResponse.parse({ note: "Say it aloud." });
  const request = { submissionId: randomUUID(), revisionId, intent: "revise", response } as const;
  const { runId } = artifactFeedback.submit(slug, request, { id: "me", name: "Ann" });
  const revising = runs.transition(runId!, "running");
  expect(revising.mode).toBe("planning");
  expect(new Set(await heldFrom(revising, "planning"))).toEqual(new Set(acts));
});

test("a run that works for days reaches its thread to the end", async () => {
  const { controller, run, send } = await servedThread();
  // Puts the expiry of the tokens far in the past. It has no effect while the run is at work and
  // counts as soon as the run is done, which the two requests below show.
  controller.database.sqlite.exec("UPDATE thread_mcp_tokens SET expires_at = 1");
  expect(await send("/api/thread-mcp/info")).toMatchObject({ threadId: run.threadId });
  controller.runs.transition(run.id, "done");
  expect(await send("/api/thread-mcp/info")).toEqual([401, "expired bearer token"]);
});

test("an engine is known by what it sends, once that is complete", async () => {
  const { run, token, send } = await servedThread();
  // The credentials travel in the body here, not in a header, so the sender is known only after
  // the body has been read and parsed.
  const post = (body: object, headers = {}) =>
    send("/api/internal/worker-controls", { method: "POST", body: JSON.stringify(body), headers });
  expect(await post({ queryId: run.id, token })).toEqual({ controls: [] });
  expect(await post({ queryId: run.id, token: "twtm_other" })).toEqual([401, "invalid bearer token"]);
  // The sender is valid this time, so the answer is about the shape of the body and no longer
  // about the token.
  expect(await post({ queryId: run.id, token, receipts: 1 })).toEqual([
    400,
    "invalid request body — receipts: Invalid input: expected array, received number",
  ]);
  // An empty Origin is refused like a filled one: it is the presence of the header that counts.
  // The missing credentials do not come into it.
  expect(await post({}, { origin: "" })).toEqual([403, "browser requests are not accepted"]);
  // Only who is known may send much.
  expect(await post({ padding: "x".repeat(200_000) })).toEqual([413, "request body too large"]);
});

test("a picture is taken from a run at work, and refused to all others before it is read", async () => {
  const { controller, run, token, serverUrl } = await servedThread();
  const upload = async (headers: Record<string, string>, body: string | ReadableStream = "picture") => {
    // The capitals in the file name and the parameter after the content type are on purpose: the
    // upload that succeeds below carries both. A test's own headers are spread last, so they
    // replace these.
    const described = { "x-tarn-kind": "screenshot", "x-tarn-filename": "HAT.PNG", "content-type": "image/png; x=1" };
    const request = {
      method: "POST",
      headers: { "x-tarn-run": run.id, "x-tarn-token": token, ...described, ...headers },
    };
    // Fetch demands duplex "half" when the body is a stream, as the endless one is.
    const response = await askAsRun(serverUrl, "/api/internal/run-artifact", { ...request, body, duplex: "half" });
    return [response.status, await response.json()];
  };
  const refused = (status: number, message: string) => [status, expect.objectContaining({ message })];
  // Its end never comes.
  const endless = () => new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(65_536)) });
  // A route that read the body before judging the sender would hang on these two until the test
  // timed out.
  expect(await upload({ "x-tarn-token": "" }, endless())).toEqual(refused(401, "invalid bearer token"));
  expect(await upload({ origin: "null" }, endless())).toEqual(refused(403, "browser requests are not accepted"));
  // A name with a path in it is refused. This answer has the form { ok, error }, unlike the
  // refusals of the sender, which carry a message.
  expect(await upload({ "x-tarn-filename": "../x.png" })).toEqual([
    400,
    { ok: false, error: "x-tarn-filename must be a plain media file name" },
  ]);
  // Metadata that is valid JSON but no object does not cost the run its picture: the upload is
  // still stored.
  expect(await upload({ "x-tarn-meta": "[1]" })).toEqual([
    200,
    { ok: true, url: expect.stringMatching(/^\/api\/art/) },
  ]);
  controller.runs.transition(run.id, "done");
  expect(await upload({})).toEqual(refused(403, "Only an active run may store browser media."));
});

test("a recap is kept by its number, and only by the thread's own run", async () => {
  const { controller, run, call } = await servedThread();
  // Saves under a number that the run has reserved. Reserving and saving share one route and
  // differ by the body.
  const save = (text: string, revision: number) => call("save-thread-recap", { text, revision });
  expect(await call("save-thread-recap", { reserve: true })).toEqual({ revision: 1 });
  expect(await call("save-thread-recap", { reserve: true })).toEqual({ revision: 2 });
  expect(await save("Hats are in stock.", 2)).toEqual({ saved: true });
  // Repeating a save with the same number and text succeeds, so a run that missed the first answer
  // can send it again.
  expect(await save("Hats are in stock.", 2)).toEqual({ saved: true });
  // Number 1 was reserved too, but 2 has been saved since. The late writer is turned away and the
  // newer recap stays.
  expect(await save("There were no hats.", 1)).toEqual([
    409,
    "Stale recap revision. Reserve a new revision before saving.",
  ]);
  // The spaces around the word do not help it past the check for placeholders. The body is judged
  // first, so it does not matter that 3 was never reserved.
  expect(await save(" TODO ", 3)).toEqual([
    400,
    "invalid request body — text: Placeholder argument rejected. Call this tool only when you have the real content to write.",
  ]);
  // The run stays at work but now belongs to a bot, so it no longer counts as the main run of its
  // thread.
  controller.database.sqlite.prepare("UPDATE runs SET bot_slug = 'contextual-ask' WHERE id = ?").run(run.id);
  expect(await save("Hats are out.", 3)).toEqual([403, "Only an active main thread run may save a recap."]);
});

test("an agent reads its thread's goal, reports on it and is told what does not fit", async () => {
  const { controller, run, send, call } = await servedThread();
  const { goals, database } = controller;
  const read = () => send("/api/thread-mcp/get-goal");
  expect(await read()).toMatchObject({ status: "no_goal" });
  goals.create({ threadId: run.threadId, objective: "Sell hats", criteria: [] });
  // Criteria are numbered from 1, and this one gets the check kind "browser" without having asked
  // for it.
  expect(await call("set-goal-criteria", { criteria: [{ text: "Hats show on the page" }] })).toMatchObject({
    criteria: [{ ordinal: 1, checkKind: "browser" }],
  });
  // Reports one criterion as done. The caller adds how it is named, by ordinal, by id or by both.
  const report = (criterion: object) => call("report-goal-progress", { criteria: [{ done: true, ...criterion }] });
  const runsIn = (mode: string) => database.sqlite.prepare("UPDATE runs SET mode = ? WHERE id = ?").run(mode, run.id);
  // Reporting depends on the run's mode: asking gives 403 below, and the same report passes once
  // the mode is implementing.
  runsIn("asking");
  expect(await report({ ordinal: 1 })).toEqual([403, "This run may not report goal progress."]);
  runsIn("implementing");
  expect(await report({ ordinal: 1, id: "x" })).toEqual([
    400,
    "invalid request body — criteria.0: Name each criterion by exactly one of id or ordinal.",
  ]);
  // No criterion has the number 2. The refusal quotes the existing one, so the agent can correct
  // itself without another read.
  expect(await report({ ordinal: 2 })).toEqual([409, expect.stringContaining("Hats show on the page")]);
  expect(await report({ ordinal: 1 })).toMatchObject({ status: "ok" });
  // The agent's word sets agentDone and nothing more: the criterion's own status remains
  // "unknown".
  expect(await read()).toMatchObject({ status: "ok", criteria: [{ agentDone: true, status: "unknown" }] });
});

test("the next controller answers where engines still ask, and nobody else can", async () => {
  const first = await servedThread();
  const { dataDir } = first.controller.database;
  // The mask drops the bits for the file type and leaves the permissions. 0o700 lets the owner
  // alone enter the folder.
  expect(statSync(join(dataDir, "run")).mode & 0o777).toBe(0o700);
  // The old one may close after the new one has begun.
  const second = await servedThread({ controller: first.controller });
  // Closing the first after the second has started must not take away the address they share, or
  // the request below would find nobody.
  await first.service.close();
  expect(second.serverUrl).toBe(first.serverUrl);
  expect(await second.send("/api/thread-mcp/info")).toMatchObject({ threadId: second.run.threadId });
  // The address has not changed, so there is nothing to tell the engines.
  expect(second.published).toEqual([]);
});

test("engines that still ask at the port of an earlier version are told once that it is no more", async () => {
  const { controller, run } = await servedThread();
  // A stored port together with a run that has a dispatch key makes the next start send a notice.
  // The start after that publishes nothing, although the key is still set.
  controller.settings.set("thread-mcp.port", 5_123);
  controller.database.sqlite.prepare("UPDATE runs SET engine_dispatch_key = 'k' WHERE id = ?").run(run.id);
  const updated = await servedThread({ controller });
  expect(updated.published.map(([runId]) => runId)).toEqual([run.id]);
  expect((await servedThread({ controller })).published).toEqual([]);
});

test("a data folder with a long path has its socket elsewhere", async () => {
  // Unix socket paths may hold only about a hundred bytes, so a folder name of 100 characters
  // leaves no room for a socket inside it.
  const dataDir = join(await temporaryFolder(), "x".repeat(100));
  const start = () => ThreadMcpHost.start(async () => ({ ok: true }), { dataDir, log: () => {} });
  const first = await start();
  // Starts while the first is still open and must arrive at the same address, so the place chosen
  // instead has to be the same on each start for this folder.
  const second = await start();
  await first.close();
  expect(second.url).toBe(first.url);
  // Sent after the first host has closed, so the answer can come from the second alone.
  expect(await (await askAsRun(first.url, "/")).json()).toEqual({ ok: true });
  await second.close();
});

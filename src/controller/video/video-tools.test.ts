/*
 * Runs the video tools through a served thread against a local speech service whose answers each
 * test can script. The checks look at the files in the thread's folder, the usage receipts and the
 * requests that reached the service, and videoThread sets all of this up. Several tests call a
 * tool, change a variable that the answer function reads, and call again, so that the requests
 * show what was bought twice. Purchases are kept between the calls of a test, so their order
 * matters.
 */
import { existsSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { parseWav } from "#lib/capture/narration/wav.ts";
import { servedThread } from "#test/served-thread.ts";
import type { ServiceRequest } from "#test/speech-service.ts";
import { CHARACTER_MS, REST_MS, speechService } from "#test/speech-service.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { askAsRun } from "#test/thread-socket.ts";
import { zipOf, zipOfEntries } from "#test/zip.ts";
import { LocalVideoTools } from "./video-tools.ts";

const KEY = "sk_0123456789abcdef";
/**
 * Three scenes, as a line holding nothing but a space parts them like an empty one. The direction
 * in brackets goes to the service but not into the scene's text; the bar stays in the text but is
 * not spoken.
 */
const SCRIPT = "One two.\n\n[warmly] Three | four.\n \nFive.";

type Given = { answer?: Parameters<typeof speechService>[0]; hasKey?: boolean };

/** A thread whose agent makes videos, with a service that does what the test says. */
async function videoThread({ answer, hasKey = true }: Given = {}) {
  const service = await speechService(answer);
  const controller = await temporaryController();
  const root = await temporaryFolder();
  // A spy, so that a test can show the key was left alone. As the key brings no baseUrl, requests
  // go to serviceUrl.
  const unlock = vi.fn(async () => ({ ok: true, provider: "elevenlabs", apiKey: KEY, baseUrl: null }) as const);
  const log: string[] = [];
  const video = new LocalVideoTools({
    controller,
    apiKeys: {
      list: () => (hasKey ? [{ provider: "elevenlabs" } as never] : []),
      unlock,
    },
    serviceUrl: service.url,
    // The agent knows this folder as /workspace, the test as root: answers carry paths of the
    // first kind, while files are read through the second.
    workplace: () => ({ root, cwd: "/workspace" }),
    // The same address twice gives the guide a duplicate to drop.
    previews: async () => ["http://shop.localhost", "http://shop.localhost"],
    log: (message, detail) => log.push(`${message} ${detail}`),
  });
  const thread = await servedThread({ controller, video });
  const folder = join(root, ".tarn/video/video");
  return {
    ...thread,
    service,
    video,
    unlock,
    log,
    folder,
    /** What the run paid, in the words of the usage ledger. */
    receipts: () =>
      controller.database.sqlite
        .prepare("SELECT write_json ->> '$.payload.payload' AS record FROM usage_receipts ORDER BY rowid")
        .all()
        .map(({ record }) => JSON.parse(record as string)),
    narrate: (script = SCRIPT) => thread.call("video-narrate", { script }),
  };
}

test("a narration lies in its folder scene by scene, with the times of its words, and replaces the last one", async () => {
  const { call, folder, narrate, receipts, service } = await videoThread();
  // The file keeps 40 ms before the words and 90 ms after them. A direction counts too, so
  // "[warmly] Three four." is 20 characters long.
  const clip = (text: string) => text.length * CHARACTER_MS + 40 + 90;
  const [one, two, three] = ["One two.", "[warmly] Three four.", "Five."].map(clip) as [number, number, number];
  // The first scene starts at 500 ms, and 400 ms lie between scenes: the second starts at 500 +
  // one + 400, the third another 400 + two later. The total ends with the last clip, without a
  // pause after it.
  const scenes = [
    { scene: 1, file: "scene-01.wav", text: "One two.", ms: one, at: 500 },
    { scene: 2, file: "scene-02.wav", text: "Three | four.", ms: two, at: 900 + one },
    { scene: 3, file: "scene-03.wav", text: "Five.", ms: three, at: 1_300 + one + two },
  ];
  const totalMs = 1_300 + one + two + three;
  expect(await narrate()).toEqual({
    ok: true,
    dir: "/workspace/.tarn/video/video",
    totalMs,
    scenes,
    model: "v4turbo",
    voice: 'the "natural" voice',
  });
  const take = JSON.parse(readFileSync(join(folder, "narration.json"), "utf8"));
  // Times count from the start of the scene's file. "[warmly] " takes 9 characters, so "Three"
  // begins 9 characters after the first 40 ms; "Three " adds 6, which puts "four." at 15.
  expect(take.scenes[1].words).toEqual([
    { text: "Three", ms: 40 + 9 * CHARACTER_MS },
    { text: "four.", ms: 40 + 15 * CHARACTER_MS },
  ]);
  expect(parseWav(readFileSync(join(folder, "scene-02.wav"))).durationMs).toBe(two);
  expect(receipts().find(({ characters }) => characters === 8)).toMatchObject({
    kind: "speech",
    lines: 1,
    audioMs: 2 * REST_MS + 400,
    cost: expect.closeTo(0.000_552),
  });
  expect(service.requests[0]!.key).toBe(KEY);
  expect(readFileSync(join(folder, "../.gitignore"), "utf8")).toBe("*\n");

  // None of these names has a Latin letter or a digit. Two of them get a folder told apart by 12
  // hex digits, the remaining one does not.
  for (const name of ["产品演示", "Запуск", "—"]) await call("video-narrate", { script: "Five.", name });
  expect(readdirSync(join(folder, "..")).filter((name) => /^video-[0-9a-f]{12}$/.test(name))).toHaveLength(2);
  // Puts all three scenes into the default folder, so that the shorter script below has scene-02
  // and scene-03 to clear away.
  await narrate();

  await call("video-music", { description: "Calm piano", seconds: 200 });
  expect(receipts().at(-1)).toMatchObject({ kind: "music", audioMs: 200_000, cost: 0.5 });
  expect(service.requests.at(-1)!.body).toContain("200-second video");
  await narrate("Five.");
  // The files of the longer take are gone, but the music of the same video stays.
  expect(readdirSync(folder).sort()).toEqual(["music.mp3", "narration.json", "scene-01.wav"]);
  // Its words were bought before.
  expect(service.spoken()).toHaveLength(3);
});

test("what was spoken is paid for once, whatever broke off", async () => {
  // The service looks this variable up at each request, so the test can change its behaviour
  // between calls.
  let trouble: (request: ServiceRequest) => Awaited<ReturnType<NonNullable<Given["answer"]>>> = () => undefined;
  const { controller, folder, log, narrate, receipts, service } = await videoThread({
    answer: (request) => trouble(request),
  });
  const paid = () => receipts().filter(({ status }) => status !== "failed").length;

  // The refusal quotes the key, which must reach neither the agent nor the log.
  trouble = ({ body }) =>
    body.includes("Five") ? { status: 401, body: `Your key ${KEY} has no credits left` } : undefined;
  const refused = await narrate();
  expect(refused).toEqual({
    ok: false,
    message: expect.stringContaining("Every speech provider rejected the request (elevenlabs tts 401"),
  });
  expect(JSON.stringify([refused, log])).not.toContain(KEY.slice(3, 12));
  expect(existsSync(join(folder, "narration.json"))).toBe(false);

  // The other two scenes were answered and stay bought, so the next call has just "Five." left to
  // buy.
  const before = paid();
  // The connection breaks off once.
  let isLost = false;
  trouble = () => {
    if (isLost) return undefined;
    isLost = true;
    return "hang up";
  };
  expect(await narrate()).toMatchObject({ ok: true, model: "v4turbo" });
  expect(paid()).toBe(before + 1);

  // The purchases above already exceed this amount, so "Six." is refused before a request goes
  // out. The full script still succeeds afterwards, because nothing in it has to be bought.
  controller.spend.setBudgets({ dailyUsd: 0.000_01, monthlyUsd: null });
  const asked = service.requests.length;
  expect(await narrate("Six.")).toEqual({
    ok: false,
    message: expect.stringMatching(/^The narration could not be spoken: Every narration line failed.*: .*budget/),
  });
  expect(service.requests).toHaveLength(asked);
  expect(await narrate()).toMatchObject({ ok: true });
});

test("another model does not speak again what is paid for when the connection breaks off", async () => {
  // Counted down only by requests with "Five", as && stops before it for the others: two are cut
  // off, the third passes.
  let lost = 2;
  const { narrate, receipts, service } = await videoThread({
    answer: ({ body }) => (body.includes("Five") && lost-- > 0 ? "hang up" : undefined),
  });
  // This call uses up both cut-offs and then ends. Going on with another model would mean speaking
  // the two good scenes again.
  expect(await narrate()).toMatchObject({ ok: false, message: expect.stringContaining("1 scene(s) could not") });
  expect(await narrate()).toMatchObject({ ok: true, model: "v4turbo" });
  expect(receipts().filter(({ status }) => status !== "failed")).toHaveLength(3);
  // One request for each of the first two scenes and three for "Five.": two cut off, one answered.
  expect(service.spoken()).toHaveLength(5);
});

test("a model that leaves scenes out gives way to the next", async () => {
  const { narrate } = await videoThread({
    // Unlike a broken connection, a 422 is a refusal by this model, so trying another one makes
    // sense.
    answer: ({ body }) => (body.includes("turbo") && body.includes("Five") ? { status: 422 } : undefined),
  });
  expect(await narrate()).toMatchObject({ ok: true, model: "v4" });
});

test("who lost the connection gets what was made, and nothing is bought twice", async () => {
  // Holds back the service's answer until the test resolves it, so that the caller can leave in
  // the middle of a purchase.
  const composing = Promise.withResolvers<undefined>();
  const { call, folder, run, serverUrl, service, token } = await videoThread({ answer: () => composing.promise });
  const music = { description: "Calm piano", seconds: 10 };
  const gone = new AbortController();
  // Sent without the call helper, because this request needs a signal to abort. Its body equals
  // the later one, which makes both the same question.
  const lost = askAsRun(serverUrl, `/api/thread-mcp/video-music?queryId=${run.id}`, {
    method: "POST",
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify(music),
    signal: gone.signal,
  }).catch(() => {});
  await vi.waitFor(() => expect(service.requests).toHaveLength(1));
  gone.abort();
  await lost;
  // Its answer comes after the lost connection was noticed.
  await call("video-kit");
  composing.resolve(undefined);
  await vi.waitFor(() => expect(existsSync(join(folder, "music.mp3"))).toBe(true));
  const path = "/workspace/.tarn/video/video/music.mp3";
  // The answer nobody received was kept for whoever asks the same next, so the count of requests
  // stays at 1.
  expect(await call("video-music", music)).toEqual({ ok: true, path, seconds: 10 });
  expect(service.requests).toHaveLength(1);
  // Who has heard it and asks again wants another one.
  await call("video-music", music);
  expect(service.requests).toHaveLength(2);
});

test("the thread's voice sings a song, and the agent hears when it doesn't", async () => {
  // Each stem contains its own name, which shows later where it went. The variable is assigned
  // anew further down, and the service reads it at each request.
  let stems = zipOfEntries(["drums.mp3", "Lead Vocals.mp3", "bass.mp3"].map((name) => ({ name, content: name })));
  const { call, folder, receipts } = await videoThread({
    answer: ({ path, body }) => {
      if (body.includes("music_v2_5")) return { status: 422, body: "No such model" };
      return path.includes("stem-separation") ? { body: stems } : undefined;
    },
  });
  // A section without words still takes up its time: the sung one starts at 4,000 ms, and the
  // total is 4 + 10 seconds. Unlike a narration, a song has no 500 ms before its first scene.
  const sections = [{ seconds: 4 }, { seconds: 10, words: "Hats for all\n\nHats  for you" }];
  const song = { style: "folk, guitar", sections };
  expect(await call("video-song", song)).toMatchObject({
    totalMs: 14_000,
    scenes: [
      { text: "", at: 0 },
      { text: "Hats for all / Hats for you", at: 4_000 },
    ],
    voice: 'the "natural" voice',
  });
  expect(receipts().map(({ model }) => model)).toEqual(["music_v1", "eleven_multilingual_sts_v2"]);
  // The vocals are taken out, and the other stems are numbered in the order of the archive: drums
  // 1, bass 2.
  expect(readFileSync(join(folder, "stems/backing-2.mp3"), "utf8")).toBe("bass.mp3");
  expect(JSON.parse(readFileSync(join(folder, "narration.json"), "utf8")).stems.backing).toHaveLength(2);

  stems = zipOfEntries([{ name: "drums.mp3", content: "drums" }]);
  expect(await call("video-song", song)).toMatchObject({
    ok: true,
    voice: 'a voice the music model made up, NOT the "natural" voice: no vocal stem among drums.mp3. Tell the person.',
  });
  // The stems of the former song must not stay beside a song that has none.
  expect(readdirSync(folder).sort()).toEqual(["narration.json", "song.mp3"]);
});

test("a song that broke off goes on where it was, and is bought anew once it was heard", async () => {
  let isLost = true;
  const { call, receipts, service } = await videoThread({
    answer: ({ path }) => {
      if (path.includes("voice-changer") && isLost) return "hang up";
      return path.includes("stem-separation") ? { body: zipOf("vocals.mp3", "La") } : undefined;
    },
  });
  const song = { style: "folk", sections: [{ seconds: 10, words: "Hats for all" }] };
  // Emptying the list leaves each call with its own requests. The third part of the split path
  // tells them apart; separating stems also counts as "music", hence two of them for a song.
  const asked = () => service.requests.splice(0).map(({ path }) => path.split(/[/?]/)[2]);
  const ownVoice = { ok: true, voice: 'the "natural" voice' };
  expect(await call("video-song", song)).toMatchObject({ voice: expect.stringContaining("NOT the") });
  expect(asked()).toEqual(["music", "music", "voice-changer"]);
  isLost = false;
  expect(await call("video-song", song)).toMatchObject(ownVoice);
  expect(asked()).toEqual(["voice-changer"]);
  expect(receipts().map(({ model }) => model)).toEqual(["music_v2_5", "eleven_multilingual_sts_v2"]);
  // The answer before this one was complete and delivered, so the same question now starts from
  // the beginning.
  expect(await call("video-song", song)).toMatchObject(ownVoice);
  expect(asked()).toEqual(["music", "music", "voice-changer"]);
});

test("nothing is bought that can't be used", async () => {
  const { call, folder, narrate, service } = await videoThread();
  const words = (count: number) => Array.from({ length: count }, () => "la").join(" ");
  const song = (seconds: number, count: number) => ({ style: "folk", sections: [{ seconds, words: words(count) }] });
  // Refused with status 400 for its shape, while the cases after it come back as refusals with a
  // message.
  expect(await call("video-song", song(2, 1))).toEqual([400, expect.stringContaining("sections.0.seconds")]);
  expect(await call("video-song", song(10, 36))).toMatchObject({
    message: expect.stringContaining("Section 1 has more"),
  });
  expect(await call("video-song", { ...song(10, 1), style: ", ,\n" })).toMatchObject({
    message: "Describe the style: genre, vocal delivery, instruments, tempo, mood.",
  });
  expect(await narrate(" \n\n ")).toMatchObject({ message: "The script is empty." });
  expect(await narrate(Array.from({ length: 41 }, () => "La.").join("\n\n"))).toMatchObject({
    message: "The script has 41 scenes; 40 is the most one video takes.",
  });
  expect(await narrate(`La.\n\n[sings] ${"a".repeat(501)}`)).toMatchObject({
    message: "Scene 2 is over 500 characters. Split it into two scenes with a blank line.",
  });
  // The agent led the folder elsewhere.
  await call("video-kit");
  // video-kit has created .tarn/video, which the link needs as its parent. With force, rm also
  // passes when the video's own folder does not exist.
  await rm(folder, { recursive: true, force: true });
  symlinkSync("/tmp", folder);
  expect(await narrate()).toMatchObject({ message: expect.stringContaining("Symbolic links are not supported") });
  expect(service.requests).toEqual([]);
});

test("without a key nobody is asked for it, and the guide still tells what there is to show", async () => {
  const { call, controller, narrate, run, unlock } = await videoThread({ hasKey: false });
  expect(await narrate()).toMatchObject({ ok: false, message: expect.stringContaining("Settings → AI") });
  expect(unlock).not.toHaveBeenCalled();
  const { threadId, id: runId } = run;
  const shot = { threadId, runId, kind: "screenshot", filename: "a.png", bytes: () => Buffer.from("PNG") } as const;
  await controller.runMedia.storeRunMedia({ ...shot, meta: { summary: "The shop" } });
  expect(await call("video-kit")).toEqual({
    ok: true,
    guide: expect.stringContaining("video_narrate"),
    apps: ["http://shop.localhost"],
    captures: [{ file: expect.stringMatching(/^\/workspace\/\.tarn\/video\/captures\/.*\.png$/), shows: "The shop" }],
  });
  // The mode is changed in the database itself, and the next call already goes by it.
  const { sqlite } = controller.database;
  sqlite.prepare("UPDATE runs SET mode = 'asking' WHERE id = ?").run(run.id);
  expect(await call("video-kit")).toMatchObject({ apps: ["http://shop.localhost"], captures: [] });
  sqlite.prepare("UPDATE runs SET mode = 'implementing' WHERE id = ?").run(run.id);
  // A finished run loses all four tools, the free one included. They are called without a body
  // here, and the answer is still 403.
  controller.runs.transition(run.id, "done");
  for (const tool of ["kit", "narrate", "music", "song"])
    expect(await call(`video-${tool}`)).toEqual([403, "Run is inactive or current permission was revoked"]);
});

test("how a voice sounds is bought once, and counts towards the budgets", async () => {
  const { controller, service, video } = await videoThread();
  // Both ask at the same moment, before either could find a finished sample, and still share one
  // purchase.
  const [sample] = await Promise.all([video.sample("warm"), video.sample("warm")]);
  expect(parseWav(sample).durationMs).toBeGreaterThan(1_000);
  expect(service.requests).toHaveLength(1);
  // With 3 digits, closeTo accepts roughly 0.0031 to 0.0041.
  expect((await controller.spend.overview()).totals).toMatchObject({
    apiUsd: expect.closeTo(0.003_6, 3),
    unknownApiCosts: 0,
    unknownProvenance: 0,
  });
});

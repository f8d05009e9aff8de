/*
 * Runs the engine against a scripted model server and checks what its usage ledger records when no
 * real token counts arrive. Each test starts a run with a long prompt, ends it, and reduces the
 * run's markers to one status and usage per request.
 */
import { expect, test } from "vitest";
import { engineRuns } from "#test/engine-runs.ts";
import { modelServer } from "#test/model-server.ts";

/** As long as 100,000 tokens. */
const prompt = "word ".repeat(80_000);
const WORDS = "Twenty characters so";
const soon = { "retry-after": "0" };

type Payload = { callId: string; status: string; tokens?: object; estimate?: object };
type Run = Awaited<ReturnType<Awaited<ReturnType<typeof engineRuns>>["start"]>>;

/** What the ledger hears last of each request: how it ended, and what it used at least. */
async function requestsOf(run: Run) {
  const { markers } = await run.end();
  const told = markers.flatMap((marker) => {
    const { kind, payload } = marker["usage"] as { kind: string; payload: Payload };
    return kind === "modelCall" ? payload : [];
  });
  // Groups keep the order in which their ids first appear, so the expected lists follow the order
  // of the requests.
  return [...Map.groupBy(told, ({ callId }) => callId).values()].map((records) => {
    const { estimate, status, tokens } = records.at(-1)!;
    return { status, used: tokens ?? estimate };
  });
}

const used = (outputTokens: number) => {
  // A precision of -4 lets the input differ by less than 5,000 tokens, as it is only an estimate.
  return { inputTokens: expect.closeTo(100_000, -4), outputTokens, cacheRead: 0, cacheCreate: 0 };
};

test("a request that is stopped, or whose connection breaks, is estimated by what was sent and heard", async () => {
  const broken = Promise.withResolvers<void>();
  const model = await modelServer([
    { text: WORDS, restUntil: broken.promise },
    { error: { status: 429, message: "Too many requests" }, headers: soon },
    { text: WORDS, restUntil: new Promise(() => {}) },
  ]);
  const { start } = await engineRuns(model);
  const run = await start({ input: { prompt } });
  // Part of the answer must be heard before the break, or the request would count as failed with
  // no output.
  await run.next("message.part");
  broken.reject(new Error("The connection breaks."));
  await run.next("transcript.retract");
  await run.next("message.part");
  await run.cancel();
  expect(await requestsOf(run)).toEqual([
    { status: "incomplete", used: used(2) },
    { status: "failed", used: used(0) },
    { status: "incomplete", used: used(2) },
  ]);
});

test("an answer whose provider does not count is estimated, too", async () => {
  // With zero counts, the 20 characters heard come to 5 tokens.
  const model = await modelServer([{ text: WORDS, usage: { input: 0, output: 0 } }]);
  const { start } = await engineRuns(model);
  expect(await requestsOf(await start({ input: { prompt } }))).toEqual([{ status: "incomplete", used: used(5) }]);
});

/*
 * Tests the path of a preview command from the agent's HTTP call to the window and back. The
 * helper starts a run whose prompt names a preview client, then returns `post`, which plays the
 * agent, and `next`, which reads the run's events as the window would. The tests play the window's
 * other half by calling `acknowledge` and `finish` on the same `PreviewCommands` that serves the
 * route. Short time limits are passed in where a command is meant to run out of time.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import type { RunEvent } from "#shared/events/tarn-event.ts";
import { previewBrowserClientResultSchema } from "#shared/preview-browser.ts";
import { servedThread } from "#test/served-thread.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { createSqliteRunBus } from "../../streams/run-bus.ts";
import { PreviewCommands } from "./preview-commands.ts";

type Command = Extract<RunEvent, { kind: "browser.command" }>["data"];

/**
 * Ten minutes in milliseconds, so that this limit does not end a command while a test is looking
 * at something else.
 */
const NEVER = 600_000;
const clientId = randomUUID();
const previewContext = { clientId, activeTabId: "main", tabs: [] };

/** A run whose prompt was sent with an open preview, and what the window that shows it hears. */
async function previewedRun(times = { attempt: 20, delivery: NEVER, work: NEVER }) {
  const controller = await temporaryController();
  const bus = createSqliteRunBus(controller.database);
  const previewCommands = new PreviewCommands({ bus, media: controller.runMedia, times });
  const { project, agentOf } = await servedThread({ controller, previewCommands });
  const { firstRun } = controller.threads.start({
    threadId: randomUUID(),
    projectId: project.id,
    intent: { prompt: "Look at the shop", previewContext },
    place: "directory",
  });
  controller.runs.transition(firstRun.id, "preparing");
  const run = controller.runs.transition(firstRun.id, "running");
  const { send, token } = await agentOf(run);
  const post = (body: object, init: { signal?: AbortSignal } = {}) =>
    send("/api/internal/preview-browser-command", {
      method: "POST",
      body: JSON.stringify({ queryId: run.id, token, ...body }),
      ...init,
    });

  const closed = new AbortController();
  onTestFinished(() => closed.abort());
  // Reads from the start of the run's events, since some tests ask for a command only after the
  // call that sent it has ended.
  const events = bus.subscribe(run.id, 0, closed.signal, { includeTransientBacklog: true });
  // Skips events of other kinds and drops them for good. Waiting for a cancel therefore also
  // passes over the repeated tries of its command.
  const next = async (kind: string): Promise<Command> => {
    for (;;) {
      const { value } = await events.next();
      if (value?.kind === kind) return value.data as Command;
    }
  };
  return { controller, previewCommands, queryId: run.id, post, next, bus };
}

test("a window that takes a command once it hears of it gives the agent its answer, with the picture", async () => {
  const { controller, previewCommands, queryId, post, next } = await previewedRun();
  const answer = post({ request: { tabId: "main", steps: [{ kind: "click", selector: "ref=1" }] } });
  const command = await next("browser.command");
  expect(command).toMatchObject({ clientId, requireOpen: true, steps: [{ kind: "click" }] });
  // Nobody listened to the first, perhaps.
  expect(await next("browser.command")).toMatchObject({ token: command.token });

  // The command on its way holds the tab "main" for as long as it runs. One that names no tab is
  // refused meanwhile, too.
  expect(await post({ request: { tabId: "main" } })).toEqual([409, "Preview target is busy or its lease expired"]);
  expect(await post({ request: {} })).toEqual([409, "Preview target is busy or its lease expired"]);

  const { token } = command;
  await previewCommands.acknowledge({ queryId, token });
  const result = previewBrowserClientResultSchema.parse({
    ok: true,
    title: "Shop",
    screenshotUrl: "https://evil.example",
  });
  const picture = Buffer.from([0xff, 0xd8, 0xff, 1]).toString("base64");
  const withPicture = (screenshotBase64: string) =>
    previewCommands.finish({ queryId, token, result, screenshotBase64 });
  // The first does not begin like a JPEG. The second does, but is three bytes over the limit of 8
  // MiB. Both are refused before an answer is recorded, so the command stays open and the good
  // picture can still finish it.
  for (const unusable of [
    Buffer.from("PNG"),
    Buffer.concat([Buffer.from([0xff, 0xd8, 0xff]), Buffer.alloc(8 << 20)]),
  ]) {
    await expect(withPicture(unusable.toString("base64"))).rejects.toThrow(
      "Preview screenshot is invalid or too large.",
    );
  }
  await withPicture(picture);
  const given = (await answer) as { screenshotUrl: string };
  expect(given).toMatchObject({ ok: true, title: "Shop", screenshotJpegB64: picture });
  // The window's own address for the picture was dropped. The one given to the agent leads to the
  // stored copy of the four bytes.
  const stored = controller.runMedia.get(given.screenshotUrl.slice("/api/artifacts/".length));
  expect(stored).toMatchObject({ contentType: "image/jpeg", sizeBytes: 4 });
});

test("a command that no window takes, or that none finishes, ends and is cancelled", async () => {
  const { previewCommands, queryId, post, next } = await previewedRun({ attempt: 20, delivery: 100, work: 100 });
  // Tries of 20 ms within 100 ms make about five, but timers are not exact, so any number passes.
  expect(await post({ request: {} })).toEqual([408, expect.stringMatching(/\(\d+ delivery attempts\)/)]);
  const { token } = await next("browser.command");
  expect(await next("browser.cancel")).toEqual({ token });

  const answer = post({ request: {} });
  const taken = await next("browser.command");
  await previewCommands.acknowledge({ queryId, token: taken.token });
  // The acknowledgement may come just after the 100 ms for delivery have run out, so either
  // sentence is right. Both end with a cancel.
  expect(await answer).toEqual([408, expect.stringMatching(/never returned a result|did not acknowledge/)]);
  expect(await next("browser.cancel")).toEqual({ token: taken.token });
});

test("a command ends with the agent's call, and its tab is free again", async () => {
  const { previewCommands, queryId, post, next } = await previewedRun();
  const gone = new AbortController();
  // Aborting rejects the agent's own call, so it reads no status. What the server did shows only
  // in the cancel and in the freed tab.
  const answer = post({ request: {} }, { signal: gone.signal }).catch(() => "gone");
  const { token } = await next("browser.command");
  await previewCommands.acknowledge({ queryId, token });
  gone.abort();
  expect(await answer).toBe("gone");
  expect(await next("browser.cancel")).toEqual({ token });

  const lease = { leaseId: randomUUID(), request: { tabId: "main" } };
  const other = { leaseId: randomUUID(), request: { tabId: "main" } };
  // The server hears of the broken connection a little later than the client, so the tab may stay
  // busy for a moment.
  await expect.poll(() => post({ ...lease, leaseAction: "acquire" })).toEqual({ ok: true });
  // With a lease id and no action the lease is only checked, and this one belongs to somebody
  // else.
  expect(await post(other)).toEqual([409, "Preview target is busy or its lease expired"]);
  expect(await post({ ...lease, leaseAction: "release" })).toEqual({ ok: true });
  expect(await post({ ...other, leaseAction: "acquire" })).toEqual({ ok: true });
});

test("a command ends with its run", async () => {
  const { bus, queryId, post, next } = await previewedRun();
  const answer = post({ request: {} });
  await next("browser.command");
  // Ends the wait for an answer. The error of that wait becomes a 499 because the bus now counts
  // the run as complete.
  await bus.markComplete(queryId);
  expect(await answer).toEqual([499, expect.stringContaining("the run stopped")]);
});

test("a prompt that was sent without a preview reaches none", async () => {
  const { run, send, token } = await servedThread();
  const body = JSON.stringify({ queryId: run.id, token, request: {} });
  expect(await send("/api/internal/preview-browser-command", { method: "POST", body })).toEqual([
    409,
    expect.stringMatching(/^No browser client is bound to this prompt/),
  ]);
});

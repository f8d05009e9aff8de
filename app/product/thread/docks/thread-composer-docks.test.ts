import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { WakeupView } from "#ipc/wakeups.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { providerStatus } from "#test/provider-records.ts";
import { streamedText } from "#test/recorded-runs.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const RUN = "00000000-0000-4000-8000-000000000001";

describeWith("Chromium", "above a thread's composer", () => {
  const app = builtPage("index.html");
  let bridge: ScriptedBridge;
  let page: Page;
  let wakeups: WakeupView[];

  beforeEach(() => {
    wakeups = [];
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({}),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "conversation.load": () => ({
        ok: true,
        snapshot: conversationOf({ id: THREAD }, [conversationRun({ id: RUN, status: "streaming" })]),
      }),
      "wakeups.list": () => ({ wakeups }),
      "runs.workerControls": () => [],
    });
  });
  async function open(events: TarnEvent[] = []): Promise<void> {
    page = await app.open({ prepare: (opened) => bridgePage(opened, bridge) });
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await play(events);
  }
  async function reload(events: TarnEvent[]): Promise<void> {
    bridge.streams.length = 0;
    await page.reload();
    await play(events);
  }
  async function play(events: TarnEvent[]): Promise<void> {
    await expect.poll(() => bridge.streams.some(({ spec }) => spec.kind === "thread")).toBe(true);
    const stream = bridge.stream("thread");
    stream.item({ type: "open", runId: RUN, fromSeq: 0 });
    for (const [index, event] of events.entries()) stream.item({ type: "event", runId: RUN, seq: index + 1, event });
  }
  const button = (name: string) => page.getByRole("button", { name, exact: true });

  test("what a person writes to a sub-agent stays until it has arrived, and is sent once", async () => {
    const controls = { canMessage: true, canPause: true, canCancel: true, humanControls: true };
    await open([
      { kind: "tool.call", data: { id: "t", name: "Task", args: { description: "Look at hats" }, startedAt: 1 } },
      {
        kind: "worker.state",
        data: { workerId: "t", description: "", phase: "working", revision: 1, updatedAt: 1, ...controls },
      },
      {
        kind: "worker.message",
        data: {
          id: "m",
          workerId: "t",
          author: "lead",
          text: "Leave the caps",
          sequence: 1,
          delivery: "included",
          updatedAt: 1,
        },
      },
    ]);
    bridge.answers["runs.workerControl"] = () => fail("unavailable", "The disk is full.");
    const [dialog, message] = [page.getByRole("dialog"), page.getByRole("textbox", { name: "Message" }).last()];
    const reopen = async () => {
      await page.keyboard.press("Escape");
      await dialog.waitFor({ state: "detached" });
      await button("Workers 1").click();
    };
    await button("Workers 1").click();
    await dialog.getByText("Leave the caps").waitFor();
    await message.fill("Only brown ones");
    await reopen();
    expect(await message.inputValue()).toBe("Only brown ones");
    await button("Send").last().click();
    await dialog.getByText("The disk is full.").waitFor();
    await reopen();

    bridge.answers["runs.workerControl"] = ({ control: { id } }) => ({ id, receipt: null });
    await button("Retry").click();
    await dialog.getByText("Saved — waiting for worker receipt").waitFor();
    expect(await message.inputValue()).toBe("");
    const [first, second] = bridge.requests("runs.workerControl");
    expect(second).toEqual(first);

    bridge.answers["runs.workerControl"] = () => new Promise(() => {});
    await message.fill("And caps");
    await message.press("Enter");
    await dialog.getByText("Sending…").waitFor();
    await message.press("Enter");
    const kept = { authorId: "local", createdAt: 1 };
    bridge.answers["runs.workerControls"] = () =>
      bridge.requests("runs.workerControl").map(({ control }) => ({ control: { ...control, ...kept }, receipt: null }));
    await expect.poll(() => message.inputValue()).toBe("");
    expect(bridge.requests("runs.workerControl")).toHaveLength(3);
  });

  test("a chosen option can be taken back for an answer of one's own", async () => {
    await open([{ kind: "question.ask", data: { token: "q", prompt: "Which hats?", options: ["Brown", "Black"] } }]);
    bridge.answers["runs.answer"] = () => null;
    await page.getByRole("radio", { name: "Brown" }).click();
    await button("None of these").click();
    await page.keyboard.type("Neither: only caps.");
    await button("Send answer").click();
    await expect
      .poll(() => bridge.requests("runs.answer"))
      .toMatchObject([{ answer: { text: "Neither: only caps." } }]);
  });

  test("what a command writes is seen while it runs, and the agent's last words once it was stopped", async () => {
    const call = { id: "c", name: "Bash" as const, args: { command: "npm test" }, startedAt: 1 };
    const events: TarnEvent[] = [
      ...streamedText("a", "I run the tests."),
      { kind: "tool.call", data: call },
      { kind: "tool.output", data: { id: "c", stream: "stdout", chunk: "one\ntwo\nthree\nfour of nine\n" } },
    ];
    await open(events);
    const progress = page.getByTestId("run-progress");
    await progress.getByText("four of nine").waitFor();
    expect(await progress.getByText("one").count()).toBe(0);
    const stopped: TarnEvent = { kind: "error", data: { code: "CANCELLED", message: "Stopped." } };
    bridge.stream("thread").item({ type: "event", runId: RUN, seq: events.length + 1, event: stopped });
    await page.getByText("Cancelled", { exact: true }).waitFor();
    await page.getByText("I run the tests.").waitFor();
  });

  test("what is written to a run beside the composer survives a reload until it has arrived", async () => {
    const ask = (token: string, goalCriteria?: string[]): TarnEvent => ({
      kind: "question.ask",
      data: { token, prompt: "Which hats?", ...(goalCriteria && { goalCriteria }) },
    });
    const controls = { canMessage: true, canPause: true, canCancel: true, humanControls: true };
    const worker: TarnEvent = {
      kind: "worker.state",
      data: { workerId: "t", description: "Look", phase: "working", revision: 1, updatedAt: 1, ...controls },
    };
    await open([worker, ask("q")]);
    const answer = page.getByRole("textbox", { name: "Your answer" });
    const message = page.getByRole("dialog").getByRole("textbox", { name: "Message" });
    await answer.fill("The brown ones");
    await button("Workers 1").click();
    await message.fill("Leave the caps");

    await reload([worker, ask("q")]);
    await expect.poll(() => answer.inputValue()).toBe("The brown ones");
    await button("Workers 1").click();
    expect(await message.inputValue()).toBe("Leave the caps");
    await page.keyboard.press("Escape");
    bridge.answers["runs.answer"] = () => null;
    await button("Send answer").click();
    await answer.waitFor({ state: "detached" });

    const goal = {
      id: RUN,
      objective: "Sell hats",
      state: "pursuing" as const,
      stopReason: null,
      standstill: null,
      budgetUsd: null,
    };
    bridge.answers["goals.get"] = () => ({ goal: { ...goal, maxTurns: 20, turnsUsed: 4, criteria: [] } });
    bridge.answers["goals.approveCriteria"] = () => ({ answer: "Agreed." });
    await reload([ask("g", ["Hats are sold"])]);
    const criterion = page.getByRole("textbox", { name: "Criterion 1" });
    await criterion.fill("Brown hats are sold");
    await reload([ask("g", ["Hats are sold"])]);
    await expect.poll(() => criterion.inputValue()).toBe("Brown hats are sold");
    await button("Approve criteria").press("Enter");
    await criterion.waitFor({ state: "detached" });
    expect(bridge.requests("goals.approveCriteria")[0]?.criteria).toEqual(["Brown hats are sold"]);
    const focused = page.locator(":focus");
    await expect.poll(() => focused.getAttribute("aria-label")).toBe("Message");

    const kept = () => page.evaluate(() => Object.keys(localStorage).filter((key) => key.includes("run-input")));
    expect(await kept()).toEqual([expect.stringContaining("workers")]);
    const ended = conversationOf({ id: THREAD }, [conversationRun({ id: RUN, status: "done" })]);
    bridge.answers["conversation.load"] = () => ({ ok: true, snapshot: ended });
    await page.reload();
    await expect.poll(kept).toEqual([]);
  });

  test("what opens beside the thread scrolls down, and not to the side", async () => {
    const aside = { id: RUN, botSlug: "contextual-ask", status: "streaming" as const, prompt: "Which hats?" };
    const turn = { id: RUN.replace(/1$/, "2"), prompt: "Sell hats in every colour. ".repeat(9) };
    const snapshot = conversationOf({ id: THREAD }, [conversationRun(aside), conversationRun(turn)]);
    bridge.answers["conversation.load"] = () => ({ ok: true, snapshot });
    await open(streamedText("a", "```ts\nbrown();\n```"));
    const dialog = page.getByRole("dialog");
    const choose = async (...names: string[]) => {
      await button("Thread tools").click();
      for (const name of names) await page.getByRole("menuitem", { name }).press("Enter");
    };
    const runOver = () =>
      dialog.evaluate((element) =>
        [...element.querySelectorAll("*")]
          .filter((part) => getComputedStyle(part).overflowY === "auto" && part.scrollWidth > part.clientWidth)
          .map(({ className }) => className),
      );
    await choose("By the way", "Which hats?");
    await dialog.getByText("brown();").waitFor();
    expect(await runOver()).toEqual([]);
    await page.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });
    await choose("Statistics");
    await dialog.getByText("Context left").waitFor();
    expect(await runOver()).toEqual([]);
  });

  test("the schedule ends that the person was asked about, whatever is due by then", async () => {
    const schedule = (id: string, minutes: number): WakeupView => ({
      id,
      threadId: THREAD,
      kind: "schedule",
      reason: `Schedule ${id.at(-1)}`,
      prompt: null,
      summary: "",
      nextRunAt: new Date(Date.now() + minutes * 60_000).toISOString(),
      recurrence: "every hour",
      runsDone: 0,
      maxRuns: 9,
      until: null,
    });
    const [asked, sooner] = [schedule(RUN, 9), schedule(THREAD.replace(/1$/, "2"), 1)];
    wakeups = [asked];
    bridge.answers["wakeups.cancel"] = () => ({ cancelled: true });
    await open();
    await button("Cancel the schedule: Schedule 1").click();
    wakeups = [sooner, asked];
    bridge.stream("thread").item({ type: "open", runId: THREAD, fromSeq: 0 });
    await page.getByText("Schedule 2").waitFor();
    await button("Cancel schedule").click();
    await expect.poll(() => bridge.requests("wakeups.cancel")).toEqual([{ id: asked.id }]);
  });

  test("a secret can be saved once it is known what it is for", async () => {
    bridge.answers["runs.sandboxSecretContext"] = () => fail("unavailable", "It is busy.");
    const sandboxSecret = { app: "web", name: "PAY_KEY" };
    await open([{ kind: "question.ask", data: { token: "q", prompt: "The shop needs it.", sandboxSecret } }]);
    await page.getByLabel("Value of PAY_KEY").fill("made-up");
    await page.getByText("It is busy.").waitFor();
    expect(await button("Save").isDisabled()).toBe(true);
    bridge.answers["runs.sandboxSecretContext"] = () => ({ projectRepoCount: 1, repos: [], canSaveForProject: true });
    await button("Try again").click();
    await expect.poll(() => button("Save").isEnabled()).toBe(true);
  });
});

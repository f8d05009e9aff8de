/*
 * Relays browser commands from an agent to the window that shows its preview, and holds the
 * agent's call open until the result is there. A command first takes or checks a lease on its tab,
 * then is published as a run event until the window acknowledges it, and then waits for the
 * result. The window's two replies come in through separate calls and reach the waiting one
 * through the run bus, under keys made from the command's token. A map of open tokens decides
 * which replies still count: an entry lives exactly as long as its relay.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { operations } from "#ipc/operations.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { PreviewBrowserResult } from "#shared/preview-browser.ts";
import { previewBrowserRequestSchema } from "#shared/preview-browser.ts";
import { Refusal } from "#shared/refusal.ts";
import { timeLimit } from "#shared/time-limit.ts";
import type { RunMedia } from "../../storage/media/run-media.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import type { Caller } from "../host/callers.ts";
import { HttpError } from "../host/http-error.ts";
import { PreviewLeases } from "./preview-leases.ts";

const MAX_SCREENSHOT_BYTES = 8 * 1_024 * 1_024;
/**
 * The bytes with which a JPEG file begins.
 */
const JPEG = Buffer.from([0xff, 0xd8, 0xff]);

export const previewCommandFields = {
  request: previewBrowserRequestSchema,
  /** Keeps a tab over several commands. */
  leaseId: uuidSchema.optional(),
  leaseAction: z.enum(["acquire", "release"]).optional(),
};
type PreviewCommand = z.infer<z.ZodObject<typeof previewCommandFields>>;

type Acknowledgement = z.output<(typeof operations)["runs.previewBrowserAck"]["request"]>;
type WindowResult = z.output<(typeof operations)["runs.previewBrowserResult"]["request"]>;

type PreviewCommandsOptions = {
  bus: RunBus;
  media: Pick<RunMedia, "storeRunMedia">;
  /** How long one try to reach the window, all of them, and the window's work may take, in milliseconds. */
  times?: { attempt: number; delivery: number; work: number };
};

/** Brings what an agent asks of the live preview to the window that shows it, and the window's answer back. */
export class PreviewCommands {
  readonly #bus: RunBus;
  readonly #media: Pick<RunMedia, "storeRunMedia">;
  readonly #times: NonNullable<PreviewCommandsOptions["times"]>;
  readonly #leases = new PreviewLeases();
  /** The commands on their way, by their tokens. */
  readonly #callers = new Map<string, Caller>();

  /**
   * By default the window is told about every 2 seconds for 24 seconds, so some twelve times, and
   * then has 3 minutes for the work.
   */
  constructor({ bus, media, times = { attempt: 2_000, delivery: 24_000, work: 180_000 } }: PreviewCommandsOptions) {
    this.#bus = bus;
    this.#media = media;
    this.#times = times;
  }

  async command(caller: Caller, command: PreviewCommand, requesterGone: AbortSignal): Promise<object> {
    const { request, leaseId, leaseAction } = command;
    const { run, threadId } = caller;
    if (run.status !== "running") throw refusal(404, "active threaded run not found");
    const context = run.intent.previewContext;
    if (!context) {
      throw refusal(
        409,
        "No browser client is bound to this prompt. Use BrowserCapture for independent browser work. An explicit request submitted from the thread UI can open Live Preview; otherwise Preview must already be open when the prompt is submitted. Do not retry BrowserPreview for this prompt.",
      );
    }
    if (leaseAction && !(leaseId && request.tabId)) throw refusal(400, "Lease requires an owner and explicit tab");
    // Leases are kept per thread and window. A command that names no tab, or that acts on the tabs
    // themselves, asks with null in place of a tab. Without a lease id the owner is a fresh one,
    // which no other command can share.
    const lease = {
      preview: `${threadId}:${context.clientId}`,
      tabId: (!request.tabAction && request.tabId) || null,
      owner: leaseId ?? randomUUID(),
    };
    // Picks the method by name: the action if there is one, "check" for a command under a lease
    // that is already held, and "acquire" for a command that holds the tab just for itself.
    if (!this.#leases[leaseAction ?? (leaseId ? "check" : "acquire")](lease)) {
      throw refusal(409, "Preview target is busy or its lease expired");
    }
    if (leaseAction) return { ok: true };
    try {
      const { clientId, openOnCommand } = context;
      return await this.#relay(caller, { ...request, clientId, requireOpen: openOnCommand !== true }, requesterGone);
    } finally {
      // Frees only what this command took. A lease with an id of its own must outlast the command,
      // or the agent could not keep the tab over several.
      if (!leaseId) this.#leases.release(lease);
    }
  }

  /** The window has taken the command. */
  async acknowledge({ queryId, token }: Acknowledgement): Promise<void> {
    // The acknowledgement has its own key, so that it is not taken for the result.
    if (this.#callerOf(queryId, token)) await this.#answer(queryId, `${token}:ack`, "ack");
  }

  /** The window has run the command. */
  async finish({ queryId, token, result, screenshotBase64 }: WindowResult): Promise<void> {
    const caller = this.#callerOf(queryId, token);
    // The command has ended or belongs to another run, so a late result is dropped without an
    // error.
    if (!caller) return;
    const { screenshotUrl: _, ...told } = result;
    // Stores the picture before answering. If it is unusable this throws, the agent goes on
    // waiting, and the window may send a result again.
    const screenshot = screenshotBase64 && (await this.#store(caller, token, screenshotBase64));
    await this.#answer(queryId, token, JSON.stringify({ ...told, ...screenshot }));
  }

  async #relay(
    caller: Caller,
    request: Omit<Extract<TarnEvent, { kind: "browser.command" }>["data"], "token">,
    requesterGone: AbortSignal,
  ): Promise<PreviewBrowserResult> {
    const runId = caller.run.id;
    const token = randomUUID();
    // Counted from before delivery, whereas the wait for the result begins at the acknowledgement.
    // If that takes 10 seconds, the agent waits until second 190 for a command that expires at
    // second 180.
    const expiresAt = Date.now() + this.#times.work;
    // Must come before the first publish: a window that replies at once would otherwise find no
    // such token.
    this.#callers.set(token, caller);
    let isDone = false;
    try {
      await this.#deliver(runId, { kind: "browser.command", data: { ...request, token, expiresAt } }, requesterGone);
      const answer = await this.#waitFor(runId, token, this.#times.work, requesterGone);
      if (answer === null) {
        throw refusal(
          408,
          "The live preview accepted this command but never returned a result. The page or the sandbox app is likely stuck: check app health with SandboxLogs or sandbox_inspect, restart the app if it is down, then retry.",
        );
      }
      isDone = true;
      return JSON.parse(answer);
    } catch (error) {
      // Whatever broke the wait, a requester that left or a run that ended is the reason to give.
      // Other errors pass unchanged, the refusals with 408 among them.
      if (!requesterGone.aborted && !this.#bus.isComplete(runId)) throw error;
      throw refusal(499, "Preview command cancelled: the requester disconnected or the run stopped.");
    } finally {
      // Comes before the cancel is published, so that a reply which crosses it no longer counts.
      this.#callers.delete(token);
      if (!isDone) {
        // A run that has ended takes no more events, and its windows know that it has.
        await this.#bus.publish(runId, { kind: "browser.cancel", data: { token } }).catch(() => {});
      }
    }
  }

  /** Tells the window again and again: it may just be connecting. */
  async #deliver(
    runId: string,
    command: Extract<TarnEvent, { kind: "browser.command" }>,
    requesterGone: AbortSignal,
  ): Promise<void> {
    const { attempt, delivery } = this.#times;
    const late = timeLimit(delivery);
    let attempts = 0;
    // Tells the window at least once. The limit is looked at only between tries, so the last one
    // may run past it by up to one attempt. Each try carries the same token and expiry.
    do {
      await this.#bus.publish(runId, command);
      attempts++;
      if (await this.#waitFor(runId, `${command.data.token}:ack`, attempt, requesterGone)) return;
    } while (!late.aborted);
    throw refusal(
      408,
      `The live preview did not acknowledge this command within ${Math.round(delivery / 1_000)}s (${attempts} delivery attempts). The thread's connection to the browser is down — the tab may be closed or asleep, or the connection dropped. This is a DELIVERY failure. Cancellation was sent; inspect the page before retrying because an acknowledgement may have been lost after execution.`,
    );
  }

  /** What the window answers, or null when it takes too long. */
  async #waitFor(runId: string, token: string, ms: number, requesterGone: AbortSignal): Promise<string | null> {
    // Joins two reasons to stop, which must be told apart afterwards: running out of time gives
    // null, while a requester that left is an error even if the time is up as well.
    const late = timeLimit(ms);
    try {
      return (await this.#bus.waitForAnswer(runId, token, AbortSignal.any([late, requesterGone]))).text;
    } catch (error) {
      if (late.aborted && !requesterGone.aborted) return null;
      throw error;
    }
  }

  #answer(runId: string, token: string, text: string): Promise<void> {
    return this.#bus.answer(runId, token, { decision: "answer", text });
  }

  /**
   * The run id must match too, so a token does not let one run's window answer for another run.
   */
  #callerOf(runId: string, token: string): Caller | null {
    const caller = this.#callers.get(token);
    return caller?.run.id === runId ? caller : null;
  }

  async #store({ run, threadId }: Caller, token: string, screenshotJpegB64: string) {
    const bytes = Buffer.from(screenshotJpegB64, "base64");
    // Decoding base64 in Node skips characters that do not belong there and does not throw, so the
    // bytes themselves are checked. Exactly 8 MiB still passes.
    if (!bytes.subarray(0, JPEG.length).equals(JPEG) || bytes.length > MAX_SCREENSHOT_BYTES) {
      throw new UnusableScreenshot();
    }
    const { url: screenshotUrl } = await this.#media.storeRunMedia({
      threadId,
      runId: run.id,
      kind: "screenshot",
      filename: `shot-${token}.jpg`,
      bytes: () => bytes,
      meta: { source: "browser_preview" },
    });
    // Spread into the answer, so the agent gets the picture itself along with the address of the
    // stored copy.
    return { screenshotUrl, screenshotJpegB64 };
  }
}

class UnusableScreenshot extends Refusal {
  constructor() {
    super("Preview screenshot is invalid or too large.");
  }
}

/** With the sentence where each kind of caller looks for it. */
const refusal = (status: number, message: string) =>
  new HttpError(status, message, { ok: false, error: message, message });

/*
 * Carries out an agent's request on one preview tab: it sends commands to the page and checks the
 * shape of what comes back. Steps, snapshots, screenshots and waits for quiet first pass `#ready`,
 * which holds them until the page can answer and throws if it cannot. Steps and navigations stamp
 * `#actedAt`, and `settle` later uses that time to tell which open requests came after the action.
 * The logs join what the current page told with what earlier pages left in `tab.earlier`.
 */
import { until } from "@vueuse/core";
import { z } from "zod";
import {
  type PreviewBrowserRequest,
  type PreviewBrowserStep,
  previewBrowserClientResultSchema,
} from "#shared/preview-browser.ts";
import { unlessAborted } from "#shared/waiting.ts";
import { dataUrlOf } from "../../../conversation/composer/input/prompt-files.ts";
import { PageLeft } from "../host/browser-commands.ts";
import { joinedLog, NOTHING_TOLD, type PageLog } from "../host/page-log.ts";
import type { PreviewTab } from "../host/preview-tab.ts";
import { consoleLines, hasFailed, networkEntryLine } from "./page-lines.ts";
import type { PageOutline, PreviewClient, StepAnswer } from "./run-browser-request.ts";
import { stepText } from "./step-text.ts";

const READY_MS = 20_000;
const STEP_MS = 25_000;
/** What a step may wait for if it does not say so itself. */
const STEP_WAIT_MS = 9_000;
const STEP_MARGIN_MS = 5_000;
/** Long enough to see whether a page begins to react. */
const REACTION_MS = 600;
const REQUESTS_MS = 5_000;
/** A server may have to build the next page first. What takes longer is most likely a download, after which the page stays. */
const NEXT_PAGE_MS = 10_000;

/**
 * Both fields may be missing, so a step with nothing to report can answer with an empty object.
 */
const stepAnswerSchema = z.object({ detail: z.string().optional(), value: z.string().optional() });
const outlineSchema = z.object({
  url: z.string(),
  title: z.string(),
  aria: z.string(),
  html: z.string(),
  components: z.array(z.string()),
  viewport: previewBrowserClientResultSchema.shape.viewport,
});

/** The page's own scripts can answer in place of ours, and with anything. */
function read<Answer>(schema: z.ZodType<Answer>, answer: unknown): Answer {
  const { success, data } = schema.safeParse(answer);
  if (success) return data;
  throw new Error("The page itself gave an answer that the preview does not understand.");
}

type TabClientOptions = {
  tab: PreviewTab;
  signal: AbortSignal;
  openPreview(): Promise<void>;
};

/** Lets an agent's request act on one tab of the preview, until the signal aborts. */
export class TabClient implements PreviewClient {
  readonly #tab: PreviewTab;
  readonly #signal: AbortSignal;
  readonly openPreview: () => Promise<void>;
  readonly #begunAt = Date.now();
  /** When the page was last made to do something. */
  #actedAt = Date.now();

  constructor({ tab, signal, openPreview }: TabClientOptions) {
    this.#tab = tab;
    this.#signal = signal;
    this.openPreview = openPreview;
    // Making a client changes the tab: what earlier pages told before this request is dropped
    // here.
    tab.earlier = NOTHING_TOLD;
  }

  announce(step: PreviewBrowserStep, place: string): void {
    this.#tab.state.agentStep = { text: stepText(step), place };
  }

  get preset(): string | null {
    return this.#tab.state.viewport;
  }

  setViewport(viewport: NonNullable<PreviewBrowserRequest["viewport"]>): void {
    this.#tab.state.viewport = viewport === "reset" ? null : viewport;
  }

  /**
   * Waits in up to three stages: briefly for a reaction, then for the next page if one is awaited,
   * and longer if requests begun since the last action are still open.
   */
  async settle(): Promise<void> {
    await this.#waitForQuiet(REACTION_MS);
    const { awaitedSince } = this.#tab.state;
    // The time already spent waiting counts. If the page has been awaited for 3 seconds, 10,000 −
    // 3,000 leaves 7,000 ms; null or a used-up limit skips this stage.
    const timeout = awaitedSince === null ? 0 : awaitedSince + NEXT_PAGE_MS - Date.now();
    if (timeout > 0) {
      const { state } = this.#tab;
      // On a timeout `until` resolves instead of throwing, so the method goes on with the page
      // that stayed.
      const hasCome = until(() => state.awaitedSince === null || state.isMute).toBe(true, { timeout });
      await unlessAborted(hasCome, this.#signal, () => this.#signal.throwIfAborted());
      await this.#waitForQuiet(REACTION_MS);
    }
    const { networkEntries } = this.#tab.state;
    // A request that was open before the last action does not count, so a long-lived one cannot
    // hold up each later step.
    const awaitsAnswer = networkEntries.some(
      ({ startedAt, endedAt }) => endedAt === null && startedAt >= this.#actedAt,
    );
    if (awaitsAnswer) await this.#waitForQuiet(REQUESTS_MS);
  }

  async navigate(url: string): Promise<void> {
    // This starts the navigation and does not wait for the page to load; `settle` or the next
    // command does that.
    this.#go(() => this.#tab.navigate(url));
  }

  async reload(): Promise<void> {
    this.#go(() => this.#tab.refresh());
  }

  async goBack(): Promise<void> {
    // Checked before `#go`, so a refusal leaves `#actedAt` as it was.
    if (!this.#tab.canGoBack) throw new Error("This is the first page of the tab: there is none to go back to.");
    this.#go(() => this.#tab.goBack());
  }

  async runStep(step: Parameters<PreviewClient["runStep"]>[0]): Promise<StepAnswer> {
    await this.#ready();
    // Stamped after the page is ready, so requests made while it was still loading are not taken
    // for results of this step.
    this.#actedAt = Date.now();
    const { ms = STEP_WAIT_MS, for_ms = 0 } = step as { ms?: number; for_ms?: number };
    // The command must outlast the waits that the step asks for. With neither given, 9,000 + 0 +
    // 5,000 is below 25,000, so 25,000 ms holds; an `ms` of 30,000 raises the limit to 35,000.
    const limit = Math.max(STEP_MS, ms + for_ms + STEP_MARGIN_MS);
    return read(stepAnswerSchema, await this.#tab.executeCommand("browser_agent_step", { step }, limit, this.#signal));
  }

  async snapshot(includeHtml: boolean, ariaScope: string | undefined): Promise<PageOutline> {
    await this.#ready();
    const args = { includeHtml, ariaScope };
    const outline = await this.#tab.executeCommand("browser_agent_snapshot", args, undefined, this.#signal);
    return read(outlineSchema, outline);
  }

  async screenshot(fullPage: boolean): Promise<string> {
    await this.#ready();
    const picture = await this.#tab.takeScreenshot({ agent: true, fullPage, signal: this.#signal });
    // The payload of a data URL follows its first comma, so the caller gets the data without the
    // media type in front.
    return (await dataUrlOf(picture)).split(",")[1]!;
  }

  consoleLogs(): string[] {
    const { consoleEntries, pageErrors } = this.#log;
    return consoleLines(consoleEntries, pageErrors);
  }

  failedRequests(): string[] {
    return this.#log.networkEntries.filter(hasFailed).map((entry) => networkEntryLine(entry, false));
  }

  networkRequests(): string[] {
    return this.#log.networkEntries.map((entry) => networkEntryLine(entry, true));
  }

  /** What the page told, and what those before it told since the request came. */
  get #log(): PageLog {
    const { pageErrors, consoleEntries, networkEntries } = this.#tab.earlier ?? NOTHING_TOLD;
    const isNew = (at: number) => at >= this.#begunAt;
    const earlier = {
      pageErrors: pageErrors.filter(({ timestamp }) => isNew(timestamp)),
      consoleEntries: consoleEntries.filter(({ ts }) => isNew(ts)),
      networkEntries: networkEntries.filter(({ startedAt }) => isNew(startedAt)),
    };
    // The time filter applies to the earlier pages; the state of the current page is passed on
    // whole, with what it told before the request.
    return joinedLog(earlier, this.#tab.state);
  }

  #go(navigate: () => void): void {
    // An aborted request must not move the tab any more. The stamp comes before the navigation, so
    // requests that it sets off are not older than `#actedAt`.
    this.#signal.throwIfAborted();
    this.#actedAt = Date.now();
    navigate();
  }

  async #waitForQuiet(ms: number): Promise<void> {
    await this.#ready();
    const step = { kind: "wait", for: "quiet", ms };
    try {
      await this.#tab.executeCommand("browser_agent_step", { step }, STEP_MS, this.#signal);
    } catch (error) {
      // What it was made to do led to another page, which is now the one to wait for.
      if (!(error instanceof PageLeft)) throw error;
      // Starting over passes `#ready` again, which waits for the bridge of the new page, and that
      // page gets the full `ms` for itself.
      await this.#waitForQuiet(ms);
    }
  }

  async #ready(): Promise<void> {
    const { state } = this.#tab;
    const isKnown = until(() => state.bridgeReady || state.isMute).toBe(true, { timeout: READY_MS });
    const stopped = () => this.#signal.throwIfAborted();
    const hasAnswer = await unlessAborted(isKnown, this.#signal, stopped);
    // This has to come before the check of `hasAnswer`: a mute page ends the wait above as well,
    // and would otherwise pass for a ready one. What is left after both checks is a timeout.
    if (state.isMute) {
      throw new Error(
        "What the preview shows now does not answer: the browser could not load the page, or it is a file. Look at the app’s logs, or go to another page.",
      );
    }
    if (hasAnswer) return;
    throw new Error("The page does not answer. Its app may be down: look at its logs, and start it again if need be.");
  }
}

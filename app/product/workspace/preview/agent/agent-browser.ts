import { until } from "@vueuse/core";
import { type InjectionKey, inject } from "vue";
import type { OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { type PreviewBrowserClientResult, previewBrowserClientResultSchema } from "#shared/preview-browser.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep, unlessAborted } from "#shared/waiting.ts";
import { callOperation, OperationFailure } from "../../../shell/base/call-operation.ts";
import type { PreviewTab } from "../host/preview-tab.ts";
import type { ThreadPreview } from "../host/thread-preview.ts";
import type { WindowPreviews } from "../host/window-previews.ts";
import { type BrowserAnswer, messageOf, runPreviewBrowserRequest } from "./run-browser-request.ts";
import { TabClient } from "./tab-client.ts";

type Command = Extract<TarnEvent, { kind: "browser.command" }>["data"];

/** The thread of a run, as far as an agent's browser needs it. */
export type BrowsedThread = {
  threadId: string;
  runId: string;
  /** Shows the preview to the person. */
  showPreview(): void;
};

/** An app may have to start first. */
const OPEN_MS = 60_000;
/** Left for the answer's way back. */
const ANSWER_MS = 10_000;
const RETRY_MS = 1_000;

/** Runs what agents ask of the previews that this window shows. */
export class AgentBrowser {
  readonly #bridge: Pick<WindowBridge, "invoke">;
  readonly #previews: Pick<WindowPreviews, "clientId" | "of">;
  /** By their tokens. A command comes again until the controller knows that it was taken, and must run once. */
  readonly #commands = new Map<string, AbortController>();
  /** Aborts when the window closes or loads anew. Nobody else could tell the agent, which would wait for minutes. */
  #left = new AbortController();

  constructor(
    bridge: Pick<WindowBridge, "invoke">,
    previews: Pick<WindowPreviews, "clientId" | "of">,
    page: EventTarget = window,
  ) {
    this.#bridge = bridge;
    this.#previews = previews;
    page.addEventListener("pagehide", () => {
      this.#left.abort(new Error("The window was closed or loaded anew meanwhile. Look at the page before you go on."));
      this.#left = new AbortController();
    });
  }

  take(thread: BrowsedThread, event: TarnEvent): void {
    if (event.kind === "browser.cancel") this.#commands.get(event.data.token)?.abort(new Error("Cancelled"));
    if (event.kind !== "browser.command") return;
    const { token, clientId, expiresAt = Number.POSITIVE_INFINITY } = event.data;
    if (clientId !== this.#previews.clientId || expiresAt <= Date.now()) return;
    const taken = { queryId: thread.runId, token };
    // If this fails the command comes again.
    callOperation(this.#bridge, "runs.previewBrowserAck", taken).catch(() => {});
    if (this.#commands.has(token)) return;
    const cancelled = new AbortController();
    this.#commands.set(token, cancelled);
    void this.#run(thread, event.data, cancelled.signal);
  }

  async #run(thread: BrowsedThread, command: Command, cancelled: AbortSignal): Promise<void> {
    const timeLeft = (command.expiresAt ?? Number.POSITIVE_INFINITY) - Date.now();
    const late = timeLimit(timeLeft - ANSWER_MS);
    const over = AbortSignal.any([cancelled, timeLimit(timeLeft)]);
    const preview = this.#previews.of(thread.threadId);
    let answer: BrowserAnswer;
    try {
      answer = await this.#answer(thread, preview, command, AbortSignal.any([cancelled, late, this.#left.signal]));
    } catch (error) {
      answer = { result: refused(messageOf(error)) };
    }
    const { result, screenshotBase64 } = answer;
    const tabs = preview.describeTabs();
    const send = (told: Partial<PreviewBrowserClientResult>, picture?: string) =>
      this.#tell(
        {
          queryId: thread.runId,
          token: command.token,
          result: { ...result, tabs, ...told },
          ...(picture && { screenshotBase64: picture }),
        },
        over,
      );
    try {
      await send({}, screenshotBase64);
    } catch (error) {
      // The agent should have the rest of the answer, when it is the picture that is too large.
      if (screenshotBase64) await send({ ok: false, note: messageOf(error) }).catch(() => {});
    }
  }

  /** The page has done its part: an answer that is lost on its way is told again, or the agent would do it all once more. */
  async #tell(answer: OperationRequest<"runs.previewBrowserResult">, over: AbortSignal): Promise<void> {
    while (!over.aborted) {
      try {
        await callOperation(this.#bridge, "runs.previewBrowserResult", answer);
        return;
      } catch (error) {
        if (error instanceof OperationFailure && error.code !== "failed") throw error;
        await sleep(RETRY_MS, over);
      }
    }
  }

  async #answer(
    { showPreview }: BrowsedThread,
    preview: ThreadPreview,
    command: Command,
    signal: AbortSignal,
  ): Promise<BrowserAnswer> {
    const openPreview = async () => {
      if (preview.isOpen) return;
      if (command.requireOpen) {
        throw new Error("The person has closed the Live Preview. Use BrowserCapture, or ask them to open it again.");
      }
      preview.isPromised.value = true;
      showPreview();
      const isOpen = until(() => preview.isOpen).toBe(true, { timeout: OPEN_MS });
      if (await unlessAborted(isOpen, signal, () => signal.throwIfAborted())) return;
      throw new Error("The thread has no running app to show. Start it, and then try again.");
    };
    if (command.tabAction === "list") return { result: told({ ok: true }) };
    await openPreview();
    if (command.tabAction === "close") {
      closeTab(preview, command.tabId);
      return { result: told({ ok: true }) };
    }
    const tab = tabFor(preview, command);
    if (command.background === false || command.tabAction === "select") preview.selectTab(tab.id);
    if (command.metadataOnly) {
      return { result: told({ ok: true, tabId: tab.id, url: tab.url, title: tab.state.title }) };
    }
    tab.state.agentStep = { text: "looks at the page" };
    try {
      const client = new TabClient({ tab, signal, openPreview });
      const { result, screenshotBase64 } = await runPreviewBrowserRequest(command, client);
      return { result: { ...result, tabId: tab.id }, screenshotBase64 };
    } finally {
      tab.state.agentStep = null;
      tab.earlier = null;
    }
  }
}

function tabFor(preview: ThreadPreview, { tabAction, tabId, background }: Command): PreviewTab {
  if (tabAction === "create") {
    const created = preview.createTab({ owner: "agent", background: background !== false });
    if (!created) throw new Error("The preview has as many tabs as it can hold. Close one first.");
    return created;
  }
  return tabId === undefined ? preview.active : knownTab(preview, tabId);
}

function closeTab(preview: ThreadPreview, tabId: string | undefined): void {
  const tab = knownTab(preview, tabId ?? preview.active.id);
  if (tab.owner !== "agent") throw new Error("This tab is the person’s own. Close only tabs that you created.");
  preview.closeTab(tab.id);
}

function knownTab(preview: ThreadPreview, tabId: string): PreviewTab {
  const tab = preview.getTab(tabId);
  if (!tab) throw new Error("There is no such tab any more. List the tabs to see which there are.");
  return tab;
}

const told = (result: Partial<PreviewBrowserClientResult> & { ok: boolean }) =>
  previewBrowserClientResultSchema.parse(result);
const refused = (note: string) => told({ ok: false, note: note.slice(0, 4_000) });

export const agentBrowserKey: InjectionKey<AgentBrowser> = Symbol("tarn.agent-browser");

export function useAgentBrowser(): AgentBrowser {
  const browser = inject(agentBrowserKey, null);
  if (!browser) throw new Error("The window runs no steps of agents: the host must provide that.");
  return browser;
}

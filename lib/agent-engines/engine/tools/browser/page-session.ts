import { setTimeout as delay } from "node:timers/promises";
import type { BrowserContext, CDPSession, Page } from "playwright-core";
import { cutText } from "#shared/cut-text.ts";
import { PREVIEW_RESULT_LIMITS } from "#shared/preview-browser.ts";
import type { ReachableAddresses } from "../reachable-addresses.ts";
import { PATIENCE_MS } from "./locate.ts";

const NAVIGATION_MS = 30_000;

/** The page of a run's own browser, with what it complained of since the last look. */
export class PageSession {
  readonly page: Page;
  readonly #devtools: CDPSession;
  readonly #addresses: ReachableAddresses;
  #complaints: string[] = [];
  #requests = 0;

  static async open(context: BrowserContext, addresses: ReachableAddresses): Promise<PageSession> {
    const page = await context.newPage();
    return new PageSession(page, await context.newCDPSession(page), addresses);
  }

  private constructor(page: Page, devtools: CDPSession, addresses: ReachableAddresses) {
    this.page = page;
    this.#devtools = devtools;
    this.#addresses = addresses;
    page.setDefaultTimeout(PATIENCE_MS);
    page.setDefaultNavigationTimeout(NAVIGATION_MS);
    page.on("request", () => this.#requests++);
    page.on("requestfinished", () => this.#requests--);
    page.on("requestfailed", (request) => {
      this.#requests--;
      this.#complain(`${request.method()} ${request.url()}: ${request.failure()?.errorText}`);
    });
    page.on("response", (response) => {
      if (response.status() >= 400)
        this.#complain(`${response.request().method()} ${response.url()}: ${response.status()}`);
    });
    page.on("console", (message) => {
      if (["error", "warning"].includes(message.type())) this.#complain(`console ${message.type()}: ${message.text()}`);
    });
    page.on("pageerror", (error) => this.#complain(`uncaught: ${error.message}`));
  }

  /** Goes to an address, if the run may reach it. */
  async open(address: string): Promise<void> {
    const url = new URL(address);
    if (!/^https?:$/.test(url.protocol)) throw new Error(`${address} is no page.`);
    const { isOwn } = await this.#addresses.find(url);
    await this.#devtools.send("Security.setIgnoreCertificateErrors", { ignore: isOwn });
    await this.page.goto(address);
  }

  /** Waits until no request is under way and the page has stood still, or for as long as it may take. */
  async settle({ quietMs, mostMs }: { quietMs: number; mostMs: number }): Promise<void> {
    const until = Date.now() + mostMs;
    do {
      const left = until - Date.now();
      // A page that goes elsewhere meanwhile ends the wait, and is waited for again.
      await this.page.evaluate(standStill, { quietMs, left }).catch(() => delay(quietMs));
    } while (this.#requests > 0 && Date.now() < until);
  }

  /** A JPEG of the page as the person would see it, with the tooltip that a browser without a window never paints. */
  async picture(options: { type: "jpeg"; quality: number }): Promise<string> {
    const remove = await this.page.evaluateHandle(paintTooltip).catch(() => null);
    try {
      return (await this.page.screenshot(options)).toString("base64");
    } finally {
      await remove?.evaluate((remove) => remove()).catch(() => {});
    }
  }

  /** Gives what went wrong in the page since the last time. */
  takeComplaints(): string[] {
    const complaints = this.#complaints;
    this.#complaints = [];
    return complaints;
  }

  #complain(line: string): void {
    this.#complaints.push(cutText(line, PREVIEW_RESULT_LIMITS.line));
    if (this.#complaints.length > PREVIEW_RESULT_LIMITS.logs) this.#complaints.shift();
  }
}

/** Runs in the page. */
function standStill({ quietMs, left }: { quietMs: number; left: number }): Promise<void> {
  const { MutationObserver, document } = globalThis as unknown as {
    MutationObserver: new (changed: () => void) => { observe(node: object, what: object): void; disconnect(): void };
    document: object;
  };
  return new Promise((resolve) => {
    const end = () => {
      observer.disconnect();
      clearTimeout(quiet);
      clearTimeout(last);
      resolve();
    };
    const last = setTimeout(end, left);
    let quiet = setTimeout(end, quietMs);
    const observer = new MutationObserver(() => {
      clearTimeout(quiet);
      quiet = setTimeout(end, quietMs);
    });
    observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
  });
}

/** Runs in the page. Gives what takes the tooltip away again. */
function paintTooltip(): () => void {
  type Box = { left: number; bottom: number };
  type Element = {
    title: string;
    style: { cssText: string };
    textContent: string;
    append(child: Element): void;
    remove(): void;
    getBoundingClientRect(): Box;
  };
  const { document } = globalThis as unknown as {
    document: {
      body: Element;
      createElement(name: string): Element;
      querySelectorAll(selector: string): Iterable<Element>;
    };
  };
  const hovered = [...document.querySelectorAll("[title]:hover")].at(-1);
  if (!hovered?.title) return () => {};
  const { left, bottom } = hovered.getBoundingClientRect();
  const tip = document.createElement("div");
  tip.textContent = hovered.title;
  tip.style.cssText = `position:fixed;left:${left}px;top:${bottom + 4}px;z-index:2147483647;padding:2px 6px;background:#fff;color:#000;border:1px solid #888;font:12px sans-serif`;
  document.body.append(tip);
  return () => tip.remove();
}

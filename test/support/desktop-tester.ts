import { type Browser, chromium } from "playwright-core";
import { askOn } from "../../src/platform/loopback/question-socket.ts";
import type { TestRequest } from "../../src/platform/loopback/test-socket.ts";
import { PATIENCE_MS } from "./patience.ts";

/** Does on a running application's test socket what a person does outside of its pages. */
export async function onDesktop<Answer = null>(socketPath: string, request: TestRequest): Promise<Answer> {
  return (await askOn(socketPath, request, PATIENCE_MS)) as Answer;
}

/** Playwright, attached to the windows of a running application. */
export async function attachToWindows(socketPath: string): Promise<Browser> {
  const endpoint = await onDesktop<string>(socketPath, { do: "devtools" });
  const browser = await chromium.connectOverCDP(endpoint, { timeout: PATIENCE_MS });
  for (const context of browser.contexts()) context.setDefaultTimeout(PATIENCE_MS);
  return browser;
}

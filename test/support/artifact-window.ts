import type { Page } from "playwright-core";
import { expect } from "vitest";
import type { Application } from "./running-application.ts";

/** The page of the window that shows an artifact, once that is open. */
export async function artifactWindow(application: Application): Promise<Page> {
  const find = async () => (await application.pages()).find((page) => page.url().includes("/a/"));
  await expect.poll(async () => (await find()) !== undefined).toBe(true);
  return (await find())!;
}

import { randomUUID } from "node:crypto";
import type { Page } from "playwright-core";
import type { Application } from "./application.ts";

type NewThread = {
  prompt?: string;
  /** Where none is named, nobody answers: the run fails, but the thread has its copy all the same. */
  engineId?: string;
  mode?: "implementing" | "planning";
  place?: "sandbox" | "directory";
};

/** Opens a folder as a project, and shows a thread in the first window that was just started there. */
export async function showNewThread(
  application: Application,
  folder: string,
  { prompt = "Hello", engineId = "codex:gpt-5", mode = "implementing", place = "sandbox" }: NewThread = {},
): Promise<Page> {
  const page = await application.firstPage();
  const call = (operation: string, request?: object) =>
    // biome-ignore lint/suspicious/noExplicitAny: the page's own bridge answers
    page.evaluate<any>(`tarnLocal.invoke(${JSON.stringify(operation)}, ${JSON.stringify(request)})`);
  const choosing = application.desktop({ do: "answer", with: folder });
  const { selectionId } = (await call("projects.pick")).value;
  await choosing;
  const project = (await call("projects.choose", { selectionId, includeUntracked: true })).value;
  const threadId = randomUUID();
  await call("threads.start", { threadId, projectId: project.id, place, intent: { prompt, engineId, mode } });
  await page.evaluate(`location.hash = "#/thread/${threadId}"`);
  return page;
}

/*
 * Seeds a controller's stores with what an artifact needs and then creates the artifact. The steps
 * depend on one another: the project's id goes into the thread, starting the thread yields its
 * first run, and the artifact names both thread and run. The run is finished before the artifact
 * is created.
 */
import { randomUUID } from "node:crypto";
import type { ArtifactFeedbackManifest } from "#lib/web-artifacts/feedback-manifest.ts";
import type { Controller } from "../../src/controller/facade/controller.ts";

type Given = { title?: string; feedback?: ArtifactFeedbackManifest; files?: Record<string, string> };

/** An artifact that a thread's run has published. */
export async function publishedArtifact(controller: Controller, { title = "Plan", feedback, files }: Given = {}) {
  const { projects, runs, threads, webArtifacts } = controller;
  const project = projects.upsert({ root: "/shop", source: "folder", remoteHost: null }, { dev: 1n, ino: 1n });
  const intent = { prompt: "Plan it", engineId: "codex:gpt-5.5" };
  const start = { threadId: randomUUID(), projectId: project.id, intent, place: "directory" } as const;
  const { firstRun } = threads.start(start);
  // The first run may already stand at one of these statuses, and that one is skipped. A run that
  // starts at "preparing" gets only "running" and "done".
  for (const status of ["preparing", "running", "done"] as const)
    if (firstRun.status !== status) runs.transition(firstRun.id, status);
  return webArtifacts.create({
    threadId: start.threadId,
    runId: firstRun.id,
    title,
    visibility: "private",
    entryPath: "index.html",
    feedback,
    files: Object.entries(files ?? { "index.html": "<h1>Plan</h1>" }).map(([path, content]) => ({
      path,
      content,
      contentType: "text/html",
    })),
  });
}
